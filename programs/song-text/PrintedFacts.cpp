#include "programs/song-text/PrintedFacts.h"

#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/Articulation.h"
#include "engine/notation/marks/DynamicMark.h"
#include "engine/notation/marks/Lyric.h"

#include <algorithm>
#include <cstdio>
#include <numeric>
#include <optional>
#include <sstream>
#include <string>

namespace NE {
namespace {

std::string Onset(int tick)
{
    constexpr int Quarter = 480;
    const int divisor = std::gcd(tick, Quarter);
    const std::string text = std::to_string(tick / divisor);
    return divisor == Quarter ? text : text + '/' + std::to_string(Quarter / divisor);
}

std::string OneWord(std::string text)
{
    std::replace_if(
        text.begin(), text.end(), [](unsigned char c) { return c <= ' '; }, '_');
    return text.empty() ? "-" : text;
}

const char* ClefName(ClefCode clef)
{
    switch (clef) {
    case ClefTreble: return "treble";
    case ClefTreble8Up: return "treble^8";
    case ClefTreble8Down: return "treble_8";
    case ClefBass: return "bass";
    case ClefAlto: return "alto";
    case ClefTenor: return "tenor";
    default: return "percussion";
    }
}

const char* ArticulationName(int kind)
{
    static constexpr const char* Names[] = { "staccato", "accent",    "tenuto",   "accent",
                                             "marcato",  "flageolet", "snappizz", "downbow",
                                             "upbow",    "fermata",   "fermata" };
    return kind < static_cast<int>(std::size(Names)) ? Names[kind] : nullptr;
}

std::string ValueOf(const CChord& chord)
{
    const int value =
        chord.durationClass < 0 ? 4 >> -chord.durationClass : 4 << chord.durationClass;
    return std::to_string(value) + std::string(chord.dots, '.');
}

// "F#", "Bb", "C"
std::string NameOf(const CNoteHead& head)
{
    static constexpr const char* Signs[] = { "", "#", "x", "", "b", "bb" };
    const CNoteHead::Name name = head.GetNoteName();
    const auto sign = static_cast<std::size_t>(GetAccidentalBaseCode(name.accidental));
    return std::string(1, name.letter) + (sign < std::size(Signs) ? Signs[sign] : "");
}

void PrintStaff(const CStaffRow& row, int staff)
{
    const CTrack& track = row.GetTrack();
    const auto* brackets = track.GetConductor()->FindLastBracketList(0, 0);
    std::string group = "-";
    int number = 0;
    for (auto* bracket = brackets ? brackets->GetFirst() : nullptr; bracket;
         bracket = bracket->GetNext()) {
        ++number;
        const auto indexOf = [&](const CTrack* end) {
            const CStaffRow* found = row.GetScore().FindRow(end);
            return found ? found->GetIndex() : -1;
        };
        if (indexOf(bracket->GetTopTrack()) <= row.GetIndex() &&
            row.GetIndex() <= indexOf(bracket->GetBottomTrack()))
            group = std::to_string(number);
    }
    std::printf("staff %d %s %d %s\n", staff, OneWord(track.GetName()).c_str(), track.GetProgram(),
                group.c_str());
}

void PrintChord(const CChord& chord, const std::string& onset, int staff)
{
    const std::string value = ValueOf(chord);
    if (chord.IsRest())
        std::printf("rest %s %d %s\n", onset.c_str(), staff, value.c_str());
    for (const CNoteHead* head : CChain(chord.GetFirstNoteHead()))
        std::printf("%s %s %d %s %c %d %d %s\n", chord.IsGrace() ? "grace" : "note", onset.c_str(),
                    head->GetPitch(), value.c_str(), head->GetOutgoingTie() ? '~' : '.', staff,
                    std::max<int>(chord.GetVoice(), NE::UpperVoice), NameOf(*head).c_str());
    const CArticulation* marks = chord.GetArticulation();
    const CEngraveArticulation* engrave = marks ? marks->GetEngraveArticulation() : nullptr;
    if (!engrave)
        return;
    for (const int kind : { engrave->GetFirstKind(), engrave->GetSecondKind() })
        if (const char* name = ArticulationName(kind))
            std::printf("mark %s %d %s\n", onset.c_str(), staff, name);
}

void PrintMeasure(const CMeasure& measure, int start, int staff)
{
    for (CCell* cell : measure.GetCells()) {
        const std::string onset = Onset(start + cell->GetSlicePosition().ToUnits());
        if (const auto* chords = As<CChordCell>(cell)) {
            for (const CChord* chord : chords->GetChords())
                if (chord)
                    PrintChord(*chord, onset, staff);
        } else if (const auto* lyric = As<CLyric>(cell)) {
            const CEngraveLyric* text = lyric->GetEngraveLyric();
            for (int verse = 0; text && verse < text->GetVerseCount(); ++verse)
                if (const std::string syllable = text->GetVerseText(verse); !syllable.empty())
                    std::printf("lyric %s %d %s\n", onset.c_str(), staff,
                                OneWord(syllable).c_str());
        } else if (const auto* dynamic = As<CDynamicMark>(cell)) {
            if (const auto* engrave = dynamic->GetEngraveDynamicMark())
                std::printf("mark %s %d %s\n", onset.c_str(), staff,
                            OneWord(CNotateDC::GetDynamicMarkText(engrave->GetType())).c_str());
        }
    }
}

void PrintStaffMeasures(const CStaffRow& row, int staff)
{
    const CTrack& track = row.GetTrack();
    const CConductor& conductor = *track.GetConductor();
    std::optional<int> fifths;
    std::optional<ClefCode> clef;
    const auto changeClef = [&](int tick, ClefCode next) {
        if (clef != next)
            std::printf("clef %s %d %s\n", Onset(tick).c_str(), staff, ClefName(next));
        clef = next;
    };
    for (int i = 0; i < conductor.GetMeasureCount(); ++i) {
        const int start = conductor.LocationToTicks(CLocation(i));
        const CMeasureStart signs = track.GetMeasureStart(i);
        if (const int next = signs.GetConcertKey().GetFifths(); fifths != next) {
            std::printf("key %s %d %d\n", Onset(start).c_str(), staff, next);
            fifths = next;
        }
        changeClef(start, signs.clef);
        const CMeasure* measure = row.FindMeasure(i);
        if (!measure)
            continue;
        for (CCell* cell : measure->GetCells(CCell::StaffBody))
            if (As<CChordCell>(cell))
                changeClef(start + cell->GetSlicePosition().ToUnits(),
                           measure->GetClefAt(cell->GetSlicePosition()));
        PrintMeasure(*measure, start, staff);
    }
}
}

void PrintFacts(const CScore& score)
{
    CConductor& conductor = *score.GetConductor();
    int staff = 0;
    for (const auto& row : score.GetRows())
        if (!row->IsConductor())
            PrintStaff(*row, ++staff);
    std::string bars = "bars", meter;
    std::ostringstream meters;
    for (int i = 0; i < conductor.GetMeasureCount(); ++i) {
        const std::string onset = Onset(conductor.LocationToTicks(CLocation(i)));
        bars += ' ' + onset;
        const CMeterDef& next = conductor.GetConductorMeasure(i)->GetMeter();
        const std::string text = next.FormatNumerator() + '/' + std::to_string(next.denominator);
        if (text != meter)
            meters << "meter " << onset << ' ' << text << '\n';
        meter = text;
    }
    std::printf("%s\n%s", bars.c_str(), meters.str().c_str());
    staff = 0;
    for (const auto& row : score.GetRows())
        if (!row->IsConductor())
            PrintStaffMeasures(*row, ++staff);
}
}

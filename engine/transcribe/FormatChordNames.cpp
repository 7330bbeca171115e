#include "engine/transcribe/FormatChordNames.h"

#include "engine/engrave/PitchSpeller.h"
#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/parts/StaffDescription.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/ChordSymbol.h"

#include <algorithm>
#include <cstdint>
#include <vector>

namespace NE {

namespace {

// Names of notes are places on the line of fifths, as in CPitchSpeller: what is written with another
// letter or accidental has another place, and the tones of a chord lie at fixed distances.
constexpr int Sharpening = 7;   // F to F#
constexpr int SameOnPiano = 12; // Ab to G#

int ToFifth(const std::string& name)
{
    static constexpr int Fifths[] = { 3, 5, 0, 2, 4, -1, 1 }; // from A
    const char accidental = name.size() > 1 ? name[1] : ' ';
    return Fifths[name[0] - 'A'] + (accidental == '#'   ? Sharpening
                                    : accidental == 'b' ? -Sharpening
                                                        : 0);
}

std::string ToName(int fifth)
{
    const CSpelledName name = ToSpelledName(fifth);
    return "CDEFGAB"[name.letter] + std::string(name.alteration > 0   ? "#"
                                                : name.alteration < 0 ? "b"
                                                                      : "");
}

enum Interval {
    DiminishedFourth = -8,
    DiminishedFifth = -6,
    MinorThird = -3,
    MinorSeventh = -2,
    Fourth = -1,
    Root = 0,
    Fifth = 1,
    Second = 2,
    Sixth = 3,
    MajorThird = 4,
    MajorSeventh = 5,
    AugmentedFifth = 8,
    AugmentedSecond = 9,
};

bool IsChordTone(const ChordSymbol& chord, int interval)
{
    static const std::vector<int> triads[ChordSymbol::Qualities] = {
        { Root, MajorThird, Fifth },
        { Root, MinorThird, Fifth },
        { Root, MinorThird, DiminishedFifth },
        { Root, MajorThird, AugmentedFifth },
    };
    static const std::vector<int> others[ChordSymbol::Kinds] = {
        {},
        { MinorSeventh },
        { Sixth },
        { MajorSeventh },
        { Second },
        { MinorSeventh, Second },
        { MajorSeventh, Second },
        { AugmentedSecond, DiminishedFourth, MinorSeventh },
        { Fourth },
        { Fourth, MinorSeventh },
        { Sixth, MinorSeventh },
    };
    return std::ranges::count(triads[chord.quality], interval) ||
           std::ranges::count(others[chord.kind], interval);
}

class CChordNameFormatter
{
public:
    CChordNameFormatter(CUndoManager* undo, CSong& song)
        : m_undo(undo), m_song(song), m_conductor(*song.GetConductor()), m_speller(song.GetTracks())
    {
    }

    void Format(CEngraveChordName& name, const CLocation& from, const CLocation& to)
    {
        std::optional<ChordSymbol> chord = ParseChordName(name.GetText());
        if (!chord)
            return;
        if (!name.IsAdjusted() && chord->root.size() > 1)
            chord->root = ChooseRoot(*chord, from, to);
        const std::string text = FormatChordName(*chord, m_song.GetChordNameDisplayOptions());
        if (text != name.GetText())
            name.SetText(m_undo, text);
        if (!name.IsAdjusted())
            name.SetAdjusted(m_undo, true);
    }

private:
    // Long notes and those on strong beats count most. Flats where the notes do not tell.
    std::string ChooseRoot(const ChordSymbol& chord, const CLocation& from, const CLocation& to)
    {
        const int root = ToFifth(chord.root);
        const int sharp = root > 0 ? root : root + SameOnPiano;
        const int flat = sharp - SameOnPiano;
        const int start = m_conductor.LocationToTicks(from);
        std::int64_t forSharp = 0, forFlat = 0;
        for (const CTrack* track : m_song.GetTracks()) {
            if (!IsHeard(*track))
                continue;
            for (const CEngraveNote* note : CollectNotesInRange(*track, from, to)) {
                const CEngraveNote& attack = *note->GetFirstPieceOfEvent();
                const CLocation at = attack.GetLocation();
                const int units = at.slice.ToUnits();
                const int weight = m_conductor.LocationToTicks(attack.GetNotatedEnd()) -
                                   std::max(start, m_conductor.LocationToTicks(at)) +
                                   m_conductor.GetMeter(at.measure).GetMetricUnitAt(units);
                const int fifth = m_speller.GetNames(at.measure, units)[attack.GetPitch() % 12];
                forSharp += IsChordTone(chord, fifth - sharp) ? weight : 0;
                forFlat += IsChordTone(chord, fifth - flat) ? weight : 0;
            }
        }
        return ToName(forSharp > forFlat ? sharp : flat);
    }

    bool IsHeard(const CTrack& track) const
    {
        const CStaffArrangement* part = m_song.GetCurrentStaffArrangement();
        const CStaffDescription* staff = part ? part->FindStaffOfTrack(&track) : nullptr;
        return !track.IsConductor() && !track.IsPercussion() && !(staff && staff->IsHidden());
    }

    CUndoManager* m_undo;
    CSong& m_song;
    CConductor& m_conductor;
    CPitchSpeller m_speller;
};

// Each name lasts until the next one, at most to the end of its measure.
void FormatNamesOfMeasure(CChordNameFormatter& formatter, const CTrackMeasure& measure)
{
    CEngraveChordName* pending = nullptr;
    CLocation start;
    const auto finish = [&](const CLocation& next) {
        if (pending)
            formatter.Format(*pending, start, next);
    };
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext())
        if (auto* name = slice->FindMark<CEngraveChordName>()) {
            finish(slice->GetLocation());
            pending = name;
            start = slice->GetLocation();
        }
    finish(CLocation(measure.GetMeasureIndex() + 1));
}

}

void FormatChordNames(CUndoManager* undo, CSong& song)
{
    CChordNameFormatter formatter(undo, song);
    const CConductor& conductor = *song.GetConductor();
    for (int i = 0; i < conductor.GetMeasureCount(); ++i)
        if (const CTrackMeasure* measure = conductor.FindTrackMeasure(i))
            FormatNamesOfMeasure(formatter, *measure);
}

void FormatChangedChordNames(CUndoManager* undo, CSong& song)
{
    CChordNameFormatter formatter(undo, song);
    const CConductor& conductor = *song.GetConductor();
    const CMeasureMarks& marks = conductor.GetMeasures().NeedEngraving();
    for (int i = marks.FindFrom(0); i >= 0; i = marks.FindFrom(i + 1))
        if (const CTrackMeasure* measure = conductor.FindTrackMeasure(i))
            FormatNamesOfMeasure(formatter, *measure);
}

}

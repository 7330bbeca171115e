#include "engine/notation/NotationText.h"

#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Clef.h"
#include "engine/notation/KeySig.h"
#include "engine/notation/Meter.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tuplet.h"
#include "engine/notation/marks/Ornament.h"

#include <algorithm>
#include <vector>

namespace NE {
namespace {

std::string ClefName(ClefCode clef)
{
    switch (clef) {
    case ClefTreble: return "G";
    case ClefTreble8Up: return "G8";
    case ClefTreble8Down: return "G-8";
    case ClefBass: return "F";
    case ClefAlto: return "C3";
    case ClefTenor: return "C4";
    default: return "drum";
    }
}

const char* AccidentalSign(AccidentalCode accidental)
{
    static constexpr const char* Signs[] = { "", "#", "x", "n", "b", "bb", "", "" };
    // Codes above are in force without being drawn.
    return IsAccidentalCode(accidental) ? Signs[GetAccidentalBaseCode(accidental)] : "";
}

std::string KeyName(const CKeyDef& key)
{
    return std::to_string(key.accidentalCount) +
           AccidentalSign(key.accidentalCount ? key.accidentalKind : AccidentalNatural);
}

std::string NoteName(const CNoteHead& head, ClefCode clef)
{
    if (clef == ClefNone || clef == ClefPercussion)
        return "step" + std::to_string(head.step);
    const int diatonic = DiatonicStepToStaffPosition(0, clef) - head.step;
    return "CDEFGAB"[diatonic % 7] + std::to_string(diatonic / 7 - 1);
}

const char* OrnamentSign(const COrnament& ornament)
{
    switch (ornament.GetEngraveOrnament()->GetOrnamentType()) {
    case CEngraveOrnament::TurnAtNote:
    case CEngraveOrnament::TurnAfterNote: return " turn";
    case CEngraveOrnament::MordentUp: return " prall";
    case CEngraveOrnament::MordentDown: return " mordent";
    case CEngraveOrnament::ArpeggioUp:
    case CEngraveOrnament::ArpeggioDown: return " arp";
    default: return " tr";
    }
}

std::string ChordText(const CChord& chord)
{
    std::string text = chord.IsGrace() ? "g" : "";
    text += chord.durationClass < 0 ? std::to_string(4 >> -chord.durationClass)
                                    : std::to_string(4 << chord.durationClass);
    text.append(chord.dots, '.');
    if (const auto* rest = As<CRest>(&chord)) {
        const char* sign = rest->wholeMeasure ? "R" : "r";
        const bool hidden = rest->GetStateFlags() & (CNotation::Hidden | CNotation::HiddenRest);
        text = (rest->wholeMeasure ? "" : text + ' ') + (hidden ? "(" : "") + sign +
               (hidden ? ")" : "");
    }
    std::string notes;
    for (const CNoteHead* head : CChain(chord.GetFirstNoteHead()))
        notes = ' ' + NoteName(*head, chord.clef) + AccidentalSign(head->accidental) +
                (head->GetOutgoingTie() ? "~" : "") + notes;
    text += notes;

    const CBeamNode* node = chord.GetBeamNode();
    if (!chord.IsRest() && chord.durationClass > -2)
        text += chord.IsStemUp() ? " ^" : " v";
    if (node)
        text += !node->GetPrevious() ? "[" : node->GetNext() ? "=" : "]";
    if (const COrnament* ornament = chord.GetOrnament(); ornament && !ornament->IsContinuation())
        text += OrnamentSign(*ornament);
    if (chord.tremoloStrokes)
        text += " trem" + std::to_string(chord.tremoloStrokes);
    if (const CTuplet* tuplet = chord.GetTuplet())
        text += " t" + std::to_string(tuplet->GetNumber());
    return text;
}

// The chords of the lower voice, or all others, with the changes of clef.
std::string VoiceText(const CMeasure& measure, bool lower)
{
    std::string text;
    CSlice expected;
    auto add = [&](const std::string& item) { text += (text.empty() ? "" : ", ") + item; };
    for (CCell* cell : measure.GetCells(CCell::StaffBody)) {
        if (const auto* clef = As<CClef>(cell); clef && !clef->IsStartClef() && !lower)
            add("clef " + ClefName(clef->GetSign()));
        const auto* cells = As<CChordCell>(cell);
        if (!cells)
            continue;
        for (const CChord* chord : cells->GetChords()) {
            if (!chord || !GetLowerOrTopVoices(lower).Contains(chord->GetVoice()))
                continue;
            const CSlice& position = chord->GetSlice();
            const bool follows = position.IsSameTime(expected) || chord->IsGrace();
            add((follows ? "" : "@" + std::to_string(position.ToUnits()) + ' ') +
                ChordText(*chord));
            if (!chord->IsGrace())
                expected = position.AddUnits(std::max(0, chord->duration));
            expected.offset = 0;
        }
    }
    return text;
}
}

std::string ToText(const CMeasure& measure)
{
    std::vector<std::string> signs;
    if (const CClef* clef = measure.FindStartClefCell())
        signs.push_back("clef " + ClefName(clef->GetSign()));
    if (const CKeySig* key = measure.FindKeySigCell())
        signs.push_back("key " + KeyName(key->key));
    if (const CMeter* meter = measure.FindMeterCell())
        signs.push_back(meter->meter.FormatNumerator() + '/' +
                        std::to_string(meter->meter.denominator));

    std::string text =
        std::to_string(measure.GetNumber() + 1) + ' ' + measure.GetRow().GetTrack().GetName() + ':';
    for (const std::string& sign : signs)
        text += (&sign == &signs.front() ? " " : ", ") + sign;
    if (!signs.empty())
        text += " |";
    text += ' ' + (measure.HasImpliedRest() ? "R" : VoiceText(measure, false));
    if (const std::string lower = VoiceText(measure, true); !lower.empty())
        text += " // " + lower;
    return text;
}

std::string ToText(const CScore& score, const CTrack* track)
{
    std::string text;
    for (int i = score.GetFirstMeasureNumber(); i <= score.GetLastMeasureNumber(); ++i)
        for (const auto& row : score.GetRows())
            if (const CMeasure* measure = row->FindMeasure(i);
                measure && !row->IsConductor() && (!track || track == &row->GetTrack()))
                text += ToText(*measure) + '\n';
    return text;
}
}

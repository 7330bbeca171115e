#include "engine/engrave/ChordSides.h"
#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"

#include <algorithm>

namespace NE {
namespace {

constexpr int MiddleStep = 4;
constexpr int StepHeight = 32;

// ---- How far a stem reaches ---------------------------------------------------------------------

int GetLengthForBeams(int beams, bool grace)
{
    if (beams <= 0)
        return grace ? 3 : 5;
    if (beams <= 2)
        return grace ? 5 : 7;
    return (grace ? 5 : 7) + (3 * (beams - 2) + 1) / 2;
}

// In steps, by how far the head stands from the middle line on the side that the stem leaves: the
// farther out, the shorter, but from outside the staff the stem comes back to the middle line.
int GetPlainLength(int beyondMiddle, bool grace)
{
    if (grace)
        return beyondMiddle > 1 ? 3 : beyondMiddle > -1 ? 4 : 5;
    return beyondMiddle > 1 ? 5 : beyondMiddle > 0 ? 6 : beyondMiddle > -8 ? 7 : -beyondMiddle;
}

// From the middle line to the tip of the stem, in steps: negative when it does not get there.
int GetReach(const CChord& chord, bool up)
{
    const int beyondMiddle = up ? MiddleStep - chord.GetFirstNoteHead()->step
                                : chord.GetLastNoteHead()->step - MiddleStep;
    int length = std::max(GetPlainLength(beyondMiddle, chord.IsGrace()),
                          GetLengthForBeams(chord.durationClass, chord.IsGrace()));
    if (chord.ornamentType >= CEngraveOrnament::SingleTremolo &&
        chord.ornamentType <= CEngraveOrnament::TremoloBetweenChords)
        length = chord.durationClass < -1 ? 2 + 2 * chord.tremoloStrokes // without stem
                                          : std::max(length, chord.tremoloStrokes + 7);
    return length + beyondMiddle;
}

// ---- Directions ---------------------------------------------------------------------------------

bool IsBeamUp(const CBeam& beam)
{
    constexpr int OverGraceNotes = 10;
    int up = 0, down = 0; // long stems count more
    for (const CBeamNode* node : CChain(beam.GetFirstNode())) {
        const CChord& chord = node->GetChord();
        if (chord.GetVoice() != SingleVoice)
            return chord.GetVoice() == UpperVoice;
        if (chord.IsRest())
            continue;
        const int reachUp = GetReach(chord, true), reachDown = GetReach(chord, false);
        up += reachUp * reachUp;
        down += reachDown * reachDown;
    }
    // The stems of grace notes go up: over them the beam would stand far off.
    const auto graceNotes = static_cast<int>(beam.GetGraceChordsWithin().size());
    return up + graceNotes * OverGraceNotes * OverGraceNotes < down;
}

bool IsChordUp(const CChord& chord)
{
    if (chord.GetVoice() != SingleVoice)
        return chord.GetVoice() == UpperVoice;
    const int up = GetReach(chord, true), down = GetReach(chord, false);
    if (up != down)
        return up < down;
    return MiddleStep - chord.GetFirstNoteHead()->step < chord.GetLastNoteHead()->step - MiddleStep;
}

bool IsGraceUp(const CChord& chord)
{
    const CEngraveGraceNoteGroup* group = chord.graceGroup;
    if (!group)
        return true;
    return group->GetStemDirection() == CEngraveGraceNoteGroup::AutomaticStem
               ? chord.GetVoice() != LowerVoice
               : group->GetStemDirection() == CChord::Up;
}
}

void ComputeStemDirections(CMeasure& measure)
{
    for (CBeam* beam : measure.GetBeams()) {
        const CChord& first = beam->GetFirstNode()->GetChord();
        beam->stemsUp = first.IsGrace() ? IsGraceUp(first) : IsBeamUp(*beam);
        beam->ApplyStemDirection();
    }
    ForEachChord(measure, [](CChord& chord) {
        if (chord.GetFirstNoteHead() && !chord.GetBeamNode())
            chord.stem =
                (chord.IsGrace() ? IsGraceUp(chord) : IsChordUp(chord)) ? CChord::Up : CChord::Down;
    });
}

void ComputeStemEnds(CMeasure& measure, CNotateDC& dc)
{
    ForEachChord(measure, [&](CChord& chord) {
        if (chord.GetFirstNoteHead()) {
            const bool up = chord.IsStemUp();
            const int reach = GetReach(chord, up);
            chord.stemEnd = (MiddleStep + (up ? -reach : reach)) * StepHeight;
        } else if (chord.GetBeamNode()) {
            // Where a beam over the rest keeps clear of it.
            const CRect rest =
                dc.GetRestRect(chord.durationClass, static_cast<CRest&>(chord).step, chord.dots);
            const int beams = CNotateDC::BeamSpacing * chord.durationClass;
            chord.stemEnd = chord.IsStemUp() ? rest.top - beams : rest.bottom + beams;
        }
    });
}

// ---- Two voices at one position -----------------------------------------------------------------
namespace {

// One head can stand for both when nothing else about the two notes differs to the eye.
bool CanShareHead(const CChord& upper, const CChord& lower)
{
    const CNoteHead &a = *upper.GetFirstNoteHead(), &b = *lower.GetFirstNoteHead();
    const auto isOpen = [](const CChord& chord) { return chord.durationClass < 0; };
    return !a.GetNext() && !b.GetNext() && a.GetPitch() == b.GetPitch() &&
           upper.durationClass > -2 && lower.durationClass > -2 && isOpen(upper) == isOpen(lower) &&
           upper.dots == lower.dots;
}

void OffsetLowerVoice(const CChord& upper, CChord& lower, CNotateDC& dc)
{
    constexpr int Gap = 8;
    const int below = upper.GetLastNoteHead()->step - lower.GetFirstNoteHead()->step;
    if (below < -1)
        return;
    if (below == 0 && CanShareHead(upper, lower)) {
        // Either looks the same, but only one has the accidental.
        CNoteHead &a = *upper.GetFirstNoteHead(), &b = *lower.GetFirstNoteHead();
        const bool signOfA = IsAccidentalCode(a.accidental);
        const bool signOfB = IsAccidentalCode(b.accidental);
        const bool keepsA = signOfA != signOfB ? signOfA : upper.duration >= lower.duration;
        (keepsA ? b : a).suppressed = true;
        return;
    }
    // Crossed voices: the lower one left of the upper, else right of it.
    const bool left = below > 0;
    CBlockRegion ofUpper, ofLower;
    AddChordSide(upper, left ? Side::Left : Side::Right, dc, ofUpper);
    AddChordSide(lower, left ? Side::Right : Side::Left, dc, ofLower);
    const int distance = ofUpper.GetStackHeight(ofLower) + Gap;
    lower.xOffset = static_cast<std::int16_t>(left ? -distance : distance);
}
}

void OffsetVoices(CMeasure& measure, CNotateDC& dc)
{
    for (CChordCell* cell : ChordCells(measure)) {
        const CChord* upper = cell->GetChords()[UpperVoice];
        CChord* lower = cell->GetChords()[LowerVoice];
        if (upper && lower && upper->GetFirstNoteHead() && lower->GetFirstNoteHead())
            OffsetLowerVoice(*upper, *lower, dc);
    }
}
}

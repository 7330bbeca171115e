#include "engine/transcribe/Transcrb.h"

#include "engine/engrave/Ennote.h"
#include "engine/model/Track.h"
#include "engine/model/Trmsslic.h"

#include <algorithm>

namespace NE {

namespace {

constexpr int MiddleC = 60;
constexpr int LowestOnTreble = 54; // beyond these, ledger lines call for the other clef
constexpr int HighestOnBass = 68;
constexpr int Inertia = 5; // the last clef stays unless there is a reason

struct MeasureRange
{
    int balance = 0;     // above middle C or below
    int low = 0, high = 0;
};

MeasureRange GetRange(const CTrackMeasure* measure)
{
    MeasureRange range;
    for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice; slice = slice->GetNext()) {
        const CEngraveNote* top = slice->GetFirstNote();
        if (!top)
            continue;
        const CEngraveNote* bottom = top;
        while (bottom->GetNextInSlice())
            bottom = bottom->GetNextInSlice();
        const int t = top->GetPitch();
        const int b = bottom->GetPitch();
        range.balance += std::max(t - MiddleC, 0) + std::min(b - MiddleC, 0);
        if (b < LowestOnTreble)
            range.low = std::max(range.low, MiddleC - b);
        if (t > HighestOnBass)
            range.high = std::max(range.high, t - MiddleC);
    }
    return range;
}

}

// Each measure that reaches far up or down decides the clef, for itself and for the measures before it
// that do not. What is left at the end goes by where most of the notes lie.
void TranscribeClefs(CUndoManager* undo, CTrack& track)
{
    const int count = track.GetMeasureCount();
    if (count == 0)
        return;
    if (track.IsPercussion() && track.GetStaffKind() == CTrack::OneLineStaff) {
        track.SetClefForMeasures(undo, 0, count - 1, ClefPercussion);
        return;
    }
    int balance = 0;
    int first = 0;
    for (int i = 0; i < count; ++i) {
        const MeasureRange range = GetRange(track.FindTrackMeasure(i));
        if (range.low == 0 && range.high == 0)
            balance += range.balance;
        const bool decided = range.low != range.high;
        if (!decided && i < count - 1)
            continue;
        const bool treble = decided ? range.high > range.low : balance >= 0;
        track.SetClefForMeasures(undo, first, i, treble ? ClefTreble : ClefBass);
        balance = treble ? Inertia : -Inertia;
        first = i + 1;
    }
}

}

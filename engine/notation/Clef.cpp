#include "engine/notation/Clef.h"

#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/tracks/DrumPlaces.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMidMeasureClef.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

namespace NE {

TRANSIENT_CLASS(CClef, CCell)

CClef::CClef(CMeasure& measure, ClefCode clef) : CCell(measure, SliceClef, StaffBody), clef(clef) {}

CClef::CClef(CMeasure& measure, const CSlice& position, ClefCode clef)
    : CCell(measure,
            position == SliceClefAtEnd
                ? position
                : CSlice{ position.numerator, position.denominator, CSlice::MidMeasureClefOffset },
            StaffBody),
      clef(clef)
{
}

void CClef::SetClef(CUndoManager* undo, ClefCode newClef)
{
    CTrack& track = *GetTrack();
    const int first = GetMeasureNumber() + IsEndClef();
    if (!IsStartClef() && !IsEndClef()) {
        track.GetTrackMeasure(first)->SetMidMeasureClef(undo, GetSlicePosition(), newClef);
        return;
    }
    SetStartClef(undo, track, first, newClef);
}

void SetStartClef(CUndoManager* undo, CTrack& track, int measure, ClefCode clef)
{
    const ClefCode former = track.GetMeasureStart(measure).clef;
    int last = measure;
    while (last + 1 < track.GetMeasureCount() && track.GetMeasureStart(last + 1).clef == former)
        ++last;
    track.SetClefForMeasures(undo, measure, last, clef);
}

// Changes are smaller than the clef that a system begins with.
void CClef::AccumulateSide(CAccumulateSide& sides) const
{
    sides.AddDrawing(*this, { .right = sides.dc.NoteHeadThird });
}

void CClef::Draw(CNotateDC& dc)
{
    dc.DrawClef(GetSign(), GetMeasure()->GetRow().GetLineCount(), IsChange(), GetStateFlags());
}

ClefCode CClef::GetSign() const { return HasDrumPlaces(*GetTrack()) ? ClefPercussion : clef; }

bool CClef::IsChange() const { return !IsStartClef() || !GetMeasure()->IsFirstOnStaff(); }

void CClef::DeleteModelObject()
{
    CTrack& track = *GetTrack();
    const int measure = GetMeasureNumber() + IsEndClef();
    if (!IsStartClef() && !IsEndClef()) {
        CTrackMeasure* written = track.GetTrackMeasure(measure);
        if (CTrackMidMeasureClef* change = written->FindMidMeasureClef(GetSlicePosition())) {
            change->DeletePosition(GetUndoManager());
            written->SetNeedsEngraving(GetUndoManager());
        }
    } else if (measure > 0) {
        const CTrackMeasure* before = track.FindTrackMeasure(measure - 1);
        SetClef(GetUndoManager(),
                before ? before->GetClefAtEnd() : track.GetMeasureStart(measure - 1).clef);
    }
}

CNotationKey CClef::MakeKey(CTrack* track, int measure, const CSlice& position)
{
    CNotationKey key;
    key.notationClass = &Class;
    key.track = track;
    key.measure = measure;
    key.slice = position;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        CMeasure* found = score.FindMeasure(k.track, k.measure);
        return found ? found->FindCell<CClef>(StaffBody, k.slice) : nullptr;
    };
    return key;
}

bool CClef::GetKey(CNotationKey& key) const
{
    key = MakeKey(GetTrack(), GetMeasureNumber(), GetSlicePosition());
    return true;
}
}

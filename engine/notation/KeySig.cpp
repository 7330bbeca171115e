#include "engine/notation/KeySig.h"

#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

namespace NE {

TRANSIENT_CLASS(CKeySig, CCell)

CKeySig::CKeySig(CMeasure& measure, const CKeyDef& key, const CKeyDef& cancelledKey)
    : CCell(measure, SliceKeySignature, StaffBody), key(key), cancelledKey(cancelledKey)
{
}

int CKeySig::GetFirstMeasure() const { return GetMeasure()->GetFirstNumber(); }

int CKeySig::GetKeyRangeEnd(bool concert) const
{
    const CTrack& track = *GetTrack();
    int last = GetFirstMeasure();
    for (; last + 1 < track.GetMeasureCount(); ++last) {
        const CMeasureStart next = track.GetMeasureStart(last + 1);
        if (!((concert ? next.GetConcertKey() : next.GetWrittenKey()) == key))
            break;
    }
    return last;
}

void CKeySig::SetKey(CUndoManager* undo, const CKeyDef& newKey, bool shows)
{
    const bool concert = !GetScore()->ShowsTransposedPitches();
    GetTrack()->SetKeySignatureForMeasures(undo, GetFirstMeasure(), GetKeyRangeEnd(concert), newKey,
                                           concert, shows);
}

void CKeySig::AccumulateSide(CAccumulateSide& sides) const
{
    sides.AddDrawing(*this, { .right = 32 });
}

void CKeySig::Draw(CNotateDC& dc)
{
    dc.DrawKeySignature(key, cancelledKey, GetMeasure()->GetStartClef(), GetStateFlags());
}

// The music goes on in the key before.
void CKeySig::DeleteModelObject()
{
    SetKey(GetUndoManager(),
           GetFirstMeasure() > 0 ? GetMeasure()->GetPreviousShownKey() : CKeyDef(), false);
}

CNotationKey CKeySig::MakeKey(CTrack* track, int measure)
{
    CNotationKey key;
    key.notationClass = &Class;
    key.track = track;
    key.measure = measure;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        CMeasure* found = score.FindMeasure(k.track, k.measure);
        return found ? found->FindKeySigCell() : nullptr;
    };
    return key;
}

bool CKeySig::GetKey(CNotationKey& k) const
{
    k = MakeKey(GetTrack(), GetMeasureNumber());
    return true;
}
}

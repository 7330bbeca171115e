#include "engine/notation/Meter.h"

#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/EngineHost.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

namespace NE {

TRANSIENT_CLASS(CMeter, CCell)

CMeter::CMeter(CMeasure& measure, const CMeterDef& meter)
    : CCell(measure, SliceMeter, StaffBody), meter(meter)
{
}

int CMeter::GetLineCount() const { return GetMeasure()->GetRow().GetLineCount(); }

// While adjustment barlines are shown, they have the meters that count.
void CMeter::Draw(CNotateDC& dc)
{
    const std::uint32_t grey = GetEngineHost().ShowsAdjustmentBarlines() ? Greyed : 0u;
    dc.DrawMeter(meter, GetLineCount(), GetStateFlags() | grey);
}

void CMeter::DeleteModelObject()
{
    const int first = GetMeasure()->GetFirstNumber();
    if (first == 0)
        return;
    CNotation::DeleteModelObject();
    GetScore()->GetConductor()->DeleteMeterChanges(GetUndoManager(), { first });
}

CNotationKey CMeter::MakeKey(CTrack* track, int measure)
{
    CNotationKey key;
    key.notationClass = &Class;
    key.track = track;
    key.measure = measure;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        CMeasure* found = score.FindMeasure(k.track, k.measure);
        return found ? found->FindMeterCell() : nullptr;
    };
    return key;
}

bool CMeter::GetKey(CNotationKey& key) const
{
    key = MakeKey(GetTrack(), GetMeasureNumber());
    return true;
}
}

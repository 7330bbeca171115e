#include "engine/engrave/marks/EngraveAdjustmentBarline.h"

#include "engine/model/conductor/ConductorMeasure.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveAdjustmentBarline, CEngrave, 513)

CEngraveAdjustmentBarline::CEngraveAdjustmentBarline(CUndoManager* undo, CConductorMeasure* measure,
                                                     const CSlice& position)
    : CEngrave(undo), m_position(position)
{
    m_parent = measure;
    measure->AddEngrave(undo, this);
    measure->SetLayoutDirty(undo);
}

CEngraveAdjustmentBarline::CEngraveAdjustmentBarline(CUndoManager* undo,
                                                     const CEngraveAdjustmentBarline& source,
                                                     CConductorMeasure* measure)
    : CEngraveAdjustmentBarline(undo, measure, source.m_position)
{
    m_meter = source.m_meter;
    m_displayedMeter = source.m_displayedMeter;
}

void CEngraveAdjustmentBarline::SetPosition(CUndoManager* undo, const CSlice& position)
{
    // The measure keeps its barlines by position.
    CTrackPosition* measure = m_parent;
    SetParent(undo, nullptr);
    m_position = position;
    SetParent(undo, measure);
}

void CEngraveAdjustmentBarline::SetMeters(CUndoManager* undo, const CMeterDef& meter,
                                          const CMeterDef& displayedMeter)
{
    PrepareToModify(undo);
    m_meter = meter;
    m_displayedMeter = displayedMeter;
}

void CEngraveAdjustmentBarline::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    m_position.Serialize(ar);
    ar.Ref(m_next);
    m_meter.Serialize(ar);
    m_displayedMeter.Serialize(ar);
}
}

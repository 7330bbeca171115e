#include "engine/engrave/marks/EngraveDynamicMark.h"

#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveDynamicMark, CTrackMeasureSliceEngrave, 513)

CEngraveDynamicMark::CEngraveDynamicMark(CUndoManager* undo, CTrackMeasureSlice* slice)
    : CTrackMeasureSliceEngrave(undo)
{
    JoinSlice(undo, slice);
}

void CEngraveDynamicMark::SetType(CUndoManager* undo, int type)
{
    PrepareToModify(undo);
    m_type = type;
}

void CEngraveDynamicMark::SetPlacement(CUndoManager* undo, int placement)
{
    PrepareToModify(undo);
    m_placement = placement;
}

void CEngraveDynamicMark::SetOffsets(CUndoManager* undo, int x, int y)
{
    PrepareToModify(undo);
    m_xOffset = x;
    m_yOffset = y;
}

void CEngraveDynamicMark::Serialize(CArchive& ar)
{
    CTrackMeasureSliceEngrave::Serialize(ar);
    ar.Int16(m_type);
    ar.UInt16(m_placement);
    ar.Int16(m_xOffset);
    ar.Int16(m_yOffset);
}
}

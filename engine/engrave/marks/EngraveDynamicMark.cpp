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

CEngraveDynamicMark* CEngraveDynamicMark::CloneToSlice(CUndoManager* undo,
                                                       CTrackMeasureSlice* slice)
{
    auto* clone = new CEngraveDynamicMark(undo, slice);
    clone->m_type = m_type;
    clone->m_placement = m_placement;
    clone->m_xOffset = m_xOffset;
    clone->m_yOffset = m_yOffset;
    return clone;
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

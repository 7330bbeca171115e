#include "engine/engrave/marks/EngraveShape.h"

#include "engine/model/tracks/Track.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveShape, CEngraveSpanningObject, 513)

CEngraveShape::CEngraveShape(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                             int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

void CEngraveShape::SetShapeKind(CUndoManager* undo, int kind)
{
    if (kind == m_kind)
        return;
    InvalidateSpan(undo);
    m_kind = kind;
}

void CEngraveShape::SetVerticalAnchor(CUndoManager* undo, int layer)
{
    if (layer == m_verticalAnchor)
        return;
    InvalidateSpan(undo);
    m_verticalAnchor = layer;
}

void CEngraveShape::Serialize(CArchive& ar)
{
    CEngraveSpanningObject::Serialize(ar);
    ar.UInt8(m_kind);
    ar.UInt8(m_verticalAnchor);
}
}

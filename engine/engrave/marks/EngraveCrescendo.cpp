#include "engine/engrave/marks/EngraveCrescendo.h"

#include "engine/model/tracks/Track.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveCrescendo, CEngraveSpanningObject, 513)

CEngraveCrescendo::CEngraveCrescendo(CUndoManager* undo, CTrackMeasure* measure,
                                     const CSlice& start, int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

void CEngraveCrescendo::SetKind(CUndoManager* undo, int kind)
{
    InvalidateSpan(undo);
    m_kind = kind;
}

void CEngraveCrescendo::SetOpenWidth(CUndoManager* undo, int width)
{
    InvalidateSpan(undo);
    m_openWidth = width;
}

bool CEngraveCrescendo::NormalizeDirection(CUndoManager* undo)
{
    if (!CEngraveSpanningObject::NormalizeDirection(undo))
        return false;
    m_kind = m_kind == Crescendo ? Diminuendo : Crescendo;
    return true;
}

void CEngraveCrescendo::Serialize(CArchive& ar)
{
    CEngraveSpanningObject::Serialize(ar);
    ar.UInt8(m_kind);
    ar.Int16(m_openWidth);
}
}

#include "engine/engrave/marks/EngraveShape.h"

#include "engine/model/Track.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveShape, CEngraveSpanningObject, 513)

CEngraveShape::CEngraveShape(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                             int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

CEngraveShape::CEngraveShape(CUndoManager* undo, const CEngraveShape& source, CTrack& track,
                             int tickOffset)
    : CEngraveSpanningObject(undo, source, track, tickOffset), m_kind(source.m_kind)
{
    Join(undo);
}

CEngraveShape* CEngraveShape::CloneToTrack(CUndoManager* undo, CTrack& track, int tickOffset)
{
    return new CEngraveShape(undo, *this, track, tickOffset);
}

void CEngraveShape::SetShapeKind(CUndoManager* undo, int kind)
{
    InvalidateSpan(undo);
    m_kind = kind;
}

void CEngraveShape::SetVerticalAnchor(CUndoManager* undo, int layer)
{
    InvalidateSpan(undo);
    m_verticalAnchor = layer;
}

CEngraveShape* CTrackMeasure::AddEngraveShape(CUndoManager* undo, const CSlice& position,
                                              int startHeight)
{
    auto* span = new CEngraveShape(undo, this, position, 0);
    span->SetStartHeight(undo, startHeight);
    return span;
}

CEngraveShape* CTrack::AddEngraveShape(CUndoManager* undo, int index, const CSlice& position,
                                       int startHeight)
{
    CTrackMeasure* measure = GetTrackMeasure(index);
    return measure ? measure->AddEngraveShape(undo, position, startHeight) : nullptr;
}

void CEngraveShape::Serialize(CArchive& ar)
{
    CEngraveSpanningObject::Serialize(ar);
    ar.UInt8(m_kind);
    ar.UInt8(m_verticalAnchor);
}
}

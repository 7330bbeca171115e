#include "engine/engrave/marks/EngraveCrescendo.h"

#include "engine/model/Track.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngraveCrescendo, CEngraveSpanningObject, 513)

CEngraveCrescendo::CEngraveCrescendo(CUndoManager* undo, CTrackMeasure* measure,
                                     const CSlice& start, int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

CEngraveCrescendo::CEngraveCrescendo(CUndoManager* undo, const CEngraveCrescendo& source,
                                     CTrack& track, int tickOffset)
    : CEngraveSpanningObject(undo, source, track, tickOffset), m_kind(source.m_kind),
      m_openWidth(source.m_openWidth)
{
    Join(undo);
}

CEngraveCrescendo* CEngraveCrescendo::CloneToTrack(CUndoManager* undo, CTrack& track,
                                                   int tickOffset)
{
    return new CEngraveCrescendo(undo, *this, track, tickOffset);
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

CEngraveCrescendo* CTrackMeasure::AddEngraveCrescendo(CUndoManager* undo, const CSlice& position,
                                                      int startHeight)
{
    auto* span = new CEngraveCrescendo(undo, this, position, 0);
    span->SetStartHeight(undo, startHeight);
    return span;
}

CEngraveCrescendo* CTrack::AddEngraveCrescendo(CUndoManager* undo, int index,
                                               const CSlice& position, int startHeight)
{
    CTrackMeasure* measure = GetTrackMeasure(index);
    return measure ? measure->AddEngraveCrescendo(undo, position, startHeight) : nullptr;
}

void CEngraveCrescendo::Serialize(CArchive& ar)
{
    CEngraveSpanningObject::Serialize(ar);
    ar.UInt8(m_kind);
    ar.Int16(m_openWidth);
}
}

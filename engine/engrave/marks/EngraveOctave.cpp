#include "engine/engrave/marks/EngraveOctave.h"

#include "engine/model/Track.h"
#include "platform/core/Archive.h"

#include <iterator>

namespace NE {
PERSISTENT_CLASS(CEngraveOctave, CEngraveSpanningObject, 513)

CEngraveOctave::CEngraveOctave(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                               int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

CEngraveOctave::CEngraveOctave(CUndoManager* undo, const CEngraveOctave& source, CTrack& track,
                               int tickOffset)
    : CEngraveSpanningObject(undo, source, track, tickOffset), m_kind(source.m_kind)
{
    Join(undo);
}

CEngraveOctave* CEngraveOctave::CloneToTrack(CUndoManager* undo, CTrack& track, int tickOffset)
{
    return new CEngraveOctave(undo, *this, track, tickOffset);
}

void CEngraveOctave::SetOctaveKind(CUndoManager* undo, int kind)
{
    InvalidateSpan(undo);
    m_kind = kind;
}

int CEngraveOctave::GetWrittenPitchShift() const
{
    constexpr int Shifts[] = { -12, 12, -24 };
    return m_kind < std::size(Shifts) ? Shifts[m_kind] : 0;
}

CEngraveOctave* CTrackMeasure::AddEngraveOctave(CUndoManager* undo, const CSlice& position,
                                                int startHeight)
{
    auto* span = new CEngraveOctave(undo, this, position, 0);
    span->SetStartHeight(undo, startHeight);
    return span;
}

CEngraveOctave* CTrack::AddEngraveOctave(CUndoManager* undo, int index, const CSlice& position,
                                         int startHeight)
{
    CTrackMeasure* measure = GetTrackMeasure(index);
    return measure ? measure->AddEngraveOctave(undo, position, startHeight) : nullptr;
}

void CEngraveOctave::Serialize(CArchive& ar)
{
    CEngraveSpanningObject::Serialize(ar);
    ar.UInt16(m_kind);
}
}

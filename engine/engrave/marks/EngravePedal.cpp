#include "engine/engrave/marks/EngravePedal.h"

#include "engine/model/Track.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngravePedal, CEngraveSpanningObject, 513)

CEngravePedal::CEngravePedal(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                             int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

CEngravePedal::CEngravePedal(CUndoManager* undo, const CEngravePedal& source, CTrack& track,
                             int tickOffset)
    : CEngraveSpanningObject(undo, source, track, tickOffset), m_style(source.m_style)
{
    Join(undo);
}

CEngravePedal* CEngravePedal::CloneToTrack(CUndoManager* undo, CTrack& track, int tickOffset)
{
    return new CEngravePedal(undo, *this, track, tickOffset);
}

void CEngravePedal::SetPedalStyle(CUndoManager* undo, int style)
{
    InvalidateSpan(undo);
    m_style = style;
}

CEngravePedal* CTrackMeasure::GetEngravePedal(const CSlice& position, CUndoManager* undo,
                                              bool create)
{
    auto* pedal = static_cast<CEngravePedal*>(
        FindNearestSpanningEngraveAt(CEngravePedal::Class, position, 0));
    return pedal || !create ? pedal : new CEngravePedal(undo, this, position, 0);
}

CEngravePedal* CTrack::GetEngravePedal(int index, const CSlice& position, CUndoManager* undo,
                                       bool create)
{
    CTrackMeasure* measure = create ? GetTrackMeasure(index) : FindTrackMeasure(index);
    return measure ? measure->GetEngravePedal(position, undo, create) : nullptr;
}

void CEngravePedal::Serialize(CArchive& ar)
{
    CEngraveSpanningObject::Serialize(ar);
    if (ar.From(487))
        ar.UInt16(m_style);
}
}

#include "engine/engrave/marks/EngravePedal.h"

#include "engine/model/tracks/Track.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CEngravePedal, CEngraveSpanningObject, 513)

CEngravePedal::CEngravePedal(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                             int startOffset)
    : CEngraveSpanningObject(undo, measure, start, startOffset)
{
    Join(undo);
}

void CEngravePedal::SetPedalStyle(CUndoManager* undo, int style)
{
    InvalidateSpan(undo);
    m_style = style;
}

CEngravePedal* GetEngravePedal(CTrack& track, const CLocation& location, CUndoManager* undo,
                               bool create)
{
    CTrackMeasure* measure = track.GetTrackMeasure(location.measure);
    auto* pedal = measure ? static_cast<CEngravePedal*>(measure->FindNearestSpanningEngraveAt(
                                CEngravePedal::Class, location.slice, 0))
                          : nullptr;
    return pedal || !measure || !create ? pedal
                                        : new CEngravePedal(undo, measure, location.slice, 0);
}

void CEngravePedal::Serialize(CArchive& ar)
{
    CEngraveSpanningObject::Serialize(ar);
    if (ar.From(487))
        ar.UInt16(m_style);
}
}

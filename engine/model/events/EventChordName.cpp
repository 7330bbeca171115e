#include "engine/model/events/EventChordName.h"

#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "platform/core/Archive.h"

namespace NE {

PERSISTENT_CLASS(CEventChordName, CEvent, 513)

CEventChordName::CEventChordName(CUndoManager* undo, CEventStream* stream, int tick,
                                 std::string text, InsertHint hint)
    : CEvent(undo, tick), m_text(std::move(text))
{
    Insert(undo, stream, hint);
}

void CEventChordName::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    ar.Text(m_text);
}

CEvent* CEventChordName::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventChordName(undo, stream, GetTick() + offset, m_text);
}

bool CEventChordName::IsDuplicateOf(const CEvent& other) const
{
    return other.IsChordName() && static_cast<const CEventChordName&>(other).m_text == m_text;
}

void ConvertChordNameEventsToChordNames(CTrack& track, CUndoManager* undo)
{
    for (auto* event = track.GetEventStream()->GetFirstOf<CEventChordName>(); event;) {
        auto* const next = event->GetNextOf<CEventChordName>();
        const CLocation location = track.GetConductor()->TicksToLocation(event->GetTick());
        if (CTrackMeasureSlice* slice = track.MakeSlice(undo, location))
            slice->MakeMark<CEngraveChordName>(undo)->SetText(undo, event->GetText());
        event->Delete(undo);
        event = next;
    }
}

}

#include "engine/model/events/Event.h"

#include "engine/engrave/marks/Engrave.h"
#include "engine/model/EditSong.h"
#include "engine/model/EngineHost.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventType.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {

PERSISTENT_CLASS(CEvent, CUndoObj, 513)
PERSISTENT_CLASS(CEventOneToManyEngrave, CEvent, 513)

namespace {
constexpr char Source[] = "Event";

// A MIDI file has 28 bits for the time from one event to the next.
int LimitLoadedTick(int tick) { return std::clamp(tick, 0, (1 << 28) - 1); }
}

void CEvent::Serialize(CArchive& ar)
{
    ar.Ref(m_stream);
    ar.Int32(m_tick);
    if (ar.IsLoading())
        m_tick = LimitLoadedTick(m_tick);
}

void CEvent::Insert(CUndoManager* undo, CEventStream* stream, InsertHint hint)
{
    if (stream)
        stream->InsertEvent(undo, this, hint);
    GetEngineHost().NotifyEventChanged(*this, true);
}

void CEvent::OnUndoStateChange(UndoneTo state)
{
    if (state != UndoneTo::Changed)
        GetEngineHost().NotifyEventChanged(*this, state == UndoneTo::Exists);
}

CTrack* CEvent::GetTrack() const { return m_stream ? m_stream->GetTrack() : nullptr; }

CEvent* CEvent::GetNextEventOfClass(const CRuntimeClass& eventClass) const
{
    CEvent* event = m_next;
    while (event && !event->IsKindOf(eventClass))
        event = event->m_next;
    return event;
}

bool CEvent::IsBefore(const CEvent& other) const
{
    if (m_tick != other.m_tick)
        return m_tick < other.m_tick;
    for (const CEvent* event = m_next; event && event->m_tick == m_tick; event = event->m_next) {
        if (event == &other)
            return true;
    }
    return false;
}

// ---- Moving and deleting ------------------------------------------------------------------------
CEvent* CEvent::SetTime(CUndoManager* undo, int tick, bool reorder)
{
    CEvent* const next = m_next;
    RecordChange(undo);
    if (!reorder) {
        m_tick = tick;
        return next;
    }
    ENGINE_ASSERT(m_stream, Source);
    const bool inPlace =
        (!m_previous || m_previous->m_tick <= tick) && (!next || next->m_tick >= tick);
    if (inPlace) {
        m_tick = tick;
        ++m_stream->m_revision;
    } else {
        MoveToNear(undo, tick, next);
    }
    return next;
}

void CEvent::MoveToNear(CUndoManager* undo, int tick, CEvent* start)
{
    ENGINE_ASSERT(m_stream, Source);
    CEventStream* const stream = m_stream;
    if (start == this)
        start = m_next;
    RecordChange(undo);
    stream->RemoveEvent(undo, this);
    m_tick = tick;
    stream->InsertNear(undo, this, start);
}

void CEvent::ScaleTime(CUndoManager* undo, int divisor, int multiplier)
{
    RecordChange(undo);
    m_tick = static_cast<int>(std::int64_t{ m_tick } * multiplier / divisor);
}

CEvent* CEvent::CopyTo(CUndoManager*, CEventStream*, int) const { ENGINE_FAIL(Source); }

void CEvent::WriteToMidiFile(CMidiFile&, int) { ENGINE_FAIL(Source); }

void CEvent::Delete(CUndoManager* undo)
{
    if (m_stream)
        m_stream->RemoveEvent(undo, this);
    GetEngineHost().NotifyEventChanged(*this, false);
    DeleteUndoable(undo);
}

void CEvent::DeleteWithoutUnlink(CUndoManager* undo)
{
    RecordChange(undo);
    m_stream = nullptr;
    GetEngineHost().NotifyEventChanged(*this, false);
    DeleteUndoable(undo);
}

// ---- The event list -----------------------------------------------------------------------------
std::string CEvent::FormatLocation(int tick) const
{
    const CTrack* track = GetTrack();
    const CConductor* conductor = track ? track->GetConductor() : nullptr;
    return conductor ? conductor->FormatLocation(conductor->TicksToLocation(tick), "%i / %i / %i")
                     : std::string();
}

std::optional<std::string> CEvent::GetListCellText(int column, NumberMode) const
{
    switch (column) {
    case 1: {
        const CTrack* track = GetTrack();
        return !track ? std::string() : track->IsConductor() ? "Conductor" : track->GetName();
    }
    case 2: return std::string();
    case 3: return FormatLocation(GetTime());
    case 4: return std::string(GetRuntimeClass().name);
    default: return {};
    }
}

std::optional<std::string> CEvent::GetValueChoices(int column, NumberMode) const
{
    return column == 4 ? std::optional(GetEventTypeListText()) : std::nullopt;
}

bool CEvent::EditSong(CSong& song, const std::string& name, std::string& error,
                      const std::function<bool()>& edit)
{
    const auto refusal = NE::EditSong(song, name, [&](CUndoManager*) {
        if (!edit())
            ThrowNotationException();
    });
    if (refusal && error.empty())
        error = *refusal;
    return !refusal;
}

bool CEvent::EditTime(CSong& song, CUndoManager* undo, const std::string& text, std::string& error)
{
    const CConductor& conductor = *song.GetConductor();
    const std::optional<CLocation> location = conductor.ParseLocation(text);
    if (!location) {
        error = CConductor::LocationFormatError;
        return false;
    }
    if (*location > conductor.GetEndLocation()) {
        error = "Cannot move event past end of song.";
        return false;
    }
    const int tick = conductor.LocationToTicks(*location);
    if (IsNoteOn() && tick >= static_cast<CEventNoteOn*>(this)->GetEndTime()) {
        error = "Cannot move start of note past end of note.";
        return false;
    }
    return EditSong(song, "Move Event", error, [&] {
        SetTime(undo, tick);
        return true;
    });
}

bool CEvent::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode,
                          const std::string& text, std::string& error)
{
    if (column == 3)
        return EditTime(song, undo, text, error);
    if (column != 4)
        return false;
    return text.empty() || EditSong(song, "Change Type to " + text, error, [&] {
               return ChangeEventTypeByName(undo, this, text, error) != nullptr;
           });
}

// ---- Events that are shown by engraved objects --------------------------------------------------
void CEventOneToManyEngrave::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    int tick = GetTick();
    ar.Int32(tick); // stored twice; this one counts
    ar.Ref(m_firstEngrave);
    if (ar.IsLoading())
        SetTime(nullptr, LimitLoadedTick(tick), false);
}

void CEventOneToManyEngrave::Delete(CUndoManager* undo)
{
    DeleteEngraves(undo);
    CEvent::Delete(undo);
}

void CEventOneToManyEngrave::DeleteEngraves(CUndoManager* undo)
{
    while (CEngraveManyToOneEvent* engrave = m_firstEngrave) {
        engrave->DetachFromEvent(undo, false);
        engrave->Delete(undo);
    }
}

void CEventOneToManyEngrave::DetachEngraves(CUndoManager* undo)
{
    while (m_firstEngrave)
        m_firstEngrave->DetachFromEvent(undo, false);
}

}

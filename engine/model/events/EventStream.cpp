#include "engine/model/events/EventStream.h"

#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/events/EventContinuous.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <cstdlib>

namespace NE {

PERSISTENT_CLASS(CEventStream, CUndoObj, 513)

namespace {

constexpr char Source[] = "Evntstrm";
constexpr int OldestSchema = 401;

[[noreturn]] void RefuseFile()
{
    throw CArchiveException(CArchiveException::BadData, "events of a track");
}
}

// Events cannot outlive their stream. Undo keeps both, or neither.
CEventStream::~CEventStream() = default;

void CEventStream::OnUndoableDelete(CUndoManager* undo) { DeleteAllEvents(undo); }

void CEventStream::OnUndoStateChange(UndoneTo)
{
    m_found = nullptr;
    ++m_revision;
}

// ---- In files -----------------------------------------------------------------------------------
void CEventStream::Serialize(CArchive& ar)
{
    if (ar.IsLoading() && ar.ObjectSchema() < OldestSchema)
        throw CArchiveException(CArchiveException::BadSchema, "events of a track");
    CEvent* first = m_first;
    CEvent* last = m_last;
    ar.Ref(m_track);
    ar.Ref(first);
    ar.Ref(last);

    std::int32_t count = 0;
    for (CEvent* event = m_first; event; event = event->m_next)
        ++count;
    ar.Int32(count);
    if (ar.IsStoring()) {
        for (CEvent* event = m_first; event; event = event->m_next)
            ar.Ref(event);
        return;
    }

    // The events may be half read, so this touches nothing but their links.
    for (; count > 0; --count) {
        CEvent* event = nullptr;
        ar.Ref(event);
        if (!event || event->m_next || event->m_previous || event == m_last)
            RefuseFile();
        event->m_previous = m_last;
        (m_last ? m_last->m_next : m_first) = event;
        m_last = event;
    }
}

// Looking up and editing rely on the order, which a damaged file may lack.
void CEventStream::PutInOrder()
{
    const auto isEarlier = [](const CEvent* a, const CEvent* b) { return a->m_tick < b->m_tick; };
    std::vector<CEvent*> events;
    for (CEvent* event = m_first; event; event = event->m_next)
        events.push_back(event);
    if (std::ranges::is_sorted(events, isEarlier))
        return;
    std::ranges::stable_sort(events, isEarlier);
    m_first = m_last = nullptr;
    for (CEvent* event : events) {
        event->m_previous = m_last;
        event->m_next = nullptr;
        (m_last ? m_last->m_next : m_first) = event;
        m_last = event;
    }
}

void CEventStream::FinishLoading()
{
    PutInOrder();
    for (CEvent* event = m_first; event; event = event->m_next) {
        if (event->m_stream != this)
            RefuseFile();
        if (auto* on = As<CEventNoteOn>(event)) {
            CEngraveNote::CheckLoadedPieces(*on);
            if (on->GetNoteOff() && on->GetNoteOff()->GetNoteOn() != on)
                on->SetNoteOff(nullptr);
        } else if (auto* off = As<CEventNoteOff>(event)) {
            if (off->GetNoteOn() && off->GetNoteOn()->GetNoteOff() != off)
                off->SetNoteOn(nullptr);
        } else if (auto* sound = As<CEventInstrumentSoundChange>(event)) {
            if (sound->GetEngrave() && sound->GetEngrave()->GetEvent() != sound)
                RefuseFile();
        }
    }
}

// ---- Looking up ---------------------------------------------------------------------------------
CEvent* CEventStream::FindAt(int tick) const
{
    if (!m_first)
        return nullptr;
    auto distance = [tick](const CEvent* event) {
        return std::llabs(std::int64_t{ event->m_tick } - tick);
    };
    CEvent* event = distance(m_first) < distance(m_last) ? m_first : m_last;
    // Also when it is as near: thousands of events may have one tick.
    if (m_found && distance(m_found) <= distance(event))
        event = m_found;

    while (event->m_tick < tick && event->m_next)
        event = event->m_next;
    while (event->m_previous && event->m_previous->m_tick >= tick)
        event = event->m_previous;
    m_found = event;
    return event->m_tick >= tick ? event : nullptr;
}

CEvent* CEventStream::GetFirstEventOfClass(const CRuntimeClass& eventClass) const
{
    return !m_first || m_first->IsKindOf(eventClass) ? m_first
                                                     : m_first->GetNextEventOfClass(eventClass);
}

CEvent* CEventStream::FindEventOfClassFrom(const CRuntimeClass& eventClass, int tick,
                                           CEvent* start) const
{
    CEvent* event = start && start->m_tick >= tick ? start : FindAt(tick);
    return !event || event->IsKindOf(eventClass) ? event : event->GetNextEventOfClass(eventClass);
}

CEvent* CEventStream::FindLastContinuousEventAtOrBefore(const CRuntimeClass& eventClass,
                                                        int subtype, int tick) const
{
    CEvent* after = FindAt(tick + 1);
    for (CEvent* event = after ? after->m_previous : m_last; event; event = event->m_previous) {
        if (event->IsExactly(eventClass) &&
            static_cast<CEventContinuous*>(event)->GetSubtype() == subtype)
            return event;
    }
    return nullptr;
}

// ---- Linking ------------------------------------------------------------------------------------
void CEventStream::Link(CUndoManager* undo, CEvent* event, CEvent* previous, CEvent* next)
{
    for (CEvent* neighbour : { previous, next }) {
        if (neighbour)
            neighbour->RecordChange(undo);
    }
    event->m_stream = this;
    event->m_previous = previous;
    event->m_next = next;
    (previous ? previous->m_next : m_first) = event;
    (next ? next->m_previous : m_last) = event;
    m_found = event;
    ++m_revision;
}

namespace {

// At one tick stand first the events that are no notes, then the ends of notes, then their
// beginnings: a repeated note must end before it begins again. Is the event to stand behind the
// other one?
bool StandsBehind(const CEvent& event, const CEvent& other, bool forward)
{
    if (!event.IsNoteEvent()) // searched from the first, it leads; from the last, it comes after
                              // its like
        return !forward && !other.IsNoteEvent();
    if (event.IsNoteOn() || !other.IsNoteOn())
        return true;
    const CEventNoteOn* own = static_cast<const CEventNoteOff&>(event).GetNoteOn();
    return own && own->GetTick() == event.GetTick();
}

}

// The search begins near the place, wherever that is.
void CEventStream::InsertEvent(CUndoManager* undo, CEvent* event, InsertHint hint)
{
    const int tick = event->m_tick;
    if (hint == SearchFromFirst) {
        CEvent* start = FindAt(tick);
        InsertOrdered(undo, event, start ? start : m_last, true);
    } else {
        CEvent* after = tick == INT32_MAX ? nullptr : FindAt(tick + 1);
        InsertOrdered(undo, event, after ? after : m_last, false);
    }
}

void CEventStream::InsertNear(CUndoManager* undo, CEvent* event, CEvent* start)
{
    // Notes follow all others of their tick.
    while (start && event->IsNoteEvent() && start->m_tick == event->m_tick && start->m_next &&
           start->m_next->m_tick == event->m_tick)
        start = start->m_next;
    if (start)
        InsertOrdered(undo, event, start, start->m_tick < event->m_tick);
    else
        InsertEvent(undo, event, SearchFromLast);
}

void CEventStream::InsertOrdered(CUndoManager* undo, CEvent* event, CEvent* start, bool forward)
{
    ENGINE_ASSERT(!event->m_next && !event->m_previous && event != m_first, Source);
    ENGINE_ASSERT(!event->m_stream || event->m_stream == this, Source);
    RecordChange(undo);
    event->RecordChange(undo);

    const int tick = event->m_tick;
    CEvent* at = m_first ? start : nullptr;
    if (forward) {
        while (at && at->m_tick < tick)
            at = at->m_next;
        while (at && at->m_tick == tick && StandsBehind(*event, *at, true))
            at = at->m_next;
        Link(undo, event, at ? at->m_previous : m_last, at);
    } else {
        while (at && at->m_tick > tick)
            at = at->m_previous;
        while (at && at->m_tick == tick && !StandsBehind(*event, *at, false))
            at = at->m_previous;
        Link(undo, event, at, at ? at->m_next : m_first);
    }
}

void CEventStream::RemoveEvent(CUndoManager* undo, CEvent* event)
{
    ENGINE_ASSERT(event->m_stream == this, Source);
    CEvent* const previous = event->m_previous;
    CEvent* const next = event->m_next;
    RecordChange(undo);
    for (CEvent* changed : { event, previous, next }) {
        if (changed)
            changed->RecordChange(undo);
    }
    (previous ? previous->m_next : m_first) = next;
    (next ? next->m_previous : m_last) = previous;
    event->m_stream = nullptr;
    event->m_previous = event->m_next = nullptr;
    if (m_found == event)
        m_found = next ? next : previous;
    ++m_revision;
}

void CEventStream::DeleteAllEvents(CUndoManager* undo, bool keepEngraves)
{
    RecordChange(undo);
    CEvent* event = m_first;
    m_first = m_last = m_found = nullptr;
    ++m_revision;
    while (event) {
        CEvent* const next = event->m_next;
        if (!keepEngraves)
            event->DetachEngraves(undo);
        event->DeleteWithoutUnlink(undo);
        event = next;
    }
}

}

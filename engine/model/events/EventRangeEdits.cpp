#include "Undo/src/UndoManager.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventProgramChange.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/StartControllers.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <array>
#include <map>
#include <unordered_set>

// The edits of a stream that concern many events at once.

namespace NE {
namespace {

constexpr char Source[] = "Evntstrm";
constexpr int ShortestNote = 15;

CEvent* CopyEvent(CUndoManager* undo, const CEvent& event, CEventStream* to, int offset,
                  EventCopyMap& copies)
{
    CEvent* copy = event.CopyTo(undo, to, offset);
    if (event.HasLinksToRemap())
        copies[&event] = copy;
    return copy;
}

// Joins the copies of a note as the note itself is joined.
void PairCopies(CUndoManager* undo, const CEventNoteOn& source, const EventCopyMap& copies)
{
    auto copyOf = [&copies](const CEvent* event) {
        const auto found = copies.find(event);
        return found == copies.end() ? nullptr : found->second;
    };
    CEvent* const onCopy = copyOf(&source);
    CEvent* const offCopy = source.GetNoteOff() ? copyOf(source.GetNoteOff()) : nullptr;
    if (!onCopy || !offCopy)
        return;
    auto* on = As<CEventNoteOn>(onCopy);
    auto* off = As<CEventNoteOff>(offCopy);
    ENGINE_ASSERT(on && off && !on->GetNoteOff() && !off->GetNoteOn(), Source);
    on->RecordChange(undo);
    off->RecordChange(undo);
    on->LinkNoteOff(off);
}

// A setting takes the place of the one that was there at the same time.
void DeleteSuperseded(CUndoManager* undo, const CEventStream& stream,
                      const std::vector<CEvent*>& copies)
{
    const std::unordered_set<const CEvent*> copied(copies.begin(), copies.end());
    std::vector<CEvent*> superseded;
    for (auto copy = copies.begin(); copy != copies.end();) {
        const int tick = (*copy)->GetTick();
        const auto next =
            std::find_if(copy, copies.end(), [tick](auto* c) { return c->GetTick() != tick; });
        for (CEvent* event = stream.FindAt(tick); event && event->GetTick() == tick;
             event = event->GetNext()) {
            if (event->IsStateEvent() && !copied.contains(event) &&
                std::any_of(copy, next, [event](auto* c) { return c->Supersedes(*event); }))
                superseded.push_back(event);
        }
        copy = next;
    }
    for (CEvent* event : superseded)
        event->Delete(undo);
}

}

// ---- Copying ------------------------------------------------------------------------------------
void CEventStream::ReplaceWithCopyOf(CUndoManager* undo, const CEventStream& source, bool skipNotes,
                                     EventCopyMap* copies)
{
    ENGINE_ASSERT(&source != this, Source);
    EventCopyMap own;
    EventCopyMap& map = copies ? *copies : own;
    DeleteAllEvents(undo, true);
    for (const CEvent* event = source.m_first; event; event = event->m_next) {
        if (!skipNotes || !event->IsNoteEvent())
            CopyEvent(undo, *event, this, 0, map);
    }
    for (const CEvent* event = source.m_first; event && !skipNotes; event = event->m_next) {
        if (event->IsNoteOn())
            PairCopies(undo, static_cast<const CEventNoteOn&>(*event), map);
    }
}

// Notes are copied when they lie in the range as a whole.
void CEventStream::CopyEventsInRange(CUndoManager* undo, const CEventStream& source, bool skipNotes,
                                     int firstTick, int endTick, int destinationTick,
                                     EventCopyMap* copies)
{
    // The source may be this very stream: choose first, then copy.
    std::vector<const CEvent*> chosen;
    std::vector<const CEventNoteOn*> notes;
    for (const CEvent* event = source.FindAt(firstTick); event && event->m_tick <= endTick;
         event = event->m_next) {
        if (const auto* off = As<CEventNoteOff>(event)) {
            // A note may end where the range does.
            const CEventNoteOn* on = off->GetNoteOn();
            if (!skipNotes && on && on->GetTick() >= firstTick && on->GetTick() < endTick)
                chosen.push_back(event);
        } else if (event->m_tick == endTick) {
            continue;
        } else if (const auto* on = As<CEventNoteOn>(event)) {
            if (!skipNotes && on->GetNoteOff() && on->GetNoteOff()->GetTick() <= endTick) {
                chosen.push_back(event);
                notes.push_back(on);
            }
        } else if (!event->IsCopiedWithNotation()) {
            chosen.push_back(event);
        }
    }

    EventCopyMap own;
    EventCopyMap& map = copies ? *copies : own;
    std::vector<CEvent*> copied;
    for (const CEvent* event : chosen)
        copied.push_back(CopyEvent(undo, *event, this, destinationTick - firstTick, map));
    for (const CEventNoteOn* on : notes)
        PairCopies(undo, *on, map);
    DeleteSuperseded(undo, *this, copied);
}

CEvent* CEventStream::CopyLaneEvent(CUndoManager* undo, const CEvent& event, int tick,
                                    const int* value)
{
    const auto& source = static_cast<const CEventContinuous&>(event);
    CEventContinuous* copy = source.CopyReplacing(undo, this, tick - event.m_tick);
    if (value)
        copy->SetValue(undo, *value);
    return copy;
}

void CEventStream::CopyContinuousRange(CUndoManager* undo, const CRuntimeClass& eventClass,
                                       int subtype, const CEventStream& source, const LaneCopy& how)
{
    if (m_track && eventClass == CEventControlChange::Class)
        EnsureStartController(*m_track, undo, subtype);
    const ContinuousRange range =
        GetContinuousValueRange(eventClass, subtype, m_track ? m_track->GetSong() : nullptr);
    const bool scaling = how.scale || how.offsetSteps;
    auto scaled = [&](int value) {
        if (!scaling)
            return value;
        if (range.isSwitch)
            return how.scale > 0 || how.offsetSteps > 0 ? 127 : 0;
        const int offset =
            range.keepsNeutral && value == range.neutral ? 0 : how.offsetSteps * range.step;
        const std::int64_t distance =
            std::int64_t{ value - range.neutral } * (100 + how.scale) / 100;
        return static_cast<int>(std::clamp<std::int64_t>(range.neutral + distance + offset,
                                                         range.minimum, range.maximum));
    };

    const CEvent* earlier =
        source.FindLastContinuousEventAtOrBefore(eventClass, subtype, how.firstTick - 1);
    const int before =
        earlier ? static_cast<const CEventContinuous*>(earlier)->GetValue() : range.defaultValue;
    std::vector<const CEventContinuous*> events;
    for (const CEvent* event = source.FindAt(how.firstTick); event && event->m_tick <= how.lastTick;
         event = event->m_next) {
        if (event->IsExactly(eventClass) &&
            static_cast<const CEventContinuous*>(event)->GetSubtype() == subtype)
            events.push_back(static_cast<const CEventContinuous*>(event));
    }

    int last = range.defaultValue;
    bool addStart = how.addStart;
    for (const CEventContinuous* event : events) {
        last = event->GetValue();
        const int distance = event->GetTick() - how.firstTick;
        if (addStart && distance > 0) {
            const int value = scaled(before);
            CopyLaneEvent(undo, *event, how.destinationTick, &value);
        }
        addStart = false;
        int tick = how.destinationTick + distance;
        if (how.destinationEnd)
            tick += static_cast<int>(std::int64_t{ distance } * how.stretch / 100);
        if (tick >= how.destinationTick && (!how.destinationEnd || tick < how.destinationEnd)) {
            const int value = scaled(event->GetValue());
            CopyLaneEvent(undo, *event, tick, scaling ? &value : nullptr);
        }
    }
    if (addStart)
        CEventContinuous::CreateContinuousEvent(undo, eventClass, subtype, this,
                                                how.destinationTick, before, true);
    if (how.destinationEnd && !range.keepsNeutral)
        CEventContinuous::CreateContinuousEvent(undo, eventClass, subtype, this, how.destinationEnd,
                                                last, true);
}

// ---- Shifting -----------------------------------------------------------------------------------

// "This event and all that follow are later by so many ticks." Undone and redone in place: it
// stands between two seals, so it finds the list as it left it.
class CShiftStep : public CUndoData
{
public:
    CShiftStep(CEvent* first, int delta) : m_first(first), m_delta(delta) {}

    void Apply(CUndoObj&) override { Shift(-m_delta); }
    void Shift(int delta)
    {
        m_delta = delta;
        for (CEvent* event = m_first; event; event = event->m_next)
            event->m_tick += delta;
    }

private:
    CEvent* m_first;
    int m_delta;
};

void CEventStream::ShiftEvents(CUndoManager* undo, int fromTick, int delta, bool skipNotes)
{
    CEvent* const first = delta ? FindAt(fromTick) : nullptr;
    if (!first)
        return;
    const int newTick = first->m_tick + delta;
    const bool keepsOrder = !first->m_previous || first->m_previous->m_tick <= newTick;

    if (skipNotes || !keepsOrder) {
        std::vector<CEvent*> moving;
        for (CEvent* event = first; event; event = event->m_next) {
            if (!skipNotes || !event->IsNoteEvent())
                moving.push_back(event);
        }
        if (delta > 0)
            std::reverse(moving.begin(), moving.end());
        for (CEvent* event : moving)
            event->MoveTo(undo, event->m_tick + delta);
        return;
    }

    if (undo)
        undo->Seal();
    auto step = std::make_unique<CShiftStep>(first, delta);
    step->Shift(delta);
    RecordStep(undo, std::move(step));
    if (undo)
        undo->Seal();
    ++m_revision;

    // Notes that stayed may end where events now arrive that belong before them.
    if (first->m_previous && first->m_previous->m_tick == newTick) {
        std::vector<CEvent*> arrived;
        for (CEvent* event = first; event && event->m_tick == newTick; event = event->m_next) {
            if (!event->IsNoteEvent())
                arrived.push_back(event);
        }
        for (CEvent* event : arrived)
            event->MoveToNear(undo, newTick, event->m_previous);
    }
}

void CEventStream::MoveStateEventsToStart(CUndoManager* undo, int tick)
{
    std::vector<CEvent*> moving;
    for (CEvent* event = FindAt(tick); event && event->m_tick == tick; event = event->m_next) {
        if (event->IsStateEvent())
            moving.push_back(event);
    }
    for (CEvent* event : moving)
        event->MoveToNear(undo, 0, m_first);
}

void CEventStream::MoveStartStateEventsTo(CUndoManager* undo, int tick)
{
    std::vector<CEvent*> moving;
    for (CEvent* event = m_first; event && event->m_tick <= 0; event = event->m_next) {
        if (event->IsStateEvent())
            moving.push_back(event);
    }
    for (CEvent* event : moving)
        event->MoveToNear(undo, tick, nullptr);
}

// ---- Clearing -----------------------------------------------------------------------------------
void CEventStream::RepairZeroLengthNotes(CUndoManager* undo)
{
    std::vector<CEventNoteOn*> notes;
    for (CEvent* event = m_first; event; event = event->m_next) {
        auto* on = event->IsNoteOn() ? static_cast<CEventNoteOn*>(event) : nullptr;
        if (on && on->GetNoteOff() && on->GetNoteOff()->GetTick() <= on->GetTick())
            notes.push_back(on);
    }
    for (CEventNoteOn* on : notes)
        on->SetNoteOffTime(undo, on->GetTick() + ShortestNote);
}

void CEventStream::DeleteEventsInRange(CUndoManager* undo, int firstTick, int endTick,
                                       bool keepStates)
{
    std::vector<CEvent*> survivors;
    CEvent* next = nullptr;
    for (CEvent* event = FindAt(firstTick); event && event->m_tick < endTick; event = next) {
        next = event->m_next;
        if (event->IsNoteEvent())
            continue;
        if (keepStates && event->IsStateEvent()) {
            const auto former =
                std::find_if(survivors.begin(), survivors.end(),
                             [event](CEvent* other) { return event->Supersedes(*other); });
            if (former == survivors.end()) {
                survivors.push_back(event);
            } else {
                (*former)->Delete(undo);
                *former = event;
            }
            event->SetTime(undo, firstTick);
        } else {
            event->Delete(undo);
        }
    }
}

void CEventStream::DeleteOtherEventsInRange(CUndoManager* undo, int firstTick, int lastTick)
{
    lastTick = LastTickOr(lastTick);
    CEvent* next = nullptr;
    for (CEvent* event = FindAt(firstTick); event && event->m_tick <= lastTick; event = next) {
        next = event->m_next;
        if (!event->IsNoteEvent() && !event->IsKindOf(CEventContinuous::Class))
            event->Delete(undo);
    }
}

void CEventStream::DeleteContinuousEventsInRange(CUndoManager* undo,
                                                 const CRuntimeClass* eventClass, int subtype,
                                                 int firstTick, int lastTick)
{
    lastTick = LastTickOr(lastTick);
    CEvent* next = nullptr;
    for (CEvent* event = FindAt(firstTick); event && event->m_tick <= lastTick; event = next) {
        next = event->m_next;
        auto* continuous = event->IsNoteEvent() ? nullptr : As<CEventContinuous>(event);
        if (continuous && (!eventClass || event->IsExactly(*eventClass)) &&
            (subtype == 0 || continuous->GetSubtype() == subtype))
            event->Delete(undo);
    }
}

void CEventStream::SetControllerInRange(CUndoManager* undo, int controller, int value,
                                        int startTick, int endTick, int margin)
{
    const auto* former = static_cast<const CEventControlChange*>(FindLastContinuousEventAtOrBefore(
        CEventControlChange::Class, controller, endTick + margin));
    const bool wasSet = former;
    const int formerValue = former ? former->GetValue() : 0;
    CEvent* next = nullptr;
    for (CEvent* event = FindAt(startTick - margin); event && event->m_tick <= endTick + margin;
         event = next) {
        next = event->m_next;
        if (event->IsExactly(CEventControlChange::Class) &&
            static_cast<CEventControlChange*>(event)->GetController() == controller)
            event->Delete(undo);
    }
    new CEventControlChange(undo, this, startTick, controller, value, SearchFromFirst);
    const CConductor* conductor = m_track ? m_track->GetConductor() : nullptr;
    if (wasSet && (!conductor || endTick < conductor->GetEndTick() - margin))
        new CEventControlChange(undo, this, endTick, controller, formerValue, SearchFromFirst);
}

void CEventStream::DeleteUnpairedNotes(CUndoManager* undo)
{
    CEvent* next = nullptr;
    for (CEvent* event = m_first; event; event = next) {
        next = event->m_next;
        const auto* on = As<CEventNoteOn>(event);
        const auto* off = on ? nullptr : As<CEventNoteOff>(event);
        if ((on && !on->GetNoteOff()) || (off && !off->GetNoteOn()))
            event->Delete(undo);
    }
}

// ---- After an import ----------------------------------------------------------------------------
void CEventStream::DeleteShortNotes(CUndoManager* undo, const EventImportFilter& filter,
                                    bool wholeStream, int firstTick, int lastTick)
{
    const int minimum = wholeStream ? filter.minimumDuration : filter.minimumInRange;
    lastTick = LastTickOr(lastTick);
    std::vector<CEvent*> shortNotes;
    std::size_t count = 0;
    for (CEvent* event = wholeStream ? m_first : FindAt(firstTick);
         event && (wholeStream || event->m_tick <= lastTick); event = event->m_next) {
        if (!event->IsNoteOn())
            continue;
        ++count;
        if (static_cast<CEventNoteOn*>(event)->GetDurationOrZero() < minimum)
            shortNotes.push_back(event);
    }
    if (count == 0 ||
        shortNotes.size() * 100 / count >= static_cast<std::size_t>(filter.percentage))
        return;
    for (CEvent* event : shortNotes)
        event->Delete(undo);
}

void CEventStream::FilterImportedEvents(CUndoManager* undo, const EventImportFilter* filter,
                                        bool wholeStream, int firstTick, int lastTick)
{
    if (!m_first)
        return;
    if (filter && filter->shortNotes)
        DeleteShortNotes(undo, *filter, wholeStream, firstTick, lastTick);
    else if (filter && filter->continuous)
        DeleteContinuousEventsInRange(undo, filter->eventClass, filter->subtype, firstTick,
                                      lastTick);
    else
        DeleteOtherEventsInRange(undo, firstTick, lastTick);
}

CEventInstrumentSoundChange* CEventStream::ConvertProgramChangesToSoundChanges(CUndoManager* undo)
{
    int bank = 0, program = 0;
    bool noteSince = false;
    // A track without notes may choose sounds for the notes of another track, so each choice counts.
    // The bank and the program of one choice come within a short time.
    constexpr int OneChoice = 240;
    const bool hasNotes = GetFirstOf<CEventNoteOn>();
    CEventInstrumentSoundChange* first = nullptr;
    CEventInstrumentSoundChange* current = nullptr;
    CEvent* next = nullptr;
    for (CEvent* event = m_first; event; event = next) {
        next = event->m_next;
        if (event->IsNoteOn()) {
            noteSince = true;
            continue;
        }
        const auto* control = event->IsExactly(CEventControlChange::Class)
                                  ? static_cast<const CEventControlChange*>(event)
                                  : nullptr;
        if (control && control->GetController() == CEventControlChange::BankSelect)
            bank = control->GetValue() | (noteSince ? 0 : bank & 0x7F);
        else if (control && control->GetController() == CEventControlChange::BankSelectLow)
            bank = (bank & ~0x7F) | (control->GetValue() & 0x7F);
        else if (const auto* change = As<CEventProgramChange>(event))
            program = change->GetProgram();
        else
            continue;

        if (current && !noteSince &&
            (hasNotes || event->m_tick - current->GetTick() <= OneChoice)) {
            current->SetBankProgram(undo, bank, program);
        } else {
            current = new CEventInstrumentSoundChange(undo, this, event->m_tick,
                                                      CEventInstrumentSoundChange::BankProgram,
                                                      bank, program, nullptr, event);
            if (!first)
                first = current;
            next = event->m_next == current ? current->GetNext() : event->m_next;
        }
        event->Delete(undo);
        noteSince = false;
    }
    return first;
}

// ---- Merging ------------------------------------------------------------------------------------
namespace {

constexpr int FirstPedal = CEventControlChange::Sustain;
constexpr int PedalCount = CEventControlChange::LastPedal - FirstPedal + 1;

// Who holds which pedal while streams are merged. Pressed by one while another holds it, a pedal
// goes up and down again; it stays up only when all have released it.
class CMergedPedals
{
public:
    explicit CMergedPedals(std::size_t sources) : m_heldBy(sources) {}

    // Is the change of that source to be copied?
    bool Take(CUndoManager* undo, CEventStream& stream, std::size_t source,
              const CEventControlChange& change)
    {
        const int pedal = change.GetController() - FirstPedal;
        const bool press = change.GetValue() >= 64;
        const bool wasHeld = m_heldBy[source][pedal];
        m_heldBy[source][pedal] = press;
        const bool othersHold = m_holders[pedal] - wasHeld > 0;
        m_holders[pedal] += press - wasHeld;
        if (!press)
            return !othersHold;
        const int tick = change.GetTick();
        if (!wasHeld && othersHold && tick - 1 > m_lastPress[pedal])
            new CEventControlChange(undo, &stream, tick - 1, change.GetController(), 0);
        m_lastPress[pedal] = tick;
        return true;
    }

private:
    std::vector<std::array<bool, PedalCount>> m_heldBy;
    std::array<int, PedalCount> m_holders{};
    std::array<int, PedalCount> m_lastPress{};
};

bool IsPedalChange(const CEvent& event)
{
    if (!event.IsExactly(CEventControlChange::Class))
        return false;
    const int pedal = static_cast<const CEventControlChange&>(event).GetController() - FirstPedal;
    return pedal >= 0 && pedal < PedalCount;
}

}

EventCopyMap CEventStream::MergeFrom(CUndoManager* undo, const std::vector<CEventStream*>& sources)
{
    struct Head // the next event of a source
    {
        const CEvent* event;
        std::size_t source;
    };
    std::multimap<int, Head> heads; // in order of time
    for (std::size_t i = 0; i < sources.size(); ++i) {
        if (const CEvent* first = sources[i]->m_first)
            heads.emplace(first->m_tick, Head{ first, i });
    }

    CMergedPedals pedals(sources.size());
    EventCopyMap noteCopies, offCopies;
    std::unordered_map<CEventNoteOn*, const CEventNoteOn*> sourceOf;
    while (!heads.empty()) {
        const auto [event, source] = heads.begin()->second;
        heads.erase(heads.begin());
        if (event->m_next)
            heads.emplace(event->m_next->m_tick, Head{ event->m_next, source });
        if (IsPedalChange(*event) &&
            !pedals.Take(undo, *this, source, static_cast<const CEventControlChange&>(*event)))
            continue;

        CEvent* same = m_last;
        while (same && same->m_tick == event->m_tick && !same->IsDuplicateOf(*event))
            same = same->m_previous;
        const auto* on = As<CEventNoteOn>(event);
        if (!same || same->m_tick != event->m_tick) {
            CEvent* copy = event->CopyTo(undo, this, 0);
            if (on) {
                sourceOf[static_cast<CEventNoteOn*>(copy)] = on;
                noteCopies[on] = copy;
            } else if (event->IsNoteOff())
                offCopies[event] = copy;
        } else if (on) { // of two equal notes the longer one counts
            noteCopies[on] = same;
            const CEventNoteOn*& kept = sourceOf[static_cast<CEventNoteOn*>(same)];
            if (on->GetDurationOrZero() > kept->GetDurationOrZero())
                kept = on;
        }
    }

    for (const auto& [copy, original] : sourceOf) {
        const auto off = offCopies.find(original->GetNoteOff());
        if (original->GetNoteOff() && off != offCopies.end())
            copy->LinkNoteOff(static_cast<CEventNoteOff*>(off->second));
    }
    DeleteUnpairedNotes(undo);
    return noteCopies;
}

namespace {

// Ends a note before the next one of its pitch. What it was longer, the next one becomes.
void PartSamePitch(CUndoManager* undo, CEventNoteOn& earlier, CEventNoteOn& later)
{
    const int end = earlier.GetEndTime();
    if (end <= later.GetTick() || !earlier.GetNoteOff() || !later.GetNoteOff())
        return;
    earlier.SetNoteOffTime(undo, std::max(later.GetTick() - 1, earlier.GetTick() + 1));
    if (end > later.GetEndTime())
        later.SetNoteOffTime(undo, end);
}

}

void CEventStream::PartOverlappingNotes(CUndoManager* undo)
{
    std::array<CEventNoteOn*, 128> sounding{};
    for (CEvent* event = m_first; event; event = event->m_next) {
        if (event->IsNoteOn()) {
            auto* on = static_cast<CEventNoteOn*>(event);
            CEventNoteOn*& earlier = sounding[on->GetPitch() & 127];
            if (earlier)
                PartSamePitch(undo, *earlier, *on);
            earlier = on;
        } else if (event->IsNoteOff()) {
            const CEventNoteOn* on = static_cast<CEventNoteOff*>(event)->GetNoteOn();
            if (on && sounding[on->GetPitch() & 127] == on)
                sounding[on->GetPitch() & 127] = nullptr;
        }
    }
}

}

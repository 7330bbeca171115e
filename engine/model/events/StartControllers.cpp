#include "engine/model/events/StartControllers.h"

#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/Track.h"

namespace NE {
namespace {

// A setting within this many ticks (four whole notes) counts as made at the start.
constexpr int StartWindow = 7680;

CEventControlChange* FirstOfController(const CEventStream& stream, int controller,
                                       const CEventControlChange* after = nullptr)
{
    auto* event =
        after ? after->GetNextOf<CEventControlChange>() : stream.GetFirstOf<CEventControlChange>();
    while (event && event->GetController() != controller)
        event = event->GetNextOf<CEventControlChange>();
    return event;
}

StartValue GetStartValue(const CEventStream& stream, int controller, int defaultValue)
{
    const auto* first = FirstOfController(stream, controller);
    if (!first || first->GetTick() > StartWindow)
        return { defaultValue, false, !first };
    bool constant = true;
    for (auto* event = first; event && constant;
         event = FirstOfController(stream, controller, event))
        constant = event->GetControllerValue() == first->GetControllerValue();
    return { first->GetControllerValue(), true, constant };
}

// The first event up to the tick gets the value, the others there go.
void SetStartValue(CUndoManager* undo, CEventStream& stream, int controller, int value,
                   int lastTick)
{
    auto* first = FirstOfController(stream, controller);
    if (!first || first->GetTick() > lastTick) {
        new CEventControlChange(undo, &stream, 0, controller, value, SearchFromFirst);
        return;
    }
    first->SetControllerValue(undo, value);
    for (auto* event = FirstOfController(stream, controller, first);
         event && event->GetTick() <= lastTick;) {
        auto* const next = FirstOfController(stream, controller, event);
        event->Delete(undo);
        event = next;
    }
}

void EnsureStartValue(CUndoManager* undo, CEventStream& stream, int controller, int value)
{
    const auto* first = FirstOfController(stream, controller);
    if (!first || first->GetTick() > 0)
        new CEventControlChange(undo, &stream, 0, controller,
                                first ? first->GetControllerValue() : value, SearchFromFirst);
}

}

StartValue GetStartVolume(const CTrack& track)
{
    return GetStartValue(*track.GetEventStream(), CEventControlChange::Volume, DefaultVolume);
}

std::optional<int> FindFirstVolumeTick(const CTrack& track)
{
    const auto* first = FirstOfController(*track.GetEventStream(), CEventControlChange::Volume);
    return first ? std::optional(first->GetTick()) : std::nullopt;
}

StartValue GetStartPan(const CTrack& track)
{
    return GetStartValue(*track.GetEventStream(), CEventControlChange::Pan, 64);
}

void SetStartVolume(CTrack& track, CUndoManager* undo, int value)
{
    SetStartValue(undo, *track.GetEventStream(), CEventControlChange::Volume, value, 0);
}

void SetStartPan(CTrack& track, CUndoManager* undo, int value)
{
    SetStartValue(undo, *track.GetEventStream(), CEventControlChange::Pan, value, StartWindow);
}

void EnsureStartVolume(CTrack& track, CUndoManager* undo, int value)
{
    EnsureStartValue(undo, *track.GetEventStream(), CEventControlChange::Volume, value);
}

void EnsureStartPan(CTrack& track, CUndoManager* undo)
{
    EnsureStartValue(undo, *track.GetEventStream(), CEventControlChange::Pan, 63);
}

void EnsureStartController(CTrack& track, CUndoManager* undo, int controller)
{
    if (controller == CEventControlChange::Volume)
        EnsureStartVolume(track, undo, DefaultVolume);
    else if (controller == CEventControlChange::Pan)
        EnsureStartPan(track, undo);
}
}

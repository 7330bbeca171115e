#include "engine/model/events/EventType.h"

#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventComment.h"
#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventPitchBend.h"
#include "engine/model/events/EventPressure.h"
#include "engine/model/events/EventRPNorNRPN.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventSysEx.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Utility.h"

#include <algorithm>

namespace NE {
namespace {

struct NamedType
{
    std::string_view name;
    const CRuntimeClass& eventClass;
    int subtype;
};
// In the order of the list; the controllers stand between the first and the last three.
const NamedType Types[] = {
    { "Comment", CEventComment::Class, 0 },
    { "Tempo", CEventTempo::Class, 0 },
    { "MIDI Bank / Program", CEventInstrumentSoundChange::Class,
      CEventInstrumentSoundChange::BankProgram },
    { "Key Switch", CEventInstrumentSoundChange::Class, CEventInstrumentSoundChange::KeySwitch },
    { "Channel Switch", CEventInstrumentSoundChange::Class,
      CEventInstrumentSoundChange::ChannelSwitch },
    { "Pitch Bend", CEventPitchBend::Class, 0 },
    { "Channel Pressure", CEventPressure::Class, CEventPressure::ChannelPressure },
    { "Key Pressure", CEventPressure::Class, CEventPressure::KeyPressure },
    { "NRPN", CEventRPNorNRPN::Class, CEventControlChange::Nrpn },
    { "RPN", CEventRPNorNRPN::Class, CEventControlChange::Rpn },
    { "SysEx", CEventSysEx::Class, 0 },
};
constexpr std::size_t TypesBeforeControllers = 8;

std::vector<std::string> BuildEventTypeList()
{
    std::vector<std::string> list;
    for (const NamedType& type : Types) {
        if (list.size() == TypesBeforeControllers) {
            for (const ControllerInfo& controller : GetControllerTable())
                list.push_back('(' + std::to_string(controller.number) + ") " +
                               std::string(controller.name));
        }
        list.emplace_back(type.name);
    }
    return list;
}

}

const std::vector<std::string>& GetEventTypeList()
{
    static const std::vector<std::string> list = BuildEventTypeList();
    return list;
}

const std::string& GetEventTypeListText()
{
    static const std::string text = [] {
        std::string lines;
        for (const std::string& name : GetEventTypeList())
            lines += name + '\n';
        return lines;
    }();
    return text;
}

std::optional<EventType> ParseEventTypeName(std::string_view name)
{
    for (const NamedType& type : Types) {
        if (EqualsIgnoringCase(name, type.name))
            return EventType{ &type.eventClass, type.subtype };
    }
    // "(7) Volume", or the name alone
    const std::size_t close = name.find(')');
    if (close != std::string_view::npos && close + 2 < name.size())
        name.remove_prefix(close + 2);
    for (const ControllerInfo& controller : GetControllerTable()) {
        if (EqualsIgnoringCase(name, controller.name))
            return EventType{ &CEventControlChange::Class, controller.number };
    }
    return {};
}

namespace {

// A sound change is made by the mark that shows it.
CEvent* CreateSoundChange(CUndoManager* undo, CTrack* track, int tick, int kind)
{
    const CConductor* conductor = track ? track->GetConductor() : nullptr;
    CTrackMeasureSlice* slice =
        conductor ? track->MakeSlice(undo, conductor->TicksToLocation(tick)) : nullptr;
    if (!slice)
        return nullptr;
    auto* engrave = new CEngraveInstrumentSoundChange(undo, slice, nullptr);
    engrave->SetChangeKind(undo, kind);
    return engrave->GetEvent();
}

}

CEvent* CreateEventOfType(CUndoManager* undo, CEventStream* stream, int tick, const EventType& type)
{
    const CRuntimeClass& eventClass = *type.eventClass;
    CEvent* event = nullptr;
    if (eventClass == CEventControlChange::Class)
        event = new CEventControlChange(undo, stream, tick, type.subtype, 0);
    else if (eventClass == CEventInstrumentSoundChange::Class)
        event = CreateSoundChange(undo, stream->GetTrack(), tick, type.subtype);
    else if (eventClass == CEventPitchBend::Class)
        event = new CEventPitchBend(undo, stream, tick, 0, 0);
    else if (eventClass == CEventPressure::Class)
        event = new CEventPressure(undo, stream, tick, type.subtype, 0, 0);
    else if (eventClass == CEventTempo::Class)
        event = new CEventTempo(undo, stream, tick, CEventTempo::DefaultTempo);
    else if (eventClass == CEventComment::Class)
        event = new CEventComment(undo, stream, tick);
    else if (eventClass == CEventRPNorNRPN::Class)
        event = new CEventRPNorNRPN(undo, stream, tick, type.subtype, 0, 0);
    else if (eventClass == CEventSysEx::Class)
        event = new CEventSysEx(undo, stream, tick);
    if (event)
        event->ResetValue(undo);
    return event;
}

CEvent* ChangeEventType(CUndoManager* undo, CEvent* event, const EventType& type,
                        std::string& error)
{
    const bool known =
        std::any_of(std::begin(Types), std::end(Types),
                    [&type](const NamedType& row) { return row.eventClass == *type.eventClass; }) ||
        *type.eventClass == CEventControlChange::Class;
    if (!known || !event->GetStream()) {
        error = "The type of this event cannot be changed.";
        return nullptr;
    }
    CEvent* const changed = CreateEventOfType(undo, event->GetStream(), event->GetTick(), type);
    if (!changed) {
        error = "The type of this event could not be changed, perhaps because of an internal "
                "program error.";
        return nullptr;
    }
    event->Delete(undo);
    return changed;
}

CEvent* ChangeEventTypeByName(CUndoManager* undo, CEvent* event, std::string_view name,
                              std::string& error)
{
    const std::optional<EventType> type = ParseEventTypeName(name);
    if (!type) {
        error = "Choose type of event from list.";
        return nullptr;
    }
    return ChangeEventType(undo, event, *type, error);
}

}

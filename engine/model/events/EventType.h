#pragma once
#include "engine/model/events/Event.h"

#include <string_view>
#include <vector>

namespace NE {

// The kinds of events that the event list offers by name, and the change of a row to another kind.

const std::vector<std::string>& GetEventTypeList();
const std::string& GetEventTypeListText(); // each name ended by a line feed

struct EventType
{
    const CRuntimeClass* eventClass;
    int subtype;
};
std::optional<EventType> ParseEventTypeName(std::string_view name);

// A fresh event with its reset value; null when there is no such type, or no place for it.
CEvent* CreateEventOfType(CUndoManager* undo, CEventStream* stream, int tick,
                          const EventType& type);
// Puts an event of that type in place of the given one, which is deleted. Null: refused, and the
// event stays.
CEvent* ChangeEventType(CUndoManager* undo, CEvent* event, const EventType& type,
                        std::string& error);
CEvent* ChangeEventTypeByName(CUndoManager* undo, CEvent* event, std::string_view name,
                              std::string& error);
}

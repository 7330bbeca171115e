#include "engine/model/events/EventContinuous.h"

#include "engine/model/Song.h"
#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/EventPitchBend.h"
#include "engine/model/events/EventPressure.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Utility.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CEventContinuous, CEvent)

// ---- What controllers there are -----------------------------------------------------------------
namespace {

using enum ControllerDisplay;

// Number, name, low part, neutral, default, keeps neutral, lane, switch, display
constexpr ControllerInfo Controllers[] = {
    { 1, "Modulation Wheel", 33, 0, 0, true, true, false, Fourteen },
    { 2, "Breath Controller", 34, 0, 0, true, true, false, Fourteen },
    { 4, "Foot Pedal", 36, 0, 0, true, true, false, Fourteen },
    { 5, "Portamento Time", 37, 0, 0, true, true, false, Fourteen },
    { 6, "Data Entry", 38, 0, 0, false, false, false, Fourteen },
    { 7, "Volume", -1, 0, 96, false, false, false, Volume },
    { 8, "Balance", 40, 8192, 8192, true, true, false, Balance },
    { 10, "Pan", -1, 0, 63, true, true, false, Pan },
    { 11, "Expression", 43, 16383, 16383, true, false, false, Percent },
    { 12, "Effect Control 1", 44, 0, 0, false, true, false, Fourteen },
    { 13, "Effect Control 2", 45, 0, 0, false, true, false, Fourteen },
    { 16, "General Purpose Slider 1", 48, 0, 0, false, true, false, Fourteen },
    { 17, "General Purpose Slider 2", 49, 0, 0, false, true, false, Fourteen },
    { 18, "General Purpose Slider 3", 50, 0, 0, false, true, false, Fourteen },
    { 19, "General Purpose Slider 4", 51, 0, 0, false, true, false, Fourteen },
    { 20, "Controller #20", 52, 0, 0, false, true, false, Fourteen },
    { 21, "Controller #21", 53, 0, 0, false, true, false, Fourteen },
    { 22, "Controller #22", 54, 0, 0, false, true, false, Fourteen },
    { 23, "Controller #23", 55, 0, 0, false, true, false, Fourteen },
    { 24, "Controller #24", 56, 0, 0, false, true, false, Fourteen },
    { 25, "Controller #25", 57, 0, 0, false, true, false, Fourteen },
    { 26, "Controller #26", 58, 0, 0, false, true, false, Fourteen },
    { 27, "Controller #27", 59, 0, 0, false, true, false, Fourteen },
    { 28, "Controller #28", 60, 0, 0, false, true, false, Fourteen },
    { 29, "Controller #29", 61, 0, 0, false, true, false, Fourteen },
    { 30, "Controller #30", 62, 0, 0, false, true, false, Fourteen },
    { 31, "Controller #31", 63, 0, 0, false, true, false, Fourteen },
    { 64, "Sustain Pedal", -1, 0, 0, true, true, true, Switch },
    { 65, "Portamento", -1, 0, 0, true, true, true, Switch },
    { 66, "Sustenuto", -1, 0, 0, true, true, true, Switch },
    { 67, "Soft Pedal", -1, 0, 0, true, true, true, Switch },
    { 68, "Legato Pedal", -1, 0, 0, true, true, true, Switch },
    { 69, "Hold 2 Pedal", -1, 0, 0, true, true, true, Switch },
    { 70, "Sound Variation", -1, 0, 0, false, true, false, Seven },
    { 71, "Sound Timbre", -1, 0, 0, false, true, false, Seven },
    { 72, "Sound Release Time", -1, 0, 0, false, false, false, Seven },
    { 73, "Sound Attack Time", -1, 0, 0, false, false, false, Seven },
    { 74, "Sound Brightness", -1, 0, 0, false, false, false, Seven },
    { 75, "Sound Control 6", -1, 0, 0, false, false, false, Seven },
    { 76, "Sound Control 7", -1, 0, 0, false, false, false, Seven },
    { 77, "Sound Control 8", -1, 0, 0, false, false, false, Seven },
    { 78, "Sound Control 9", -1, 0, 0, false, false, false, Seven },
    { 79, "Sound Control 10", -1, 0, 0, false, false, false, Seven },
    { 80, "General Purpose Button 1", -1, 0, 0, false, false, true, Switch },
    { 81, "General Purpose Button 2", -1, 0, 0, false, false, true, Switch },
    { 82, "General Purpose Button 3", -1, 0, 0, false, false, true, Switch },
    { 83, "General Purpose Button 4", -1, 0, 0, false, false, true, Switch },
    { 84, "Portamento Control", -1, 0, 0, false, false, false, Seven },
    { 91, "Effects Level", -1, 0, 0, false, false, false, Seven },
    { 92, "Tremulo Level", -1, 0, 0, false, false, false, Seven },
    { 93, "Chorus Level", -1, 0, 0, false, false, false, Seven },
    { 94, "Celeste Level", -1, 0, 0, false, false, false, Seven },
    { 95, "Phaser Level", -1, 0, 0, false, false, false, Seven },
};

constexpr std::int32_t FourteenBits = 16383;

}

std::span<const ControllerInfo> GetControllerTable() { return Controllers; }

int FindControllerIndex(int number)
{
    const auto* row = std::lower_bound(
        std::begin(Controllers), std::end(Controllers), number,
        [](const ControllerInfo& controller, int value) { return controller.number < value; });
    return row != std::end(Controllers) && row->number == number
               ? static_cast<int>(row - std::begin(Controllers))
               : -1;
}

const ControllerInfo* FindController(int number)
{
    const int index = FindControllerIndex(number);
    return index < 0 ? nullptr : &Controllers[index];
}

// ---- The values of a lane -----------------------------------------------------------------------
ContinuousRange GetContinuousValueRange(const CRuntimeClass& eventClass, int subtype,
                                        const CSong* song)
{
    ContinuousRange range;
    if (eventClass == CEventPitchBend::Class) {
        range.minimum = -8192;
        range.maximum = 8191;
        range.step = 64;
        range.extra = 100;
        range.keepsNeutral = range.hasLane = true;
        range.name = "Pitch Bend";
    } else if (eventClass == CEventTempo::Class) {
        const CSong::Range tempos = song ? song->GetTempoGraphRange() : CSong::Range{ 20, 240 };
        range.minimum = tempos.first;
        range.maximum = tempos.last;
        range.neutral = range.defaultValue = (tempos.first + tempos.last) / 2;
        range.step = std::max((tempos.last - tempos.first) / 32, 2);
        range.name = "Tempo";
    } else if (eventClass == CEventPressure::Class) {
        range.keepsNeutral = range.hasLane = true;
        range.name = subtype == CEventPressure::KeyPressure ? "Key Pressure" : "Channel Pressure";
    } else if (const ControllerInfo* controller = FindController(subtype)) {
        if (controller->lowPart >= 0) {
            range.maximum = FourteenBits;
            range.step = 64;
            range.extra = 100;
        }
        range.neutral = controller->neutral;
        range.defaultValue = controller->defaultValue;
        range.isSwitch = controller->isSwitch;
        range.keepsNeutral = controller->keepsNeutral;
        range.hasLane = controller->hasLane;
        range.name = controller->name;
    } else {
        range.name = "Controller #" + std::to_string(subtype);
    }
    return range;
}

// ---- The events ---------------------------------------------------------------------------------
bool CEventContinuous::IsSameLane(const CEventContinuous& other) const
{
    return IsExactly(other.GetRuntimeClass()) && GetSubtype() == other.GetSubtype();
}

bool CEventContinuous::MatchesLane(const EventLane& lane) const
{
    return lane.eventClass && IsExactly(*lane.eventClass) && GetSubtype() == lane.subtype;
}

void CEventContinuous::DeleteOthersAtTick(CUndoManager* undo)
{
    CEvent* event = this;
    while (event->GetPrevious() && event->GetPrevious()->GetTick() == GetTick())
        event = event->GetPrevious();
    CEvent* next = nullptr;
    for (; event && event->GetTick() == GetTick(); event = next) {
        next = event->GetNext();
        const auto* other = As<CEventContinuous>(event);
        if (other && other != this && IsSameLane(*other))
            event->Delete(undo);
    }
}

CEventContinuous* CEventContinuous::CopyReplacing(CUndoManager* undo, CEventStream* stream,
                                                  int offset) const
{
    auto* copy = static_cast<CEventContinuous*>(CopyTo(undo, stream, offset));
    copy->DeleteOthersAtTick(undo);
    return copy;
}

CEventContinuous* CEventContinuous::CreateContinuousEvent(CUndoManager* undo,
                                                          const CRuntimeClass& eventClass,
                                                          int subtype, CTrack* track, int tick,
                                                          int value, bool replace)
{
    return CreateContinuousEvent(undo, eventClass, subtype, track->GetEventStream(), tick, value,
                                 replace);
}

CEventContinuous* CEventContinuous::CreateContinuousEvent(CUndoManager* undo,
                                                          const CRuntimeClass& eventClass,
                                                          int subtype, CEventStream* stream,
                                                          int tick, int value, bool replace)
{
    constexpr int middleC = 60; // a lane of key pressure without a key of its own
    CEventContinuous* event = nullptr;
    if (eventClass == CEventPitchBend::Class)
        event = new CEventPitchBend(undo, stream, tick, 0, 64);
    else if (eventClass == CEventTempo::Class)
        event = new CEventTempo(undo, stream, tick, CEventTempo::DefaultTempo);
    else if (eventClass == CEventControlChange::Class)
        event = new CEventControlChange(undo, stream, tick, subtype, value);
    else if (eventClass == CEventPressure::Class)
        event = new CEventPressure(undo, stream, tick, subtype, middleC, value);
    else
        return nullptr;

    if (event->IsSwitch() && value != 63) // on or off, whatever was drawn
        value = value < 63 ? 0 : 127;
    event->SetValue(undo, value);
    if (replace)
        event->DeleteOthersAtTick(undo);
    return event;
}

bool CEventContinuous::ValidateContinuousEventValue(int, std::string& error) const
{
    error = "CEventContinuous::ValidateContinuousEventValue override expected";
    return false;
}

int CEventContinuous::GetValueOfCell(int number, NumberMode mode) const
{
    return number + GetValueOffset(6, mode);
}

bool CEventContinuous::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                                    const std::string& text, std::string& error)
{
    if (column != 6)
        return CEvent::EditListCell(song, undo, column, mode, text, error);
    if (text.empty())
        return true;
    const std::optional<int> number = ParseInteger(text, mode == NumberMode::Hexadecimal);
    if (!number) {
        error = "Expecting a number.";
        return false;
    }
    const int value = GetValueOfCell(*number, mode);
    return ValidateContinuousEventValue(value, error) &&
           EditSong(song, "Set " + GetTypeName(), error, [&] {
               SetValue(undo, value);
               return true;
           });
}

}

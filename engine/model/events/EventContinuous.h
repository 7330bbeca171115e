#pragma once
#include "engine/model/events/Event.h"

#include <span>
#include <string_view>

namespace NE {

// How the value of a controller reads in the event list.
enum class ControllerDisplay {
    Seven = 0,
    Volume = 1,
    Pan = 2,
    Fourteen = 4,
    Balance = 5,
    Percent = 7,
    Switch = 8
};

struct ControllerInfo
{
    int number;
    std::string_view name;
    int lowPart;       // the controller that carries the low 7 bits; -1: none
    int neutral;       // the centre about which a range of values is scaled
    int defaultValue;  // in force before the first event
    bool keepsNeutral; // a neutral value stays when a range is shifted
    bool hasLane;      // offered as a controller lane
    bool isSwitch;
    ControllerDisplay display;
};
std::span<const ControllerInfo> GetControllerTable();
const ControllerInfo* FindController(int number); // null: a controller without a name
int FindControllerIndex(int number);              // -1: not in the table

// The values that a kind of continuous event takes, for lanes and for scaling.
struct ContinuousRange
{
    int minimum = 0, maximum = 127;
    int neutral = 0;
    int defaultValue = 0;
    int step = 4;
    int laneHeight = 30; // the same for all
    int extra = 0;       // 100 where the value has 14 bits
    bool isSwitch = false;
    bool keepsNeutral = false;
    bool hasLane = false;
    std::string name;
};
// The song gives the range of the tempo lane; without one that is 20 to 240.
ContinuousRange GetContinuousValueRange(const CRuntimeClass& eventClass, int subtype,
                                        const CSong* song = nullptr);

// An event that sets a value of its channel (or the tempo) until the next one of its lane.
class CEventContinuous : public CEvent
{
    OBJECT_CLASS(CEventContinuous)

public:
    using CEvent::CEvent;

    // A new event of that class and subtype; null for other classes. With replace it is the only one
    // of its lane at the tick.
    static CEventContinuous* CreateContinuousEvent(CUndoManager* undo,
                                                   const CRuntimeClass& eventClass, int subtype,
                                                   CTrack* track, int tick, int value,
                                                   bool replace);
    static CEventContinuous* CreateContinuousEvent(CUndoManager* undo,
                                                   const CRuntimeClass& eventClass, int subtype,
                                                   CEventStream* stream, int tick, int value,
                                                   bool replace);
    // CopyTo, and the event of the same lane that stood at the very tick is gone.
    CEventContinuous* CopyReplacing(CUndoManager* undo, CEventStream* stream, int offset) const;

    virtual std::string GetTypeName() const { return {}; }
    virtual int GetSubtype() const { return 0; }
    virtual void SetSubtype(int) {}
    virtual int GetValue() const { return 0; }
    // Records only with a manager.
    virtual void SetValue(CUndoManager*, int) {}
    virtual bool ValidateContinuousEventValue(int value, std::string& error) const;
    virtual bool IsSwitch() const { return false; }

    bool IsStateEvent() const override { return true; }
    bool MatchesLane(const EventLane& lane) const override;
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

protected:
    // The value that a number typed in column 6 stands for.
    virtual int GetValueOfCell(int number, NumberMode mode) const;
    bool IsSameLane(const CEventContinuous& other) const;
    void DeleteOthersAtTick(CUndoManager* undo);
};
}

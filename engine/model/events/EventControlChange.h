#pragma once
#include "engine/model/events/EventContinuous.h"

namespace NE {

// A control change. Controllers of two parts hold both in one value of 14 bits.
class CEventControlChange : public CEventContinuous
{
    OBJECT_CLASS(CEventControlChange)
    UNDO_STATE(CEventControlChange, CEventContinuous, m_controller, m_value)

public:
    enum : int {
        BankSelect = 0,
        Modulation = 1,
        DataEntry = 6,
        Volume = 7,
        Balance = 8,
        Pan = 10,
        BankSelectLow = 32,
        DataEntryLow = 38,
        Sustain = 64,
        LastPedal = 69,
        NrpnLow = 98,
        Nrpn = 99,
        RpnLow = 100,
        Rpn = 101,
    };
    // Bank select and the others up to 31, and the parameter numbers, have a partner for the low
    // bits. Volume and pan have one too, but go out with 7 bits.
    static bool HasLowPart(int controller);
    static int GetLowPart(int controller);

    CEventControlChange() = default;
    CEventControlChange(CUndoManager* undo, CEventStream* stream, int tick, int controller,
                        int value, InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    int GetController() const { return m_controller; }
    int GetControllerValue() const { return m_value; }
    void SetControllerValue(CUndoManager* undo, int value) { SetValue(undo, value); }

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    void ResetValue(CUndoManager* undo) override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool Supersedes(const CEvent& other) const override;
    bool IsChasedEvent() const override { return true; }
    bool IsControlChange() const override { return true; }
    void SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                          int channel) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    bool PassesFilter(const CEventListFilter& filter) const override;

    std::string GetTypeName() const override;
    int GetSubtype() const override { return m_controller; }
    void SetSubtype(int controller) override
    {
        m_controller = static_cast<std::uint8_t>(controller);
    }
    int GetValue() const override { return m_value; }
    void SetValue(CUndoManager* undo, int value) override;
    bool ValidateContinuousEventValue(int value, std::string& error) const override;
    bool IsSwitch() const override;

    std::optional<std::string> GetListCellText(int column, NumberMode mode) const override;
    bool HasValueChoices() const override;
    std::optional<std::string> GetValueChoices(int column, NumberMode mode) const override;
    int GetValueOffset(int column, NumberMode mode) const override;
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

protected:
    int GetValueOfCell(int number, NumberMode mode) const override;
    std::string FormatRange(NumberMode mode) const;
    std::string FormatValue(NumberMode mode) const;

    std::uint8_t m_controller = 0;
    std::uint16_t m_value = 0;
};
}

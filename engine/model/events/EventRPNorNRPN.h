#pragma once
#include "engine/model/events/EventControlChange.h"

namespace NE {

// The setting of a registered or non-registered parameter (RPN, NRPN): the controller is the one
// that chooses such a parameter, the value is the parameter's number, and the data are what it is
// set to, always as high part * 128 + low part.
class CEventRPNorNRPN : public CEventControlChange
{
    OBJECT_CLASS(CEventRPNorNRPN)
    UNDO_STATE(CEventRPNorNRPN, CEventControlChange, m_data)

public:
    enum : int {
        PitchBendSensitivity = 0,
        FineTuning = 1,
        CoarseTuning = 2,
        TuningProgram = 3,
        TuningBank = 4
    };
    static constexpr int TwoSemitones = 2 * 128;
    static constexpr int InTune = 8192; // the data of fine tuning that changes nothing
    static constexpr int HighestData = 16383;

    CEventRPNorNRPN() = default;
    CEventRPNorNRPN(CUndoManager* undo, CEventStream* stream, int tick, int controller,
                    int parameter, int data);
    void Serialize(CArchive& archive) override;

    bool IsRPN() const { return m_controller == Rpn; }
    int GetParameter() const { return m_value; }
    void SetParameter(CUndoManager* undo, int parameter) { SetValue(undo, parameter); }
    int GetData() const { return m_data; }
    void SetData(CUndoManager* undo, int data);
    // For pitch-bend sensitivity: 100 to the semitone.
    int GetCents() const { return (m_data >> 7) * 100 + (m_data & 0x7F); }

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    void ResetValue(CUndoManager* undo) override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool Supersedes(const CEvent& other) const override;
    void SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                          int channel) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    std::optional<std::string> GetListCellText(int column, NumberMode mode) const override;
    bool HasValueChoices() const override { return true; }
    std::optional<std::string> GetValueChoices(int column, NumberMode mode) const override;
    int GetValueOffset(int, NumberMode) const override { return 0; }
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

private:
    std::string GetParameterName() const;
    std::string FormatData(NumberMode mode) const;
    bool EditParameter(CSong& song, CUndoManager* undo, NumberMode mode, const std::string& text,
                       std::string& error);
    bool EditData(CSong& song, CUndoManager* undo, NumberMode mode, const std::string& text,
                  std::string& error);

    std::uint16_t m_data = 0;
};
}

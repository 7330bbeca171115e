#pragma once
#include "engine/model/events/EventContinuous.h"

namespace NE {

// Pressure on one key, or on the whole channel.
class CEventPressure : public CEventContinuous
{
    OBJECT_CLASS(CEventPressure)
    UNDO_STATE(CEventPressure, CEventContinuous, m_kind, m_pitch, m_pressure)

public:
    enum : int { KeyPressure = 0, ChannelPressure = 1 };

    CEventPressure() = default;
    CEventPressure(CUndoManager* undo, CEventStream* stream, int tick, int kind, int pitch,
                   int pressure, InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    bool IsKeyPressure() const { return m_kind == KeyPressure; }
    int GetPitch() const { return m_pitch; }

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    void ResetValue(CUndoManager* undo) override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool Supersedes(const CEvent& other) const override;
    void SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                          int channel) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    bool PassesFilter(const CEventListFilter& filter) const override;
    bool MatchesLane(const EventLane& lane) const override;

    std::string GetTypeName() const override
    {
        return IsKeyPressure() ? "Key Pressure" : "Channel Pressure";
    }
    int GetSubtype() const override { return m_kind; }
    void SetSubtype(int kind) override { m_kind = kind; }
    int GetValue() const override { return m_pressure; }
    void SetValue(CUndoManager* undo, int value) override;
    bool ValidateContinuousEventValue(int value, std::string& error) const override;

    std::optional<std::string> GetListCellText(int column, NumberMode mode) const override;
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

private:
    std::int32_t m_kind = KeyPressure;
    std::uint8_t m_pitch = 0;
    std::uint8_t m_pressure = 0;
};
}

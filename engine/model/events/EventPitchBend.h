#pragma once
#include "engine/model/events/EventContinuous.h"

namespace NE {

// A pitch bend, -8192 to 8191. How far that bends is set by the pitch-bend sensitivity before it.
class CEventPitchBend : public CEventContinuous
{
    OBJECT_CLASS(CEventPitchBend)
    UNDO_STATE(CEventPitchBend, CEventContinuous, m_high, m_low)

public:
    CEventPitchBend() = default;
    CEventPitchBend(CUndoManager* undo, CEventStream* stream, int tick, int low, int high,
                    InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    void ResetValue(CUndoManager* undo) override { SetValue(undo, 0); }
    bool IsDuplicateOf(const CEvent& other) const override;
    bool Supersedes(const CEvent& other) const override;
    void SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                          int channel) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    bool PassesFilter(const CEventListFilter& filter) const override;

    std::string GetTypeName() const override { return "Pitch Bend"; }
    int GetValue() const override { return m_high * 128 + m_low - 8192; }
    void SetValue(CUndoManager* undo, int value) override;
    bool ValidateContinuousEventValue(int value, std::string& error) const override;

    std::optional<std::string> GetListCellText(int column, NumberMode mode) const override;
    int GetValueOffset(int column, NumberMode mode) const override;
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

private:
    // The sensitivity in force here; null: the usual two semitones.
    const class CEventRPNorNRPN* FindSensitivity() const;
    int GetSensitivityInCents() const;

    std::uint8_t m_high = 64;
    std::uint8_t m_low = 0;
};
}

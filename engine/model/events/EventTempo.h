#pragma once
#include "engine/model/events/EventContinuous.h"

namespace NE {

// A tempo of the song, in the conductor's stream: microseconds per quarter note inside, quarter notes
// per minute as a value.
class CEventTempo : public CEventContinuous
{
    OBJECT_CLASS(CEventTempo)
    UNDO_STATE(CEventTempo, CEventContinuous, m_tempo)

public:
    static constexpr int DefaultTempo = 500000;
    static constexpr int MicrosecondsPerMinute = 60000000;

    CEventTempo() = default;
    CEventTempo(CUndoManager* undo, CEventStream* stream, int tick, int tempo,
                InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    int GetTempo() const { return m_tempo; } // at least 1
    void SetTempo(CUndoManager* undo, int tempo);

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    void ResetValue(CUndoManager* undo) override { SetTempo(undo, 1000000); }
    bool IsDuplicateOf(const CEvent& other) const override;
    bool Supersedes(const CEvent& other) const override { return other.IsTempo(); }
    bool IsTempo() const override { return true; }
    // The tempo changes against the ticks, so that the event keeps its time.
    void ScaleTime(CUndoManager* undo, int divisor, int multiplier) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    bool PassesFilter(const CEventListFilter& filter) const override;

    std::string GetTypeName() const override { return "Tempo"; }
    int GetValue() const override { return MicrosecondsPerMinute / m_tempo; }
    void SetValue(CUndoManager* undo, int quartersPerMinute) override;
    bool ValidateContinuousEventValue(int value, std::string& error) const override;

    std::optional<std::string> GetListCellText(int column, NumberMode mode) const override;
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

private:
    std::int32_t m_tempo = DefaultTempo;
};
}

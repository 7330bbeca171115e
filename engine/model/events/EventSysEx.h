#pragma once
#include "engine/model/events/Event.h"

#include <vector>

namespace NE {
class CNamedSysEx;

// A system-exclusive message, F0 to F7: with bytes of its own, or those of a named batch of the song.
class CEventSysEx : public CEvent
{
    OBJECT_CLASS(CEventSysEx)
    UNDO_STATE(CEventSysEx, CEvent, m_batch, m_data)

public:
    using Data = std::vector<std::uint8_t>;

    CEventSysEx() = default;
    CEventSysEx(CUndoManager* undo, CEventStream* stream, int tick,
                InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    const Data& GetData() const; // the batch's when there is one
    int GetLength() const { return static_cast<int>(GetData().size()); }
    void SetData(CUndoManager* undo, Data data);
    // Replaces the event's own bytes by the batch. With null, the event keeps a copy of the former
    // batch's bytes.
    void SetNamedSysEx(CUndoManager* undo, CNamedSysEx* batch);

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool IsStateEvent() const override { return true; }
    bool IsChasedEvent() const override { return true; }
    void SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                          int channel) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    bool PassesFilter(const CEventListFilter& filter) const override;

    std::optional<std::string> GetListCellText(int column, NumberMode mode) const override;
    bool HasValueChoices() const override { return true; }
    std::optional<std::string> GetValueChoices(int column, NumberMode mode) const override;
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

private:
    bool EditName(CSong& song, CUndoManager* undo, const std::string& name, std::string& error);
    bool EditData(CSong& song, CUndoManager* undo, const std::string& text, std::string& error);

    CNamedSysEx* m_batch = nullptr;
    Data m_data;
};
}

#pragma once
#include "engine/model/events/Event.h"

namespace NE {

// A plain MIDI program change, as files and keyboards send it.
class CEventProgramChange : public CEvent
{
    OBJECT_CLASS(CEventProgramChange)
    UNDO_STATE(CEventProgramChange, CEvent, m_program)

public:
    CEventProgramChange() = default;
    CEventProgramChange(CUndoManager* undo, CEventStream* stream, int tick, int program,
                        InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    int GetProgram() const { return m_program; }

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool IsStateEvent() const override { return true; }
    bool Supersedes(const CEvent& other) const override;
    bool IsChasedEvent() const override { return true; }
    void SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                          int channel) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    bool PassesFilter(const CEventListFilter& filter) const override;

private:
    std::uint8_t m_program = 0;
};
}

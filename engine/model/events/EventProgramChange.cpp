#include "engine/model/events/EventProgramChange.h"

#include "engine/model/events/EventListFilter.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "platform/core/Archive.h"

namespace NE {

PERSISTENT_CLASS(CEventProgramChange, CEvent, 513)

CEventProgramChange::CEventProgramChange(CUndoManager* undo, CEventStream* stream, int tick,
                                         int program, InsertHint hint)
    : CEvent(undo, tick), m_program(static_cast<std::uint8_t>(program & 127))
{
    Insert(undo, stream, hint);
}

void CEventProgramChange::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    ar.UInt8(m_program);
    if (ar.IsLoading())
        m_program &= 127;
}

CEvent* CEventProgramChange::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventProgramChange(undo, stream, GetTick() + offset, m_program);
}

bool CEventProgramChange::IsDuplicateOf(const CEvent& other) const
{
    return Supersedes(other) &&
           static_cast<const CEventProgramChange&>(other).m_program == m_program;
}

bool CEventProgramChange::Supersedes(const CEvent& other) const { return other.IsExactly(Class); }

void CEventProgramChange::SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                                           int channel)
{
    schedule.ScheduleEvent(track, offset + GetTick(), *this,
                           ShortMessage(0xC0 | (channel & 15), m_program), AnyVoice);
}

void CEventProgramChange::WriteToMidiFile(CMidiFile& file, int channel)
{
    file.WriteProgramChange(GetTick(), channel, m_program);
}

bool CEventProgramChange::PassesFilter(const CEventListFilter& filter) const
{
    return filter.programChanges;
}

}

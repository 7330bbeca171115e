#include "engine/model/events/EventSysEx.h"

#include "engine/model/Song.h"
#include "engine/model/events/EventListFilter.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/NamedSysEx.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {

PERSISTENT_CLASS(CEventSysEx, CEvent, 513)

namespace {

constexpr char Unnamed[] = "unnamed";

CSong* SongOf(const CEventStream* stream)
{
    return stream && stream->GetTrack() ? stream->GetTrack()->GetSong() : nullptr;
}

}

CEventSysEx::CEventSysEx(CUndoManager* undo, CEventStream* stream, int tick, InsertHint hint)
    : CEvent(undo, tick)
{
    Insert(undo, stream, hint);
}

void CEventSysEx::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    ar.Ref(m_batch);
    auto length = static_cast<std::int32_t>(m_data.size());
    ar.Int32(length);
    if (length < 0)
        throw CArchiveException(CArchiveException::BadData, "SysEx data");
    ar.Bytes(m_data, static_cast<std::size_t>(length));
}

const CEventSysEx::Data& CEventSysEx::GetData() const
{
    return m_batch ? m_batch->GetData() : m_data;
}

void CEventSysEx::SetData(CUndoManager* undo, Data data)
{
    RecordChange(undo);
    m_data = std::move(data);
}

void CEventSysEx::SetNamedSysEx(CUndoManager* undo, CNamedSysEx* batch)
{
    RecordChange(undo);
    m_data = batch ? Data() : Data(GetData());
    m_batch = batch;
}

// Another song has batches of its own.
CEvent* CEventSysEx::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    auto* copy = new CEventSysEx(undo, stream, GetTick() + offset);
    CSong* song = SongOf(stream);
    copy->m_data = m_data;
    if (!m_batch || song == SongOf(GetStream()))
        copy->m_batch = m_batch;
    else if (song)
        copy->m_batch = song->GetNamedSysExList().FindOrAddCopyOf(undo, *m_batch);
    else
        copy->m_data = GetData();
    return copy;
}

bool CEventSysEx::IsDuplicateOf(const CEvent& other) const
{
    return other.IsExactly(Class) && static_cast<const CEventSysEx&>(other).GetData() == GetData();
}

void CEventSysEx::SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule, int)
{
    schedule.ScheduleSysEx(track, offset + GetTick(), *this);
}

void CEventSysEx::WriteToMidiFile(CMidiFile& file, int)
{
    if (GetLength() > 1)
        file.WriteSysEx(GetTick(), GetData());
}

bool CEventSysEx::PassesFilter(const CEventListFilter& filter) const { return filter.sysEx; }

// ---- The event list -----------------------------------------------------------------------------
std::optional<std::string> CEventSysEx::GetListCellText(int column, NumberMode mode) const
{
    constexpr std::size_t shownBytes = 20;
    switch (column) {
    case 5: return "SysEx Batch Name";
    case 6: return m_batch ? m_batch->GetName() : Unnamed;
    case 7: return "SysEx Data";
    case 8: return FormatHexBytes(GetData().data(), std::min(GetData().size(), shownBytes));
    case 9: return "Length";
    case 10: return std::to_string(GetLength());
    default: return CEvent::GetListCellText(column, mode);
    }
}

std::optional<std::string> CEventSysEx::GetValueChoices(int column, NumberMode mode) const
{
    const CSong* song = SongOf(GetStream());
    if (column != 6 || !song)
        return CEvent::GetValueChoices(column, mode);
    std::string choices = std::string(Unnamed) + '\n';
    for (const CNamedSysEx* batch : song->GetNamedSysExList()) {
        if (batch->GetName() != Unnamed)
            choices += batch->GetName() + '\n';
    }
    return choices;
}

// A name that no batch has makes one, of the bytes that the event has now.
bool CEventSysEx::EditName(CSong& song, CUndoManager* undo, const std::string& name,
                           std::string& error)
{
    const bool unname = name.empty() || name == Unnamed;
    if (unname)
        return !m_batch || EditSong(song, "Unname SysEx", error, [&] {
            SetNamedSysEx(undo, nullptr);
            return true;
        });
    return EditSong(song, "Set SysEx Name", error, [&] {
        CNamedSysEx* batch = song.GetNamedSysExList().FindByName(name);
        if (!batch) {
            batch = song.GetNamedSysExList().AddNew(undo);
            batch->SetName(undo, name);
            batch->SetData(undo, GetData());
        }
        SetNamedSysEx(undo, batch);
        return true;
    });
}

bool CEventSysEx::EditData(CSong& song, CUndoManager* undo, const std::string& text,
                           std::string& error)
{
    if (m_batch) {
        error = "The SysEx data for a named SysEx batch can be edited only in the SysEx Batch "
                "editor.  Use "
                "the View SysEx Batches command in the View menu.";
        return false;
    }
    if (text.empty()) {
        error = "Missing SysEx data.";
        return false;
    }
    HexBytes read = ParseHexBytes(text);
    if (!read.error.empty()) {
        error = read.error;
        return false;
    }
    if (read.bytes.size() < 2 || read.bytes.front() != 0xF0 || read.bytes.back() != 0xF7) {
        error = "SysEx data must begin with F0 and end with F7.";
        return false;
    }
    return EditSong(song, "Set SysEx Data", error, [&] {
        SetData(undo, std::move(read.bytes));
        return true;
    });
}

bool CEventSysEx::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                               const std::string& text, std::string& error)
{
    switch (column) {
    case 6: return EditName(song, undo, text, error);
    case 8: return EditData(song, undo, text, error);
    default: return CEvent::EditListCell(song, undo, column, mode, text, error);
    }
}

}

#include "engine/model/events/EventPressure.h"

#include "engine/model/Song.h"
#include "engine/model/events/EventListFilter.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

namespace NE {

PERSISTENT_CLASS(CEventPressure, CEventContinuous, 513)

CEventPressure::CEventPressure(CUndoManager* undo, CEventStream* stream, int tick, int kind,
                               int pitch, int pressure, InsertHint hint)
    : CEventContinuous(undo, tick), m_kind(kind), m_pitch(static_cast<std::uint8_t>(pitch & 127)),
      m_pressure(static_cast<std::uint8_t>(pressure & 127))
{
    Insert(undo, stream, hint);
}

void CEventPressure::WriteToMidiFile(CMidiFile& file, int channel)
{
    if (IsKeyPressure())
        file.WriteChannelMessage(GetTick(), 0xA0 | channel, m_pitch, m_pressure);
    else
        file.WriteChannelMessage(GetTick(), 0xD0 | channel, m_pressure, 0);
}

void CEventPressure::Serialize(CArchive& ar)
{
    CEventContinuous::Serialize(ar);
    ar.Int32(m_kind);
    ar.UInt8(m_pitch);
    ar.UInt8(m_pressure);
    if (ar.IsLoading()) {
        m_pitch &= 127;
        m_pressure &= 127;
    }
}

CEvent* CEventPressure::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventPressure(undo, stream, GetTick() + offset, m_kind, m_pitch, m_pressure);
}

void CEventPressure::ResetValue(CUndoManager* undo)
{
    RecordChange(undo);
    m_pitch = m_pressure = 0;
}

void CEventPressure::SetValue(CUndoManager* undo, int value)
{
    RecordChange(undo);
    m_pressure = static_cast<std::uint8_t>(value & 127);
}

bool CEventPressure::IsDuplicateOf(const CEvent& other) const
{
    return Supersedes(other) && static_cast<const CEventPressure&>(other).m_pressure == m_pressure;
}

// Each key has its own pressure.
bool CEventPressure::Supersedes(const CEvent& other) const
{
    if (!other.IsExactly(Class))
        return false;
    const auto& pressure = static_cast<const CEventPressure&>(other);
    return pressure.IsKeyPressure() == IsKeyPressure() &&
           (!IsKeyPressure() || pressure.m_pitch == m_pitch);
}

bool CEventPressure::MatchesLane(const EventLane& lane) const
{
    return CEventContinuous::MatchesLane(lane) && (!IsKeyPressure() || lane.pitch == m_pitch);
}

void CEventPressure::SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                                      int channel)
{
    channel = channel >= 0 && channel <= 15 ? channel : 0;
    schedule.ScheduleEvent(track, offset + GetTick(), *this,
                           IsKeyPressure() ? ShortMessage(0xA0 | channel, m_pitch, m_pressure)
                                           : ShortMessage(0xD0 | channel, m_pressure),
                           AnyVoice);
}

bool CEventPressure::PassesFilter(const CEventListFilter& filter) const
{
    return IsKeyPressure() ? filter.keyPressure : filter.channelPressure;
}

bool CEventPressure::ValidateContinuousEventValue(int value, std::string& error) const
{
    if (value >= 0 && value <= 127)
        return true;
    error = "Pressure must be 0 to 127";
    return false;
}

std::optional<std::string> CEventPressure::GetListCellText(int column, NumberMode mode) const
{
    const bool hex = mode == NumberMode::Hexadecimal;
    switch (column) {
    case 4: return GetTypeName();
    case 5: return hex ? "Pressure (0-FFh)" : "Pressure (0-127)";
    case 6: return FormatNumber(m_pressure, hex);
    case 7: return IsKeyPressure() ? "Pitch" : "";
    case 8:
        return IsKeyPressure() ? FormatNumber(m_pitch, hex) + " (" + FormatPitchName(m_pitch) + ')'
                               : std::string();
    default: return CEventContinuous::GetListCellText(column, mode);
    }
}

bool CEventPressure::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                                  const std::string& text, std::string& error)
{
    const bool isPitch = column == 8;
    if (column != 6 && !(isPitch && IsKeyPressure()))
        return CEventContinuous::EditListCell(song, undo, column, mode, text, error);

    const bool hex = mode == NumberMode::Hexadecimal;
    const std::optional<int> value = ParseInteger(text, hex);
    if (!value)
        error = std::string(isPitch ? "Expecting pitch value 0 to "
                                    : "Expecting after-touch pressure number 0 to ") +
                (hex ? "FFh.\n\n" : "127");
    else if (*value < 0 || *value > 127)
        error = isPitch ? "After-touch pitch must be 0 to 127" : "Pressure must be 0 to 127";
    else
        return EditSong(song, isPitch ? "Set After-touch Pitch" : "Set After-touch Pressure", error,
                        [&] {
                            RecordChange(undo);
                            (isPitch ? m_pitch : m_pressure) = static_cast<std::uint8_t>(*value);
                            return true;
                        });
    return false;
}

}

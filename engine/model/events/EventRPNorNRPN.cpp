#include "engine/model/events/EventRPNorNRPN.h"

#include "engine/model/Song.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <string_view>

namespace NE {

PERSISTENT_CLASS(CEventRPNorNRPN, CEventControlChange, 513)

namespace {

struct ParameterRow
{
    std::string_view name;
    const char* unit;
};
// RPN 0 to 4.
constexpr ParameterRow Parameters[] = {
    { "Pitch Bend Sensitivity", "Semitones, cents" },
    { "Fine Tuning", "1/8192 semitone (+/-) " },
    { "Coarse Tuning", "cents (+/-) " },
    { "Tuning Program Select", "Tuning program # " },
    { "Tuning Bank Select", "Tuning bank # " },
};
constexpr int ParameterCount = std::size(Parameters);

}

CEventRPNorNRPN::CEventRPNorNRPN(CUndoManager* undo, CEventStream* stream, int tick, int controller,
                                 int parameter, int data)
    : CEventControlChange(undo, stream, tick, controller, parameter),
      m_data(static_cast<std::uint16_t>(data))
{
}

void CEventRPNorNRPN::Serialize(CArchive& ar)
{
    CEventControlChange::Serialize(ar);
    ar.UInt16(m_data);
}

void CEventRPNorNRPN::SetData(CUndoManager* undo, int data)
{
    RecordChange(undo);
    m_data = static_cast<std::uint16_t>(data);
}

CEvent* CEventRPNorNRPN::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventRPNorNRPN(undo, stream, GetTick() + offset, m_controller, m_value, m_data);
}

void CEventRPNorNRPN::ResetValue(CUndoManager* undo)
{
    if (IsRPN() && m_value == PitchBendSensitivity)
        SetData(undo, TwoSemitones);
    else
        CEventControlChange::ResetValue(undo);
}

bool CEventRPNorNRPN::IsDuplicateOf(const CEvent& other) const
{
    return Supersedes(other) && static_cast<const CEventRPNorNRPN&>(other).m_data == m_data;
}

// Each parameter is a setting of its own.
bool CEventRPNorNRPN::Supersedes(const CEvent& other) const
{
    return CEventControlChange::Supersedes(other) &&
           static_cast<const CEventRPNorNRPN&>(other).m_value == m_value;
}

void CEventRPNorNRPN::SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                                       int channel)
{
    CEventControlChange::SchedulePlayback(track, offset, schedule, channel);
    const int status = 0xB0 | (channel >= 0 && channel <= 15 ? channel : 0);
    for (const auto& [controller, value] : { std::pair(int{ DataEntry }, m_data >> 7),
                                             std::pair(int{ DataEntryLow }, int{ m_data }) })
        schedule.ScheduleEvent(track, offset + GetTick(), *this,
                               ShortMessage(status, controller, value & 0x7F), AnyVoice);
}

void CEventRPNorNRPN::WriteToMidiFile(CMidiFile& file, int channel)
{
    CEventControlChange::WriteToMidiFile(file, channel);
    const int high = m_data >> 7 & 0x7F, low = m_data & 0x7F;
    if (low)
        file.WriteControllerPair(GetTick(), channel, DataEntry, DataEntryLow, high, low);
    else
        file.WriteController(GetTick(), channel, DataEntry, high);
}

// ---- The event list -----------------------------------------------------------------------------
std::string CEventRPNorNRPN::GetParameterName() const
{
    if (!IsRPN())
        return "NRPN param";
    return m_value < ParameterCount ? std::string(Parameters[m_value].name)
                                    : "RPN param " + std::to_string(m_value);
}

std::string CEventRPNorNRPN::FormatData(NumberMode mode) const
{
    const bool hex = mode == NumberMode::Hexadecimal;
    if (IsRPN() && m_value == PitchBendSensitivity)
        return FormatNumber(m_data >> 7, hex) + ',' + FormatNumber(m_data & 0x7F, hex);
    if (IsRPN() && m_value == FineTuning && !hex)
        return FormatNumber(m_data - InTune, hex);
    return FormatNumber(m_data, hex);
}

std::optional<std::string> CEventRPNorNRPN::GetListCellText(int column, NumberMode mode) const
{
    const bool hex = mode == NumberMode::Hexadecimal;
    switch (column) {
    case 4: return IsRPN() ? "RPN" : "NRPN";
    case 5: return GetParameterName() + " (" + FormatNumber(m_value, hex) + ") ";
    case 6: return FormatNumber(m_value, hex);
    case 7:
        if (!IsRPN())
            return "Param value ";
        return m_value < ParameterCount ? Parameters[m_value].unit : "Undef RPN value ";
    case 8: return FormatData(mode);
    default: return CEvent::GetListCellText(column, mode);
    }
}

std::optional<std::string> CEventRPNorNRPN::GetValueChoices(int column, NumberMode mode) const
{
    if (column != 5 || !IsRPN())
        return CEvent::GetValueChoices(column, mode);
    std::string choices;
    for (int i = 0; i < ParameterCount; ++i)
        choices += std::string(Parameters[i].name) + " (" + std::to_string(i) + ")\n";
    return choices;
}

bool CEventRPNorNRPN::EditParameter(CSong& song, CUndoManager* undo, NumberMode mode,
                                    const std::string& text, std::string& error)
{
    const std::optional<int> parameter = ParseInteger(text, mode == NumberMode::Hexadecimal);
    const int last = IsRPN() ? ParameterCount - 1 : 16383;
    if (!parameter || *parameter < 0 || *parameter > last) {
        error = IsRPN() ? "Expecting an RPN (registered parameter number) value 0 to 4."
                        : "Expecting an NRPN registered parameter number";
        return false;
    }
    return EditSong(song, IsRPN() ? "Set RPN Type" : "Set NRPN Type", error, [&] {
        SetParameter(undo, *parameter);
        return true;
    });
}

bool CEventRPNorNRPN::EditData(CSong& song, CUndoManager* undo, NumberMode mode,
                               const std::string& text, std::string& error)
{
    const bool hex = mode == NumberMode::Hexadecimal;
    int data = 0;
    std::string name = "Set " + GetParameterName();
    if (IsRPN() && m_value == PitchBendSensitivity) {
        const std::optional<IntegerPair> bend = ParseIntegerPair(text, ',', hex);
        if (!bend) {
            error = "Expecting pitch sensitivity as 'semitones,cents' where the semitone and cent "
                    "values "
                    "are >= 0.  There are 100 cents per semitone.";
            return false;
        }
        if (bend->first < 0 || bend->first > 127 || bend->second < 0 || bend->second > 99) {
            error = "Expecting pitch sensitivity as semitones and cents (1/100th of semitone)";
            return false;
        }
        data = bend->first * 128 + bend->second;
        name = "Set RPN Pitch Sensitivity";
    } else {
        const std::optional<int> number = ParseInteger(text, hex);
        const bool tuning = IsRPN() && m_value == FineTuning;
        data = number.value_or(-InTune - 1) + (tuning && !hex ? InTune : 0);
        if (data < 0 || data > HighestData) {
            error = tuning ? "Expecting fine tuning value in range -8192 to 8191. One unit is "
                             "equal to 1/8192 of a semitone."
                           : "Expecting a value from 0 to 16383.";
            return false;
        }
    }
    return EditSong(song, name, error, [&] {
        SetData(undo, data);
        return true;
    });
}

bool CEventRPNorNRPN::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                                   const std::string& text, std::string& error)
{
    if (column == 6)
        return EditParameter(song, undo, mode, text, error);
    if (column == 8)
        return EditData(song, undo, mode, text, error);
    if (column != 5 || !IsRPN())
        return CEvent::EditListCell(song, undo, column, mode, text, error);
    if (text.empty())
        return true;
    for (int i = 0; i < ParameterCount; ++i) {
        if (text.starts_with(Parameters[i].name))
            return EditSong(song, "Set RPN Param Type", error, [&] {
                SetParameter(undo, i);
                return true;
            });
    }
    error = "Expecting RPN parameter type selected from list.";
    return false;
}

}

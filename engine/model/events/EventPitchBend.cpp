#include "engine/model/events/EventPitchBend.h"

#include "engine/model/Song.h"
#include "engine/model/events/EventListFilter.h"
#include "engine/model/events/EventRPNorNRPN.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {

PERSISTENT_CLASS(CEventPitchBend, CEventContinuous, 513)

CEventPitchBend::CEventPitchBend(CUndoManager* undo, CEventStream* stream, int tick, int low,
                                 int high, InsertHint hint)
    : CEventContinuous(undo, tick), m_high(static_cast<std::uint8_t>(high & 127)),
      m_low(static_cast<std::uint8_t>(low & 127))
{
    Insert(undo, stream, hint);
}

void CEventPitchBend::Serialize(CArchive& ar)
{
    CEventContinuous::Serialize(ar);
    ar.UInt8(m_low);
    ar.UInt8(m_high);
    if (ar.Before(440))
        ar.Skip(1);
    if (ar.IsLoading()) {
        m_low &= 127;
        m_high &= 127;
    }
}

CEvent* CEventPitchBend::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventPitchBend(undo, stream, GetTick() + offset, m_low, m_high);
}

void CEventPitchBend::SetValue(CUndoManager* undo, int value)
{
    RecordChange(undo);
    value = std::clamp(value, -8192, 8191) + 8192;
    m_low = value & 0x7F;
    m_high = static_cast<std::uint8_t>(value >> 7);
}

bool CEventPitchBend::IsDuplicateOf(const CEvent& other) const
{
    return Supersedes(other) && static_cast<const CEventPitchBend&>(other).GetValue() == GetValue();
}

bool CEventPitchBend::Supersedes(const CEvent& other) const { return other.IsExactly(Class); }

void CEventPitchBend::SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                                       int channel)
{
    const int status = 0xE0 | (channel >= 0 && channel <= 15 ? channel : 0);
    schedule.ScheduleEvent(track, offset + GetTick(), *this, ShortMessage(status, m_low, m_high),
                           AnyVoice);
}

void CEventPitchBend::WriteToMidiFile(CMidiFile& file, int channel)
{
    file.WritePitchBend(GetTick(), channel, m_low, m_high);
}

bool CEventPitchBend::PassesFilter(const CEventListFilter& filter) const
{
    return filter.pitchBend;
}

bool CEventPitchBend::ValidateContinuousEventValue(int value, std::string& error) const
{
    if (value >= -8192 && value <= 8191)
        return true;
    error = "Pitch bend value is out of range.";
    return false;
}

// ---- The event list -----------------------------------------------------------------------------
const CEventRPNorNRPN* CEventPitchBend::FindSensitivity() const
{
    for (const CEvent* event = this; event; event = event->GetPrevious()) {
        const auto* setting = event->IsControlChange() ? As<CEventRPNorNRPN>(event) : nullptr;
        if (setting && setting->IsRPN() &&
            setting->GetParameter() == CEventRPNorNRPN::PitchBendSensitivity)
            return setting;
    }
    return nullptr;
}

int CEventPitchBend::GetSensitivityInCents() const
{
    const CEventRPNorNRPN* setting = FindSensitivity();
    return setting && setting->GetCents() ? setting->GetCents() : 200;
}

std::optional<std::string> CEventPitchBend::GetListCellText(int column, NumberMode mode) const
{
    const bool hex = mode == NumberMode::Hexadecimal;
    switch (column) {
    case 4: return "Pitch Bend";
    case 5:
        return hex                           ? "(0 to 3FFFh)"
               : mode == NumberMode::Decimal ? "(-8192 to 8191)"
                                             : "semitones, cents ";
    case 6: {
        if (mode != NumberMode::Musical)
            return FormatNumber(GetValue() - GetValueOffset(6, mode), hex);
        // In 8192nds of a cent, moved on by half a cent so that what was typed is shown again.
        const std::int64_t sensitivity = GetSensitivityInCents(), value = GetValue();
        const std::int64_t bend = sensitivity * (value + (value > 0 ? 4096 : -4096) / sensitivity);
        return std::to_string(bend / 819200) + ',' + std::to_string(bend / 8192 % 100);
    }
    case 7: return "Sensitivity (semitones,cents)";
    case 8:
        return FormatNumber(GetSensitivityInCents() / 100, hex) + ',' +
               FormatNumber(GetSensitivityInCents() % 100, hex);
    case 9: return "Sensitivity location ";
    case 10: return FindSensitivity() ? FormatLocation(FindSensitivity()->GetTick()) : "default";
    default: return CEventContinuous::GetListCellText(column, mode);
    }
}

int CEventPitchBend::GetValueOffset(int column, NumberMode mode) const
{
    return column == 6 && mode == NumberMode::Hexadecimal ? -8192 : 0;
}

bool CEventPitchBend::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                                   const std::string& text, std::string& error)
{
    if (column != 6)
        return CEventContinuous::EditListCell(song, undo, column, mode, text, error);
    std::int64_t value = 0;
    if (mode == NumberMode::Musical) {
        const std::optional<IntegerPair> bend = ParseIntegerPair(text, ',', false);
        if (!bend) {
            error =
                "Expecting pitch bend as semitones and cents (1/100th of semitone), separated by a "
                "comma.";
            return false;
        }
        value = (bend->second + std::int64_t{ bend->first } * 100) * 8192 / GetSensitivityInCents();
        if (value == 8192) // the full range upwards ends one step earlier
            value = 8191;
    } else {
        const bool hex = mode == NumberMode::Hexadecimal;
        const std::optional<int> number = ParseInteger(text, hex);
        if (!number) {
            error =
                std::string(hex ? "Expecting pitch bend value 0 to 3FFFh.\n\n"
                                : "Expecting pitch bend value -8192 to 8191.\n\n") +
                "The full pitch bend range normally is two semi-tones down\nto two semi-tones up; "
                "but "
                "the pitch bend range can be\nspecified in a preceding RPN Pitch Sensitivy event.";
            return false;
        }
        value = GetValueOfCell(*number, mode);
    }
    if (value < -8192 || value > 8191) {
        error = "Pitch bend value is out of range.";
        return false;
    }
    return EditSong(song, "Set Pitch Bend", error, [&] {
        SetValue(undo, static_cast<int>(value));
        return true;
    });
}

}

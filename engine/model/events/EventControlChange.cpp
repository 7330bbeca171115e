#include "engine/model/events/EventControlChange.h"

#include "engine/model/Song.h"
#include "engine/model/events/EventListFilter.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {

PERSISTENT_CLASS(CEventControlChange, CEventContinuous, 513)

bool CEventControlChange::HasLowPart(int controller)
{
    return controller == Nrpn || controller == Rpn ||
           (controller >= 0 && controller < 32 && controller != Volume && controller != Pan);
}

int CEventControlChange::GetLowPart(int controller)
{
    return controller == Nrpn || controller == Rpn ? controller - 1 : controller + 32;
}

CEventControlChange::CEventControlChange(CUndoManager* undo, CEventStream* stream, int tick,
                                         int controller, int value, InsertHint hint)
    : CEventContinuous(undo, tick), m_controller(static_cast<std::uint8_t>(controller & 127)),
      m_value(static_cast<std::uint16_t>(value))
{
    Insert(undo, stream, hint);
}

void CEventControlChange::Serialize(CArchive& ar)
{
    CEventContinuous::Serialize(ar);
    ar.UInt8(m_controller);
    if (ar.IsLoading())
        m_controller &= 127;
    const int shift = HasLowPart(m_controller) ? 7 : 0;
    int value = m_value;
    if (ar.From(448)) {
        ar.UInt16(value);
    } else { // older files hold the high part alone
        value >>= shift;
        ar.UInt8(value);
        value <<= shift;
        if (ar.Before(440))
            ar.Skip(1);
    }
    if (ar.IsLoading())
        m_value = static_cast<std::uint16_t>(value & 0x3FFF);
}

CEvent* CEventControlChange::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventControlChange(undo, stream, GetTick() + offset, m_controller, m_value);
}

void CEventControlChange::SetValue(CUndoManager* undo, int value)
{
    RecordChange(undo);
    m_value = static_cast<std::uint16_t>(value);
}

void CEventControlChange::ResetValue(CUndoManager* undo)
{
    const ControllerInfo* info = FindController(m_controller);
    const bool pan = info && info->display == ControllerDisplay::Pan;
    const bool balance = info && info->display == ControllerDisplay::Balance;
    CEventControlChange::SetValue(undo, pan ? 64 : balance ? 8192 : 0);
}

bool CEventControlChange::IsDuplicateOf(const CEvent& other) const
{
    return Supersedes(other) && static_cast<const CEventControlChange&>(other).m_value == m_value;
}

bool CEventControlChange::Supersedes(const CEvent& other) const
{
    return other.IsExactly(GetRuntimeClass()) &&
           static_cast<const CEventControlChange&>(other).m_controller == m_controller;
}

void CEventControlChange::SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                                           int channel)
{
    const int status = 0xB0 | (channel >= 0 && channel <= 15 ? channel : 0);
    auto send = [&](int controller, int value) {
        schedule.ScheduleEvent(track, offset + GetTick(), *this,
                               ShortMessage(status, controller, value & 0x7F), AnyVoice);
    };
    if (!HasLowPart(m_controller)) {
        send(m_controller, m_value);
        return;
    }
    send(m_controller, m_value >> 7);
    if ((m_value & 0x7F) || m_controller == Nrpn || m_controller == Rpn)
        send(GetLowPart(m_controller), m_value);
}

void CEventControlChange::WriteToMidiFile(CMidiFile& file, int channel)
{
    const int low = m_value & 0x7F;
    if (!HasLowPart(m_controller))
        file.WriteController(GetTick(), channel, m_controller, low);
    else if (low || m_controller == Nrpn || m_controller == Rpn) // a parameter needs both parts
        file.WriteControllerPair(GetTick(), channel, m_controller, GetLowPart(m_controller),
                                 m_value >> 7 & 0x7F, low);
    else
        file.WriteController(GetTick(), channel, m_controller, m_value >> 7 & 0x7F);
}

bool CEventControlChange::PassesFilter(const CEventListFilter& filter) const
{
    return filter.ShowsController(m_controller);
}

std::string CEventControlChange::GetTypeName() const
{
    const ControllerInfo* info = FindController(m_controller);
    return info ? std::string(info->name) : "Ctlr type " + std::to_string(m_controller);
}

bool CEventControlChange::IsSwitch() const
{
    const ControllerInfo* info = FindController(m_controller);
    return info && info->isSwitch;
}

bool CEventControlChange::ValidateContinuousEventValue(int value, std::string& error) const
{
    const ControllerInfo* info = FindController(m_controller);
    if (info && (value < 0 || value > (info->lowPart >= 0 ? 16383 : 127))) {
        error = "Controller value is out of range.";
        return false;
    }
    return info || (value >= 0 && value <= 65535);
}

// ---- The event list -----------------------------------------------------------------------------
namespace {

struct ValueTexts
{
    ControllerDisplay display;
    const char* decimal;
    const char* hexadecimal;
    const char* musical;
};
constexpr ValueTexts Ranges[] = {
    { ControllerDisplay::Seven, "(0 to 127)", "(0 to 7Fh)", "(0 to 127)" },
    { ControllerDisplay::Volume, "(0 to 127)", "(0 to 7Fh)", "(0 to 127)" },
    { ControllerDisplay::Pan, "(-64=L,0=mid,63=R)", "(0=L,40h=mid,7Fh=R)", "(-64=L,0=mid,63=R)" },
    { ControllerDisplay::Fourteen, "(0 to 16383)", "(0 to 3FFFh)", "(0 to 16383)" },
    { ControllerDisplay::Balance, "(-8192=L,0=mid,8192=R)", "(0=L,2000h=mid,3FFFh=R)",
      "(-8192=L,0=mid,8192=R)" },
    { ControllerDisplay::Percent, "(0 to 16383)", "(0 to 3FFFh)", "(0 to 100%)" },
    { ControllerDisplay::Switch, "(off=0-63,on=64-127)", "(off=0-3Fh,on=40h-7Fh)",
      "(off=0-63,on=64-127)" },
};
constexpr ValueTexts Choices[] = {
    { ControllerDisplay::Balance, "left (-8192)\nbalanced (0)\nright (8191)",
      "left (0)\nbalanced (2000h)\nright (3FFFh)", nullptr },
    { ControllerDisplay::Pan, "left (-64)\nbalanced (0)\nright (63)",
      "left (0h)\nbalanced (40h)\nright (7Fh)", nullptr },
    { ControllerDisplay::Switch, "off (0)\non (127)", "off (0)\non (7Fh)", nullptr },
};

const ValueTexts* FindTexts(std::span<const ValueTexts> rows, int controller)
{
    const ControllerInfo* info = FindController(controller);
    const auto row = std::find_if(rows.begin(), rows.end(), [info](const ValueTexts& texts) {
        return info && texts.display == info->display;
    });
    return row == rows.end() ? nullptr : &*row;
}

bool ShowsPercent(int controller, NumberMode mode)
{
    const ControllerInfo* info = FindController(controller);
    return mode == NumberMode::Musical && info && info->display == ControllerDisplay::Percent;
}

}

std::string CEventControlChange::FormatRange(NumberMode mode) const
{
    const ValueTexts* texts = FindTexts(Ranges, m_controller);
    if (!texts)
        return {};
    return mode == NumberMode::Decimal       ? texts->decimal
           : mode == NumberMode::Hexadecimal ? texts->hexadecimal
                                             : texts->musical;
}

std::string CEventControlChange::FormatValue(NumberMode mode) const
{
    if (ShowsPercent(m_controller, mode))
        return std::to_string(m_value * 1005 / 163830);
    const std::string number = FormatNumber(m_value - CEventControlChange::GetValueOffset(6, mode),
                                            mode == NumberMode::Hexadecimal);
    return IsSwitch() ? number + (m_value < 64 ? " (off)" : " (on)") : number;
}

int CEventControlChange::GetValueOffset(int column, NumberMode mode) const
{
    if (column != 6 || mode == NumberMode::Hexadecimal)
        return 0;
    return m_controller == Pan ? 64 : m_controller == Balance ? 8192 : 0;
}

int CEventControlChange::GetValueOfCell(int number, NumberMode mode) const
{
    if (ShowsPercent(m_controller, mode))
        return number < 0 || number > 100 ? -1 : (16383 * number + 99) / 100;
    return CEventContinuous::GetValueOfCell(number, mode);
}

std::optional<std::string> CEventControlChange::GetListCellText(int column, NumberMode mode) const
{
    switch (column) {
    case 4: return GetTypeName();
    case 5: return FormatRange(mode) + ' ';
    case 6: return FormatValue(mode);
    default: return CEventContinuous::GetListCellText(column, mode);
    }
}

bool CEventControlChange::HasValueChoices() const { return FindTexts(Choices, m_controller); }

std::optional<std::string> CEventControlChange::GetValueChoices(int column, NumberMode mode) const
{
    const ValueTexts* texts = FindTexts(Choices, m_controller);
    if (column != 5 || !texts)
        return CEventContinuous::GetValueChoices(column, mode);
    return mode == NumberMode::Hexadecimal ? texts->hexadecimal : texts->decimal;
}

bool CEventControlChange::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                                       const std::string& text, std::string& error)
{
    if (column != 5 || text.empty())
        return text.empty() ||
               CEventContinuous::EditListCell(song, undo, column, mode, text, error);
    if (!HasValueChoices())
        return false;
    const std::size_t open = text.find('(');
    const std::optional<int> number = open == std::string::npos
                                          ? std::nullopt
                                          : ParseInteger(std::string_view(text).substr(open + 1),
                                                         mode == NumberMode::Hexadecimal);
    if (!number) {
        error =
            "Either select a choice for the list, or else enter the value in the next cell rather "
            "than this cell.";
        return false;
    }
    const int value = *number + GetValueOffset(6, mode);
    return ValidateContinuousEventValue(value, error) &&
           EditSong(song, "Set " + GetTypeName(), error, [&] {
               SetValue(undo, value);
               return true;
           });
}

}

#include "engine/model/events/EventInstrumentSoundChange.h"

#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Song.h"
#include "engine/model/events/EventListFilter.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {

PERSISTENT_CLASS(CEventInstrumentSoundChange, CEvent, 513)

CEventInstrumentSoundChange::CEventInstrumentSoundChange(CUndoManager* undo, CEventStream* stream,
                                                         int tick, int kind, int value, int program,
                                                         CEngraveInstrumentSoundChange* engrave,
                                                         CEvent* neighbour)
    : CEvent(undo, tick), m_kind(kind), m_value(static_cast<std::uint16_t>(value)),
      m_program(static_cast<std::uint8_t>(program)), m_engrave(engrave)
{
    if (stream && neighbour)
        stream->InsertOrdered(undo, this, neighbour, neighbour->GetTick() < tick);
    else
        Insert(undo, stream, SearchFromLast);
}

void CEventInstrumentSoundChange::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    if (ar.Before(501)) {
        ar.UInt8(m_program);
        ar.UInt16(m_value);
        ar.Ref(m_engrave);
        return;
    }
    ar.UInt16(m_kind);
    if (m_kind == BankProgram) {
        ar.UInt8(m_program);
        ar.UInt16(m_value);
    } else if (m_kind == KeySwitch) {
        ar.UInt8(m_value);
    } else if (m_kind == ChannelSwitch) {
        ar.UInt16(m_value);
    }
    ar.Ref(m_engrave);
    ar.Text(m_text);
}

const char* CEventInstrumentSoundChange::GetKindName() const
{
    constexpr const char* names[] = { "Bank / Program", "Key Switch", "Channel Switch" };
    return m_kind >= BankProgram && m_kind <= ChannelSwitch ? names[m_kind] : "?";
}

void CEventInstrumentSoundChange::SetBankProgram(CUndoManager* undo, int bank, int program)
{
    RecordChange(undo);
    m_kind = BankProgram;
    m_value = static_cast<std::uint16_t>(bank);
    m_program = static_cast<std::uint8_t>(program);
}

void CEventInstrumentSoundChange::SetKeySwitch(CUndoManager* undo, int pitch)
{
    RecordChange(undo);
    m_kind = KeySwitch;
    m_value = static_cast<std::uint16_t>(pitch & 127);
}

void CEventInstrumentSoundChange::SetChannelSwitch(CUndoManager* undo, int channel)
{
    RecordChange(undo);
    m_kind = ChannelSwitch;
    m_value = static_cast<std::uint16_t>(channel & 15);
}

void CEventInstrumentSoundChange::SetKind(CUndoManager* undo, int kind)
{
    RecordChange(undo);
    m_kind = kind;
}

void CEventInstrumentSoundChange::SetText(CUndoManager* undo, const std::string& text)
{
    RecordChange(undo);
    m_text = text;
}

void CEventInstrumentSoundChange::SetEngrave(CUndoManager* undo,
                                             CEngraveInstrumentSoundChange* engrave)
{
    RecordChange(undo);
    m_engrave = engrave;
}

// The copy is shown by an engraved object of its own, later.
CEvent* CEventInstrumentSoundChange::CopyTo(CUndoManager* undo, CEventStream* stream,
                                            int offset) const
{
    return new CEventInstrumentSoundChange(undo, stream, GetTick() + offset, m_kind, m_value,
                                           m_program, nullptr);
}

void CEventInstrumentSoundChange::DetachEngraves(CUndoManager* undo)
{
    if (!m_engrave)
        return;
    RecordChange(undo);
    m_engrave->DetachEvent(undo);
    m_engrave = nullptr;
}

void CEventInstrumentSoundChange::Delete(CUndoManager* undo)
{
    CEngraveInstrumentSoundChange* const engrave = m_engrave;
    DetachEngraves(undo);
    if (engrave)
        engrave->Delete(undo);
    CEvent::Delete(undo);
}

int CEventInstrumentSoundChange::GetTime() const
{
    const CTrackMeasureSlice* slice = m_engrave ? m_engrave->GetSlice() : nullptr;
    std::optional<int> firstAttack;
    for (const CEngraveNote* note = slice ? slice->GetFirstNote() : nullptr; note;
         note = note->GetNextInSlice()) {
        if (note->IsAttack() && note->GetEventNoteOn())
            firstAttack =
                std::min(firstAttack.value_or(note->GetAttackTick()), note->GetAttackTick());
    }
    return firstAttack ? std::max(*firstAttack, 1) - 1 : GetTick();
}

CNotation* CEventInstrumentSoundChange::GetNotation() const
{
    return m_engrave ? m_engrave->GetNotation() : nullptr;
}

bool CEventInstrumentSoundChange::Supersedes(const CEvent& other) const
{
    return other.IsExactly(Class);
}

bool CEventInstrumentSoundChange::IsDuplicateOf(const CEvent& other) const
{
    if (!other.IsExactly(Class))
        return false;
    const auto& change = static_cast<const CEventInstrumentSoundChange&>(other);
    return change.m_kind == m_kind && change.m_value == m_value &&
           (m_kind == BankProgram ? change.m_program == m_program : change.m_text == m_text);
}

bool CEventInstrumentSoundChange::PassesFilter(const CEventListFilter& filter) const
{
    return filter.programChanges;
}

// ---- Sounding -----------------------------------------------------------------------------------
void CEventInstrumentSoundChange::SchedulePlayback(CTrack* track, int offset,
                                                   CPlaybackSchedule& schedule, int channel)
{
    if (!track)
        return;
    const int tick = offset + GetTime();
    if (m_kind == KeySwitch) {
        schedule.ScheduleShortNote(track, tick, GetKey());
        return;
    }
    if (m_kind == ChannelSwitch) {
        schedule.ScheduleChannelChange(track, tick, GetChannel());
        return;
    }

    const std::optional<int> method = track->GetBankSelectMethod();
    if (!method)
        return;
    auto send = [&](int status, int data1, int data2 = 0) {
        schedule.ScheduleEvent(track, tick, *this,
                               ShortMessage(status | (channel & 15), data1, data2), AnyVoice);
    };
    const int low = m_value & 0x7F;
    switch (*method) {
    case CMidiFile::BankByBoth:
        send(0xB0, 0, m_value >> 7 & 0x7F);
        send(0xB0, 32, low); // also 0: the bank before may have had another one
        break;
    case CMidiFile::BankByController0: send(0xB0, 0, low); break;
    case CMidiFile::BankByController32: send(0xB0, 32, low); break;
    case CMidiFile::BankByPatch: send(0xC0, m_value < 100 || m_value > 127 ? 100 : m_value); break;
    default: break;
    }
    send(0xC0, m_program & 127);
}

void CEventInstrumentSoundChange::WriteToMidiFile(CMidiFile& file, int channel)
{
    CMidiFile::ChannelState& state = file.channelState;
    if (m_kind == KeySwitch) {
        state.keySwitch = GetKey();
    } else if (m_kind == ChannelSwitch) {
        state.channel = GetChannel();
    } else {
        const int method = GetTrack()->GetBankSelectMethod().value_or(CMidiFile::BankByBoth);
        file.WriteBankAndProgram(GetTime(), state.channel >= 0 ? state.channel : channel, method,
                                 state.bank, m_value, m_program & 127);
        state.bank = m_value;
        state.program = m_program;
    }
}

// ---- The event list -----------------------------------------------------------------------------
namespace {

constexpr const char* BankTexts[] = { "Ctl 0 / Ctl 32 values ", "Ctl 0 value ", "ctl 32 value ",
                                      "Program select (100-127) " };

std::optional<int> MethodOf(const CEvent& event)
{
    const CTrack* track = event.GetTrack();
    return track ? track->GetBankSelectMethod() : std::nullopt;
}

}

std::optional<std::uint32_t> CEventInstrumentSoundChange::GetListRowColour(bool marked) const
{
    return marked ? 0xC4C4FF : 0xE0E0FF;
}

std::optional<std::string> CEventInstrumentSoundChange::GetListCellText(int column,
                                                                        NumberMode mode) const
{
    const bool hex = mode == NumberMode::Hexadecimal;
    const bool program = m_kind == BankProgram;
    const std::optional<int> method = MethodOf(*this);
    switch (column) {
    case 4: return GetKindName();
    case 5:
        if (!program)
            return m_kind == KeySwitch ? "KS Pitch" : "Channel";
        return method && *method < 4 ? BankTexts[*method] : "Bank number ";
    case 6:
        if (m_kind == KeySwitch)
            return FormatNumber(GetKey(), hex) + " (" + FormatPitchName(GetKey()) + ')';
        if (m_kind == ChannelSwitch)
            return FormatNumber(GetChannel() + 1, hex);
        return method == CMidiFile::BankByBoth
                   ? FormatNumber(m_value >> 7, hex) + " / " + FormatNumber(m_value & 0x7F, hex)
                   : FormatNumber(m_value, hex);
    case 7: return program ? "MIDI Program" : "";
    case 8: return program ? FormatNumber(m_program + 1, hex) : std::string();
    default: return CEvent::GetListCellText(column, mode);
    }
}

bool CEventInstrumentSoundChange::EditBank(CSong& song, CUndoManager* undo, NumberMode mode,
                                           const std::string& text, std::string& error)
{
    const bool hex = mode == NumberMode::Hexadecimal;
    int bank = 0;
    if (MethodOf(*this) == CMidiFile::BankByBoth) {
        const std::optional<IntegerPair> parts = ParseIntegerPair(text, '/', hex);
        if (!parts) {
            error = "Expecting bank selection values for controller 0 and controller 32, separated "
                    "by a "
                    "slash (/)";
            return false;
        }
        if (parts->first < 0 || parts->first > 127 || parts->second < 0 || parts->second > 127) {
            error = "The bank selection controller #0 and controller #32 values must be between 0 "
                    "and 127.";
            return false;
        }
        bank = parts->first * 128 + parts->second;
    } else {
        const std::optional<int> number = ParseInteger(text, hex);
        if (!number || *number < 0 || *number > 16383) {
            error =
                !number
                    ? "Expecting bank number."
                    : "The bank number must be between 0 and 16383, or perhaps less than 16383, "
                      "depending on the MIDI device.";
            return false;
        }
        bank = *number;
    }
    return EditSong(song, "Set MIDI Bank Change", error, [&] {
        SetBankProgram(undo, bank, m_program);
        return true;
    });
}

bool CEventInstrumentSoundChange::EditProgram(CSong& song, CUndoManager* undo, NumberMode mode,
                                              const std::string& text, std::string& error)
{
    const std::optional<int> program = ParseInteger(text, mode == NumberMode::Hexadecimal);
    if (!program) {
        error = "Expecting bank and program number, separated by slash (/).";
        return false;
    }
    if (*program < 1 || *program > 128) {
        error = "The program number must be between 1 and 128.";
        return false;
    }
    return EditSong(song, "Set MIDI Program", error, [&] {
        SetBankProgram(undo, m_value, *program - 1);
        return true;
    });
}

bool CEventInstrumentSoundChange::EditListCell(CSong& song, CUndoManager* undo, int column,
                                               NumberMode mode, const std::string& text,
                                               std::string& error)
{
    const bool hex = mode == NumberMode::Hexadecimal;
    if (column == 3) {
        const std::string kind = GetKindName();
        error =
            "The playback location of a " + kind +
            " is always one tick before the earliest of any notes at the same score location.  To "
            "change the location of the " +
            kind + ", select it in the score, and type Shift + RightArrow or Shift + LeftArrow.";
        return false;
    }
    if (column == 8 && m_kind == BankProgram)
        return EditProgram(song, undo, mode, text, error);
    if (column != 6)
        return CEvent::EditListCell(song, undo, column, mode, text, error);
    if (m_kind == BankProgram)
        return EditBank(song, undo, mode, text, error);

    if (m_kind == KeySwitch) {
        const std::optional<int> pitch = ParsePitchText(GetKey(), hex, text, error);
        return pitch && EditSong(song, "Set Key Switch", error, [&] {
                   SetKeySwitch(undo, *pitch);
                   return true;
               });
    }
    const std::optional<int> channel = ParseInteger(text, hex);
    if (!channel || *channel < 1 || *channel > 16) {
        error = "Expecting channel number 1 to 16.";
        return false;
    }
    return EditSong(song, "Set Channel Switch", error, [&] {
        SetChannelSwitch(undo, *channel - 1);
        return true;
    });
}

}

#include "engine/playback/devices/MidiDevice.h"

#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/Utility.h"
#include "engine/playback/devices/MidiDeviceConfig.h"

namespace NE {

PERSISTENT_CLASS(CMidiDevice, CMidiConfigNode, 513)
PERSISTENT_CLASS(CListMidiDevice, CMidiConfigNode, 513)

namespace {

constexpr char Source[] = "Mididev";
constexpr char WithoutSysEx[] = "Microsoft GS Wavetable SW Synth";
constexpr int CentredPan = 64;

enum Control { AllControllersOff = 121, AllNotesOff = 123, Sostenuto = 66, SoftPedal = 67 };

}

CMidiDevice::CMidiDevice() : m_controllers(GetControllerTable().size() * Channels)
{
    m_lastBanks.fill(-1);
    ResetControllers();
}

CMidiDevice::CMidiDevice(CMidiConfigNode* list, std::string name, const Settings& settings)
    : CMidiConfigNode(list), m_name(std::move(name)), m_settings(settings),
      m_banks(std::make_unique<CListMidiBank>(this)),
      m_controllers(GetControllerTable().size() * Channels)
{
    m_lastBanks.fill(-1);
    ResetControllers();
    CheckSysEx();
}

CMidiDevice::~CMidiDevice() = default;

void CMidiDevice::Serialize(CArchive& ar)
{
    CMidiConfigNode::Serialize(ar);
    ar.UInt8(m_settings.hasInput);
    ar.UInt8(m_settings.hasOutput);
    ar.UInt8(m_settings.external);
    ar.UInt8(m_settings.echo);
    ar.Int16(m_settings.anticipation);
    ar.Skip(2);
    ar.Text(m_name);
    ar.Int16(m_settings.bankSelect);
    SerializeOwned(ar, m_banks);
    ar.Ref(m_connection);
    for (std::int32_t& bank : m_lastBanks)
        ar.Int32(bank);
    for (bool& drums : m_drumChannels)
        ar.Int32(drums);
    ar.Skip(4 * Channels); // what was lent while the file was written
    if (ar.ObjectSchema() >= 508 || ar.IsStoring()) {
        SysExSettings& sysEx = m_settings.sysEx;
        ar.UInt8(sysEx.receive);
        ar.UInt8(sysEx.send);
        ar.UInt16(sysEx.bufferCount);
        ar.UInt16(sysEx.bufferSize);
        ar.UInt16(sysEx.delay);
        if (ar.IsLoading())
            sysEx.receive = sysEx.send = false; // each session decides anew
    }
}

void CMidiDevice::CheckSysEx()
{
    if (m_name == WithoutSysEx)
        m_settings.sysEx.receive = m_settings.sysEx.send = false;
}

void CMidiDevice::SetName(std::string name)
{
    SetModified();
    m_name = std::move(name);
}

void CMidiDevice::SetSettings(const Settings& settings)
{
    SetModified();
    m_settings = settings;
    CheckSysEx();
}

const char* CMidiDevice::GetBankSelectName(int method)
{
    constexpr const char* names[] = { "Normal", "Ctl 0", "Ctl 32", "Path 100 to 127", "None" };
    return method >= 0 && method < 5 ? names[method] : "???";
}

// ---- Sounds -------------------------------------------------------------------------------------
CMidiBank* CMidiDevice::AddBank(int value, std::string name)
{
    return m_banks->Add(new CMidiBank(m_banks.get(), value, std::move(name)));
}

void CMidiDevice::MakeDefaultBank(CMidiBank* bank)
{
    while (m_banks->Contains(bank) && bank != m_banks->First())
        m_banks->MoveUpOrDown(bank, true);
}

int CMidiDevice::GetFirstBankValue() const
{
    return m_banks->IsEmpty() ? 0 : m_banks->First()->GetValue();
}

CMidiBank* CMidiDevice::FindBank(int value) const
{
    for (CMidiBank* bank : *m_banks) {
        if (bank->GetValue() == value)
            return bank;
    }
    return nullptr;
}

CMidiBank* CMidiDevice::FindBankByName(std::string_view beginning) const
{
    for (CMidiBank* bank : *m_banks) {
        if (!beginning.empty() && bank->GetName().starts_with(beginning))
            return bank;
    }
    return nullptr;
}

const CMidiProgram* CMidiDevice::FindProgram(int bank, int program) const
{
    const CMidiBank* found = FindBank(bank);
    return found ? found->FindProgram(program) : nullptr;
}

CMidiBank* CMidiDevice::EnsureGeneralMidiBank()
{
    constexpr char name[] = "General MIDI";
    CMidiBank* bank = FindBankByName(name);
    if (!bank)
        bank = AddBank(0, name);
    bank->FillGeneralMidi();
    return bank;
}

// ---- Drums --------------------------------------------------------------------------------------
void CMidiDevice::SetDrumChannels(const ChannelFlags& channels)
{
    SetModified();
    m_drumChannels = channels;
}

std::string CMidiDevice::FormatDrumChannels() const
{
    std::string text;
    for (int channel = 0; channel < Channels; ++channel) {
        if (m_drumChannels[channel])
            text += (text.empty() ? "" : ",") + std::to_string(channel + 1);
    }
    return text;
}

bool CMidiDevice::ParseDrumChannels(std::string_view text)
{
    ChannelFlags channels{};
    while (!text.empty()) {
        const std::size_t end = std::min(text.find_first_of(", "), text.size());
        const int channel = ParseInteger(text.substr(0, end)).value_or(0);
        if (channel < 0 || channel > Channels)
            return false;
        if (channel > 0)
            channels[channel - 1] = true;
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    SetDrumChannels(channels);
    return true;
}

int CMidiDevice::FindChannel(int preferred, bool drums) const
{
    if (preferred >= 0 && preferred < Channels && m_drumChannels[preferred] == drums)
        return preferred;
    const auto found = std::find(m_drumChannels.begin(), m_drumChannels.end(), drums);
    return found == m_drumChannels.end() ? preferred
                                         : static_cast<int>(found - m_drumChannels.begin());
}

// ---- Lending channels ---------------------------------------------------------------------------
void CMidiDevice::SetChannelConnection(CMidiDeviceConnection* connection)
{
    const std::lock_guard guard(m_lock);
    m_connection = connection;
}

void CMidiDevice::ResetChannelAllocation(bool keepReserved)
{
    const std::lock_guard guard(m_lock);
    for (Lending& lending : m_lending) {
        if (!keepReserved || lending.state != ReservedChannel)
            lending = {};
    }
}

std::optional<int> CMidiDevice::FindFreeChannel(bool drums, bool fromLast) const
{
    const std::lock_guard guard(m_lock);
    for (int i = 0; i < Channels && m_connection; ++i) {
        const int channel = fromLast ? Channels - 1 - i : i;
        if (m_connection->GetChannels()[channel] && m_drumChannels[channel] == drums &&
            m_lending[channel].state == FreeChannel)
            return channel;
    }
    return {};
}

std::optional<int> CMidiDevice::AllocateChannel(const CTrack* track, bool drums)
{
    const std::lock_guard guard(m_lock);
    std::optional<int> channel = FindFreeChannel(drums);
    if (!channel) { // the user's own playing shares its one
        for (Lending& lending : m_lending) {
            if (lending.state == ReservedChannel)
                lending = {};
        }
        channel = FindFreeChannel(drums);
    }
    if (channel)
        SetChannelOwner(track, *channel, LentChannel);
    return channel;
}

void CMidiDevice::SetChannelOwner(const CTrack* track, int channel, ChannelState state)
{
    const std::lock_guard guard(m_lock);
    m_lending.at(channel) = { state, track, 0 };
}

const CTrack* CMidiDevice::GetChannelOwner(int channel) const
{
    const std::lock_guard guard(m_lock);
    const Lending& lending = m_lending.at(channel);
    return lending.state == LentChannel ? lending.owner : nullptr;
}

void CMidiDevice::AddChannelNotes(int channel, int change)
{
    if (channel < 0 || channel >= Channels)
        return;
    const std::lock_guard guard(m_lock);
    Lending& lending = m_lending[channel];
    lending.notes += change;
    if (lending.notes >= 0)
        return;
    lending.notes = 0;
    if (lending.state == LentChannel)
        lending = {};
}

int CMidiDevice::GetValidChannel(int channel) const
{
    const std::lock_guard guard(m_lock);
    if (!m_connection ||
        (channel >= 0 && channel < Channels && m_connection->GetChannels()[channel]))
        return channel;
    const ChannelFlags& channels = m_connection->GetChannels();
    const auto first = std::find(channels.begin(), channels.end(), true);
    return first == channels.end() ? channel : static_cast<int>(first - channels.begin());
}

// ---- Sending ------------------------------------------------------------------------------------
void CMidiDevice::Send(int status, int channel, int data1, int data2)
{
    SendMidiMessage(m_output,
                    static_cast<std::uint32_t>(status | channel | data1 << 8 | data2 << 16));
}

std::vector<std::uint32_t> CMidiDevice::MakeSoundMessages(int channel, std::optional<int> bank,
                                                          int program) const
{
    std::vector<std::uint32_t> messages;
    const auto add = [&](int status, int data1, int data2 = 0) {
        messages.push_back(ShortMessage(status | channel, data1, data2));
    };
    if (program > CMidiProgram::DefaultPatch)
        return messages; // the instrument keeps the sound that it has
    if (bank) {
        const int high = *bank >> 7 & 0x7F, low = *bank & 0x7F;
        switch (m_settings.bankSelect) {
        case CMidiFile::BankByBoth:
            add(ControlChange, CEventControlChange::BankSelect, high);
            add(ControlChange, CEventControlChange::BankSelectLow, low);
            break;
        case CMidiFile::BankByController0:
            add(ControlChange, CEventControlChange::BankSelect, low);
            break;
        case CMidiFile::BankByController32:
            add(ControlChange, CEventControlChange::BankSelectLow, low);
            break;
        case CMidiFile::BankByPatch: add(ProgramChange, low); break;
        case CMidiFile::BankNone: break;
        default: ENGINE_FAIL(Source);
        }
    }
    add(ProgramChange, program & 0x7F);
    return messages;
}

void CMidiDevice::SendBankSelectAndProgram(int channel, int bank, int program, MidiHandle output)
{
    const auto newBank = bank != m_lastBanks.at(channel) ? std::optional(bank) : std::nullopt;
    for (const std::uint32_t message : MakeSoundMessages(channel, newBank, program)) {
        SendMidiMessage(output, message);
        m_lastBanks[channel] = bank;
    }
}

bool CMidiDevice::NoteSounding(int pitch, int channel, bool on, int track)
{
    const SoundingNote note{ pitch, channel, track };
    const std::lock_guard guard(m_soundingLock);
    const bool sounded = std::erase(m_sounding, note) > 0;
    if (on)
        m_sounding.push_back(note);
    return sounded != on;
}

void CMidiDevice::SendNoteOffs(std::optional<int> track)
{
    const std::lock_guard guard(m_soundingLock);
    std::erase_if(m_sounding, [&](const SoundingNote& note) {
        const bool ends = !track || note.track == *track;
        if (ends)
            Send(NoteOff, note.channel, note.pitch);
        return ends;
    });
}

void CMidiDevice::ResetAllControllers()
{
    SendNoteOffs();
    for (int channel = 0; channel < Channels; ++channel)
        Send(ControlChange, channel, AllControllersOff);
}

void CMidiDevice::ResetDevice(bool keepVolume)
{
    SendNoteOffs();
    for (int channel = 0; channel < Channels; ++channel) {
        auto control = [&](int controller, int value) {
            Send(ControlChange, channel, controller, value);
        };
        Send(PitchBend, channel, 0, 64);
        control(CEventControlChange::Modulation, 0);
        if (!keepVolume)
            control(CEventControlChange::Volume, 127);
        control(CEventControlChange::Pan, CentredPan);
        control(CEventControlChange::Sustain, 0);
        if (!keepVolume) {
            control(Sostenuto, 0);
            control(SoftPedal, 0);
        }
        control(AllControllersOff, 0);
        control(AllNotesOff, 0);
    }
}

void CMidiDevice::SendController(int controller, int value, int channel)
{
    if (!CEventControlChange::HasLowPart(controller)) {
        Send(ControlChange, channel, controller, value & 0x7F);
        return;
    }
    Send(ControlChange, channel, controller, value >> 7 & 0x7F);
    Send(ControlChange, channel, CEventControlChange::GetLowPart(controller), value & 0x7F);
}

void CMidiDevice::SetControllerValue(int controller, int value, int channel)
{
    if (const int index = FindControllerIndex(controller); index >= 0)
        Controller(static_cast<std::size_t>(index), channel) = value;
}

void CMidiDevice::ResetControllers(std::optional<int> only, bool sendResets)
{
    const auto table = GetControllerTable();
    for (int channel = 0; channel < Channels; ++channel) {
        if (only && *only != channel)
            continue;
        for (std::size_t i = 0; i < table.size(); ++i) {
            const int reset =
                table[i].number == CEventControlChange::Pan ? CentredPan : table[i].defaultValue;
            if (sendResets && Controller(i, channel) != 0)
                SendController(table[i].number, reset, channel);
            Controller(i, channel) = table[i].number == CEventControlChange::Pan ? CentredPan : 0;
        }
    }
}

void CMidiDevice::CopyChannelControllers(int from, int to)
{
    for (std::size_t i = 0; i < GetControllerTable().size(); ++i)
        Controller(i, to) = Controller(i, from);
}

void CMidiDevice::ResendChannelControllers(int channel)
{
    const auto table = GetControllerTable();
    for (std::size_t i = 0; i < table.size(); ++i) {
        if (const int value = Controller(i, channel))
            SendController(table[i].number, value, channel);
    }
}

}

#include "engine/playback/MidiSystem.h"

#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "platform/core/File.h"

#include <utility>

namespace NE {

CMidiSystem::CMidiSystem(std::string configFile)
    : m_file(std::move(configFile)),
      m_manager(CMidiDeviceConfigManager::LoadOrCreate(m_file, true, m_complaint)),
      m_isFileLeftAlone(!m_complaint.empty() && GetFileStamp(m_file)),
      m_commandWindow(RegisterWindow([this](unsigned, std::intptr_t pitch, std::intptr_t) {
          if (m_commands.run)
              m_commands.run(static_cast<int>(pitch));
          return std::intptr_t{ 0 };
      }))
{
    ChooseConfig();
}

CMidiSystem::~CMidiSystem()
{
    UnregisterWindow(m_commandWindow);
    m_player.StopPlayback();
    m_audition.SetConfig(nullptr);
    SetThru({});
    for (CWindowsMidiPort* port : m_manager->GetPorts())
        port->Close();
}

void CMidiSystem::ActivateConfig(CMidiDeviceConfig& config)
{
    m_player.StopPlayback();
    m_audition.SetConfig(nullptr);
    SetThru({});
    m_manager->SetCurrentConfig(&config);
    m_mustChoose = false;
    for (CWindowsMidiPort* port : m_manager->GetPorts())
        port->CloseInput();
    config.OpenPorts();
    config.GetDefaultOutputDevice();
    m_audition.SetConfig(&config);
    OpenInputs();
}

void CMidiSystem::TakeOver(std::unique_ptr<CMidiDeviceConfigManager> other)
{
    m_player.StopPlayback();
    m_audition.SetConfig(nullptr);
    SetThru({});
    m_manager->TakeOver(std::move(other)); // the old ports close
    ChooseConfig();
}

void CMidiSystem::ChooseConfig()
{
    const bool fits = m_manager->SelectConfigAtStartUp("Default Configuration");
    ActivateConfig(*GetConfig());
    m_mustChoose = !fits;
}

void CMidiSystem::SaveIfModified()
{
    if (m_manager->IsModified() && !m_isFileLeftAlone)
        m_manager->SaveToFile(m_file);
}

// ---- The user's own playing ---------------------------------------------------------------------
// Who has a keyboard hears a piano from it, until he chooses another sound.
void CMidiSystem::OpenInputs()
{
    CMidiDeviceConfig& config = *GetConfig();
    bool any = false;
    for (const CMidiDeviceConnection* connection : config.GetConnections()) {
        if (!connection->IsInputActive())
            continue;
        const bool echo = connection->GetDevice()->GetSettings().echo;
        any |= connection->GetPort()->OpenInput(
            [this, echo](std::uint32_t message) { OnInput(message, echo); });
    }
    CMidiDeviceConfig::Echo sound = config.GetPlayAlongEcho();
    if (!sound.device && any)
        sound.device = config.GetDefaultOutputDevice();
    if (sound.device)
        SetPlayAlongSound(sound);
}

void CMidiSystem::SetPlayAlongSound(const CMidiDeviceConfig::Echo& sound)
{
    GetConfig()->SetPlayAlongEcho(sound);
    if (m_player.IsPlaying())
        m_player.PrepareAnew(); // its channels are dealt out anew
    else
        GetConfig()->StartPlayAlong();
    SetThru(GetConfig()->GetThru());
}

bool CMidiSystem::EndEcho(int key)
{
    const auto [output, channel] = std::exchange(m_echoed.at(static_cast<std::size_t>(key)), {});
    if (output)
        SendMidiMessage(output, ShortMessage(NoteOff | channel, m_pitchMap.GetPitch(key)));
    return output;
}

void CMidiSystem::EndEchoes()
{
    for (int key = 0; key < 128; ++key)
        EndEcho(key);
}

// Whatever the keys do from now on, the former sound ends.
void CMidiSystem::SetThru(const CMidiDeviceConfig::Thru& thru)
{
    const std::lock_guard guard(m_inputLock);
    EndEchoes();
    if (m_thru.output)
        SendMidiMessage(m_thru.output,
                        ShortMessage(ControlChange | m_thru.channel, CEventControlChange::Sustain));
    m_thru = thru;
}

void CMidiSystem::SetKeyCommands(KeyCommands commands)
{
    const std::lock_guard guard(m_inputLock);
    m_commands = std::move(commands);
    m_triggerHeld = false;
}

void CMidiSystem::SetInputPitchMap(const CInputPitchMap& map)
{
    const std::lock_guard guard(m_inputLock);
    EndEchoes(); // while the pitches are known with which they began
    m_pitchMap = map;
}

void CMidiSystem::SetInput(MidiInputCallback input, LongInputCallback longInput)
{
    const std::lock_guard guard(m_inputLock);
    m_input = std::move(input);
    m_longInput = std::move(longInput);
}

bool CMidiSystem::QueueInputLongMessage(std::vector<std::uint8_t> message)
{
    const std::lock_guard guard(m_inputLock);
    return m_longInput && m_longInput(std::move(message));
}

bool CMidiSystem::IsCommand(int pitch, bool on)
{
    if (!m_commands.enabled)
        return false;
    if (pitch == m_commands.triggerKey) {
        m_triggerHeld = on;
        return true;
    }
    if (m_triggerHeld && on)
        PostMessage(m_commandWindow, 0, pitch);
    return m_triggerHeld;
}

void CMidiSystem::OnInput(std::uint32_t message, bool echo)
{
    const int status = message & 0xF0, velocity = message >> 16 & 0x7F;
    if (status == SystemMessage)
        return;
    const std::lock_guard guard(m_inputLock);
    const bool isKey = status == NoteOn || status == NoteOff, down = status == NoteOn && velocity;
    const int key = message >> 8 & 0x7F;
    // A key that sounds ends, even while the trigger key is held.
    const bool ends = isKey && !down && EndEcho(key);
    if (isKey && !ends && IsCommand(key, down))
        return;
    if (isKey)
        message = ShortMessage(message & 0xFF, m_pitchMap.GetPitch(key), velocity);
    if (echo && m_thru.output && (!isKey || down))
        SendMidiMessage(m_thru.output,
                        (message & ~0xFU) | static_cast<std::uint32_t>(m_thru.channel));
    if (echo && down)
        m_echoed[static_cast<std::size_t>(key)] = m_thru;
    if (m_input)
        m_input(message);
}

}

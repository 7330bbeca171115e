#include "engine/playback/MidiSystem.h"

#include <utility>

namespace NE {

CMidiSystem::CMidiSystem(std::string configFile)
    : m_file(std::move(configFile)), m_manager(CMidiDeviceConfigManager::LoadOrCreate(m_file, true))
{
    m_manager->SelectConfigAtStartUp("Default Configuration");
    if (CMidiDeviceConfig* config = GetConfig())
        ActivateConfig(*config);
}

CMidiSystem::~CMidiSystem()
{
    m_player.StopPlayback();
    m_audition.SetConfig(nullptr);
    if (CMidiDeviceConfig* config = GetConfig())
        config->ClosePorts();
}

void CMidiSystem::SetInput(MidiInputCallback input)
{
    m_input = std::move(input);
    for (CWindowsMidiPort* port : m_manager->GetPorts())
        port->CloseInput();
    if (CMidiDeviceConfig* config = GetConfig())
        config->OpenPorts(m_input ? &m_input : nullptr);
}

void CMidiSystem::ActivateConfig(CMidiDeviceConfig& config)
{
    m_player.StopPlayback();
    m_audition.SetConfig(nullptr);
    m_manager->SetCurrentConfig(&config);
    config.OpenPorts(m_input ? &m_input : nullptr);
    config.GetDefaultOutputDevice();
    m_audition.SetConfig(&config);
}

void CMidiSystem::SaveIfModified()
{
    if (m_manager->IsModified())
        m_manager->SaveToFile(m_file);
}

}

#include "engine/playback/devices/WindowsMidiPort.h"

#include "engine/playback/devices/MidiDeviceConfigManager.h"

#include <utility>

namespace NE {

PERSISTENT_CLASS(CWindowsMidiPort, CMidiConfigNode, 513)
PERSISTENT_CLASS(CListWindowsMidiPort, CMidiConfigNode, 513)

void CWindowsMidiPort::Serialize(CArchive& ar)
{
    CMidiConfigNode::Serialize(ar);
    ar.Skip(16); // the place in a diagram, which is made anew
    for (bool* flag : { &m_detected, &m_hasInput, &m_hasOutput, &m_external, &m_unclassified,
                        &m_internalDeviceMade })
        ar.UInt8(*flag);
    ar.Text(m_name);
    ar.Text(m_deviceName);
}

void CListWindowsMidiPort::Serialize(CArchive& ar)
{
    CMidiConfigNode::Serialize(ar);
    bool ownsPorts = true;
    ar.UInt8(ownsPorts);
    SerializeElements(ar);
}

CWindowsMidiPort* CListWindowsMidiPort::FindPortByName(const std::string& name) const
{
    for (CWindowsMidiPort* port : *this) {
        if (port->GetName() == name)
            return port;
    }
    return nullptr;
}

// ---- The port's device --------------------------------------------------------------------------
void CWindowsMidiPort::SetDeviceName(std::string name)
{
    SetModified();
    m_deviceName = std::move(name);
    m_internalDeviceMade = true;
}

CMidiDevice* CWindowsMidiPort::FindDeviceOfPort() { return GetManager()->FindDevice(m_deviceName); }

void CWindowsMidiPort::RemovePortConnections()
{
    for (CMidiDeviceConfig* config : GetManager()->GetConfigs()) {
        const std::vector<CMidiDeviceConnection*> all(config->GetConnections().begin(),
                                                      config->GetConnections().end());
        for (CMidiDeviceConnection* connection : all) {
            if (connection->GetPort() == this)
                config->RemoveConnection(connection);
        }
    }
}

void CWindowsMidiPort::SetExternal(bool external)
{
    if (m_external == external)
        return;
    SetModified();
    if (m_external)
        RemovePortConnections();
    else if (CMidiDevice* device = m_deviceName.empty() ? nullptr : FindDeviceOfPort())
        GetManager()->DeleteDevice(device);
    m_external = external;
    for (CMidiDeviceConfig* config : GetManager()->GetConfigs())
        GetDeviceForPort(*config);
}

namespace {

CMidiDevice* FindConnectedDevice(CMidiDeviceConfigManager& manager, const CWindowsMidiPort* port)
{
    for (const CMidiDeviceConfig* config : manager.GetConfigs()) {
        for (const CMidiDeviceConnection* connection : config->GetConnections()) {
            if (connection->GetPort() == port)
                return connection->GetDevice();
        }
    }
    return nullptr;
}

}

CMidiDevice* CWindowsMidiPort::GetDeviceForPort(CMidiDeviceConfig& config)
{
    CMidiDeviceConfigManager& manager = *GetManager();
    CMidiDevice* device = FindConnectedDevice(manager, this);
    if (!device)
        device = manager.FindDevice(m_name);
    if (!device)
        device = manager.AddDevice(m_name);
    CMidiDevice::Settings settings = device->GetSettings();
    settings.external = m_external;
    settings.hasInput |= m_hasInput;
    settings.hasOutput |= m_hasOutput;
    device->SetSettings(settings);
    if (settings.hasOutput && HasGeneralMidi() && !device->FindBankByName("General MIDI"))
        device->EnsureGeneralMidiBank();
    if (!m_external)
        SetDeviceName(device->GetName());
    if (!config.FindByDevice(device) && !config.FindInputByDevice(device))
        config.ConnectPortToDevice(this, device);
    return device;
}

std::string CWindowsMidiPort::NormalizeName(std::string name)
{
    for (const auto& [from, to] : { std::pair('[', '('), std::pair(']', ')') }) {
        if (const std::size_t at = name.find(from); at != std::string::npos)
            name[at] = to;
    }
    return name;
}

// ---- Opening ------------------------------------------------------------------------------------
namespace {

std::string FindSystemName(const std::vector<MidiPortInfo>& ports, const std::string& name)
{
    for (const MidiPortInfo& info : ports) {
        if (CWindowsMidiPort::NormalizeName(info.name) == name)
            return info.name;
    }
    return {};
}

}

bool CWindowsMidiPort::OpenOutput(bool reopen)
{
    if (m_hasOutput && (reopen || !m_output)) {
        CloseOutput();
        m_output = OpenMidiOutput(FindSystemName(ListMidiOutputs(), m_name));
    }
    return m_output != NoMidiHandle;
}

bool CWindowsMidiPort::OpenInput(MidiInputCallback callback)
{
    if (m_hasInput && !m_input)
        m_input = OpenMidiInput(FindSystemName(ListMidiInputs(), m_name), std::move(callback));
    return m_input != NoMidiHandle;
}

void CWindowsMidiPort::CloseOutput() { CloseMidiPort(std::exchange(m_output, NoMidiHandle)); }

void CWindowsMidiPort::CloseInput() { CloseMidiPort(std::exchange(m_input, NoMidiHandle)); }

void CWindowsMidiPort::Close()
{
    CloseInput();
    CloseOutput();
}

}

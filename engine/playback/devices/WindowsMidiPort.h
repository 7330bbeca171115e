#pragma once
#include "engine/playback/devices/MidiConfigNode.h"
#include "platform/midi/MidiPorts.h"

#include <string>

namespace NE {
class CMidiDevice;

// One MIDI port as the set-up remembers it, whether it is there today or not.
class CWindowsMidiPort : public CMidiConfigNode
{
    OBJECT_CLASS(CWindowsMidiPort)

public:
    explicit CWindowsMidiPort(CMidiConfigNode* list = nullptr, std::string name = {})
        : CMidiConfigNode(list), m_name(std::move(name))
    {
    }
    ~CWindowsMidiPort() override { Close(); }
    void Serialize(CArchive& archive) override;

    // Names as they have always been kept in files, without brackets.
    static std::string NormalizeName(std::string name);

    const std::string& GetName() const { return m_name; }
    bool IsDetected() const { return m_detected; }
    bool HasInput() const { return m_hasInput; }
    bool HasOutput() const { return m_hasOutput; }
    bool IsExternal() const { return m_external; } // an instrument stands behind it
    bool IsClassified() const { return !m_unclassified; }
    // Some samplers bring their own sounds.
    bool HasGeneralMidi() const { return m_name.find("GPO") == std::string::npos; }

    void SetDetected(bool detected) { m_detected = detected; }
    void AddInput() { m_hasInput = true; }
    void AddOutput() { m_hasOutput = true; }
    // The first time that the port is seen: no configuration knows it yet.
    void Classify(bool external)
    {
        m_external = external;
        m_unclassified = false;
    }
    // The device that a synthesizer's port stands for.
    void SetDeviceName(std::string name);
    CMidiDevice* FindDeviceOfPort();
    // Wires the port anew in every configuration when this changes it.
    void SetExternal(bool external);
    // The port's device, made, connected and given the General MIDI sounds if need be.
    CMidiDevice* GetDeviceForPort(CMidiDeviceConfig& config);
    void RemovePortConnections();

    MidiHandle GetOutput() const { return m_output; }
    MidiHandle GetInput() const { return m_input; }
    bool OpenOutput(bool reopen);
    bool OpenInput(MidiInputCallback callback);
    void CloseOutput();
    void CloseInput();
    void Close();

private:
    std::string m_name;
    std::string m_deviceName;
    bool m_detected = false;
    bool m_hasInput = false;
    bool m_hasOutput = false;
    bool m_external = false;
    bool m_unclassified = true;
    bool m_internalDeviceMade = false;
    MidiHandle m_input = NoMidiHandle;
    MidiHandle m_output = NoMidiHandle;
};

class CListWindowsMidiPort : public CMidiNodeList<CWindowsMidiPort>
{
    OBJECT_CLASS(CListWindowsMidiPort)

public:
    using CMidiNodeList::CMidiNodeList;
    void Serialize(CArchive& archive) override;
    CWindowsMidiPort* FindPortByName(const std::string& name) const;
};
}

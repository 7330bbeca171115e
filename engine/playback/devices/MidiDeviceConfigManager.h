#pragma once
#include "engine/playback/devices/MidiDeviceConfig.h"

namespace NE {

// The user's whole MIDI set-up: the ports of this computer, his instruments, and the configurations
// that wire them. Saved as one file.
//
//     auto midi = CMidiDeviceConfigManager::LoadOrCreate(path, true);
//     midi->SelectConfigAtStartUp("Default Configuration");
//     midi->GetCurrentConfig()->OpenPorts();
class CMidiDeviceConfigManager : public CMidiConfigNode
{
    OBJECT_CLASS(CMidiDeviceConfigManager)

public:
    CMidiDeviceConfigManager(); // for the archive: without lists
    static std::unique_ptr<CMidiDeviceConfigManager> Create();
    ~CMidiDeviceConfigManager() override;
    void Serialize(CArchive& archive) override;
    CMidiDeviceConfigManager* GetManager() override { return this; }

    // Null when the file is damaged or of a newer version. Throws a CFileException when it cannot be read.
    static std::unique_ptr<CMidiDeviceConfigManager> Load(const std::string& path);
    // Creates a set-up where there is no file. So it does when the file cannot be taken; the complaint
    // then tells why, and what became of the file. A damaged one gets another name.
    static std::unique_ptr<CMidiDeviceConfigManager>
    LoadOrCreate(const std::string& path, bool detectInputs, std::string& complaint);
    // Throws a CFileException when the file cannot be written; the old one then stays.
    void SaveToFile(const std::string& path);
    bool IsModified() const { return m_modified; }
    void MarkModified() { m_modified = true; }
    // Replaces this set-up by another, such as a backup. Playback must have stopped, and nobody may
    // hold pointers to devices or configurations.
    void TakeOver(std::unique_ptr<CMidiDeviceConfigManager> other);

    CListWindowsMidiPort& GetPorts() const { return *m_ports; }
    CListMidiDevice& GetDevices() const { return *m_devices; }
    CListMidiDeviceConfig& GetConfigs() const { return *m_configs; }

    // Looks which ports the computer has now.
    void DetectPorts(bool inputs);

    CMidiDevice* FindDevice(const std::string& name) const;
    // Adds the device to every configuration, without a port.
    CMidiDevice* AddDevice(std::string name, const CMidiDevice::Settings& settings = {});
    CMidiDevice* CloneDevice(const CMidiDevice& source, std::string name);
    void DeleteDevice(CMidiDevice* device);

    CMidiDeviceConfig* GetCurrentConfig() const { return m_current; }
    void SetCurrentConfig(CMidiDeviceConfig* config);
    CMidiDeviceConfig* FindConfigByName(const std::string& name) const;
    // The new configuration is connected to the ports that exist now.
    CMidiDeviceConfig* CreateConfig(std::string name, bool detectInputs, bool makeCurrent);
    CMidiDeviceConfig* CloneConfig(const CMidiDeviceConfig& source, std::string name);
    // If it was the current configuration, the one that fits best takes its place.
    void DeleteConfig(CMidiDeviceConfig* config);
    bool IsDeviceConnectedElsewhere(const CMidiDevice* device,
                                    const CMidiDeviceConfig* except) const;

    bool SelectsAutomatically() const { return m_autoSelect; }
    void SetAutoSelect(bool automatic);
    // The configuration that fits the detected one. With create, a new one if none fits exactly.
    CMidiDeviceConfig* FindMatchingConfig(const CMidiDeviceConfig& detected,
                                          CMidiDeviceConfig* preferred, bool create);
    // Selects the configuration that fits the connected instruments; if none exists yet, creates
    // one called `firstName`. Returns false if several fit equally well: the user must then choose,
    // and until then the former one stays.
    bool SelectConfigAtStartUp(const std::string& firstName);

    std::string Report() const; // the whole set-up as text, for support

    void GetOwned(Nodes& owned) const override;
    void ForgetOwned() override;

private:
    void DropConfig(CMidiDeviceConfig* config);

    bool m_modified = true;
    bool m_autoSelect = true;
    std::unique_ptr<CListWindowsMidiPort> m_ports;
    std::unique_ptr<CListMidiDevice> m_devices;
    std::unique_ptr<CListMidiDeviceConfig> m_configs;
    CMidiDeviceConfig* m_current = nullptr;
};
}

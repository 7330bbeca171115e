#pragma once
#include "engine/playback/InputPitchMap.h"
#include "engine/playback/NoteAudition.h"
#include "engine/playback/RecordPlaybackEngine.h"
#include "engine/playback/devices/MidiDeviceConfigManager.h"

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace NE {

// Everything between the song and the loudspeaker, in one object that the program owns:
//
//     FindMidiPorts({});                             platform/midi/MidiDrivers.h: once, before
//     CMidiSystem midi(folder + "/MidiDev.cfg");     a set-up that fits these ports, and they are open
//     midi.GetPlayer().StartPlayback(song, *midi.GetConfig(), { .startTick = tick }, listener);
//     midi.GetAudition().AuditionNote(...);
//     midi.SaveIfModified();                         in idle time
class CMidiSystem
{
public:
    explicit CMidiSystem(std::string configFile);
    ~CMidiSystem(); // silent, ports closed

    CMidiDeviceConfigManager& GetManager() { return *m_manager; }
    CMidiDeviceConfig* GetConfig() { return m_manager->GetCurrentConfig(); }
    CRecordPlaybackEngine& GetPlayer() { return m_player; }
    CNoteAudition& GetAudition() { return m_audition; }

    // ---- The user's own playing -----------------------------------------------------------------
    // Echoed with this sound, unless the instrument sounds by itself (CMidiDevice::Settings::echo).
    void SetPlayAlongSound(const CMidiDeviceConfig::Echo& sound);
    // While the trigger key is held, the other keys are commands: run is called on the user-interface
    // thread, and nothing of it is heard.
    struct KeyCommands
    {
        bool enabled = false;
        int triggerKey = 108;
        std::function<void(int pitch)> run;
    };
    void SetKeyCommands(KeyCommands commands);
    // Keys that are no commands are echoed and passed on with the pitches of this map.
    void SetInputPitchMap(const CInputPitchMap& map);
    // Sets the callbacks for all other input. They are not called on the user-interface thread.
    using LongInputCallback = std::function<bool(std::vector<std::uint8_t> message)>;
    void SetInput(MidiInputCallback input, LongInputCallback longInput = {});
    // Passes on a whole system-exclusive message; any thread may. Returns false when nobody takes it.
    // No command uses this, and the ports deliver only short messages.
    bool QueueInputLongMessage(std::vector<std::uint8_t> message);

    // Several configurations fit what is connected, and the user has not chosen yet.
    bool MustChooseConfig() const { return m_mustChoose; }
    // Makes it the current one. Whatever plays is stopped.
    void ActivateConfig(CMidiDeviceConfig& config);
    // Replaces the set-up by another, such as a backup. No song may still point to a device.
    void TakeOver(std::unique_ptr<CMidiDeviceConfigManager> other);
    // Tells why the user's set-up was not taken from its file; empty if it was.
    const std::string& GetComplaint() const { return m_complaint; }
    // Throws a CFileException when the file cannot be written. One that could not be read is left alone.
    void SaveIfModified();

private:
    void ChooseConfig();
    void OpenInputs();
    void SetThru(const CMidiDeviceConfig::Thru& thru);
    void OnInput(std::uint32_t message, bool echo);
    bool IsCommand(int pitch, bool on);
    bool EndEcho(int key); // false: it did not sound
    void EndEchoes();

    const std::string m_file;
    std::string m_complaint;
    std::unique_ptr<CMidiDeviceConfigManager> m_manager;
    const bool m_isFileLeftAlone;
    bool m_mustChoose = false;
    WindowHandle m_commandWindow;

    std::mutex m_inputLock; // of these
    MidiInputCallback m_input;
    LongInputCallback m_longInput;
    CInputPitchMap m_pitchMap;
    KeyCommands m_commands;
    bool m_triggerHeld = false;
    CMidiDeviceConfig::Thru m_thru;
    // Where each key that is held down sounds.
    std::array<CMidiDeviceConfig::Thru, 128> m_echoed;

    CRecordPlaybackEngine m_player; // these are destroyed first
    CNoteAudition m_audition;
};
}

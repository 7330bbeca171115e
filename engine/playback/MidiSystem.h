#pragma once
#include "engine/playback/MidiDeviceConfigManager.h"
#include "engine/playback/NoteAudition.h"
#include "engine/playback/RecordPlaybackEngine.h"

#include <string>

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

    // What comes in from the instruments of the current configuration, on a thread of its own.
    void SetInput(MidiInputCallback input);
    // Makes it the current one. Whatever plays is stopped.
    void ActivateConfig(CMidiDeviceConfig& config);
    // Throws a CFileException when the file cannot be written.
    void SaveIfModified();

private:
    std::string m_file;
    std::unique_ptr<CMidiDeviceConfigManager> m_manager;
    MidiInputCallback m_input;
    CRecordPlaybackEngine m_player; // these go first
    CNoteAudition m_audition;
};
}

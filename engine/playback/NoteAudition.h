#pragma once
#include "engine/model/values/Location.h"
#include "platform/core/Timer.h"
#include "platform/midi/MidiPorts.h"

#include <mutex>
#include <vector>

namespace NE {
class CMidiDevice;
class CMidiDeviceConfig;
class CNoteHead;
class CTrack;

// Lets the user hear the note that he writes or clicks, with the sound that the track has there. What was
// heard before ends then.
//
//     audition.SetConfig(config);
//     audition.AuditionNote(*track, location, 60, 80, 50, 500);
class CNoteAudition
{
public:
    CNoteAudition() = default;
    ~CNoteAudition(); // silences
    CNoteAudition(const CNoteAudition&) = delete;
    CNoteAudition& operator=(const CNoteAudition&) = delete;

    void SetConfig(CMidiDeviceConfig* config);
    // 50 percent leaves the velocity. False when nothing could sound.
    // No command uses AuditionNote.
    bool AuditionNote(CTrack& track, const CLocation& location, int pitch, int velocity,
                      int volumePercent, int milliseconds);
    bool AuditionChord(const std::vector<CNoteHead*>& heads, int volumePercent, int milliseconds);
    // A sound that no track has yet, while the user chooses it.
    struct Sound
    {
        int bank, program, channel;
        int keySwitch = 0; // none
    };
    bool AuditionSound(CMidiDevice& device, const Sound& sound, int pitch, int velocity,
                       int milliseconds);
    void SilenceAll();

private:
    struct Note
    {
        MidiHandle output;
        int channel, pitch;
    };
    bool Play(CTrack& track, const CLocation& location, int pitch, int velocity);
    bool Play(CMidiDevice& device, const Sound& sound, int pitch, int velocity);
    void SilenceAfter(int milliseconds);

    CMidiDeviceConfig* m_config = nullptr;
    std::mutex m_lock; // of the notes: a timer ends them
    std::vector<Note> m_notes;
    TimerId m_timer = 0;
};
}

#include "engine/playback/NoteAudition.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/values/Utility.h"
#include "engine/notation/NoteHead.h"
#include "engine/playback/devices/MidiDeviceConfig.h"

#include <utility>

namespace NE {
namespace {

// What the changes in the track have set by then.
CNoteAudition::Sound SoundAt(const CTrack& track, const CLocation& location)
{
    CNoteAudition::Sound sound{ track.GetBank(), track.GetProgram(), track.GetMidiChannel() };
    const int tick = track.GetConductor()->LocationToTicks(location);
    for (const CEvent* event = track.GetEventStream()->GetFirst();
         event && event->GetTick() <= tick; event = event->GetNext()) {
        const auto* change = As<CEventInstrumentSoundChange>(event);
        if (!change)
            continue;
        switch (change->GetKind()) {
        case CEventInstrumentSoundChange::BankProgram:
            sound.bank = change->GetBank();
            sound.program = change->GetProgram();
            break;
        case CEventInstrumentSoundChange::KeySwitch: sound.keySwitch = change->GetKey(); break;
        default: sound.channel = change->GetChannel();
        }
    }
    return sound;
}

}

CNoteAudition::~CNoteAudition()
{
    CancelTimerAndWait(m_timer);
    SilenceAll();
}

void CNoteAudition::SetConfig(CMidiDeviceConfig* config)
{
    SilenceAll();
    m_config = config;
}

void CNoteAudition::SilenceAll()
{
    CancelTimer(std::exchange(m_timer, 0));
    const std::lock_guard guard(m_lock);
    for (const Note& note : std::exchange(m_notes, {}))
        SendMidiMessage(note.output, ShortMessage(NoteOff | note.channel, note.pitch));
}

void CNoteAudition::SilenceAfter(int milliseconds)
{
    m_timer = StartOneShotTimer(milliseconds, [this](TimerId) {
        const std::lock_guard guard(m_lock);
        for (const Note& note : std::exchange(m_notes, {}))
            SendMidiMessage(note.output, ShortMessage(NoteOff | note.channel, note.pitch));
    });
}

bool CNoteAudition::Play(CTrack& track, const CLocation& location, int pitch, int velocity)
{
    if (!m_config || !track.AttachMidiDevice(*m_config, true))
        return false;
    CMidiDevice& device = *track.GetAttachedDevice();
    Sound sound = SoundAt(track, location);
    if (sound.channel < 0 || sound.channel >= CMidiDevice::Channels) {
        const int first = m_config->GetFirstConnectionChannel(&device);
        sound.channel =
            track.IsPercussion() ? device.GetDrumChannel(first) : device.GetNonDrumChannel(first);
    }
    return Play(device, sound, pitch, velocity);
}

bool CNoteAudition::Play(CMidiDevice& device, const Sound& sound, int pitch, int velocity)
{
    const MidiHandle output = m_config ? m_config->GetDeviceOutputHandle(&device) : NoMidiHandle;
    if (!output)
        return false;
    device.SendBankSelectAndProgram(sound.channel, sound.bank, sound.program, output);
    if (sound.keySwitch > 0) {
        constexpr int keySwitchVelocity = 64;
        SendMidiMessage(output,
                        ShortMessage(NoteOn | sound.channel, sound.keySwitch, keySwitchVelocity));
        SendMidiMessage(output, ShortMessage(NoteOff | sound.channel, sound.keySwitch));
    }
    const std::lock_guard guard(m_lock);
    m_notes.push_back({ output, sound.channel, pitch });
    SendMidiMessage(output, ShortMessage(NoteOn | sound.channel, pitch, velocity));
    return true;
}

bool CNoteAudition::AuditionSound(CMidiDevice& device, const Sound& sound, int pitch, int velocity,
                                  int milliseconds)
{
    SilenceAll();
    const bool sounds = Play(device, sound, pitch, velocity);
    if (sounds)
        SilenceAfter(milliseconds);
    return sounds;
}

bool CNoteAudition::AuditionNote(CTrack& track, const CLocation& location, int pitch, int velocity,
                                 int volumePercent, int milliseconds)
{
    SilenceAll();
    const bool sounds = Play(track, location, pitch, ScaleVelocity(velocity, volumePercent));
    if (sounds)
        SilenceAfter(milliseconds);
    return sounds;
}

bool CNoteAudition::AuditionChord(const std::vector<CNoteHead*>& heads, int volumePercent,
                                  int milliseconds)
{
    SilenceAll();
    bool sounds = false;
    for (const CNoteHead* head : heads) {
        const CEngraveNote* note = head->GetEngraveNote();
        const CEventNoteOn* event = note ? note->GetEventNoteOn() : nullptr;
        if (event)
            sounds |= Play(*event->GetTrack(), note->GetLocation(), event->GetPitch(),
                           ScaleVelocity(event->GetVelocity(), volumePercent));
    }
    if (sounds)
        SilenceAfter(milliseconds);
    return sounds;
}

}

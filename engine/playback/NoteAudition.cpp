#include "engine/playback/NoteAudition.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Conductor.h"
#include "engine/model/EventInstrumentSoundChange.h"
#include "engine/model/EventNote.h"
#include "engine/model/EventStream.h"
#include "engine/model/PlaybackSchedule.h"
#include "engine/model/Utility.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/playback/MidiDeviceConfig.h"

#include <utility>

namespace NE {
namespace {

enum Status { NoteOff = 0x80, NoteOn = 0x90 };

struct Sound
{
    int bank, program, channel, keySwitch;
};

// What the changes in the track have set by then.
Sound SoundAt(const CTrack& track, const CLocation& location)
{
    Sound sound{ track.GetBank(), track.GetProgram(), track.GetMidiChannel(), -1 };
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

bool CNoteAudition::Sound(CTrack& track, const CLocation& location, int pitch, int velocity)
{
    if (!m_config || !track.AttachMidiDevice(*m_config, true))
        return false;
    CMidiDevice& device = *track.GetAttachedDevice();
    const auto sound = SoundAt(track, location);
    int channel = sound.channel;
    if (channel < 0 || channel >= CMidiDevice::Channels) {
        channel = m_config->GetFirstConnectionChannel(&device);
        channel = track.IsPercussion() ? device.GetDrumChannel(channel)
                                       : device.GetNonDrumChannel(channel);
    }
    const MidiHandle output = device.GetOutput();
    device.SendBankAndProgram(channel, sound.bank, sound.program, output);
    if (sound.keySwitch >= 0) {
        constexpr int keySwitchVelocity = 64;
        SendMidiMessage(output, ShortMessage(NoteOn | channel, sound.keySwitch, keySwitchVelocity));
        SendMidiMessage(output, ShortMessage(NoteOff | channel, sound.keySwitch));
    }
    const std::lock_guard guard(m_lock);
    m_notes.push_back({ output, channel, pitch });
    SendMidiMessage(output, ShortMessage(NoteOn | channel, pitch, velocity));
    return true;
}

bool CNoteAudition::AuditionNote(CTrack& track, const CLocation& location, int pitch, int velocity,
                                 int volumePercent, int milliseconds)
{
    SilenceAll();
    const bool sounds = Sound(track, location, pitch, ScaleVelocity(velocity, volumePercent));
    if (sounds)
        SilenceAfter(milliseconds);
    return sounds;
}

bool CNoteAudition::AuditionChord(const CChord& chord, int volumePercent, int milliseconds)
{
    SilenceAll();
    bool sounds = false;
    for (const CNoteHead* head = chord.GetFirstNoteHead(); head; head = head->GetNext()) {
        const CEngraveNote* note = head->GetEngraveNote();
        const CEventNoteOn* event = note ? note->GetEventNoteOn() : nullptr;
        if (event)
            sounds |= Sound(*event->GetTrack(), note->GetLocation(), event->GetPitch(),
                            ScaleVelocity(event->GetVelocity(), volumePercent));
    }
    if (sounds)
        SilenceAfter(milliseconds);
    return sounds;
}

}

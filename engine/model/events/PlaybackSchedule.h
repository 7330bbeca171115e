#pragma once
#include "engine/model/values/MusicDefinitions.h"

#include <cstdint>

namespace NE {
class CEvent;
class CEventSysEx;
class CNotation;
class CTrack;

// The interface to which events hand their messages when a song is played. The playback context
// implements it, and so may a test. Ticks are those of the run, which keep growing across repeats.
class CPlaybackSchedule
{
public:
    // A short message: status | data 1 << 8 | data 2 << 16. The voice of an event that is
    // not a note is AnyVoice.
    virtual void ScheduleEvent(CTrack* track, int tick, const CEvent& event, std::uint32_t message,
                               int voice) = 0;
    // Copies the bytes: the timer thread sends them later.
    virtual void ScheduleSysEx(CTrack* track, int tick, const CEventSysEx& event) = 0;
    virtual void ScheduleShortNote(CTrack* track, int tick, int pitch) = 0;
    virtual void ScheduleChannelChange(CTrack* track, int tick, int channel) = 0;
    virtual void ScheduleHighlight(int tick, CTrack* track, CNotation* notation, bool on) = 0;
    virtual bool HighlightsNotes() const = 0;

protected:
    ~CPlaybackSchedule() = default;
};

// The first byte of a MIDI message, without its channel.
enum MidiStatus {
    NoteOff = 0x80,
    NoteOn = 0x90,
    ControlChange = 0xB0,
    ProgramChange = 0xC0,
    PitchBend = 0xE0,
    SystemMessage = 0xF0
};

constexpr std::uint32_t ShortMessage(int status, int data1, int data2 = 0)
{
    return static_cast<std::uint32_t>(status | (data1 & 127) << 8 | (data2 & 127) << 16);
}
}

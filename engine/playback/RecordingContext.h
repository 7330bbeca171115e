#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace NE {

class CConductor;
class CEvent;
class CEventControlChange;
class CEventLyric;
class CEventNoteOn;
class CEventStream;
class CTrack;

// Turns MIDI messages as they come in, from a file or a keyboard, into the events of a track: it
// pairs attacks with releases, joins controllers that come in two halves, and gathers the syllables
// of lyrics. Times are ticks and never run back. Nothing that it does can be undone.
class CRecordingContext
{
public:
    explicit CRecordingContext(CTrack* track);

    // Any channel message.
    void AddShortMessage(int tick, int status, int data1, int data2);
    void NoteOn(int tick, int pitch, int velocity);
    void NoteOff(int tick, int pitch, int releaseVelocity);
    void ControlChange(int tick, int controller, int value);
    void ProgramChange(int tick, int program);
    void PitchBend(int tick, int low, int high);
    void AddPressure(int tick, int kind, int pitch, int pressure); // kinds of CEventPressure
    void AddSysEx(int tick, std::vector<std::uint8_t> message);

    // These two go to the conductor. No command uses them.
    void AddTempo(int tick, int microsecondsPerQuarter);
    void AddChordName(int tick, std::string text);

    // The last character tells how the syllable goes on: a blank ends the word, a line feed the line,
    // a carriage return the verse; anything else is the middle of a word. Syllables at one tick
    // make one lyric, with a line for each verse; they come in the order of their verses.
    void AddLyric(int tick, std::string text, int verse = 0);

    // Releases that still come for notes begun before now are dropped.
    void ClearOpenNotes() { m_open = {}; }

private:
    struct OpenNote
    {
        CEventNoteOn* note = nullptr;
        CEventNoteOn* ended = nullptr; // the one before
        int pending = 0;               // attacks on the key whose releases have not come yet
    };

    void EndNote(CEventNoteOn& note, int tick, int releaseVelocity);
    CEventStream& Stream() const;
    CEventStream& ConductorStream() const;

    CTrack* m_track;
    std::array<OpenNote, 128> m_open;
    // The latest of each kind: what belongs to them comes at the same tick.
    std::array<CEventControlChange*, 128> m_controllers{};
    CEventLyric* m_lyric = nullptr;
    bool m_lyricEndsWord = false;
};

}

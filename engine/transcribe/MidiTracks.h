#pragma once
#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

namespace NE {

// One event of a MIDI file, at a tick of 480 to the quarter note.
struct MidiEvent
{
    enum Status { NoteOff = 0x80, NoteOn = 0x90, Program = 0xC0, SysEx = 0xF0, Meta = 0xFF };
    enum MetaType {
        Text = 1,
        Copyright = 2,
        TrackName = 3,
        InstrumentName = 4,
        Lyric = 5,
        Marker = 6,
        Tempo = 0x51,
        TimeSignature = 0x58,
        KeySignature = 0x59,
        SequencerSpecific = 0x7F
    };
    using Data = std::vector<std::uint8_t>;

    int tick = 0;
    std::uint8_t status = 0; // of a channel message with the channel
    std::uint8_t data1 = 0;  // of a meta event its type
    std::uint8_t data2 = 0;
    Data data; // of a meta event; of a SysEx with the F0 before it

    bool IsMeta(int type) const { return status == Meta && data1 == type; }
    bool IsChannelMessage() const { return status < SysEx; }
    int GetChannel() const { return status & 0x0F; }
    // Up to the first zero byte, in the file's own encoding.
    std::string GetText() const { return { data.begin(), std::find(data.begin(), data.end(), 0) }; }
};

using MidiTrack = std::vector<MidiEvent>; // in the order of time

// A MIDI file as plain data:
//
//     for (const MidiTrack& track : ReadMidiTracks(bytes).tracks)
//         for (const MidiEvent& event : track) ...
//
//     bytes = WriteMidiTracks({ { MidiTempo(0, 500000) },
//                               { MidiNoteOn(0, 0, 60, 80), MidiNoteOff(480, 0, 60) } });
struct MidiTracks
{
    // Its one track holds all channels: each of them is a part.
    bool oneTrackForAll = false;
    std::vector<MidiTrack> tracks;
};

// Throws a CNotationException when the file is damaged; the last warning tells how. Meta events that
// are too short to say what they must are left out, and so is the end of each track.
MidiTracks ReadMidiTracks(const std::vector<std::uint8_t>& file);

// Events out of order are put in order; those of one tick stay as they are.
std::vector<std::uint8_t> WriteMidiTracks(std::vector<MidiTrack> tracks);

MidiEvent MidiNoteOn(int tick, int channel, int key, int velocity);
MidiEvent MidiNoteOff(int tick, int channel, int key);
MidiEvent MidiProgram(int tick, int channel, int program);
MidiEvent MidiText(int tick, int metaType, const std::string& bytes);
MidiEvent MidiTempo(int tick, int microsecondsPerQuarter);
MidiEvent MidiTimeSignature(int tick, int numerator, int denominator);
MidiEvent MidiKeySignature(int tick, int fifths); // flats are negative

}

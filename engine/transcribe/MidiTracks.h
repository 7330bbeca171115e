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
    std::uint8_t status = 0; // for a channel message, includes the channel
    std::uint8_t data1 = 0;  // for a meta event, its type
    std::uint8_t data2 = 0;
    Data data; // the bytes of a meta event, or of a SysEx including its F0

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
    // The file has a single track for all channels; each channel is an instrument.
    bool oneTrackForAll = false;
    std::vector<MidiTrack> tracks;
};

// Throws a CNotationException if the file is damaged; the last warning tells how. Truncated meta
// events and end-of-track events are left out.
MidiTracks ReadMidiTracks(const std::vector<std::uint8_t>& file);

// Whether all texts are valid UTF-8, and not just plain letters.
bool HasUtf8Texts(const MidiTracks& file);

// Sorts the events by tick; events of the same tick keep their order.
std::vector<std::uint8_t> WriteMidiTracks(std::vector<MidiTrack> tracks);

MidiEvent MidiNoteOn(int tick, int channel, int key, int velocity);
MidiEvent MidiNoteOff(int tick, int channel, int key);
MidiEvent MidiProgram(int tick, int channel, int program);
MidiEvent MidiText(int tick, int metaType, const std::string& bytes);
MidiEvent MidiTempo(int tick, int microsecondsPerQuarter);
MidiEvent MidiTimeSignature(int tick, int numerator, int denominator);
MidiEvent MidiKeySignature(int tick, int fifths); // flats are negative

}

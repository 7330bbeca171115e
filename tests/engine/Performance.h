#pragma once
#include "engine/transcribe/MidiTracks.h"

#include <algorithm>
#include <cstdio>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

// A MIDI file made from a text, as tests need it:
//
//     Performance({ "60@0-470 64@480-950" }).File()      one string a track: key@attack-release
//
// Times are ticks, 480 to the quarter note.
struct Performance
{
    explicit Performance(std::vector<std::string> tracks, int numerator = 4, int denominator = 4,
                         int fifths = 0)
        : tracks(std::move(tracks)), conductor{ NE::MidiTimeSignature(0, numerator, denominator),
                                                NE::MidiTempo(0, 500000) }
    {
        if (fifths)
            conductor.push_back(NE::MidiKeySignature(0, fifths));
    }

    std::vector<std::uint8_t> File() const
    {
        std::vector<NE::MidiTrack> all{ conductor };
        for (const std::string& notes : tracks)
            all.push_back(Track(notes));
        return NE::WriteMidiTracks(std::move(all));
    }

    NE::MidiTrack Track(const std::string& notes) const
    {
        NE::MidiTrack track;
        std::istringstream text(notes);
        for (std::string note; text >> note;) {
            int key = 0, attack = 0, release = 0;
            std::sscanf(note.c_str(), "%d@%d-%d", &key, &attack, &release);
            track.push_back(NE::MidiNoteOn(attack, channel, key, 80));
            track.push_back(NE::MidiNoteOff(release, channel, key));
        }
        // At one tick releases come first.
        std::stable_sort(track.begin(), track.end(), [](auto& a, auto& b) {
            return std::tie(a.tick, a.status) < std::tie(b.tick, b.status);
        });
        return track;
    }

    std::vector<std::string> tracks;
    NE::MidiTrack conductor;
    int channel = 0;
};

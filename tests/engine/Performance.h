#pragma once
#include "engine/transcribe/MidiFile.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string>
#include <vector>

// A MIDI file made from a text, as tests need it:
//
//     Performance({ "60@0-470 64@480-950" }).File()      one string a track: key@attack-release
//
// Times are ticks, 480 to the quarter note.
class Performance : public NE::CMidiFile
{
public:
    explicit Performance(std::vector<std::string> tracks, int numerator = 4, int denominator = 4,
                         int fifths = 0)
        : m_tracks(std::move(tracks)), m_numerator(numerator), m_denominator(denominator),
          m_fifths(fifths)
    {
    }

    int channel = 0;
    int division = 480;

    Data File()
    {
        m_bytes.clear();
        WriteFile(1, static_cast<int>(m_tracks.size()) + 1, 480);
        return m_bytes;
    }

protected:
    void PutChar(std::uint8_t byte) override { m_bytes.push_back(byte); }
    void PatchByte(std::size_t position, std::uint8_t byte) override { m_bytes[position] = byte; }

    void WriteTrack(int index) override
    {
        if (index == 0) {
            std::uint8_t power = 0;
            while (1 << power < m_denominator)
                ++power;
            const std::uint8_t meter[] = { static_cast<std::uint8_t>(m_numerator), power, 24, 8 };
            WriteMetaEvent(0, 0x58, meter, sizeof meter);
            WriteTempo(0, 500000);
            if (m_fifths)
                WriteKeySignature(0, std::abs(m_fifths), m_fifths > 0 ? 1 : 4);
            return;
        }
        struct Message
        {
            int tick, on, key;
            bool operator<(const Message& other) const
            {
                return tick != other.tick ? tick < other.tick : on < other.on;
            }
        };
        std::vector<Message> messages;
        std::istringstream notes(m_tracks[static_cast<std::size_t>(index) - 1]);
        for (std::string note; notes >> note;) {
            int key = 0, attack = 0, release = 0;
            std::sscanf(note.c_str(), "%d@%d-%d", &key, &attack, &release);
            messages.push_back({ attack, 1, key });
            messages.push_back({ release, 0, key });
        }
        std::stable_sort(messages.begin(), messages.end());
        for (const Message& m : messages) {
            if (m.on)
                WriteNoteOn(m.tick, channel, m.key, 80);
            else
                WriteNoteOff(m.tick, channel, m.key, 64);
        }
    }

private:
    std::vector<std::string> m_tracks;
    int m_numerator, m_denominator, m_fifths;
    Data m_bytes;
};

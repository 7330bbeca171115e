#pragma once
#include "engine/model/Song.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/MidiFile.h"
#include "engine/transcribe/Transcribe.h"

#include <memory>
#include <stdexcept>
#include <string>

// The song that benchmarks share: 200 tracks, 5,000 measures, 500,000 notes, as a MIDI file. At any
// time 25 tracks play, a phrase of four measures each, as a person does: a little off the beat.
class CBigSong : private NE::CMidiFile
{
public:
    static constexpr int Tracks = 200, Measures = 5000, Notes = 500000;

    static Data Write()
    {
        CBigSong song;
        song.WriteFile(1, Tracks + 1, 480);
        return std::move(song.m_bytes);
    }

    // As the program opens it.
    static std::unique_ptr<NE::CSong> Open(const Data& file, CUndoManager* undo)
    {
        auto song = std::make_unique<NE::CSong>(NE::CSongHost(), undo);
        song->SetUndoEnabled(false);
        bool karaoke = false;
        NE::CRhythmStyleOptions options("Standard");
        options.splitVoices = true;
        if (!NE::ImportMidiFile(file, *song, nullptr, karaoke) ||
            !NE::TranscribeSong(*song, options))
            throw std::runtime_error("the big song does not open");
        song->SyncWithTracks(nullptr);
        song->SetUndoEnabled(true);
        return song;
    }

private:
    static constexpr int Measure = 4 * 480, Phrase = 4, Rotation = 8;

    void PutChar(std::uint8_t byte) override { m_bytes.push_back(byte); }
    void PatchByte(std::size_t position, std::uint8_t byte) override { m_bytes[position] = byte; }

    void WriteTrack(int index) override
    {
        if (index == 0) {
            WriteTempo(0, 500000);
            return;
        }
        const int drums = 9;
        const int channel = index % 16 == drums ? 0 : index % 16;
        WriteText(0, 3, "Part " + std::to_string(index));
        WriteProgramChange(0, channel, index % 96);
        for (int measure = index % Rotation * Phrase; measure < Measures;
             measure += Rotation * Phrase)
            for (int i = 0; i < Phrase; ++i)
                WriteMeasure(measure + i, channel, 48 + index % 24);
    }

    // A half note, a quarter and two eighths, in an order that changes.
    void WriteMeasure(int measure, int channel, int lowest)
    {
        static constexpr int rhythms[3][4] = { { 960, 480, 240, 240 },
                                               { 480, 240, 240, 960 },
                                               { 240, 240, 480, 960 } };
        static constexpr int scale[7] = { 0, 2, 4, 5, 7, 9, 11 };
        int tick = measure * Measure;
        for (int length : rhythms[measure % 3]) {
            m_random = m_random * 1103515245 + 12345;
            const int late = static_cast<int>(m_random >> 16) % 20;
            const int key = lowest + scale[(m_random >> 20) % 7];
            WriteNoteOn(tick + late, channel, key, 60 + late);
            WriteNoteOff(tick + length - 20 + late, channel, key, 64);
            tick += length;
        }
    }

    Data m_bytes;
    unsigned m_random = 1;
};

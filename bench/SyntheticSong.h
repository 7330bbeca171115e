#pragma once
#include "engine/model/Song.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/MidiTracks.h"
#include "engine/transcribe/Transcribe.h"

#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

// The song that benchmarks share: 200 tracks, 5,000 measures, 500,000 notes, as a MIDI file. At any
// time 25 tracks play, a phrase of four measures each, as a person does: a little off the beat.
class CBigSong
{
public:
    static constexpr int Tracks = 200, Measures = 5000, Notes = 500000;

    static std::vector<std::uint8_t> Write()
    {
        CBigSong song;
        std::vector<NE::MidiTrack> tracks{ { NE::MidiTempo(0, 500000) } };
        for (int i = 1; i <= Tracks; ++i)
            tracks.push_back(song.MakeTrack(i));
        return NE::WriteMidiTracks(std::move(tracks));
    }

    // As the program opens it.
    static std::unique_ptr<NE::CSong> Open(const std::vector<std::uint8_t>& file,
                                           CUndoManager* undo)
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

    NE::MidiTrack MakeTrack(int index)
    {
        const int drums = 9;
        const int channel = index % 16 == drums ? 0 : index % 16;
        NE::MidiTrack track{ NE::MidiText(0, NE::MidiEvent::TrackName,
                                          "Part " + std::to_string(index)),
                             NE::MidiProgram(0, channel, index % 96) };
        for (int measure = index % Rotation * Phrase; measure < Measures;
             measure += Rotation * Phrase)
            for (int i = 0; i < Phrase; ++i)
                AddMeasure(track, measure + i, channel, 48 + index % 24);
        return track;
    }

    // A half note, a quarter and two eighths, in an order that changes.
    void AddMeasure(NE::MidiTrack& track, int measure, int channel, int lowest)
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
            track.push_back(NE::MidiNoteOn(tick + late, channel, key, 60 + late));
            track.push_back(NE::MidiNoteOff(tick + length - 20 + late, channel, key));
            tick += length;
        }
    }

    unsigned m_random = 1;
};

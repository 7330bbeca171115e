#pragma once
#include "engine/model/values/MusicDefinitions.h"

#include <array>
#include <memory>
#include <utility>
#include <vector>

namespace NE {
class CTrack;
class CTrackList;

// The name of each pitch, beat by beat, the same for all staves: one pitch has one name within a
// harmony. Names are places on the line of fifths: ... -1 F, 0 C, 1 G ... 5 B, 6 F#.
//
// Twelve neighbours on that line name all pitches. For each beat the twelve are chosen that keep what
// sounds close together, so that chords are built of thirds; they follow the music slowly, stay near
// the key, and let notes that lead on by a semitone have the next letter.
class CPitchSpeller
{
public:
    // Of all tracks but drums, as they sound.
    explicit CPitchSpeller(const CTrackList& tracks);
    ~CPitchSpeller();

    using Names = std::array<std::int8_t, 12>; // by pitch class
    // Depends on what is written that many measures before and after, and on nothing else.
    static constexpr int Reach = 5;
    Names GetNames(int measure, int position);

private:
    struct Note;
    struct Beat;
    struct Measure;
    const Measure& GetMeasure(int index);
    void ReadMeasure(Measure& measure, int index) const;
    void ReadTrack(Measure& measure, const CTrack& track, int index) const;
    std::pair<int, int> FindSurroundings(int index); // the measures that have a say
    void ChooseNames(int index);

    const CTrackList& m_tracks;
    std::vector<std::unique_ptr<Measure>> m_measures; // those that were asked for
    // What is found stands side by side: every note of every staff asks for it.
    struct Named
    {
        int beatLength = 0, firstBeat = 0, beats = 0;
    };
    std::vector<Named> m_named;
    std::vector<Names> m_names;
};

struct CSpelledName
{
    int letter;     // 0 is C, 6 is B
    int alteration; // semitones, -2 to 2
};
// A place on the line of fifths. What would need three accidentals gets the simpler name.
CSpelledName ToSpelledName(int fifth);
}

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
// Any twelve neighbours on that line name all pitches. For each beat, the twelve are chosen that
// keep the sounding notes close together on the line, so that chords are built of thirds. The
// choice changes slowly, stays near the key, and gives the next letter to a note that moves on by a
// semitone.
class CPitchSpeller
{
public:
    // Considers all tracks except drums, at sounding pitch.
    explicit CPitchSpeller(const CTrackList& tracks);
    ~CPitchSpeller();

    using Names = std::array<std::int8_t, 12>; // by pitch class
    // A measure's names depend only on the notes within this many measures before and after it.
    static constexpr int Reach = 5;
    Names GetNames(int measure, int position);

private:
    struct Note;
    struct Beat;
    struct Measure;
    const Measure& GetMeasure(int index);
    void ReadMeasure(Measure& measure, int index) const;
    void ReadTrack(Measure& measure, const CTrack& track, int index) const;
    // Returns the range of measures that influence this one.
    std::pair<int, int> FindSurroundings(int index);
    void ChooseNames(int index);

    const CTrackList& m_tracks;
    std::vector<std::unique_ptr<Measure>> m_measures; // those that were asked for
    // The results are stored contiguously, for speed: every note of every staff looks them up.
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

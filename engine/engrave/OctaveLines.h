#pragma once
#include "engine/model/values/Location.h"

#include <vector>

namespace NE {
class CTrack;

// A cache of the octave lines of a track. A line may begin long before the note that it affects, so
// the track is searched only once, as far as the last location asked for. Make a new object after
// the song has changed.
class COctaveLines
{
public:
    explicit COctaveLines(const CTrack& track) : m_track(track) {}
    int GetWrittenShift(const CLocation& location); // semitones
    void Forget();

private:
    const CTrack& m_track;
    std::vector<int> m_starts; // measures in which an octave line begins
    int m_end = 0;             // the measures before this one have been searched
};
}

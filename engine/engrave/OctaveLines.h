#pragma once
#include "engine/model/values/Location.h"

#include <vector>

namespace NE {
class CTrack;

// The octave lines of a track, as they may have begun long before: looked for once, up to the last note that asks.
// When the song has changed, it is done anew.
class COctaveLines
{
public:
    explicit COctaveLines(const CTrack& track) : m_track(track) {}
    int GetWrittenShift(const CLocation& location); // semitones
    void Forget();

private:
    const CTrack& m_track;
    std::vector<int> m_starts; // measures in which some begin
    int m_end = 0;             // measures that were looked at
};
}

#pragma once
#include "engine/model/values/ChordSymbol.h"

#include <map>
#include <vector>

namespace NE {

// Chords as numbers: (quality * kinds + kind) * 12 + root.
constexpr int ChordRoots = 12;
constexpr int ChordCount = ChordSymbol::Qualities * ChordSymbol::Kinds * ChordRoots;
constexpr int NoChord = -1;
constexpr int QualityOf(int chord) { return chord / ChordRoots / ChordSymbol::Kinds; }
constexpr int KindOf(int chord) { return chord / ChordRoots % ChordSymbol::Kinds; }
constexpr int RootOf(int chord) { return chord % ChordRoots; }

struct HeardNote
{
    int start, end; // ticks
    int pitch;
};

struct HeardMeasure
{
    std::vector<int> beats; // their ticks, and where the measure ends
    double quarterLength;   // in seconds
    int tonic;              // of its major key
};

// The chords that explain the music best with the fewest changes, by the ticks where they begin. Broken
// chords, passing notes and rests belong to the chord around them. The notes are sorted by their start.
std::map<int, int> FindHarmonies(const std::vector<HeardNote>& notes,
                                 const std::vector<HeardMeasure>& measures,
                                 const std::vector<int>& chords);
}

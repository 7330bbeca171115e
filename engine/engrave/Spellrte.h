#pragma once
#include <cstdint>
#include <vector>

namespace NE {
class CChordCell;

// How the pitches of a measure are written is chosen for all its chords together: each has up to
// four spellings, and the chain of spellings that sounds most like music wins.
//
// Pitches count from the tonic, and spellings are those of C major: 21 classes, one bit each.
using SpellingSet = std::uint32_t;

struct CSpellingSlice
{
    CChordCell* cell = nullptr;
    unsigned pitchClasses = 0; // one bit each
    int candidateCount = 0;
    SpellingSet candidates[4] = {};
    SpellingSet chosen = 0;
};

void ChooseSpellingRoute(std::vector<CSpellingSlice>& slices);

// The letter, 0 for C, and the semitones that its accidental adds, of a pitch class as chosen.
struct CSpelledClass
{
    std::int8_t letter, alteration;
};
CSpelledClass GetSpelling(SpellingSet chosen, int pitchClass);
}

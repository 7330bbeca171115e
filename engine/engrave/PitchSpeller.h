#pragma once
#include "engine/model/MusicDefinitions.h"

#include <array>

namespace NE {

// Chooses the letter that a pitch is written with. The notes around it vote: seen from each of
// them, pitches have their usual names (C Db D Eb E F F# G Ab A Bb B from C), so chords are written
// in thirds and keys as their scales. What sounds with the note counts more than what is some beats
// away, and most of all counts a following note a semitone above, which the note leads to.
class CPitchSpeller
{
public:
    explicit CPitchSpeller(const CKeyDef& key);

    // Everything in the neighbourhood, as often as it sounds.
    void AddSurrounding(int pitchClass, int weight) { m_surrounding[pitchClass] += weight; }
    void Settle();

    // Pitch classes as sets, one bit each.
    struct Place
    {
        unsigned chord, before, after;
    };
    struct Spelling
    {
        int letter;     // 0 is C, 6 is B
        int alteration; // semitones, -2 to 2
    };
    Spelling Spell(int pitchClass, const Place& place) const;

private:
    int m_keyPitch, m_keyLetter;
    std::array<int, 12> m_surrounding{};
};
}

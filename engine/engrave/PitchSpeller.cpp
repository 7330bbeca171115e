#include "engine/engrave/PitchSpeller.h"

#include <cstdlib>
#include <numeric>

namespace NE {
namespace {

constexpr int Letters = 7;
constexpr int LetterPitches[] = { 0, 2, 4, 5, 7, 9, 11 };
// From a note up, by semitones.
constexpr int LettersAbove[] = { 0, 1, 1, 2, 2, 3, 3, 4, 5, 5, 6, 6 };

int GetInterval(int from, int to) { return (to - from + 12) % 12; }

// What the votes weigh. Together the surroundings have theirs.
constexpr int OfSurroundings = 60, OfKey = 12, OfScale = 35, OfChord = 20;
constexpr int OfNextAbove = 24, OfNext = 4, OfPrevious = 2;

constexpr bool IsInScale(int interval)
{
    return 0b101010110101 >> interval & 1; // C D E F G A B
}

int GetAlteration(int pitchClass, int letter) // -6 to 5
{
    return GetInterval(LetterPitches[letter], pitchClass + 6) - 6;
}
}

CPitchSpeller::CPitchSpeller(const CKeyDef& key)
    : m_keyPitch(key.GetTonicPitchClass()), m_keyLetter(key.GetTonicLetter())
{
}

void CPitchSpeller::Settle()
{
    const int sum = std::accumulate(m_surrounding.begin(), m_surrounding.end(), 0);
    for (int& weight : m_surrounding)
        weight = sum ? weight * OfSurroundings / sum : 0;
}

CPitchSpeller::Spelling CPitchSpeller::Spell(int pitch, const Place& place) const
{
    int votes[Letters] = {};
    const int degree = GetInterval(m_keyPitch, pitch);
    if (IsInScale(degree))
        votes[(m_keyLetter + LettersAbove[degree]) % Letters] += OfScale;
    for (int other = 0; other < 12; ++other) {
        if (other == pitch)
            continue;
        const unsigned bit = 1u << other;
        int weight = m_surrounding[other];
        const int interval = GetInterval(other, pitch);
        if (interval == 1)
            weight /= 8; // may as well be the same letter raised
        weight += other == m_keyPitch ? OfKey : 0;
        weight += place.chord & bit ? OfChord : 0;
        weight += place.before & bit ? OfPrevious : 0;
        if (place.after & bit)
            weight += GetInterval(pitch, other) == 1 ? OfNextAbove : OfNext;
        const int otherDegree = GetInterval(m_keyPitch, other);
        if (!IsInScale(otherDegree))
            weight /= 2; // its own name is not sure
        const int letter = m_keyLetter + LettersAbove[otherDegree];
        votes[(letter + LettersAbove[interval]) % Letters] += weight;
    }
    int best = -1;
    for (int letter = 0; letter < Letters; ++letter)
        if (std::abs(GetAlteration(pitch, letter)) <= 2 &&
            (best < 0 || votes[letter] > votes[best]))
            best = letter;
    return { best, GetAlteration(pitch, best) };
}
}

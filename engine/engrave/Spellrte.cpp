#include "engine/engrave/Spellrte.h"

#include <array>
#include <bit>
#include <initializer_list>

namespace NE {
namespace {

// ---- Spellings ---------------------------------------------------------------------------------

constexpr int Classes = 21;
// Sharps end in s, flats in f.
enum : SpellingSet {
    Bs = 1 << 0, C = 1 << 1, Cs = 1 << 2, Df = 1 << 3, D = 1 << 4, Ds = 1 << 5, Ef = 1 << 6,
    E = 1 << 7, Ff = 1 << 8, Es = 1 << 9, F = 1 << 10, Fs = 1 << 11, Gf = 1 << 12, G = 1 << 13,
    Gs = 1 << 14, Af = 1 << 15, A = 1 << 16, As = 1 << 17, Bf = 1 << 18, B = 1 << 19, Cf = 1 << 20
};

// The one or two ways to write a pitch.
constexpr struct
{
    SpellingSet first, second;
} SpellingsOf[12] = { { Bs, C },  { Cs, Df }, { D, 0 },   { Ds, Ef }, { E, Ff },  { Es, F },
                      { Fs, Gf }, { G, 0 },   { Gs, Af }, { A, 0 },   { As, Bf }, { B, Cf } };

constexpr CSpelledClass Spelled[Classes] = {
    { 6, 1 }, { 0, 0 }, { 0, 1 }, { 1, -1 }, { 1, 0 }, { 1, 1 }, { 2, -1 },
    { 2, 0 }, { 3, -1 }, { 2, 1 }, { 3, 0 }, { 3, 1 }, { 4, -1 }, { 4, 0 },
    { 4, 1 }, { 5, -1 }, { 5, 0 }, { 5, 1 }, { 6, -1 }, { 6, 0 }, { 0, -1 },
};

constexpr unsigned PitchSet(std::initializer_list<int> pitches)
{
    unsigned set = 0;
    for (int pitch : pitches)
        set |= 1u << pitch;
    return set;
}

// Chords as they are usually written; the first that a slice contains counts.
constexpr struct
{
    unsigned pitches;
    SpellingSet first, second;
} Chords[] = {
    { PitchSet({ 0, 4, 7 }), C | E | G, 0 },
    { PitchSet({ 2, 7, 11 }), D | G | B, 0 },
    { PitchSet({ 0, 5, 9 }), C | F | A, 0 },
    { PitchSet({ 2, 5, 9 }), D | F | A, 0 },
    { PitchSet({ 0, 4, 9 }), C | E | A, 0 },
    { PitchSet({ 4, 7, 11 }), E | G | B, 0 },
    { PitchSet({ 2, 5, 11 }), D | F | B, 0 },
    { PitchSet({ 0, 3, 7 }), C | Ef | G, 0 },
    { PitchSet({ 2, 5, 10 }), D | F | Bf, 0 },
    { PitchSet({ 2, 6, 9 }), D | Fs | A, 0 },
    { PitchSet({ 2, 7, 10 }), D | G | Bf, 0 },
    { PitchSet({ 0, 5, 8 }), C | F | Af, 0 },
    { PitchSet({ 3, 7, 10 }), Ef | G | Bf, 0 },
    { PitchSet({ 0, 3, 8 }), C | Ef | Af, Bs | Ds | Gs },
    { PitchSet({ 1, 4, 9 }), Cs | E | A, 0 },
    { PitchSet({ 4, 8, 11 }), E | Gs | B, Ff | Af | Cf },
    { PitchSet({ 1, 5, 10 }), Df | F | Bf, Cs | Es | As },
    { PitchSet({ 1, 5, 8 }), Df | F | Af, Cs | Es | Gs },
    { PitchSet({ 3, 6, 10 }), Ef | Gf | Bf, Ds | Fs | As },
    { PitchSet({ 1, 6, 10 }), Df | Gf | Bf, Cs | Fs | As },
    { PitchSet({ 3, 6, 11 }), Ds | Fs | B, Ef | Gf | Cf },
    { PitchSet({ 2, 6, 11 }), D | Fs | B, 0 },
    { PitchSet({ 1, 6, 9 }), Cs | Fs | A, 0 },
    { PitchSet({ 1, 4, 7 }), Cs | E | G, Df | E | G },
    { PitchSet({ 2, 5, 8 }), D | F | Af, D | F | Gs },
    { PitchSet({ 3, 6, 9 }), Ds | Fs | A, Ef | Fs | A },
    { PitchSet({ 4, 7, 10 }), E | G | Bf, E | G | As },
    { PitchSet({ 5, 8, 11 }), F | Af | Cf, F | Gs | B },
    { PitchSet({ 0, 6, 9 }), C | Fs | A, C | Gf | A },
    { PitchSet({ 1, 7, 10 }), Df | G | Bf, Cs | G | As },
    { PitchSet({ 2, 8, 11 }), D | Gs | B, D | Af | B },
    { PitchSet({ 0, 3, 9 }), C | Ef | A, C | Ds | A },
    { PitchSet({ 1, 4, 8 }), Cs | E | Gs, Df | Ff | Af },
    { PitchSet({ 3, 8, 11 }), Ds | Gs | B, Ef | Af | Cf },
    { PitchSet({ 0, 4, 8 }), C | E | Gs, C | E | Af },
    { PitchSet({ 1, 5, 9 }), Cs | F | A, Df | F | A },
    { PitchSet({ 3, 7, 11 }), Ds | G | B, Ef | G | B },
    { PitchSet({ 2, 6, 10 }), D | Fs | As, D | Gf | Bf },
};

// ---- Scores ------------------------------------------------------------------------------------

using Table = std::int8_t[Classes][Classes];
// clang-format off
// How well a spelling (column) follows another (row).
constexpr Table Following = {
//   Bs  C Cs Df  D Ds Ef  E Ff Es  F Fs Gf  G Gs Af  A As Bf  B Cf
    {  5,  0,  6,  0,  0,  5,  0,  0,  0,  5,  0,  5,  0,  3,  5,  0,  0,  5,  0,  7,  0 }, // Bs
    {  0, 10,  8,  7, 10,  3, 10, 10,  0,  0, 10,  6,  0, 10,  3, 10, 10,  0,  8, 10,  0 }, // C
    {  7,  4, 10,  0,  8,  5,  0,  8,  0,  5,  3,  5,  0,  6,  5,  0,  8,  5,  7,  8,  0 }, // Cs
    {  0,  8,  0, 10,  4,  0,  5,  0,  5,  0, 10,  0,  5,  0,  0,  5,  5,  0,  5,  0,  5 }, // Df
    {  0, 10,  7,  8, 10,  8,  7, 10,  0,  0, 10,  8,  3, 10,  5,  5, 10,  2,  8, 10,  0 }, // D
    {  5,  3,  5,  0,  4, 10,  0,  8,  0,  5,  0,  5,  0,  0,  5,  0,  5,  5,  0,  7,  0 }, // Ds
    {  0, 10,  0,  5,  8,  0, 10,  4,  5,  0,  7,  5,  5, 10,  0,  5,  5,  0,  5,  5,  5 }, // Ef
    {  0, 10,  8,  2, 10,  7,  8, 10,  0,  3, 10,  8,  2, 10,  8,  2, 10,  4,  8, 10,  0 }, // E
    {  0,  0,  0,  5,  0,  0,  5,  0,  5,  0,  0,  0,  5,  0,  0,  5,  0,  0,  5,  0,  5 }, // Ff
    {  5,  0,  5,  0,  0,  5,  0,  2,  0,  5,  0,  5,  0,  0,  5,  0,  0,  5,  0,  0,  0 }, // Es
    {  0, 10,  3, 10, 10,  2,  8, 10,  4,  0, 10,  8,  7, 10,  3, 10, 10,  2,  8, 10,  0 }, // F
    {  5,  6,  5,  0,  8,  5,  5,  8,  0,  5,  4, 10,  0,  8,  5,  0,  7,  5,  0,  7,  0 }, // Fs
    {  0,  0,  0,  5,  5,  0,  5,  0,  5,  0,  8,  0, 10,  4,  0,  5,  0,  0,  5,  0,  5 }, // Gf
    {  3, 10,  6,  0, 10,  0, 10, 10,  0,  0, 10,  7,  8, 10,  8,  7, 10,  3, 10, 10,  0 }, // G
    {  5,  3,  5,  0,  5,  5,  0,  7,  0,  5,  3,  5,  0,  4, 10,  0,  8,  5,  0,  7,  0 }, // Gs
    {  0, 10,  0,  5,  5,  0,  5,  0,  5,  0, 10,  0,  5,  8,  0, 10,  4,  0,  5,  0,  5 }, // Af
    {  0, 10,  8,  2, 10,  5,  5, 10,  0,  0, 10,  8,  2, 10,  7,  8, 10,  8,  7, 10,  0 }, // A
    {  5,  0,  5,  0,  0,  5,  0,  5,  0,  5,  0,  5,  0,  3,  5,  0,  4, 10,  0,  8,  0 }, // As
    {  0,  8,  0,  5,  7,  0,  5,  5,  5,  0,  7,  0,  5, 10,  0,  5,  8,  0, 10,  4,  5 }, // Bf
    {  0, 10,  8,  2, 10,  8,  2, 10,  0,  0, 10,  8,  2, 10,  8,  2, 10,  7,  8, 10,  0 }, // B
    {  0,  0,  0,  5,  0,  0,  5,  0,  5,  0,  0,  0,  5,  0,  0,  5,  0,  0,  5,  0, 10 }, // Cf
};
// How well two spellings sound together.
constexpr Table Together = {
//   Bs  C Cs Df  D Ds Ef  E Ff Es  F Fs Gf  G Gs Af  A As Bf  B Cf
    {  5,  0,  6,  0,  0,  5,  0,  0,  0,  5,  0,  5,  0,  3,  5,  0,  0,  5,  0,  0,  0 }, // Bs
    {  0, 10,  0,  7, 10,  3, 10, 10,  0,  0, 10,  6,  0, 10,  3, 10, 10,  0,  8, 10,  0 }, // C
    {  7,  0, 10,  0,  8,  5,  0,  8,  0,  5,  3,  5,  0,  6,  5,  0,  8,  5,  7,  8,  0 }, // Cs
    {  0,  8,  0, 10,  0,  0,  5,  0,  5,  0, 10,  0,  5,  0,  0,  5,  5,  0,  5,  0,  5 }, // Df
    {  0, 10,  7,  0, 10,  0,  7, 10,  0,  0, 10,  8,  3, 10,  5,  5, 10,  2,  8, 10,  0 }, // D
    {  5,  3,  5,  0,  0, 10,  0,  8,  0,  5,  0,  5,  0,  0,  5,  0,  5,  5,  0,  7,  0 }, // Ds
    {  0, 10,  0,  5,  8,  0, 10,  0,  5,  0,  7,  5,  5, 10,  0,  5,  5,  0,  5,  5,  5 }, // Ef
    {  0, 10,  8,  2, 10,  7,  0, 10,  0,  0, 10,  8,  2, 10,  8,  2, 10,  4,  8, 10,  0 }, // E
    {  0,  0,  0,  5,  0,  0,  5,  0,  5,  0,  0,  0,  5,  0,  0,  5,  0,  0,  5,  0,  5 }, // Ff
    {  5,  0,  5,  0,  0,  5,  0,  0,  0,  5,  0,  5,  0,  0,  5,  0,  0,  5,  0,  0,  0 }, // Es
    {  0, 10,  3, 10, 10,  2,  8, 10,  4,  0, 10,  0,  7, 10,  3, 10, 10,  2,  8, 10,  0 }, // F
    {  5,  6,  5,  0,  8,  5,  5,  0,  0,  5,  0, 10,  0,  8,  5,  0,  7,  5,  0,  7,  0 }, // Fs
    {  0,  0,  0,  5,  5,  0,  5,  0,  5,  0,  8,  0, 10,  0,  0,  5,  7,  0,  5,  0,  5 }, // Gf
    {  3, 10,  6,  0, 10,  0, 10, 10,  0,  0, 10,  7,  0, 10,  0,  7, 10,  3, 10, 10,  0 }, // G
    {  5,  3,  5,  0,  5,  5,  0,  7,  0,  5,  3,  5,  0,  0, 10,  0,  8,  5,  0,  7,  0 }, // Gs
    {  0, 10,  0,  5,  5,  0,  5,  0,  5,  0, 10,  0,  5,  8,  0, 10,  0,  0,  5,  0,  5 }, // Af
    {  0, 10,  8,  2, 10,  5,  5, 10,  0,  0, 10,  8,  2, 10,  7,  0, 10,  0,  7, 10,  0 }, // A
    {  5,  0,  5,  0,  0,  5,  0,  5,  0,  5,  0,  5,  0,  3,  5,  0,  0, 10,  0,  8,  0 }, // As
    {  0,  8,  0,  5,  7,  0,  5,  5,  5,  0,  7,  0,  5, 10,  0,  5,  8,  0, 10,  0,  5 }, // Bf
    {  0, 10,  8,  2, 10,  8,  2, 10,  0,  0, 10,  8,  2, 10,  8,  2, 10,  7,  0, 10,  0 }, // B
    {  0,  0,  0,  5,  0,  0,  5,  0,  5,  0,  0,  0,  5,  0,  0,  5,  0,  0,  5,  0, 10 }, // Cf
};
// clang-format on

template <class Function>
void ForEachClass(SpellingSet set, Function function)
{
    for (; set; set &= set - 1)
        function(std::countr_zero(set));
}

int Sum(const Table& table, SpellingSet rows, SpellingSet columns)
{
    int sum = 0;
    ForEachClass(rows, [&](int row) { ForEachClass(columns, [&](int column) { sum += table[row][column]; }); });
    return sum;
}

// By the number of pairs, so that big chords do not weigh more.
int Follow(SpellingSet earlier, SpellingSet later)
{
    return Sum(Following, earlier, later) * 4096 / (std::popcount(earlier) * std::popcount(later));
}
int ScoreChord(SpellingSet chord)
{
    const int notes = std::popcount(chord);
    return 2 * Sum(Together, chord, chord) * 4096 / (notes * notes);
}

// ---- Candidates --------------------------------------------------------------------------------

void SetCandidates(CSpellingSlice& slice, std::initializer_list<SpellingSet> candidates)
{
    slice.candidateCount = 0;
    for (SpellingSet candidate : candidates)
        slice.candidates[slice.candidateCount++] = candidate;
}

void SpellOne(CSpellingSlice& slice, int pitch)
{
    const auto [first, second] = SpellingsOf[pitch];
    if (second)
        SetCandidates(slice, { first, second });
    else
        SetCandidates(slice, { first });
}

void SpellTwo(CSpellingSlice& slice, int low, int high)
{
    const auto [low1, low2] = SpellingsOf[low];
    const auto [high1, high2] = SpellingsOf[high];
    if (low2 && high2)
        SetCandidates(slice, { high1 | low1, high2 | low1, high1 | low2, high2 | low2 });
    else if (low2)
        SetCandidates(slice, { high1 | low1, high1 | low2 });
    else if (high2)
        SetCandidates(slice, { high1 | low1, high2 | low1 });
    else
        SetCandidates(slice, { high1 | low1 });
}

// Writes one more pitch the way that suits what is there.
void AddPitch(SpellingSet& candidate, int pitch)
{
    const auto [first, second] = SpellingsOf[pitch];
    const bool takeSecond =
        second && Sum(Following, candidate, second) > Sum(Following, candidate, first);
    candidate |= takeSecond ? second : first;
}

// The chord, or else the two pitches, from which the others are spelled.
unsigned SpellCore(CSpellingSlice& slice)
{
    for (const auto& chord : Chords)
        if ((chord.pitches & slice.pitchClasses) == chord.pitches) {
            if (chord.second)
                SetCandidates(slice, { chord.first, chord.second });
            else
                SetCandidates(slice, { chord.first });
            return chord.pitches;
        }
    int pair[2], count = 0;
    for (int pitch : { 2, 7, 9, 0, 5, 10, 6, 3, 8, 1, 4, 11 }) // the plainest first
        if (count < 2 && slice.pitchClasses & 1u << pitch)
            pair[count++] = pitch;
    SpellTwo(slice, pair[0], pair[1]);
    return PitchSet({ pair[0], pair[1] });
}

void FindCandidates(CSpellingSlice& slice)
{
    const int first = std::countr_zero(slice.pitchClasses);
    const unsigned others = slice.pitchClasses & (slice.pitchClasses - 1);
    if (!others)
        return SpellOne(slice, first);
    if (std::has_single_bit(others))
        return SpellTwo(slice, first, std::countr_zero(others));
    const unsigned rest = slice.pitchClasses & ~SpellCore(slice);
    for (int i = 0; i < slice.candidateCount; ++i)
        for (int pitch = 0; pitch < 12; ++pitch)
            if (rest & 1u << pitch)
                AddPitch(slice.candidates[i], pitch);
}

// ---- The route ---------------------------------------------------------------------------------

// The best routes to each candidate of a slice, for each candidate of the first slice.
struct Step
{
    struct Route
    {
        int score = NoRoute;
        int before = 0; // the candidate of the slice before
    };
    static constexpr int NoRoute = -1;
    std::array<std::array<Route, 4>, 4> routes; // by start, then by candidate
};

Step Advance(const CSpellingSlice& from, const Step& step, const CSpellingSlice& to)
{
    Step next;
    for (int k = 0; k < to.candidateCount; ++k) {
        const int own = ScoreChord(to.candidates[k]);
        for (int j = 0; j < from.candidateCount; ++j) {
            const int link = own + Follow(from.candidates[j], to.candidates[k]);
            for (std::size_t start = 0; start < 4; ++start) {
                const int before = step.routes[start][j].score;
                Step::Route& best = next.routes[start][k];
                if (before != Step::NoRoute && before + link > best.score)
                    best = { before + link, j };
            }
        }
    }
    return next;
}
}

// Both ends lean on the tonic chord, and the last chord goes on to the first one, as if the measure
// were repeated.
void ChooseSpellingRoute(std::vector<CSpellingSlice>& slices)
{
    constexpr SpellingSet Tonic = C | E | G;
    if (slices.empty())
        return;
    for (CSpellingSlice& slice : slices)
        FindCandidates(slice);
    const CSpellingSlice& first = slices.front();
    std::vector<Step> steps(slices.size());
    for (int k = 0; k < first.candidateCount; ++k)
        steps[0].routes[k][k].score =
            ScoreChord(first.candidates[k]) + 2 * Follow(Tonic, first.candidates[k]);
    for (std::size_t i = 1; i < slices.size(); ++i)
        steps[i] = Advance(slices[i - 1], steps[i - 1], slices[i]);

    int bestStart = 0, best = 0, bestScore = Step::NoRoute;
    const CSpellingSlice& last = slices.back();
    for (int start = 0; start < first.candidateCount; ++start)
        for (int k = 0; k < last.candidateCount; ++k) {
            const int score = steps.back().routes[start][k].score;
            const int around = slices.size() > 1 ? Follow(last.candidates[k], first.candidates[start]) : 0;
            if (score != Step::NoRoute && score + around > bestScore) {
                bestStart = start;
                best = k;
                bestScore = score + around;
            }
        }
    for (std::size_t i = slices.size(); i-- > 0; best = steps[i].routes[bestStart][best].before)
        slices[i].chosen = slices[i].candidates[best];
}

CSpelledClass GetSpelling(SpellingSet chosen, int pitchClass)
{
    const auto [first, second] = SpellingsOf[pitchClass];
    return Spelled[std::countr_zero(chosen & first || !second ? first : second)];
}
}

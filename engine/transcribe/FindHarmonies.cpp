#include "engine/transcribe/FindHarmonies.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <cstdint>

// The music is cut into stretches of whole beats, none longer than a measure. A stretch is worth what
// its best chord says of it, times its length, and each change of the chord has its price. The stretches
// that are worth most together are found from left to right, with the best way to each chord at each
// beat.

namespace NE {
namespace {

// A chord is worth 1 when all that sounds belongs to it, and -1 when nothing does, less these values. They
// make the fewest mistakes in piano pieces whose harmony is known.
constexpr double MissingNote = .5;
constexpr double HeldNote = .3; // that does not belong to the chord, and no passing note either
constexpr double Inversion = .28;
constexpr double OutsideKey = .08; // for each note
constexpr double LessCommon = .22, Suspended = .45, Coloured = .5;
constexpr double NothingKnown = -.4; // what it is worth to name no chord
constexpr double Change = .3;        // the price of a new chord

struct Chord
{
    std::vector<int> notes; // pitch classes, the root first
    double rarity = 0;
};

Chord MakeChord(int number)
{
    const int quality = QualityOf(number), kind = KindOf(number);
    const bool isDiminished = quality == ChordSymbol::Diminished;
    const int third = quality == ChordSymbol::Minor || isDiminished ? 3 : 4;
    const int fifth = isDiminished ? 6 : quality == ChordSymbol::Augmented ? 8 : 7;

    struct
    {
        std::vector<int> added;
        double rarity;
    } const kinds[] = {
        { {}, fifth == 7 ? 0 : LessCommon },                 // triad
        { { 10 }, quality ? LessCommon : 0 },                // 7
        { { 9 }, isDiminished ? LessCommon : Coloured },     // 6
        { { 11 }, Coloured },                                // maj7
        { { 2 }, Coloured },                                 // 9
        { { 10, 2 }, Coloured },                             // 79
        { { 11, 2 }, Coloured },                             // maj79
        { { 10, 3 }, third == 3 ? 2 * Coloured : Coloured }, // 7(#9)
        { {}, Suspended },                                   // sus4
        { { 10 }, Suspended },                               // 7sus4
        { { 10, 9 }, Coloured },                             // 13
    };
    const bool isSuspended =
        kind == ChordSymbol::SuspendedFourth || kind == ChordSymbol::SeventhSuspendedFourth;
    Chord chord{ { 0, isSuspended ? 5 : third, fifth }, kinds[kind].rarity };
    for (const int interval : kinds[kind].added)
        if (interval != third)
            chord.notes.push_back(interval);
    for (int& note : chord.notes)
        note = (note + RootOf(number)) % ChordRoots;
    return chord;
}

struct Sound
{
    static constexpr int NoBass = -1;

    std::array<double, ChordRoots> weights{}; // of the pitch classes
    std::array<double, ChordRoots> basses{};  // of these, the lowest note of each beat
    std::array<int, ChordRoots> ticks{};      // in which they sound
    double total = 0;                         // of the weights
    int length = 0;                           // in which anything sounds
    int lowest = INT_MAX;
    int downbeat = NoBass; // the lowest note there, if the measure begins with this
    int held = 0;          // pitch classes that sound all through

    void Add(const Sound& other)
    {
        for (std::size_t i = 0; i < weights.size(); ++i) {
            weights[i] += other.weights[i];
            basses[i] += other.basses[i];
            ticks[i] += other.ticks[i];
        }
        total += other.total;
        length += other.length;
        lowest = std::min(lowest, other.lowest);
        held = 0;
        for (int i = 0; i < ChordRoots; ++i)
            held += IsHeld(i);
    }
    bool IsHeld(int pitchClass) const { return ticks[pitchClass] > length * .95; }
};

// Where the bass leaves the root only after the downbeat, below voices that stay in the chord, it is passing
// by: D over D, C#, B and F# is D, not Bm7.
double GetPriceOfBass(const Chord& chord, const Sound& sound)
{
    constexpr double Nearly = .88;
    const int root = chord.notes.front();
    if (sound.lowest % ChordRoots == root)
        return 0;
    if (chord.rarity > 0 || sound.downbeat % ChordRoots != root)
        return Inversion;
    double above = sound.total, own = 0;
    for (const double bass : sound.basses)
        above -= bass;
    for (const int note : chord.notes)
        own += sound.weights[note] - sound.basses[note];
    return own > Nearly * above ? Inversion / 2 : Inversion;
}

double GetWorth(const Chord& chord, const Sound& sound, int tonic)
{
    constexpr double Enough = .1; // of the sound, for a note to be there
    constexpr int MajorScale = 0b101010110101;
    if (sound.total <= 0)
        return 0;
    double own = 0, loss = chord.rarity;
    int foreign = sound.held;
    for (const int note : chord.notes) {
        const double share = sound.weights[note] / sound.total;
        own += share;
        foreign -= sound.IsHeld(note);
        loss += MissingNote * std::max(0.0, 1 - share / Enough);
        if (!(MajorScale >> (note - tonic + ChordRoots) % ChordRoots & 1))
            loss += OutsideKey;
    }
    loss += foreign * HeldNote;
    loss += GetPriceOfBass(chord, sound);
    return 2 * own - 1 - loss;
}

// Low notes say most. A long one says more than a short one, but not as much more as it is longer.
double Weigh(int pitch, int ticks)
{
    constexpr double Lowest = 36, Highest = 72, LowNote = 2.7;
    const double depth = std::clamp((Highest - pitch) / (Highest - Lowest), 0.0, 1.0);
    return std::sqrt(ticks) * (1 + depth * (LowNote - 1));
}

class CHarmonyFinder
{
public:
    CHarmonyFinder(const std::vector<HeardNote>& notes, const std::vector<int>& chords)
        : m_notes(notes), m_numbers(chords)
    {
        for (const int number : chords)
            m_chords.push_back(MakeChord(number));
        m_numbers.push_back(NoChord);
        m_worths.assign(1, std::vector<double>(m_numbers.size()));
    }

    void AddMeasure(const HeardMeasure& measure);
    std::map<int, int> GetNames() const;

private:
    // How the best way to a chord at the end of a beat came there.
    struct Step
    {
        std::int16_t beats = 0; // its last stretch
        bool isSame = false;    // as the chord before
    };
    struct Beat
    {
        int tick;
        int lowest; // note; INT_MAX: a rest
        bool beginsMeasure;
        int bestBefore; // chord
        std::vector<Step> steps;
    };

    struct Stretch
    {
        std::size_t start, end; // beats
        std::size_t chord;
    };

    Sound Listen(int from, int to);
    std::vector<Stretch> GetBestStretches() const;
    bool GoesOn(const Stretch& before, const Stretch& next, int lowest) const;

    const std::vector<HeardNote>& m_notes;
    std::size_t m_firstNote = 0; // that may still sound
    std::vector<int> m_numbers;
    std::vector<Chord> m_chords;
    std::vector<std::vector<double>> m_worths; // by beat of this measure, of the ways to each chord
    std::vector<Beat> m_beats;
};

Sound CHarmonyFinder::Listen(int from, int to)
{
    constexpr int LongestThatCounts = 4 * 1920;
    while (m_firstNote < m_notes.size() && m_notes[m_firstNote].start < from - LongestThatCounts)
        ++m_firstNote;
    Sound sound;
    int heardUntil = from;
    double bass = 0;
    for (auto note = m_notes.begin() + static_cast<std::ptrdiff_t>(m_firstNote);
         note != m_notes.end() && note->start < to; ++note) {
        const int start = std::max(note->start, from), end = std::min(note->end, to);
        if (end <= start)
            continue;
        const double weight = Weigh(note->pitch, end - start);
        sound.weights[note->pitch % ChordRoots] += weight;
        sound.total += weight;
        sound.ticks[note->pitch % ChordRoots] += end - start;
        if (note->pitch < sound.lowest) {
            sound.lowest = note->pitch;
            bass = 0;
        }
        bass += note->pitch == sound.lowest ? weight : 0;
        sound.length += std::max(0, end - std::max(start, heardUntil));
        heardUntil = std::max(heardUntil, end);
    }
    if (bass > 0)
        sound.basses[sound.lowest % ChordRoots] = bass;
    return sound;
}

void CHarmonyFinder::AddMeasure(const HeardMeasure& measure)
{
    constexpr int Quarter = 480;
    const std::size_t count = measure.beats.size() - 1, first = m_beats.size();
    std::vector<Sound> sounds;
    for (std::size_t i = 0; i < count; ++i) {
        sounds.push_back(Listen(measure.beats[i], measure.beats[i + 1]));
        m_beats.push_back({ measure.beats[i], sounds.back().lowest, i == 0, 0,
                            std::vector<Step>(m_numbers.size()) });
    }
    // Chords change faster in slow music, but not as much faster as it is slower.
    const double worthOfTick = std::sqrt(measure.quarterLength) / Quarter;
    m_worths.erase(m_worths.begin(), m_worths.end() - 1);
    m_worths.resize(count + 1, std::vector<double>(m_numbers.size(), -HUGE_VAL));
    for (std::size_t from = 0; from < count; ++from) {
        const std::vector<double>& before = m_worths[from];
        const auto best = std::max_element(before.begin(), before.end());
        m_beats[first + from].bestBefore = static_cast<int>(best - before.begin());
        const double changed = *best - Change;
        Sound sound;
        if (from == 0 && sounds[0].lowest != INT_MAX)
            sound.downbeat = sounds[0].lowest;
        for (std::size_t to = from; to < count; ++to) {
            sound.Add(sounds[to]);
            for (std::size_t i = 0; i < m_numbers.size(); ++i) {
                const bool isSame = from == 0 && before[i] >= changed;
                const double fit = m_numbers[i] == NoChord
                                       ? NothingKnown
                                       : GetWorth(m_chords[i], sound, measure.tonic);
                const double worth =
                    (isSame ? before[i] : changed) + fit * sound.length * worthOfTick;
                if (worth > m_worths[to + 1][i]) {
                    m_worths[to + 1][i] = worth;
                    m_beats[first + to].steps[i] = { static_cast<std::int16_t>(to - from + 1),
                                                     isSame };
                }
            }
        }
    }
}

std::vector<CHarmonyFinder::Stretch> CHarmonyFinder::GetBestStretches() const
{
    std::vector<Stretch> stretches;
    const std::vector<double>& worths = m_worths.back();
    auto chord = std::max_element(worths.begin(), worths.end()) - worths.begin();
    for (std::size_t end = m_beats.size(); end > 0; end = stretches.back().start) {
        const Step& step = m_beats[end - 1].steps[static_cast<std::size_t>(chord)];
        const std::size_t start = end - static_cast<std::size_t>(step.beats);
        stretches.push_back({ start, end, static_cast<std::size_t>(chord) });
        if (!step.isSame)
            chord = m_beats[start].bestBefore;
    }
    std::reverse(stretches.begin(), stretches.end());
    return stretches;
}

// Some of a chord's notes over another bass are no new chord: after Dm7 in a measure, F over A is still
// Dm7.
bool CHarmonyFinder::GoesOn(const Stretch& before, const Stretch& next, int lowest) const
{
    if (m_beats[next.start].beginsMeasure || m_numbers[before.chord] == NoChord ||
        m_numbers[next.chord] == NoChord)
        return false;
    const std::vector<int>& old = m_chords[before.chord].notes;
    const std::vector<int>& notes = m_chords[next.chord].notes;
    return lowest % ChordRoots != notes.front() &&
           std::all_of(notes.begin(), notes.end(),
                       [&](int note) { return std::count(old.begin(), old.end(), note); });
}

std::map<int, int> CHarmonyFinder::GetNames() const
{
    std::map<int, int> names;
    const Stretch* before = nullptr;
    const std::vector<Stretch> stretches = GetBestStretches();
    for (const Stretch& stretch : stretches) {
        int lowest = INT_MAX, tick = -1;
        for (std::size_t i = stretch.start; i < stretch.end; ++i) {
            // After a rest the name stands where the chord is heard.
            if (tick < 0 && m_beats[i].lowest != INT_MAX)
                tick = m_beats[i].tick;
            lowest = std::min(lowest, m_beats[i].lowest);
        }
        if (tick < 0 || (before && GoesOn(*before, stretch, lowest)))
            continue;
        names[tick] = m_numbers[stretch.chord];
        before = &stretch;
    }
    return names;
}

}

std::map<int, int> FindHarmonies(const std::vector<HeardNote>& notes,
                                 const std::vector<HeardMeasure>& measures,
                                 const std::vector<int>& chords)
{
    CHarmonyFinder finder(notes, chords);
    for (const HeardMeasure& measure : measures)
        finder.AddMeasure(measure);
    return finder.GetNames();
}
}

#include "engine/engrave/PitchSpeller.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureSlice.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <numeric>
#include <optional>

namespace NE {
namespace {

// Measures that are looked at, before and after. The last one's notes may lead on to those of another.
constexpr int Window = CPitchSpeller::Reach - 1;

// How far the middle of the twelve may be from that of the key.
constexpr int FarthestCenter = 9;
constexpr int Centers = 2 * FarthestCenter + 1;

// What it costs, in thousandths: to move the middle by a fifth, and to be that far from the key's.
constexpr int Move = 200, FromKey = 50;
// When that gives another name to a note that goes on or comes again in the next beat.
constexpr int Renamed = 400;
// Each of the twelve, from the flattest to the sharpest, by what it sounds of the beat.
constexpr int Remote[] = { 1000, 350, 0, 0, 0, 0, 0, 0, 0, 350, 1000, 1400 };
// A white key under an accidental, or two: Fb for E. Unless the key has it.
constexpr int Disguised = 350;
// A note of the key under another name.
constexpr int Alias = 450;
// A double accidental.
constexpr int Double = 800;
// All notes get the names of the other side, as A major for Bbb major.
constexpr int Turn = 600, FullTurn = 12;
// Two notes of a beat that far from each other: seven fifths are a chromatic semitone.
constexpr int Apart[] = { 0, 0, 0, 0, 0, 0, 0, 2000, 1000, 600, 1000, 3000 };
// More when one hand strikes them together: chords are built of thirds, whatever else sounds. Nine
// fifths are in every diminished seventh.
constexpr int ApartInChord[] = { 0, 0, 0, 0, 0, 0, 0, 2000, 1000, 0, 1000, 3000 };
// A semitone to the next note on one letter.
constexpr int SameLetter = 600, FewestMotions = 3;
constexpr int ChromaticSemitone = 7, DiatonicSemitone = 5;

// The keys' middle is two fifths above the major tonic: D for C major and A minor.
int GetCenter(int keyFifths) { return keyFifths + 2; }

// The twelve are those from five fifths below the middle to six above it.
constexpr int BelowCenter = 5;

int WrapAt12(int i) { return (i % 12 + 12) % 12; }

int GetFifth(int pitchClass, int center)
{
    const int lowest = center - BelowCenter;
    return lowest + WrapAt12(pitchClass * 7 - lowest);
}

int GetPitchClass(int fifth) { return WrapAt12(fifth * 7); }

constexpr int LastSharp = 12; // B#: above it are double sharps

bool IsDisguised(int fifth) { return fifth <= -7 || fifth >= 11; }

// Of the double sharps the leading tones are common in sharp keys.
bool IsDouble(int fifth, int keyCenter)
{
    return fifth <= -9 || (fifth >= 13 && fifth > keyCenter + 7);
}

bool IsInScale(int pitchClass, int keyCenter)
{
    return std::abs(GetFifth(pitchClass, keyCenter) - keyCenter) <= 3;
}

// Something of each pitch class, along the line of fifths. It comes twice, so that twelve neighbours
// lie side by side wherever they begin.
class CLineOfFifths
{
public:
    explicit CLineOfFifths(const std::array<int, 12>& ofPitchClasses)
    {
        for (int i = 0; i < 24; ++i)
            m_line[i] = ofPitchClasses[i * 7 % 12];
    }
    const int* From(int fifth) const { return &m_line[WrapAt12(fifth)]; }

private:
    std::array<int, 24> m_line;
};
}

struct CPitchSpeller::Beat
{
    std::array<int, 12> sounding{};  // ticks
    std::array<int, 12> semitones{}; // how often a voice steps between the pitch class and the next
    // How often a hand strikes two pitch classes at once, and any.
    std::array<std::array<std::uint16_t, 12>, 12> together{};
    int pairs = 0;
    // Pitch classes that only stand a semitone below, or above, the same note before and after.
    unsigned neighbours = 0, upperNeighbours = 0, others = 0;
    // Those that go on to the note a semitone above, and those that do not.
    unsigned rising = 0, staying = 0;
    unsigned pitches = 0; // those that sound
    std::array<int, Centers> costs{};
    Names names{};

    bool IsSilent() const { return !pitches; }
    // Nothing pulls away from the key. Silence does not tell.
    bool IsAtHome() const { return pitches && costs[FarthestCenter] == 0; }
    void ComputeCosts(int keyCenter);
    void SetNames(int center, int keyCenter);
    bool Rises(int pitchClass) const { return (rising & ~staying) >> pitchClass & 1; }
    int GetClash(int pitchClass, int fifth) const;
    bool IsLeadingName(int pitchClass, int fifth, int keyCenter) const;
};

struct CPitchSpeller::Measure
{
    int beatLength = 480;
    int keyCenter = 2;
    std::vector<Beat> beats{ 1 }; // at least one, also where there are only drums
};

CPitchSpeller::CPitchSpeller(const CTrackList& tracks) : m_tracks(tracks) {}

CPitchSpeller::~CPitchSpeller() = default;

void CPitchSpeller::Beat::ComputeCosts(int keyCenter)
{
    const std::int64_t sum = std::accumulate(sounding.begin(), sounding.end(), std::int64_t{});
    if (!sum)
        return;
    std::array<int, 12> foreign = sounding;
    for (int i = 0; i < 12; ++i)
        pitches |= (sounding[i] > 0) << i;
    for (int i = 0; i < 12; ++i)
        if (IsInScale(i, keyCenter))
            foreign[i] = 0;
    const CLineOfFifths soundingLine(sounding), foreignLine(foreign), semitoneLine(semitones);
    const int steps =
        std::max(std::accumulate(semitones.begin(), semitones.end(), 0), FewestMotions);

    for (int i = 0; i < Centers; ++i) {
        const int center = keyCenter - FarthestCenter + i, lowest = center - BelowCenter;
        const int *ticks = soundingLine.From(lowest), *strange = foreignLine.From(lowest);
        std::int64_t distance = 0, apart = 0;
        int inChords = 0;
        for (int a = 0; a < 12; ++a) {
            distance += std::int64_t{ ticks[a] } * Remote[a];
            if (lowest + a < keyCenter - 3 || lowest + a > keyCenter + 3)
                distance += std::int64_t{ ticks[a] - strange[a] } * Alias;
            if (IsDisguised(lowest + a))
                distance += std::int64_t{ strange[a] } *
                            (IsDouble(lowest + a, keyCenter) ? Double : Disguised);
            if (!ticks[a])
                continue;
            for (int b = a + ChromaticSemitone; b < 12; ++b)
                if (ticks[b]) {
                    apart += std::int64_t{ ticks[a] } * ticks[b] * Apart[b - a];
                    inChords += together[GetPitchClass(lowest + a)][GetPitchClass(lowest + b)] *
                                ApartInChord[b - a];
                }
        }
        // Of the semitones, those whose upper note still is one of the twelve on the same letter.
        const int* up = semitoneLine.From(lowest);
        const int chromatic = std::accumulate(up, up + 12 - ChromaticSemitone, 0);
        costs[i] = static_cast<int>(distance / sum + apart * 2 / (sum * sum)) +
                   inChords / std::max(pairs, 1) + FromKey * std::abs(center - keyCenter) +
                   SameLetter * chromatic / steps;
    }
}

// How badly the name goes with those of the notes around it.
int CPitchSpeller::Beat::GetClash(int pitchClass, int fifth) const
{
    std::int64_t clash = 0, sum = 1;
    for (int i = 0; i < 12; ++i)
        if (i != pitchClass && sounding[i]) {
            const auto distance = static_cast<std::size_t>(std::abs(fifth - names[i]));
            clash += std::int64_t{ sounding[i] } * Apart[std::min(distance, std::size(Apart) - 1)];
            sum += sounding[i];
        }
    return static_cast<int>(clash / sum);
}

// The next letter follows on a rising semitone, as C# on B#, where the chord agrees. Notes of the scale
// keep their names, and runs in semitones the plain ones.
bool CPitchSpeller::Beat::IsLeadingName(int pitchClass, int fifth, int keyCenter) const
{
    const bool plain = IsInScale(pitchClass, keyCenter) ? fifth == GetFifth(pitchClass, keyCenter)
                                                        : fifth <= LastSharp;
    if (fifth == keyCenter + 6)
        return true; // that of the minor key
    return plain && !(IsDisguised(fifth) && Rises((pitchClass + 1) % 12)) &&
           GetClash(pitchClass, fifth) < GetClash(pitchClass, names[pitchClass]);
}

void CPitchSpeller::Beat::SetNames(int center, int keyCenter)
{
    for (int i = 0; i < 12; ++i)
        names[i] = static_cast<std::int8_t>(GetFifth(i, center));
    const auto isOnly = [&](unsigned some, unsigned rest, int i) {
        return (some & ~rest) >> i & 1;
    };
    for (int i = 0; i < 12; ++i)
        if (isOnly(neighbours, upperNeighbours | others, i))
            names[i] = static_cast<std::int8_t>(GetFifth((i + 1) % 12, center) + DiatonicSemitone);
        else if (const int upper = names[(i + 11) % 12] - DiatonicSemitone;
                 isOnly(upperNeighbours, neighbours | others, i) && !IsDouble(upper, keyCenter) &&
                 GetClash(i, upper) <= GetClash(i, names[i]))
            names[i] = static_cast<std::int8_t>(upper);
        else if (const int leading = names[(i + 1) % 12] + DiatonicSemitone;
                 Rises(i) && IsLeadingName(i, leading, keyCenter))
            names[i] = static_cast<std::int8_t>(leading);
}

// ---- What sounds --------------------------------------------------------------------------------

void CPitchSpeller::ReadTrack(Measure& harmony, const CTrack& track, int index) const
{
    std::vector<Beat>& beats = harmony.beats;
    const int beatLength = harmony.beatLength, keyCenter = harmony.keyCenter;
    const CTrackMeasure* measure = track.FindTrackMeasure(index);
    const int length = static_cast<int>(beats.size()) * beatLength;
    const CTrackMeasureSlice* before = nullptr; // with attacks
    const CTrackMeasure* next = track.FindTrackMeasure(index + 1);
    const CTrackMeasureSlice* firstOfNext = next ? next->GetFirstSlice() : nullptr;
    while (firstOfNext && !firstOfNext->GetFirstNote()) // a place for a mark, or for nothing
        firstOfNext = firstOfNext->GetNext();
    for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
         slice = slice->GetNext()) {
        if (!slice->GetFirstNote())
            continue;
        const CTrackMeasureSlice* after = slice->GetNext();
        while (after && !after->HasNoteInVoice(AnyVoice, true))
            after = after->GetNext();
        if (!after)
            after = firstOfNext;
        const int start = std::clamp(slice->GetPosition().ToUnits(), 0, length - 1);
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            const int pitch = note->GetPitch(), pitchClass = pitch % 12;
            const int end = std::min(start + std::max(note->GetPieceLength(), 1), length);
            for (int at = start; at < end;) {
                const int beat = at / beatLength;
                const int until = std::min(end, (beat + 1) * beatLength);
                beats[beat].sounding[pitchClass] += until - at;
                at = until;
            }
            Beat& beat = beats[start / beatLength];
            const auto strikes = [&](const CTrackMeasureSlice* other, int p) {
                const CEngraveNote* found = other ? other->FindNote(p, AnyVoice) : nullptr;
                return found && found->IsAttack();
            };
            const bool rises = strikes(after, pitch + 1) && !strikes(after, pitch);
            (rises ? beat.rising : beat.staying) |= 1u << pitchClass;
            if (note->IsAttack())
                for (auto* other = note->GetNextInSlice(); other; other = other->GetNextInSlice())
                    if (const int o = other->GetPitch() % 12;
                        other->IsAttack() && o != pitchClass) {
                        ++beat.together[pitchClass][o];
                        ++beat.together[o][pitchClass];
                        ++beat.pairs;
                    }
            // Where a note of the scale goes does not matter.
            if (IsInScale(pitchClass, keyCenter))
                continue;
            const auto turnsAbout = [&](int p) { return strikes(before, p) && strikes(after, p); };
            (turnsAbout(pitch + 1)   ? beat.neighbours
             : turnsAbout(pitch - 1) ? beat.upperNeighbours
                                     : beat.others) |= 1u << pitchClass;
            if (!strikes(after, pitch))
                for (const int step : { 1, -1 })
                    if (strikes(after, pitch + step))
                        ++beat.semitones[(step > 0 ? pitch : pitch - 1) % 12];
        }
        if (slice->HasNoteInVoice(AnyVoice, true))
            before = slice;
    }
}

void CPitchSpeller::ReadMeasure(Measure& measure, int index) const
{
    const CTrack* keeper = nullptr; // of the key
    for (const CTrack* track : m_tracks) {
        if (track->IsConductor() || track->IsPercussion())
            continue;
        if (!keeper) {
            keeper = track;
            const CMeterDef& meter = track->GetConductor()->GetMeter(index);
            measure.beatLength = std::max(meter.GetGroupLengthOrQuarter(), 1);
            measure.keyCenter =
                GetCenter(track->GetMeasureStart(index).GetConcertKey().GetFifths());
            measure.beats.resize(static_cast<std::size_t>(std::max(
                (meter.GetMeasureLength() + measure.beatLength - 1) / measure.beatLength, 1)));
        }
        ReadTrack(measure, *track, index);
    }
    for (Beat& beat : measure.beats)
        beat.ComputeCosts(measure.keyCenter);
}

const CPitchSpeller::Measure& CPitchSpeller::GetMeasure(int index)
{
    if (index >= static_cast<int>(m_measures.size()))
        m_measures.resize(static_cast<std::size_t>(index) + 1);
    std::unique_ptr<Measure>& measure = m_measures[static_cast<std::size_t>(index)];
    if (!measure) {
        measure = std::make_unique<Measure>();
        ReadMeasure(*measure, index);
    }
    return *measure;
}

// ---- The cheapest way through the measures around -----------------------------------------------

// Up to where the music is plainly in its key: beyond that nothing bears on the names.
std::pair<int, int> CPitchSpeller::FindSurroundings(int index)
{
    const auto isAtHome = [&](int i) {
        const std::vector<Beat>& beats = GetMeasure(i).beats;
        return std::all_of(beats.begin(), beats.end(), [](const Beat& b) { return b.IsAtHome(); });
    };
    int first = index, last = index;
    while (first > std::max(index - Window, 0) && !isAtHome(first))
        --first;
    while (last < index + Window && !isAtHome(last))
        ++last;
    GetMeasure(first);
    GetMeasure(last);
    return { first, last };
}

void CPitchSpeller::ChooseNames(int index)
{
    struct Step
    {
        Beat* beat;
        bool own; // of the measure that is asked for
        int keyCenter;
        std::array<std::int8_t, Centers> from;
    };
    std::vector<Step> steps;
    const auto [first, last] = FindSurroundings(index);
    for (int i = first; i <= last; ++i) {
        Measure& measure = *m_measures[i];
        for (Beat& beat : measure.beats)
            if (!beat.IsSilent() || i == index)
                steps.push_back({ &beat, i == index, measure.keyCenter, {} });
    }
    // Centers are counted from the key's, which may change at a barline.
    std::array<int, Centers> total{};
    for (std::size_t s = 0; s < steps.size(); ++s) {
        const int shift = s ? steps[s].keyCenter - steps[s - 1].keyCenter : 0;
        std::array<int, Centers> next;
        std::array<std::int8_t, Centers>& from = steps[s].from;
        for (int to = 0; to < Centers; ++to) {
            from[to] = static_cast<std::int8_t>(std::clamp(to + shift, 0, Centers - 1));
            next[to] = total[from[to]] + Move * std::abs(to + shift - from[to]);
        }
        const unsigned again = s ? steps[s - 1].beat->pitches & steps[s].beat->pitches : 0;
        const int turn = Turn + Renamed * std::popcount(again);
        const auto comeFrom = [&](int to, int center, int cost) {
            if (cost < next[to]) {
                next[to] = cost;
                from[to] = static_cast<std::int8_t>(center);
            }
        };
        for (int center = 0; s && center < Centers; ++center) {
            const int above = center - shift + FullTurn, below = center - shift - FullTurn;
            if (above >= 0 && above < Centers)
                comeFrom(above, center, total[center] + turn);
            if (below >= 0 && below < Centers)
                comeFrom(below, center, total[center] + turn);
        }
        // A way from farther off leads over the neighbour. One note has another name there: that at
        // the end of the twelve.
        std::array<int, Centers> move; // from the one before
        int pitchClass = GetPitchClass(steps[s].keyCenter - FarthestCenter - BelowCenter);
        for (int to = 1; to < Centers; ++to) {
            move[to] = again >> pitchClass & 1 ? Move + Renamed : Move;
            pitchClass = pitchClass < 5 ? pitchClass + 7 : pitchClass - 5;
        }
        for (int to = 1; to < Centers; ++to)
            comeFrom(to, from[to - 1], next[to - 1] + move[to]);
        for (int to = Centers - 1; to-- > 0;)
            comeFrom(to, from[to + 1], next[to + 1] + move[to + 1]);
        for (int to = 0; to < Centers; ++to)
            total[to] = next[to] + steps[s].beat->costs[to];
    }
    auto center = std::min_element(total.begin(), total.end()) - total.begin();
    for (std::size_t s = steps.size(); s-- > 0;) {
        if (steps[s].own)
            steps[s].beat->SetNames(steps[s].keyCenter - FarthestCenter + static_cast<int>(center),
                                    steps[s].keyCenter);
        center = steps[s].from[static_cast<std::size_t>(center)];
    }
    const Measure& measure = *m_measures[index];
    m_named.resize(std::max(m_named.size(), static_cast<std::size_t>(index) + 1));
    m_named[index] = { measure.beatLength, static_cast<int>(m_names.size()),
                       static_cast<int>(measure.beats.size()) };
    for (const Beat& beat : measure.beats)
        m_names.push_back(beat.names);
}

CPitchSpeller::Names CPitchSpeller::GetNames(int index, int position)
{
    if (index >= static_cast<int>(m_named.size()) || !m_named[index].beats)
        ChooseNames(index);
    const Named& named = m_named[index];
    const int beat = std::clamp(position / named.beatLength, 0, named.beats - 1);
    return m_names[static_cast<std::size_t>(named.firstBeat + beat)];
}

CSpelledName ToSpelledName(int fifth)
{
    constexpr int F = -1; // seven letters from there have no accidental
    while (fifth < F - 14)
        fifth += 12;
    while (fifth >= F + 21)
        fifth -= 12;
    const int fromF = fifth - F + 14;
    constexpr int Letters[] = { 3, 0, 4, 1, 5, 2, 6 }; // F C G D A E B
    return { Letters[fromF % 7], fromF / 7 - 2 };
}
}

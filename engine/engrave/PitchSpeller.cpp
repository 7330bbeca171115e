#include "engine/engrave/PitchSpeller.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Conductor.h"
#include "engine/model/Track.h"
#include "engine/model/TrackList.h"
#include "engine/model/TrackMeasureSlice.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <optional>

namespace NE {
namespace {

// How far the middle of the twelve may be from that of the key.
constexpr int FarthestCenter = 9;
constexpr int Centers = 2 * FarthestCenter + 1;

// What it costs, in thousandths: to move the middle by a fifth, and to be that far from the key's.
constexpr int Move = 200, FromKey = 50;
// A note that far from the middle, by what it sounds of the beat.
constexpr int Distance[] = { 0, 0, 0, 0, 350, 1000, 2200 };
// A white key under an accidental, or two: Fb for E. Unless the key has it.
constexpr int Disguised = 250;
// Two notes of a beat that far from each other: seven fifths are a chromatic semitone.
constexpr int Apart[] = { 0, 0, 0, 0, 0, 0, 0, 2000, 1000, 600, 1000, 3000 };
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

constexpr int LastSharp = 12; // B#: above it are double sharps

bool IsDisguised(int fifth) { return fifth <= -7 || fifth >= 11; }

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
    // Pitch classes that only stand below the same note before and after: 1 is the note above.
    unsigned neighbours = 0, others = 0;
    // Those that go on to the note a semitone above, and those that do not.
    unsigned rising = 0, staying = 0;
    std::array<int, Centers> costs{};
    Names names{};

    bool IsSilent() const
    {
        return std::none_of(sounding.begin(), sounding.end(), [](int ticks) { return ticks; });
    }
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
        if (IsInScale(i, keyCenter))
            foreign[i] = 0;
    const CLineOfFifths soundingLine(sounding), foreignLine(foreign), semitoneLine(semitones);
    const int steps =
        std::max(std::accumulate(semitones.begin(), semitones.end(), 0), FewestMotions);

    for (int i = 0; i < Centers; ++i) {
        const int center = keyCenter - FarthestCenter + i, lowest = center - BelowCenter;
        const int *ticks = soundingLine.From(lowest), *strange = foreignLine.From(lowest);
        std::int64_t distance = 0, apart = 0;
        for (int a = 0; a < 12; ++a) {
            distance += std::int64_t{ ticks[a] } * Distance[std::abs(a - BelowCenter)];
            if (IsDisguised(lowest + a))
                distance += std::int64_t{ strange[a] } * Disguised;
            for (int b = a + ChromaticSemitone; b < 12; ++b)
                apart += std::int64_t{ ticks[a] } * ticks[b] * Apart[b - a];
        }
        // Of the semitones, those whose upper note still is one of the twelve on the same letter.
        const int* up = semitoneLine.From(lowest);
        const int chromatic = std::accumulate(up, up + 12 - ChromaticSemitone, 0);
        costs[i] = static_cast<int>(distance / sum + apart * 2 / (sum * sum)) +
                   FromKey * std::abs(center - keyCenter) + SameLetter * chromatic / steps;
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
    return plain && !(IsDisguised(fifth) && Rises((pitchClass + 1) % 12)) &&
           GetClash(pitchClass, fifth) < GetClash(pitchClass, names[pitchClass]);
}

void CPitchSpeller::Beat::SetNames(int center, int keyCenter)
{
    for (int i = 0; i < 12; ++i)
        names[i] = static_cast<std::int8_t>(GetFifth(i, center));
    for (int i = 0; i < 12; ++i)
        if ((neighbours & ~others) >> i & 1)
            names[i] = static_cast<std::int8_t>(GetFifth((i + 1) % 12, center) + DiatonicSemitone);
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
    for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
         slice = slice->GetNext()) {
        if (!slice->GetFirstNote())
            continue;
        const CTrackMeasureSlice* after = slice->GetNext();
        while (after && !after->HasNoteInVoice(AnyVoice, true))
            after = after->GetNext();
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
            // Where a note of the scale goes does not matter.
            if (IsInScale(pitchClass, keyCenter))
                continue;
            const bool below = strikes(before, pitch + 1) && strikes(after, pitch + 1);
            (below ? beat.neighbours : beat.others) |= 1u << pitchClass;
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

// ---- The cheapest way through three measures ----------------------------------------------------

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
    for (int i = std::max(index - 1, 0); i <= index + 1; ++i) {
        GetMeasure(i);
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
        // A way from farther off leads over the neighbour.
        const auto comeFrom = [&](int to, int neighbour) {
            if (next[neighbour] + Move < next[to]) {
                next[to] = next[neighbour] + Move;
                from[to] = from[neighbour];
            }
        };
        for (int to = 1; to < Centers; ++to)
            comeFrom(to, to - 1);
        for (int to = Centers - 1; to-- > 0;)
            comeFrom(to, to + 1);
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

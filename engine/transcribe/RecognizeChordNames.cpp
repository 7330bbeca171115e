#include "engine/transcribe/RecognizeChordNames.h"

#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/TempoContext.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/values/ChordStyle.h"
#include "engine/notation/Score.h"
#include "engine/transcribe/FindHarmonies.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <climits>
#include <cmath>
#include <map>
#include <optional>
#include <vector>

namespace NE {

namespace {

constexpr const char* Placeholder = "[ __ ]"; // where no chord was found

// ---- What each chord expects --------------------------------------------------------------------
// The notes of a chord count more or less for it by what they are in the chord and by where they lie: in
// the bass, on top, or between. A note of the chord that does not sound counts against it.

constexpr int NotDecided = -2;

enum Role { Bass, Top, Inner, Absent, Roles };
using Intervals = std::array<int, 12>; // from the root

struct QualityRow
{
    int third, fifth;             // intervals
    int thirdWeight, fifthWeight; // of the plain triad
};
constexpr QualityRow QualityRows[] = {
    { 4, 7, 160, 144 }, // major
    { 3, 7, 160, 144 }, // minor
    { 3, 6, 152, 152 }, // diminished
    { 4, 8, 152, 152 }, // augmented
};

struct ToneRow
{
    int interval;
    int top, inner, bass;
    bool essential = false; // without it the chord has another name
};
struct KindRow
{
    int reduction; // of the triad's weights: more notes share them
    int divisor;   // what a missing added tone costs: its weight by this
    std::array<ToneRow, 3> tones;
};
constexpr ToneRow NoTone{ -1, 0, 0, 0 };
constexpr KindRow KindRows[] = {
    { 0, 3, { NoTone, NoTone, NoTone } },                                                  // triad
    { 8, 4, { { { 10, 120, 120, 120 }, NoTone, NoTone } } },                               // 7
    { 8, 4, { { { 9, 120, 120, 0 }, NoTone, NoTone } } },                                  // 6
    { 8, 4, { { { 11, 120, 120, 120, true }, NoTone, NoTone } } },                         // maj7
    { 8, 4, { { { 2, 120, 56, 56, true }, NoTone, NoTone } } },                            // 9
    { 13, 5, { { { 10, 115, 115, 115 }, { 2, 115, 51, 51 }, NoTone } } },                  // 79
    { 13, 5, { { { 11, 115, 115, 115 }, { 2, 115, 51, 51 }, NoTone } } },                  // maj79
    { 13, 5, { { { 10, 115, 115, 115 }, { 3, 115, 0, 0, true }, NoTone } } },              // 7(#9)
    { 8, 4, { { { 5, 120, 120, 0 }, NoTone, NoTone } } },                                  // sus4
    { 13, 5, { { { 10, 115, 115, 115 }, { 5, 115, 115, 0, true }, NoTone } } },            // 7sus4
    { 16, 6, { { { 10, 112, 112, 112 }, { 2, 48, 48, 48 }, { 9, 112, 48, 48, true } } } }, // 13
};

using Template = std::array<Intervals, Roles>;

Template MakeTemplate(const QualityRow& quality, ChordSymbol::Kind kind)
{
    constexpr int EssentialTone = -64;
    const KindRow& row = KindRows[kind];
    Template weights{};
    for (const Role role : { Bass, Top, Inner }) {
        weights[role][0] = (role == Bass ? 224 : 192) - row.reduction;
        weights[role][quality.third] = quality.thirdWeight - row.reduction;
        weights[role][quality.fifth] = quality.fifthWeight - row.reduction;
    }
    Intervals& absent = weights[Absent];
    for (const int interval : { 0, quality.third, quality.fifth })
        absent[interval] = -(weights[Inner][interval] / 3);
    if (quality.fifth == 8)
        absent[8] = EssentialTone; // a chord without a fifth is major
    for (const ToneRow& tone : row.tones) {
        // The sharp ninth of a minor chord is its third.
        if (tone.interval < 0 || (tone.interval == 3 && quality.third == 3))
            continue;
        weights[Top][tone.interval] = tone.top;
        weights[Inner][tone.interval] = tone.inner;
        weights[Bass][tone.interval] = tone.bass;
        absent[tone.interval] = tone.essential ? EssentialTone : -(tone.inner / row.divisor);
    }
    return weights;
}

const Template& GetTemplate(int chord)
{
    static const auto templates = [] {
        std::vector<Template> all;
        for (const QualityRow& quality : QualityRows)
            for (int kind = 0; kind < ChordSymbol::Kinds; ++kind)
                all.push_back(MakeTemplate(quality, static_cast<ChordSymbol::Kind>(kind)));
        return all;
    }();
    return templates[static_cast<std::size_t>(chord / ChordRoots)];
}

int ThirdOf(int chord) { return (RootOf(chord) + QualityRows[QualityOf(chord)].third) % 12; }

bool Contains(int chord, int pitchClass)
{
    if (chord < 0)
        return false;
    const Template& weights = GetTemplate(chord);
    const int interval = (pitchClass - RootOf(chord) + 12) % 12;
    return weights[Top][interval] > 0 || weights[Absent][interval] < 0;
}

// ---- What sounds --------------------------------------------------------------------------------

struct Attack : HeardNote
{
    int unit; // the metric unit that begins there: the longer, the stronger
};

std::int64_t WeighPitch(int pitch) { return std::clamp(32 + (8064 - 96 * pitch) / 60, 32, 128); }

struct Sound
{
    std::array<int, 12> weights{};
    std::array<bool, 12> present{};
    int bass = -1, top = -1; // pitch classes

    bool IsKnown() const { return top >= 0; }
    Role RoleOf(int pitchClass) const
    {
        return pitchClass == top ? Top : pitchClass == bass ? Bass : Inner;
    }
    void Complete(int pitchClass, int weight)
    {
        present[pitchClass % 12] = true;
        weights[pitchClass % 12] = weight;
    }
};

// One or two notes are a chord only when the key tells which.
bool CompleteByKey(Sound& sound, int key)
{
    const int fifth = (key + 7) % 12, leadingTone = (key + 11) % 12;
    const auto& present = sound.present;
    switch (std::count(present.begin(), present.end(), true)) {
    case 0: return false;
    case 1:
        if (present[key]) {
            sound.Complete(key + 7, 144);
            sound.Complete(key + 4, 160);
            return true;
        }
        if (!present[fifth])
            return false;
        sound.Complete(key + 2, 144);
        sound.Complete(leadingTone, 144);
        return true;
    case 2:
        if (present[key] && (present[(key + 3) % 12] || present[(key + 4) % 12]))
            sound.Complete(fifth, 144);
        else if (present[fifth] && present[leadingTone])
            sound.Complete(key + 2, 144);
        else
            return false;
        return true;
    default: return true;
    }
}

int ScoreOf(int chord, const Sound& sound, bool penalty)
{
    const Template& weights = GetTemplate(chord);
    int score = 0, missing = 0;
    for (int pitchClass = 0; pitchClass < 12; ++pitchClass) {
        const int interval = (pitchClass - RootOf(chord) + 12) % 12;
        if (sound.weights[pitchClass] > 0)
            score += weights[sound.RoleOf(pitchClass)][interval] * sound.weights[pitchClass] / 128;
        else
            missing += weights[Absent][interval];
    }
    return penalty && missing < 0 ? score * (missing + 128) / 128 : score;
}

// ---- The recognizer -----------------------------------------------------------------------------
// Keeps the names by their ticks, and writes them at the end. For chords of a given length it goes
// through the music from one to the next.
class CChordRecognizer
{
public:
    CChordRecognizer(CScore& score, const CChordStyle& style, const ChordRecognition& range);

    void FindChords();
    void FindChordsOfAnyLength();
    bool BeginsWithUpbeat() const;
    void MergeNeighbours();
    void KeepLeastLength();
    void WriteNames();

private:
    struct Match
    {
        int chord = NoChord;
        bool ambiguous = true;
    };
    struct Change
    {
        int tick, strength;
    };

    std::vector<Attack> GetSounding(int from, int to) const;
    Sound Listen(const std::vector<Attack>& attacks, int from, int to,
                 bool completedByKey = true) const;
    Match MatchTemplates(const Sound& sound, const std::vector<Attack>& attacks, int current) const;
    std::optional<Change> FindChangePoint(int from, int to, int tempo) const;
    bool DecideChord(int from, int to, int measureStart);
    int FindChordAt(int from, int to, int earliest) const;
    std::optional<int> FindChordWithBass(int from, int to, int measureStart) const;
    void PlaceChord(int chord, int tick, int earliest);
    bool IsFilledBy(int chord, int from, int to) const;
    int GetTempo(int measure);
    int GetSpanLength(int measure) const;
    CKeyDef GetKey(int measure) const
    {
        return m_keyTrack ? m_keyTrack->GetMeasureStart(measure).GetConcertKey() : CKeyDef();
    }
    std::string GetName(int chord, int measure) const;

    CSong& m_song;
    CConductor& m_conductor;
    const int m_first, m_last, m_spanLength;
    std::vector<int> m_candidates;
    std::vector<Attack> m_attacks; // by start
    const CTrack* m_keyTrack = nullptr;
    int m_longest = 0; // of them
    int m_key = 0;     // the tonic of the measure's major key
    CTempoContext m_tempo;

    std::map<int, int> m_names; // by tick
    std::vector<int> m_spans;   // where they start
    int m_current = NotDecided;
    std::optional<int> m_gap; // since when no chord is known
};

CChordRecognizer::CChordRecognizer(CScore& score, const CChordStyle& style,
                                   const ChordRecognition& range)
    : m_song(*score.GetSong()), m_conductor(*score.GetConductor()),
      m_first(std::max(range.firstMeasure, 0)),
      m_last(range.lastMeasure < 0
                 ? m_conductor.GetMeasureCount() - 1
                 : std::min(range.lastMeasure, m_conductor.GetMeasureCount() - 1)),
      m_spanLength(range.spanLength), m_tempo(&m_conductor)
{
    for (int chord = 0; chord < ChordCount; ++chord)
        if (style.Has(static_cast<ChordSymbol::Quality>(QualityOf(chord)),
                      static_cast<ChordSymbol::Kind>(KindOf(chord))))
            m_candidates.push_back(chord);

    std::vector<CTrack*> tracks = range.tracks;
    if (tracks.empty())
        for (const auto& row : score.GetRows())
            tracks.push_back(&row->GetTrack());
    const CLocation start(m_first), end(m_last + 1);
    for (const CTrack* track : tracks) {
        if (track->IsConductor() || track->IsPercussion())
            continue;
        if (!m_keyTrack)
            m_keyTrack = track;
        for (const CEngraveNote* note : CollectNotesInRange(*track, start, end)) {
            const CEngraveNote* attack = note->GetFirstPieceOfEvent();
            const CLocation where = attack->GetLocation();
            const int tick = m_conductor.LocationToTicks(where);
            m_attacks.push_back(
                { { tick, m_conductor.LocationToTicks(attack->GetNotatedEnd()),
                    attack->GetPitch() },
                  m_conductor.GetMeter(where.measure).GetMetricUnitAt(where.slice.ToUnits()) });
        }
    }
    std::sort(m_attacks.begin(), m_attacks.end(),
              [](const Attack& a, const Attack& b) { return a.start < b.start; });
    // What is held longer than four bars does not tell the harmony any more.
    constexpr int LongestThatCounts = 4 * 1920;
    for (const Attack& attack : m_attacks)
        m_longest = std::clamp(attack.end - attack.start, m_longest, LongestThatCounts);
}

std::vector<Attack> CChordRecognizer::GetSounding(int from, int to) const
{
    std::vector<Attack> sounding;
    for (auto attack = std::lower_bound(m_attacks.begin(), m_attacks.end(), from - m_longest,
                                        [](const Attack&a, int tick) { return a.start < tick; });
         attack != m_attacks.end() && attack->start < to; ++attack)
        if (attack->end > from)
            sounding.push_back(*attack);
    return sounding;
}

// Low notes, long ones and those on strong beats say most about the harmony.
Sound CChordRecognizer::Listen(const std::vector<Attack>& attacks, int from, int to,
                               bool completedByKey) const
{
    constexpr int StrongestInside = 480;
    Sound sound;
    int lowest = INT_MAX, highest = -1;
    for (const Attack& attack : attacks) {
        const int end = std::min(to, attack.end), start = std::max(attack.start, from);
        if (end <= start)
            continue;
        const int unit =
            attack.start == from ? attack.unit : std::min(attack.unit, StrongestInside);
        const std::int64_t raw = std::int64_t{ end - start } * unit * WeighPitch(attack.pitch);
        const int pitchClass = attack.pitch % 12;
        sound.weights[pitchClass] += static_cast<int>(std::sqrt(static_cast<double>(raw / 128)));
        sound.present[pitchClass] = true;
        lowest = std::min(lowest, attack.pitch);
        highest = std::max(highest, attack.pitch);
    }
    const auto count = std::count(sound.present.begin(), sound.present.end(), true);
    if (count >= 3 || (completedByKey && CompleteByKey(sound, m_key))) {
        sound.bass = lowest % 12;
        sound.top = highest % 12;
    }
    return sound;
}

CChordRecognizer::Match CChordRecognizer::MatchTemplates(const Sound& sound,
                                                         const std::vector<Attack>& attacks,
                                                         int current) const
{
    Match match;
    int best = 0;
    std::vector<int> ties;
    for (const int chord : m_candidates) {
        const int score = ScoreOf(chord, sound, true);
        if (score > best) {
            best = score;
            match.chord = chord;
            ties = { chord };
        } else if (score == best && best > 0) {
            ties.push_back(chord);
            // Without its third a chord is major or minor as the one before.
            const bool asBefore = RootOf(chord) == RootOf(match.chord) &&
                                  !sound.present[ThirdOf(chord)] &&
                                  Contains(current, ThirdOf(chord));
            if (chord == current)
                match.chord = chord;
            else if (asBefore && match.chord != current) {
                match.chord = chord;
                ties = { chord };
            }
        }
    }
    if (match.chord == NoChord)
        return match;
    // Chords on one root that differ in notes that nobody plays are the plainest of them.
    match.ambiguous = match.chord != current && std::any_of(ties.begin(), ties.end(), [&](int tie) {
                          return RootOf(tie) != RootOf(match.chord);
                      });
    if (match.ambiguous) {
        std::array<std::int64_t, 12> roots{};
        for (const Attack& attack : attacks)
            roots[attack.pitch % 12] +=
                std::int64_t{ attack.end - attack.start } * attack.unit * WeighPitch(attack.pitch);
        match.chord = *std::max_element(ties.begin(), ties.end(), [&](int a, int b) {
            return roots[RootOf(a)] < roots[RootOf(b)];
        });
    }
    return match;
}

// ---- First pass: a chord for each span ----------------------------------------------------------

int CChordRecognizer::GetTempo(int measure)
{
    const int start = m_conductor.LocationToTicks(CLocation(measure));
    const int end = m_conductor.LocationToTicks(CLocation(measure + 1));
    const std::int64_t milliseconds =
        m_tempo.TicksToMilliseconds(end) - m_tempo.TicksToMilliseconds(start);
    return milliseconds > 0
               ? static_cast<int>(std::int64_t{ end - start } * 60000 / (milliseconds * 480))
               : 60;
}

int CChordRecognizer::GetSpanLength(int measure) const
{
    if (m_spanLength > 0)
        return m_spanLength;
    return m_conductor.GetMeter(measure).denominator == 8 ? 240 : 480;
}

// In slow music a strong attack inside a beat may bring a new chord.
std::optional<CChordRecognizer::Change> CChordRecognizer::FindChangePoint(int from, int to,
                                                                          int tempo) const
{
    constexpr int TooFast = 160;
    if (tempo >= TooFast)
        return {};
    const int least = tempo <= 60 ? 36 : 36 + ((tempo - 60) * 92 + 50) / 100;
    std::map<int, int> durations; // by attack
    int total = 0;
    for (const Attack& attack : GetSounding(from, to)) {
        if (attack.start < from)
            continue;
        durations[attack.start] += std::min(to, attack.end) - attack.start;
        total += std::min(to, attack.end) - attack.start;
    }
    durations.erase(from);
    if (durations.empty())
        return {};
    const auto longest = std::max_element(durations.begin(), durations.end(),
                                          [](auto& a, auto& b) { return a.second < b.second; });
    if (longest->second <= least * total / 128)
        return {};
    return Change{ longest->first, longest->second * 128 / total };
}

void CChordRecognizer::FindChords()
{
    constexpr int NearlyAll = 96; // of 128
    for (int measure = m_first; measure <= m_last; ++measure) {
        const int start = m_conductor.LocationToTicks(CLocation(measure));
        const int end = m_conductor.LocationToTicks(CLocation(measure + 1));
        const int tempo = GetTempo(measure);
        m_key = GetKey(measure).GetTonicPitchClass();
        const int span = GetSpanLength(measure);
        for (int from = start; from < end; from += span) {
            const int to = std::min(from + span, end);
            m_spans.push_back(from);
            const std::optional<Change> change = FindChangePoint(from, to, tempo);
            DecideChord(from, change ? change->tick : to, start);
            if (!change)
                continue;
            m_spans.push_back(change->tick);
            if (DecideChord(change->tick, to, start) && change->strength > NearlyAll)
                m_names.erase(from);
        }
    }
}

// What is too little by itself is understood together with what came before: longer and longer
// stretches are tried until one has a clear chord. The key says what one or two notes stand for; but
// after notes that were no chord yet, these come first.
int CChordRecognizer::FindChordAt(int from, int to, int earliest) const
{
    const auto match = [&](int start, bool byKey) {
        const std::vector<Attack> attacks = GetSounding(start, to);
        const Sound sound = Listen(attacks, start, INT_MAX, byKey);
        const Match found = sound.IsKnown() ? MatchTemplates(sound, attacks, m_current) : Match();
        return found.ambiguous && found.chord != m_current ? NoChord : found.chord;
    };
    int chord = match(from, !m_gap);
    auto span = std::find(m_spans.rbegin(), m_spans.rend(), from);
    while (chord < 0 && ++span != m_spans.rend() && *span >= earliest) {
        chord = match(*span, false);
        if (!m_gap && chord >= 0 && !IsFilledBy(chord, *span, from))
            chord = NoChord;
    }
    return chord < 0 && m_gap ? match(from, true) : chord;
}

// In waltzes and marches the bass comes alone, and the other notes after it: together they are the
// chord. G, then B, D and F are G7, not G and B diminished.
std::optional<int> CChordRecognizer::FindChordWithBass(int from, int to, int measureStart) const
{
    const auto named = m_names.upper_bound(measureStart);
    if (from == measureStart || named != m_names.end())
        return {};
    const std::vector<Attack> all = GetSounding(measureStart, to);
    std::bitset<12> before;
    int bass = INT_MAX, lowest = INT_MAX;
    for (const Attack& attack : all) {
        if (attack.start < from)
            before.set(static_cast<std::size_t>(attack.pitch % 12));
        int& least = attack.start < from ? bass : lowest;
        least = std::min(least, attack.pitch);
    }
    if (before.count() != 1 || bass > lowest)
        return {};
    const int chord = FindChordAt(measureStart, to, measureStart);
    const bool explainsAll = std::all_of(all.begin(), all.end(), [&](const Attack& attack) {
        return Contains(chord, attack.pitch % 12);
    });
    return explainsAll ? std::optional(chord) : std::nullopt;
}

// True when a new chord begins there.
bool CChordRecognizer::DecideChord(int from, int to, int measureStart)
{
    const std::vector<Attack> attacks = GetSounding(from, to);
    if (std::none_of(attacks.begin(), attacks.end(),
                     [&](const Attack& attack) { return attack.start == from; }))
        return false;

    // One or two notes of a chord that was there continue it, whatever they could be by themselves.
    std::bitset<12> heard;
    for (const Attack& attack : attacks)
        heard.set(static_cast<std::size_t>(attack.pitch % 12));
    const bool isInChord = std::all_of(attacks.begin(), attacks.end(), [&](const Attack& attack) {
        return Contains(m_current, attack.pitch % 12);
    });
    if (isInChord && heard.count() < 3)
        return false;

    const auto last = std::find_if(m_names.rbegin(), m_names.rend(),
                                   [](const auto& name) { return name.second >= 0; });
    int earliest = m_gap || heard.count() < 3
                       ? std::max(measureStart, last == m_names.rend() ? 0 : last->first + 1)
                       : from;
    int chord = FindChordAt(from, to, earliest);
    if (const auto withBass = FindChordWithBass(from, to, measureStart); chord >= 0 && withBass) {
        chord = *withBass;
        earliest = measureStart;
    }
    if (chord == m_current || (chord == NoChord && isInChord))
        return false;
    if (chord == NoChord) {
        m_names[from] = m_current = NoChord;
        m_gap = from;
        return false;
    }
    m_current = chord;
    PlaceChord(chord, from, std::min(from, earliest));
    return true;
}

bool CChordRecognizer::IsFilledBy(int chord, int from, int to) const
{
    constexpr int Share = 104; // of 128
    const std::vector<Attack> attacks = GetSounding(from, to);
    std::int64_t own = 0, all = 0;
    for (const Attack& attack : attacks) {
        const std::int64_t weight =
            std::int64_t{ std::min(to, attack.end) - std::max(from, attack.start) } *
            WeighPitch(attack.pitch);
        all += weight;
        own += Contains(chord, attack.pitch % 12) ? weight : 0;
    }
    return all > 0 && own * 128 >= all * Share;
}

// Notes before the chord that suit it belong to it. Where none was known between two chords, those
// that suit the old one belong to that.
void CChordRecognizer::PlaceChord(int chord, int tick, int earliest)
{
    const auto findSpan = [&](int at) {
        return std::lower_bound(m_spans.begin(), m_spans.end(), at);
    };
    const auto first = findSpan(earliest);
    auto start = findSpan(tick);
    while (start != first && IsFilledBy(chord, start[-1], start[0]))
        --start;
    if (m_gap) {
        m_names.erase(*m_gap);
        const int former = m_names.empty() ? NoChord : m_names.rbegin()->second;
        auto end = findSpan(*m_gap);
        while (end < start && former >= 0 && IsFilledBy(former, end[0], end[1]))
            ++end;
        if (end < start)
            m_names[*end] = NoChord;
        m_gap.reset();
    }
    m_names[*start] = chord;
}

// ---- Second pass --------------------------------------------------------------------------------

// Neighbours in a measure are one chord when one chord explains both as well as their own do.
void CChordRecognizer::MergeNeighbours()
{
    constexpr int AsWell = 126, NearlyAsWell = 91; // of 128
    for (int measure = m_first; measure <= m_last; ++measure) {
        const int measureStart = m_conductor.LocationToTicks(CLocation(measure));
        const int measureEnd = m_conductor.LocationToTicks(CLocation(measure + 1));
        m_key = GetKey(measure).GetTonicPitchClass();
        auto before = m_names.lower_bound(measureStart);
        while (before != m_names.end() && before->first < measureEnd) {
            const auto name = std::next(before);
            if (name == m_names.end() || name->first >= measureEnd)
                break;
            const auto next = std::next(name);
            const int end = next == m_names.end() ? measureEnd : std::min(next->first, measureEnd);
            const auto merged = [&]() -> std::optional<int> {
                if (before->second < 0 || name->second < 0)
                    return {};
                const auto isSuspended = [](int chord) {
                    return KindOf(chord) == ChordSymbol::SuspendedFourth ||
                           KindOf(chord) == ChordSymbol::SeventhSuspendedFourth;
                };
                if (isSuspended(before->second) && !isSuspended(name->second) &&
                    QualityOf(name->second) == ChordSymbol::Major &&
                    RootOf(name->second) == RootOf(before->second))
                    return {}; // the suspension is resolved
                const std::vector<Attack> all = GetSounding(before->first, end);
                const Sound together = Listen(all, before->first, end);
                const int chord =
                    together.IsKnown() ? MatchTemplates(together, all, NoChord).chord : NoChord;
                if (chord == NoChord)
                    return {};
                const auto explains = [&](int from, int to, int own) {
                    const Sound sound = Listen(GetSounding(from, to), from, to);
                    const int ownScore = ScoreOf(own, sound, false);
                    return ownScore < 1 ? 128 : 128 * ScoreOf(chord, sound, false) / ownScore;
                };
                const int first = explains(before->first, name->first, before->second);
                const int second = explains(name->first, end, name->second);
                if (std::max(first, second) > AsWell && std::min(first, second) > NearlyAsWell)
                    return chord;
                return {};
            }();
            if (merged) {
                before->second = *merged;
                m_names.erase(name);
            } else {
                before = name;
            }
        }
    }
}

// Changes inside a span and short spans before a barline make chords shorter than the user has asked
// for. A short chord in such a place gets no name, and a change that comes too soon waits for the next
// span. However short a measure is, it may have a name of its own.
void CChordRecognizer::KeepLeastLength()
{
    const auto getPosition = [&](int tick) {
        return m_conductor.TicksToLocation(tick).slice.ToUnits();
    };
    for (auto name = m_names.begin(); name != m_names.end() && std::next(name) != m_names.end();) {
        const auto next = std::next(name);
        const int position = getPosition(name->first);
        const bool beforeBarline = getPosition(next->first) == 0;
        if (next->second == name->second) {
            m_names.erase(next);
        } else if (next->first - name->first >= m_spanLength || (position == 0 && beforeBarline)) {
            name = next;
        } else if (position % m_spanLength || beforeBarline) {
            name = m_names.erase(name);
        } else {
            const int measure = m_conductor.TicksToLocation(name->first).measure;
            const int barline = m_conductor.LocationToTicks(CLocation(measure + 1));
            const int later = std::min(name->first + m_spanLength, barline);
            const int chord = next->second;
            const auto following = m_names.erase(next);
            if (following == m_names.end() ? later < barline || measure < m_last
                                           : later < following->first)
                m_names[later] = chord;
        }
    }
}

// ---- Of any length ------------------------------------------------------------------------------

// One or two notes before the first barline, which have no chord yet.
bool CChordRecognizer::BeginsWithUpbeat() const
{
    const int barline = m_conductor.LocationToTicks(CLocation(1));
    if (m_first > 0 || m_last == 0 || m_attacks.empty() ||
        (m_attacks.front().start == 0 &&
         m_conductor.LocationToTicks(CLocation(2)) - barline <= barline))
        return false;
    std::bitset<12> heard;
    for (const Attack& attack : GetSounding(0, barline))
        heard.set(static_cast<std::size_t>(attack.pitch % 12));
    return heard.count() < 3;
}

void CChordRecognizer::FindChordsOfAnyLength()
{
    std::vector<HeardMeasure> measures;
    for (int measure = m_first + BeginsWithUpbeat(); measure <= m_last; ++measure) {
        const int length = m_conductor.GetMeter(measure).denominator >= 8 ? 240 : 480;
        const int start = m_conductor.LocationToTicks(CLocation(measure));
        const int end = m_conductor.LocationToTicks(CLocation(measure + 1));
        std::vector<int> beats;
        for (int tick = start; tick < end; tick += length)
            beats.push_back(tick);
        beats.push_back(end);
        measures.push_back({ std::move(beats), 60.0 / std::max(1, GetTempo(measure)),
                             GetKey(measure).GetTonicPitchClass() });
    }
    m_names = FindHarmonies({ m_attacks.begin(), m_attacks.end() }, measures, m_candidates);
}

// ---- The names ----------------------------------------------------------------------------------

std::string CChordRecognizer::GetName(int chord, int measure) const
{
    if (chord < 0)
        return Placeholder;
    const int root = RootOf(chord);
    const CKeyDef key = GetKey(measure);
    CKeyDef::Spelling spelling = key.SpellPitch(root, true, false);
    if (!spelling.diatonic)
        spelling = CKeyDef().SpellPitch(root, true, false); // B in F major, not Cb
    const bool isChromatic = !spelling.diatonic;
    if (isChromatic)
        spelling = key.SpellChordRoot(root);
    std::string name(1, spelling.letter);
    if (spelling.accidental == AccidentalSharp || spelling.accidental == AccidentalFlat)
        name += spelling.accidental == AccidentalSharp ? '#' : 'b';
    // Diminished chords lead upwards: F#dim7 to G.
    if (isChromatic && QualityOf(chord) == ChordSymbol::Diminished && name.ends_with('b'))
        name = { spelling.letter == 'A' ? 'G' : static_cast<char>(spelling.letter - 1), '#' };
    return FormatChordName({ .root = name,
                             .quality = static_cast<ChordSymbol::Quality>(QualityOf(chord)),
                             .kind = static_cast<ChordSymbol::Kind>(KindOf(chord)) },
                           m_song.GetChordNameDisplayOptions());
}

void CChordRecognizer::WriteNames()
{
    CUndoManager* undo = m_song.GetUndoManager();
    DeleteChordNames(m_conductor, undo, m_first, m_last);

    std::string before;
    for (const auto& [tick, chord] : m_names) {
        const CLocation location = m_conductor.TicksToLocation(tick);
        const std::string text = GetName(chord, location.measure);
        if (text != before) {
            auto* name = m_conductor.MakeMark<CEngraveChordName>(undo, location);
            name->SetText(undo, text);
            name->SetAdjusted(undo, true);
        }
        before = text;
    }
    m_conductor.MarkMeasuresForEngravingInAllTracks(undo, m_first, m_last);
}

}

bool HasChordNames(const CConductor& conductor)
{
    for (auto* slice = conductor.GetFirstSlice(); slice; slice = conductor.GetNextSlice(slice))
        if (slice->FindMark<CEngraveChordName>())
            return true;
    return false;
}

void DeleteChordNames(CConductor& conductor, CUndoManager* undo, int firstMeasure, int lastMeasure)
{
    for (int measure = firstMeasure; measure <= lastMeasure; ++measure)
        for (auto* slice = conductor.GetConductorMeasure(measure)->GetFirstSlice(); slice;
             slice = slice->GetNext())
            if (auto* name = slice->FindMark<CEngraveChordName>())
                name->Delete(undo);
    conductor.MarkMeasuresForEngravingInAllTracks(undo, firstMeasure, lastMeasure);
}

void RecognizeChordNames(CScore& score, const CChordStyle& style, const ChordRecognition& range)
{
    if (!score.GetSong())
        return;
    score.DropLayout();
    CChordRecognizer recognizer(score, style, range);
    if (range.spanLength == 0 && range.followsHarmony) {
        recognizer.FindChordsOfAnyLength();
    } else {
        recognizer.FindChords();
        recognizer.MergeNeighbours();
        if (range.spanLength > 0)
            recognizer.KeepLeastLength();
    }
    recognizer.WriteNames();
    score.GetSelection().RemoveAll();
}

}

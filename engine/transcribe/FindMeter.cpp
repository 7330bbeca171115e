#include "engine/transcribe/FindMeter.h"

#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/TempoContext.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/tracks/TrackList.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <cmath>
#include <limits>
#include <map>
#include <vector>

namespace NE {

namespace {

// Notes that are struck together.
struct Cluster
{
    int time = 0; // milliseconds
    int longest = 0;
    int velocity = 0; // the highest
    int lowest = 127; // pitch
    int count = 0;
    std::bitset<12> pitchClasses = {};
    double weight = 0; // how much it sounds like a beat; 1 on average
};

struct Played
{
    int time, end, velocity, pitch;
};

std::vector<Played> CollectNotes(CSong& song)
{
    std::vector<Played> notes;
    for (const CTrack* track : song.GetTracks()) {
        CTempoContext tempo(song.GetConductor()), ends(song.GetConductor());
        for (const auto* on = track->GetEventStream()->GetFirstOf<CEventNoteOn>(); on;
             on = on->GetNextOf<CEventNoteOn>())
            notes.push_back({ tempo.TicksToMilliseconds(on->GetTick()),
                              ends.TicksToMilliseconds(on->GetEndTime()), on->GetVelocity(),
                              on->GetPitch() });
    }
    std::stable_sort(notes.begin(), notes.end(),
                     [](const Played& a, const Played& b) { return a.time < b.time; });
    return notes;
}

// ---- What sounds like a beat --------------------------------------------------------------------

std::vector<Cluster> BuildClusters(const std::vector<Played>& notes)
{
    constexpr int Together = 45; // milliseconds
    std::vector<Cluster> clusters;
    for (const Played& note : notes) {
        if (clusters.empty() || note.time - clusters.back().time > Together)
            clusters.push_back({ .time = note.time });
        Cluster& cluster = clusters.back();
        cluster.longest = std::max(cluster.longest, note.end - note.time);
        cluster.velocity = std::max(cluster.velocity, note.velocity);
        cluster.lowest = std::min(cluster.lowest, note.pitch);
        ++cluster.count;
        cluster.pitchClasses.set(static_cast<std::size_t>(note.pitch % 12));
    }
    return clusters;
}

// Long notes, accents, low notes, full chords, and above all a change of harmony.
void WeighClusters(std::vector<Cluster>& clusters)
{
    constexpr int Near = 4000, Longest = 2000, Harmony = 900; // milliseconds
    constexpr std::array Shares = { 1 / 6.0, 1 / 6.0, 1 / 6.0, 1 / 6.0, 2 / 6.0 };
    const std::size_t size = clusters.size();
    std::array<std::vector<double>, Shares.size()> scores;
    scores.fill(std::vector<double>(size));
    int spanBefore = 0;
    for (std::size_t i = 0; i < size; ++i) {
        const Cluster& cluster = clusters[i];
        const int gap = i + 1 < size ? clusters[i + 1].time - cluster.time : 0;
        const int span = std::min(std::max(gap, cluster.longest), Longest);
        scores[0][i] = std::max(0, span - spanBefore);
        spanBefore = span;

        double loudest = 0, above = 0, below = 0;
        const auto compare = [&](const Cluster& other) {
            const double nearness = 1 - std::abs(other.time - cluster.time) / double{ Near };
            const double share = nearness * nearness;
            loudest = std::max(loudest, other.velocity * share);
            above = std::max(above, (other.lowest - cluster.lowest) * share);
            below = std::max(below, (cluster.lowest - other.lowest) * share);
        };
        for (std::size_t k = i; k-- > 0 && cluster.time - clusters[k].time < Near;)
            compare(clusters[k]);
        for (std::size_t k = i + 1; k < size && clusters[k].time - cluster.time < Near; ++k)
            compare(clusters[k]);
        scores[1][i] = std::max(0.0, cluster.velocity - loudest);
        scores[2][i] = std::max(0.0, above - below);
        scores[3][i] = cluster.count;
        std::bitset<12> before, after;
        for (std::size_t k = i; k-- > 0 && cluster.time - clusters[k].time <= Harmony;)
            before |= clusters[k].pitchClasses;
        for (std::size_t k = i; k < size && clusters[k].time - cluster.time < Harmony; ++k)
            after |= clusters[k].pitchClasses;
        scores[4][i] =
            static_cast<double>((after & ~before).count()) / static_cast<double>(after.count());
    }
    for (std::size_t kind = 0; kind < scores.size(); ++kind) {
        const std::vector<double>& score = scores[kind];
        double sum = 0;
        for (const double value : score)
            sum += value;
        for (std::size_t i = 0; i < size && sum > 0; ++i)
            clusters[i].weight += score[i] * Shares[kind] * static_cast<double>(size) / sum;
    }
    for (Cluster& cluster : clusters)
        cluster.weight = std::min(cluster.weight, 3.0);
}

// ---- The beats ----------------------------------------------------------------------------------
// A way through the music steps from beat to beat, each about as long as the one before, and gains
// what the clusters weigh on which it lands. The best way to each cluster is kept for each tempo.

class CBeatTracker
{
public:
    explicit CBeatTracker(const std::vector<Cluster>& clusters)
        : m_clusters(clusters), m_steps(clusters.size())
    {
    }

    std::vector<double> FindBeats();

private:
    static constexpr int Shortest = 300, Longest = 1100; // milliseconds of a beat
    static constexpr int Tempos = 48;
    struct Step
    {
        double score = -std::numeric_limits<double>::infinity();
        double period = 0;
        int from = -1, fromTempo = 0; // the cluster and the tempo before
        int beats = 0;                // since then; those between fall into silence
    };

    static int TempoOf(double period)
    {
        const double place = std::log(period / Shortest) / std::log(double{ Longest } / Shortest);
        return static_cast<int>(place * (Tempos - 1) + 0.5);
    }
    void Begin();
    void StepFrom(std::size_t cluster, int tempo);
    void Reach(std::size_t cluster, const Step& step);

    const std::vector<Cluster>& m_clusters;
    std::vector<std::array<Step, Tempos>> m_steps;
};

void CBeatTracker::Reach(std::size_t cluster, const Step& step)
{
    Step& best = m_steps[cluster][static_cast<std::size_t>(TempoOf(step.period))];
    if (step.score > best.score)
        best = step;
}

void CBeatTracker::Begin()
{
    constexpr int LatestBeginning = 3000;
    for (std::size_t i = 0; i < m_clusters.size(); ++i) {
        const int late = m_clusters[i].time - m_clusters[0].time;
        if (late > LatestBeginning)
            break;
        for (int tempo = 0; tempo < Tempos; ++tempo) {
            const double period =
                Shortest * std::pow(double{ Longest } / Shortest, tempo / (Tempos - 1.0));
            Reach(i, { .score = -0.5 * late, .period = period });
        }
    }
}

void CBeatTracker::StepFrom(std::size_t cluster, int tempo)
{
    constexpr double Tolerance = 0.16, ChangeCost = 60, Usual = 550, UnusualCost = 0.25;
    constexpr int MostSilentBeats = 3;
    const Step step = m_steps[cluster][static_cast<std::size_t>(tempo)];
    if (step.period == 0 || cluster + 1 == m_clusters.size())
        return;
    const auto land = [&](std::size_t next, int beats) {
        const double time = m_clusters[next].time - m_clusters[cluster].time;
        const double period = time / beats;
        const double change = std::log(period / step.period);
        const double unusual = std::log2(period / Usual);
        const double gain = m_clusters[next].weight / beats -
                            std::min(ChangeCost * change * change, 3.0) -
                            UnusualCost * unusual * unusual;
        Reach(next, { .score = step.score + gain * time,
                      .period = std::clamp((step.period + period) / 2, double{ Shortest },
                                           double{ Longest }),
                      .from = static_cast<int>(cluster),
                      .fromTempo = tempo,
                      .beats = beats });
    };
    const int start = m_clusters[cluster].time;
    const int silence = m_clusters[cluster + 1].time - start;
    for (int beats = 1; beats <= MostSilentBeats; ++beats) {
        const double expected = start + beats * step.period, off = Tolerance * step.period;
        auto next = std::lower_bound(m_clusters.begin() + static_cast<std::ptrdiff_t>(cluster) + 1,
                                     m_clusters.end(), expected - off,
                                     [](const Cluster& c, double time) { return c.time < time; });
        for (; next != m_clusters.end() && next->time <= expected + off; ++next)
            land(static_cast<std::size_t>(next - m_clusters.begin()), beats);
    }
    // After a long rest or a fermata the beat goes on with the next note.
    if (silence > step.period)
        land(cluster + 1, std::max(1, static_cast<int>(silence / step.period + 0.5)));
}

std::vector<double> CBeatTracker::FindBeats()
{
    Begin();
    for (std::size_t i = 0; i < m_clusters.size(); ++i)
        for (int tempo = 0; tempo < Tempos; ++tempo)
            StepFrom(i, tempo);

    // The way that ends best, near the end.
    const int end = m_clusters.back().time;
    int cluster = -1, tempo = 0;
    double best = -std::numeric_limits<double>::infinity();
    for (std::size_t i = m_clusters.size(); i-- > 0 && end - m_clusters[i].time <= 2 * Longest;)
        for (int t = 0; t < Tempos; ++t)
            if (const Step& step = m_steps[i][static_cast<std::size_t>(t)]; step.score > best) {
                best = step.score;
                cluster = static_cast<int>(i);
                tempo = t;
            }

    std::vector<double> beats;
    while (cluster >= 0) {
        const Step& step =
            m_steps[static_cast<std::size_t>(cluster)][static_cast<std::size_t>(tempo)];
        const double time = m_clusters[static_cast<std::size_t>(cluster)].time;
        beats.push_back(time);
        if (step.from >= 0) {
            const double before = m_clusters[static_cast<std::size_t>(step.from)].time;
            for (int i = step.beats - 1; i > 0; --i)
                beats.push_back(before + (time - before) * i / step.beats);
        }
        cluster = step.from;
        tempo = step.fromTempo;
    }
    std::reverse(beats.begin(), beats.end());
    return beats;
}

// ---- The meter ----------------------------------------------------------------------------------

struct Measures
{
    CMeterDef meter;
    int beatLength; // units
    int firstDownbeat;
};

// Do the notes between the beats divide them by three?
bool IsCompound(const std::vector<Cluster>& clusters, const std::vector<double>& beats)
{
    int halves = 0, thirds = 0;
    std::size_t beat = 0;
    for (const Cluster& cluster : clusters) {
        while (beat + 2 < beats.size() && beats[beat + 1] <= cluster.time)
            ++beat;
        const double place = (cluster.time - beats[beat]) / (beats[beat + 1] - beats[beat]);
        const auto isNear = [&](double where) { return std::abs(place - where) < 0.06; };
        halves += isNear(0.5) || isNear(0.25) || isNear(0.75);
        thirds += isNear(1 / 3.0) || isNear(2 / 3.0);
    }
    return thirds > halves;
}

Measures FindMeasures(const std::vector<Cluster>& clusters, const std::vector<double>& beats)
{
    std::vector<double> weights(beats.size());
    std::size_t cluster = 0;
    for (std::size_t i = 0; i < beats.size(); ++i) {
        while (cluster < clusters.size() && clusters[cluster].time < beats[i] - 1)
            ++cluster;
        if (cluster < clusters.size() && clusters[cluster].time < beats[i] + 1)
            weights[i] = clusters[cluster].weight;
    }
    // How much stronger the first beats of groups are than the others.
    struct Grouping
    {
        double contrast;
        int phase;
    };
    const auto group = [&](int size) {
        Grouping best{ -1, 0 };
        for (int phase = 0; phase < size; ++phase) {
            double strong = 0, all = 0;
            int downbeats = 0;
            for (int i = 0; i < static_cast<int>(weights.size()); ++i) {
                all += weights[static_cast<std::size_t>(i)];
                if (i % size == phase) {
                    strong += weights[static_cast<std::size_t>(i)];
                    ++downbeats;
                }
            }
            const int others = static_cast<int>(weights.size()) - downbeats;
            const double contrast =
                downbeats && others ? strong / downbeats - (all - strong) / others : 0;
            // Most music begins with a whole measure.
            const double likely = contrast + (phase == 0 ? 0.15 : 0);
            if (likely > best.contrast)
                best = { likely, phase };
        }
        return best;
    };
    const Grouping two = group(2), three = group(3), four = group(4);
    const bool compound = IsCompound(clusters, beats);
    const int beatLength = compound ? 720 : 480;
    if (three.contrast > std::max(two.contrast, four.contrast))
        return { compound ? CMeterDef(9, 8) : CMeterDef(3, 4), beatLength, three.phase };
    return compound ? Measures{ CMeterDef(6, 8), beatLength, two.phase }
                    : Measures{ CMeterDef(4, 4), beatLength, four.phase };
}

// ---- The song in its new measures ---------------------------------------------------------------

// From milliseconds to ticks along the beats, and beyond them at the tempo of the first and last.
class CBeatGrid
{
public:
    CBeatGrid(std::vector<double> beats, const Measures& measures, int firstNote)
        : m_beats(std::move(beats)), m_length(measures.beatLength)
    {
        const int perMeasure = measures.meter.GetMeasureLength() / m_length;
        m_offset = (perMeasure - measures.firstDownbeat) % perMeasure * m_length;
        while (ToTicks(firstNote) < 0)
            m_offset += perMeasure * m_length;
    }

    int ToTicks(double time) const
    {
        const auto next = std::upper_bound(m_beats.begin() + 1, m_beats.end() - 1, time);
        const double start = next[-1], end = next[0];
        const double place =
            static_cast<double>(next - m_beats.begin() - 1) + (time - start) / (end - start);
        return static_cast<int>(std::lround(place * m_length)) + m_offset;
    }
    int TickOfBeat(std::size_t beat) const { return static_cast<int>(beat) * m_length + m_offset; }
    const std::vector<double>& GetBeats() const { return m_beats; }

private:
    std::vector<double> m_beats;
    int m_length, m_offset = 0;
};

void RetimeEvents(CSong& song, const CBeatGrid& grid)
{
    CUndoManager* undo = song.GetUndoManager();
    for (const CTrack* track : song.GetTracks()) {
        CTempoContext tempo(song.GetConductor());
        std::vector<int> ticks; // the conductor's own tempo must not change on the way
        for (const CEvent* event = track->GetEventStream()->GetFirst(); event;
             event = event->GetNext())
            ticks.push_back(std::max(0, grid.ToTicks(tempo.TicksToTime(event->GetTick()) / 100.0)));
        auto tick = ticks.begin();
        if (!track->IsConductor())
            for (CEvent* event = track->GetEventStream()->GetFirst(); event;
                 event = event->GetNext())
                event->SetTime(undo, *tick++, false);
    }
}

void SetTempos(CSong& song, const CBeatGrid& grid)
{
    CUndoManager* undo = song.GetUndoManager();
    CEventStream* stream = song.GetConductor()->GetEventStream();
    const std::vector<double>& beats = grid.GetBeats();
    int tempo = 0;
    double played = beats.front(); // where the tempos so far lead
    for (std::size_t i = 0; i + 1 < beats.size(); ++i) {
        const double quarters = (grid.TickOfBeat(i + 1) - grid.TickOfBeat(i)) / 480.0;
        if (std::abs(played + tempo * quarters / 1000 - beats[i + 1]) > 1) {
            tempo = std::max(
                1, static_cast<int>(std::lround((beats[i + 1] - played) * 1000 / quarters)));
            new CEventTempo(undo, stream, i == 0 ? 0 : grid.TickOfBeat(i), tempo);
        }
        played += tempo * quarters / 1000;
    }
}

}

bool FindMeter(CSong& song)
{
    constexpr std::size_t Fewest = 8;
    std::vector<Cluster> clusters = BuildClusters(CollectNotes(song));
    if (clusters.size() < Fewest)
        return false;
    WeighClusters(clusters);
    std::vector<double> beats = CBeatTracker(clusters).FindBeats();
    if (beats.size() < 3)
        return false;
    const Measures measures = FindMeasures(clusters, beats);
    const CBeatGrid grid(std::move(beats), measures, clusters.front().time);

    CUndoManager* undo = song.GetUndoManager();
    CConductor& conductor = *song.GetConductor();
    RetimeEvents(song, grid);
    conductor.Reset(undo, true, true);
    SetTempos(song, grid);
    int end = 0;
    for (CTrack* track : song.GetTracks())
        if (!track->IsConductor()) {
            track->Reset(undo, false, true);
            end = std::max(end, track->GetLastEventTick());
        }
    const int length = measures.meter.GetMeasureLength();
    conductor.AppendMeasures(undo, (end + length - 1) / length, true, &measures.meter);
    return true;
}

}

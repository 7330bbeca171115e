#include "engine/transcribe/AnalyzeMeters.h"

#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/TempoContext.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/NoteCluster.h"
#include "engine/transcribe/TrackBeats.h"
#include "engine/transcribe/WrittenPlaces.h"
#include "platform/graphics/Geometry.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <vector>

namespace NE {

namespace {

using Clusters = std::vector<CBeatCluster>;

// ---- What sounds like a beat --------------------------------------------------------------------

constexpr int ScoreWeight = 50; // the most that each of four qualities adds to a priority

// Calls visit(neighbour, weigh) for the clusters within four seconds; weigh lessens a value by the
// square of the distance.
template <class Visit>
void ForEachNeighbour(const Clusters& clusters, int index, const Visit& visit)
{
    constexpr std::int64_t Window = 4000; // milliseconds
    for (const int direction : { -1, 1 })
        for (int i = index + direction; i >= 0 && i < std::ssize(clusters); i += direction) {
            const std::int64_t near =
                Window - std::abs(clusters[i].attack - clusters[index].attack);
            if (near <= 0)
                break;
            visit(clusters[i], [near](int value) {
                return static_cast<int>(value * near * near / (Window * Window));
            });
        }
}

// How much longer a cluster lasts than the one before. The first is taken to rise as the best does.
std::vector<int> GetRisesInLength(const Clusters& clusters)
{
    const auto getSpan = [&](std::size_t i) {
        return std::max(clusters[i + 1].attack - clusters[i].attack, clusters[i].longestNote);
    };
    std::vector<int> rises(clusters.size());
    for (std::size_t i = 1; i + 1 < clusters.size(); ++i)
        rises[i] = std::max(0, getSpan(i) - getSpan(i - 1));
    rises[0] = std::min(std::ranges::max(rises), getSpan(0));
    return rises;
}

// How much louder a cluster is than its neighbours.
std::vector<int> GetAccents(const Clusters& clusters)
{
    std::vector<int> accents;
    for (int i = 0; i < std::ssize(clusters); ++i) {
        int loudest = 0;
        ForEachNeighbour(clusters, i, [&](const CBeatCluster& other, const auto& weigh) {
            loudest = std::max(loudest, weigh(other.topVelocity));
        });
        accents.push_back(std::max(0, clusters[i].topVelocity - loudest));
    }
    return accents;
}

// How much lower a cluster's bass is than those of its neighbours.
std::vector<int> GetLowNoteAccents(const Clusters& clusters)
{
    std::vector<int> accents;
    for (int i = 0; i < std::ssize(clusters); ++i) {
        int above = 0, below = 0;
        ForEachNeighbour(clusters, i, [&](const CBeatCluster& other, const auto& weigh) {
            const int height = weigh(other.lowestPitch - clusters[i].lowestPitch);
            above = std::max(above, height);
            below = std::max(below, -height);
        });
        accents.push_back(std::max(0, above - below));
    }
    return accents;
}

void AddScores(Clusters& clusters, const std::vector<int>& values)
{
    const int largest = std::max(1, std::ranges::max(values));
    for (std::size_t i = 0; i < clusters.size(); ++i)
        clusters[i].priority += static_cast<int>(std::int64_t{ ScoreWeight } * values[i] / largest);
}

void AddChordSizeScores(Clusters& clusters)
{
    int notes = 0, largest = 0;
    for (const CBeatCluster& cluster : clusters) {
        notes += cluster.noteCount;
        largest = std::max(largest, cluster.noteCount);
    }
    const int mean = notes / static_cast<int>(clusters.size());
    for (CBeatCluster& cluster : clusters)
        cluster.priority += ScoreWeight * std::max(0, cluster.noteCount - mean) / largest;
}

// Long, loud, low and full: these are the chords that are heard as beats.
void ComputeClusterSalience(Clusters& clusters)
{
    ENGINE_ASSERT(clusters.size() >= 2, "Pulse");
    AddScores(clusters, GetRisesInLength(clusters));
    AddScores(clusters, GetAccents(clusters));
    AddScores(clusters, GetLowNoteAccents(clusters));
    AddChordSizeScores(clusters);
}

// ---- The meter ----------------------------------------------------------------------------------

using Places::Eighth;

// Returns where, within an eighth, most of the strongest quarter of the clusters lie.
int FindBeatPhase(Clusters clusters)
{
    struct CTickOffsetAndTally
    {
        int offset, tally;
    };
    std::vector<CTickOffsetAndTally> tallies;
    std::ranges::stable_sort(clusters, {}, &CBeatCluster::priority);
    for (std::size_t i = clusters.size() * 3 / 4; i < clusters.size(); ++i) {
        const int offset = clusters[i].time % Eighth;
        const auto found = std::ranges::find(tallies, offset, &CTickOffsetAndTally::offset);
        if (found == tallies.end())
            tallies.push_back({ offset, 1 });
        else
            ++found->tally;
    }
    return std::ranges::max(tallies, {}, &CTickOffsetAndTally::tally).offset;
}

// The ticks start, start + unit, and so on.
struct Grid
{
    int start, unit;
};

// A grid is as good as the clusters are strong that stand on two of its points in a row.
double GetSupport(const Clusters& clusters, const Grid& grid)
{
    double support = 0;
    const CBeatCluster* previous = nullptr;
    for (const CBeatCluster& cluster : clusters) {
        if (cluster.time < grid.start || (cluster.time - grid.start) % grid.unit != 0)
            continue;
        if (previous && cluster.time - previous->time == grid.unit)
            support += std::sqrt(previous->priority * cluster.priority);
        previous = &cluster;
    }
    return support;
}

// Makes the grid coarser by the best supported factor, and returns that factor.
int BestGrouping(const Clusters& clusters, Grid& grid, int fewest, int most)
{
    const Grid fine = grid;
    double best = -1;
    for (int size = fewest; size <= most; ++size)
        for (int phase = 0; phase < size; ++phase) {
            const Grid coarse = { fine.start + phase * fine.unit, size * fine.unit };
            if (const double support = GetSupport(clusters, coarse); support > best) {
                best = support;
                grid = coarse;
            }
        }
    return grid.unit / fine.unit;
}

// Groups eighths into beats, and beats into measures. Moves the clusters so that the first downbeat
// begins the second measure.
CMeterDef CalculateMeter(Clusters& clusters)
{
    Grid grid = { FindBeatPhase(clusters), Eighth };
    const bool isCompound = BestGrouping(clusters, grid, 2, 3) == 3;
    const int beats = BestGrouping(clusters, grid, isCompound ? 1 : 2, 4);
    const int groups =
        isCompound || beats == 4 ? 1 : BestGrouping(clusters, grid, 1, beats == 2 ? 3 : 2);
    for (CBeatCluster& cluster : clusters)
        cluster.time += grid.unit - grid.start;
    if (isCompound)
        return CMeterDef(3 * beats, 8);
    return beats == 2 && groups > 1 ? CMeterDef(groups, 2) : CMeterDef(beats * groups, 4);
}

// ---- The song in its new measures ---------------------------------------------------------------

// The new ticks keep the order of the events.
void Retime(CUndoManager* undo, CSong& song, const std::function<int(int)>& getNewTick)
{
    for (CTrack* track : song.GetTracks())
        if (!track->IsConductor())
            for (CEvent* event = track->GetEventStream()->GetFirst(); event;
                 event = event->GetNext())
                event->SetTime(undo, std::max(0, getNewTick(event->GetTick())), false);
}

void RetimeEventsToBeats(CUndoManager* undo, CSong& song, const Clusters& clusters)
{
    Retime(undo, song, [&](int time) {
        const auto next = std::ranges::upper_bound(clusters.begin() + 1, clusters.end() - 1, time,
                                                   {}, &CBeatCluster::attack);
        const CBeatCluster &a = next[-1], &b = next[0];
        return a.time + MulDiv(time - a.attack, b.time - a.time, b.attack - a.attack);
    });
}

// A beat gets a tempo event where the tempo so far would miss the next beat by more than a millisecond.
void BuildTempoEvents(CUndoManager* undo, CConductor& conductor, const Clusters& clusters)
{
    constexpr double MillisecondsPerTick = 1 / (1000.0 * TicksPerQuarterNote); // for a tempo of 1
    int tempo = 0;
    double played = clusters.front().attack; // when the tempo events so far reach the beat
    for (int i = 0; clusters[i].nextBeat; i = clusters[i].nextBeat) {
        const CBeatCluster &beat = clusters[i], &next = clusters[beat.nextBeat];
        const double perTempo = beat.beatLength * MillisecondsPerTick;
        if (i == 0 || std::abs(played + tempo * perTempo - next.attack) > 1) {
            tempo = std::max(1, static_cast<int>(std::lround((next.attack - played) / perTempo)));
            new CEventTempo(undo, conductor.GetEventStream(), beat.time, tempo);
        }
        played += tempo * perTempo;
    }
}

void ReplaceMeasures(CUndoManager* undo, CSong& song, const CMeterDef& meter)
{
    int end = 0;
    for (CTrack* track : song.GetTracks())
        if (!track->IsConductor()) {
            track->Reset(undo, false, true);
            end = std::max(end, track->GetLastEventTick());
        }
    const int length = meter.GetMeasureLength();
    song.GetConductor()->AppendMeasures(undo, (end + length - 1) / length, true, &meter);
}

}

void CNoteClusterArray::CollectAllNotes(const CTrackList& tracks)
{
    for (const CTrack* track : tracks)
        for (auto* event = track->GetEventStream()->GetFirstOf<CEventNoteOn>(); event;
             event = event->GetNextOf<CEventNoteOn>())
            m_notes.push_back({ event, event->GetTick(), event->GetTick(), event->GetEndTime() });
    std::ranges::stable_sort(m_notes, {}, &Note::start);
}

std::vector<CBeatCluster> CNoteClusterArray::GetBeatClusters() const
{
    Clusters clusters;
    for (const CNoteCluster& cluster : m_clusters) {
        CBeatCluster made = { .attack = cluster.attack, .noteCount = cluster.noteCount };
        for (int i = cluster.firstNote; i < cluster.firstNote + cluster.noteCount; ++i) {
            const Note& note = m_notes[i];
            made.longestNote = std::max(made.longestNote, note.end - note.start);
            made.topVelocity = std::max(made.topVelocity, note.event->GetVelocity());
            made.lowestPitch = std::min(made.lowestPitch, note.event->GetPitch());
        }
        clusters.push_back(made);
    }
    return clusters;
}

void RetimeEventsToMilliseconds(CUndoManager* undo, CSong& song)
{
    CTempoContext tempo(song.GetConductor());
    Retime(undo, song, [&](int tick) { return tempo.TicksToMilliseconds(tick); });
    song.GetConductor()->ResetEvents(undo, true, false, false);
}

void AnalyzeMeters(CUndoManager* undo, CSong& song)
{
    CConductor& conductor = *song.GetConductor();
    CNoteClusterArray notes(conductor);
    notes.CollectAllNotes(song.GetTracks());
    notes.BuildClusters();
    Clusters clusters = notes.GetBeatClusters();
    if (clusters.empty())
        return;
    ComputeClusterSalience(clusters);
    TrackBeats(clusters);
    const CMeterDef meter = CalculateMeter(clusters);

    RetimeEventsToBeats(undo, song, clusters);
    conductor.Reset(undo, true, true);
    BuildTempoEvents(undo, conductor, clusters);
    ReplaceMeasures(undo, song, meter);
}

}

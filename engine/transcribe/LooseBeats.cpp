#include "engine/model/conductor/Conductor.h"
#include "engine/transcribe/NoteCluster.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <span>

// Also in a track that is played exactly some beats are not: a note comes a little late, an eighth is
// swung, the keys of a chord go down one after the other. Nobody wants such a beat written to the tick,
// so its attacks move to the nearest sixteenths or triplets before the rhythm is read.

namespace NE {

using namespace Places;

namespace {

// In a loose beat attacks within this distance are one chord.
constexpr int WidestChord = 25;
// Quicker notes than these belong to runs and ornaments, which are read as they are played.
constexpr int LongestStepOfRun = 70;
constexpr int TripletSixteenth = Quarter / 6;

// The higher the weight of a grid, the closer the playing must be to the grid. No player is taken to
// be closer than the leeway, or a note that hits a 32nd by chance would be written there.
constexpr int Leeway = 15;
constexpr struct
{
    int step, weight;
} Grids[] = {
    { Sixteenth, 150 },
    { Quarter / 3, 175 },
    { TripletSixteenth, 400 },
    { ThirtySecond, 600 },
};

// One or several clusters that are struck at about the same time.
struct Chord
{
    int first, last; // ticks
    int release;     // of the key that is let go first
    std::vector<CNoteCluster*> clusters = {};

    int GetMiddle() const { return (first + last) / 2; }
};

// In a strum the earlier keys stay down much longer than the later ones take to follow. Notes on the
// places of 64ths or their triplets are a run, however long they are held.
bool IsStrummed(const Chord& chord, int time)
{
    const int spread = time - chord.first;
    const auto bothOn = [&](int grid) { return IsOn(chord.last, grid) && IsOn(time, grid); };
    return spread < ThirtySecond && spread * 5 <= (chord.release - chord.first) * 2 &&
           !bothOn(ThirtySecond / 2) && !bothOn(TripletSixteenth / 2);
}

template <class GetRelease>
std::vector<Chord> GatherChords(std::vector<CNoteCluster>& clusters, GetRelease getRelease)
{
    std::vector<Chord> chords;
    for (CNoteCluster& cluster : clusters) {
        if (cluster.grace)
            continue;
        if (chords.empty() || (cluster.time - chords.back().first > WidestChord &&
                               !IsStrummed(chords.back(), cluster.time)))
            chords.push_back({ cluster.time, cluster.time, getRelease(cluster) });
        chords.back().release = std::min(chords.back().release, getRelease(cluster));
        chords.back().last = cluster.time;
        chords.back().clusters.push_back(&cluster);
    }
    return chords;
}

// The chords of one beat, among all chords of the track.
class CBeat
{
public:
    CBeat(std::span<Chord> all, std::size_t first, CConductor& conductor, bool trustsLone32nds)
        : m_all(all), m_first(first), m_trustsLone32nds(trustsLone32nds)
    {
        const CLocation location = conductor.TicksToLocation(all[first].first + Rounding);
        const CMeterDef& meter = conductor.GetMeter(location.measure);
        const int beat = meter.denominator > 4 ? Eighth : Quarter;
        const int position = location.slice.ToUnits();
        m_barline = all[first].first + Rounding - position;
        m_start = m_barline + position / beat * beat;
        m_length = std::min(beat, m_barline + meter.GetMeasureLength() - m_start);
        m_endOfSong = conductor.GetEndTick();
        m_inEighths = meter.denominator == 8;
        for (m_end = first + 1;
             m_end < all.size() && all[m_end].first + Rounding < m_start + m_length;)
            ++m_end;
    }

    std::span<Chord> GetChords() const { return m_all.subspan(m_first, m_end - m_first); }
    int GetPlace(const Chord& chord, int step) const
    {
        return m_start + RoundTo(std::max(chord.GetMiddle() - m_start, 0), step);
    }

    bool IsLoose() const
    {
        bool loose = false;
        for (std::size_t i = m_first; i < m_end; ++i) {
            if (IsExact(i))
                continue;
            if (IsQuick(i) && !IsLoneStray(i))
                return false;
            loose = true;
        }
        return loose;
    }

    // Returns the step of the grid that the chords fit best.
    std::optional<int> ChooseGrid() const
    {
        std::optional<int> best;
        int bestCost = 0;
        for (const auto& grid : Grids) {
            if (m_length % grid.step || !KeepsExactChords(grid.step) ||
                !KeepsChordsApart(grid.step))
                continue;
            int cost = 0;
            for (const Chord& chord : GetChords())
                cost += grid.weight *
                        std::max(std::abs(GetPlace(chord, grid.step) - chord.GetMiddle()), Leeway);
            if (!best || cost < bestCost) {
                best = grid.step;
                bestCost = cost;
            }
        }
        return best;
    }

private:
    bool HasChordAt(int tick) const
    {
        const auto found = std::lower_bound(m_all.begin(), m_all.end(), tick - Rounding,
                                            [](const Chord& c, int t) { return c.first < t; });
        return found != m_all.end() && found->first <= tick + Rounding;
    }

    // Only a full quintuplet is believed; its first note may be tied over or be a rest.
    bool IsInQuintuplet(int position) const
    {
        for (int length = Eighth; length <= 4 * Quarter; length *= 2) {
            const int step = length / 5;
            const int start = m_barline + (position + Rounding) / length * length;
            if (IsOn(position, step) && HasChordAt(start + step) && HasChordAt(start + 2 * step) &&
                HasChordAt(start + 3 * step) && HasChordAt(start + 4 * step))
                return true;
        }
        return false;
    }

    bool IsOfFourInThree(int position) const
    {
        return m_inEighths && Places::IsOfFourInThree(
                                  position, [&](int at) { return HasChordAt(m_barline + at); });
    }

    bool IsExact(std::size_t i) const
    {
        const int position = m_all[i].first - m_barline;
        const int step = m_trustsLone32nds || IsQuick(i) ? ThirtySecond : Sixteenth;
        return m_all[i].first == m_all[i].last &&
               (IsOn(position, step) || IsOn(position, TripletSixteenth) ||
                IsInQuintuplet(position) || IsOfFourInThree(position));
    }

    bool IsQuick(std::size_t i) const
    {
        return (i > 0 && m_all[i].first - m_all[i - 1].last <= LongestStepOfRun) ||
               (i + 1 < m_all.size() && m_all[i + 1].first - m_all[i].last <= LongestStepOfRun);
    }

    // A single chord beside others that stand on sixteenths, or on the members of a triplet, belongs to
    // no run.
    bool IsLoneStray(std::size_t stray) const
    {
        const auto othersAreOn = [&](int step) {
            for (std::size_t i = m_first; i < m_end; ++i)
                if (i != stray &&
                    (m_all[i].first != m_all[i].last || !IsOn(m_all[i].first - m_start, step)))
                    return false;
            return true;
        };
        return m_end - m_first > 2 && (othersAreOn(Sixteenth) || othersAreOn(Quarter / 3));
    }

    bool KeepsExactChords(int step) const
    {
        for (std::size_t i = m_first; i < m_end; ++i)
            if (IsExact(i) && !IsOn(m_all[i].first - m_start, step))
                return false;
        return true;
    }

    bool KeepsChordsApart(int step) const
    {
        int previous = m_first > 0 ? m_all[m_first - 1].last : -1;
        for (const Chord& chord : GetChords()) {
            if (GetPlace(chord, step) <= previous)
                return false;
            previous = GetPlace(chord, step);
        }
        const int next = m_end < m_all.size() ? m_all[m_end].first : m_endOfSong;
        return previous + ThirtySecond <= next + Rounding;
    }

    std::span<Chord> m_all;
    std::size_t m_first, m_end;
    int m_barline, m_start, m_length, m_endOfSong; // ticks
    bool m_inEighths;
    bool m_trustsLone32nds;
};

}

void CNoteClusterArray::TidyLooseBeats()
{
    std::vector<Chord> chords = GatherChords(m_clusters, [&](const CNoteCluster& cluster) {
        return std::ranges::min(GetNotes(cluster), {}, &Note::release).release;
    });
    for (std::size_t first = 0; first < chords.size();) {
        const CBeat beat(chords, first, m_conductor, m_exact);
        first += beat.GetChords().size();
        const std::optional<int> step = beat.IsLoose() ? beat.ChooseGrid() : std::nullopt;
        if (!step)
            continue;
        for (Chord& chord : beat.GetChords()) {
            chord.first = chord.last = beat.GetPlace(chord, *step);
            for (CNoteCluster* cluster : chord.clusters)
                MoveCluster(*cluster, chord.first);
        }
    }
}

// A note keeps its length, unless it is let go on time. A long note that comes early is not made to
// last further into the next one.
void CNoteClusterArray::MoveCluster(CNoteCluster& cluster, int time)
{
    for (Note& note : GetNotes(cluster)) {
        const bool isShort = note.release < time + Sixteenth;
        if (isShort || (time < cluster.time && GetPlaceStrength(note.release) < 2))
            note.release += time - cluster.time;
    }
    cluster.time = time;
}

}

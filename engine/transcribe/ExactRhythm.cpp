#include "engine/engrave/TrackMeasureZone.h"
#include "engine/model/Conductor.h"
#include "engine/model/EventNote.h"
#include "engine/model/Track.h"
#include "engine/transcribe/NoteCluster.h"

#include <algorithm>
#include <array>
#include <cstdlib>

// What a program or a quantised recording plays stands exactly on the places of the written notes,
// whatever the tempo. It is read off them: nothing is tidied up.

namespace NE {

namespace {

constexpr int Quarter = 480;
constexpr int Eighth = 240;
constexpr int Sixteenth = 120;
constexpr int ThirtySecond = 60;
constexpr int FinestGrid = 15;

// Files with another division than ours are rounded.
constexpr int Rounding = 1;

// Attacks that stand so close together are one chord.
constexpr int ClosestAttacks = 20;

bool IsOn(int tick, int grid) { return (tick + Rounding) % grid <= 2 * Rounding; }

int RoundTo(int tick, int grid) { return (tick + grid / 2) / grid * grid; }
int RoundUpTo(int tick, int grid) { return (tick + grid - 1) / grid * grid; }

bool IsOnWrittenPlace(int tick)
{
    return IsOn(tick, ThirtySecond) || IsOn(tick, Quarter / 12) || IsOn(tick, Quarter / 10);
}

using Ticks = std::vector<int>;

struct Tuplet
{
    int kind = 0; // 0: none
    int start = 0, length = 0;

    bool Holds(int position) const { return position >= start && position < start + length; }
};

// Finds the tuplets of one measure in its attacks, which are counted from its start.
class CTupletFinder
{
public:
    CTupletFinder(const Ticks& attacks, const CMeterDef& meter) : m_attacks(attacks)
    {
        const int measure = meter.GetMeasureLength();
        const int beat = meter.denominator > 4 ? Eighth : Quarter;
        for (int start = 0; start < measure;) {
            int length = measure % Quarter == 0 ? 4 * beat : beat;
            while (length > beat &&
                   (start % length || start + length > measure || !IsOneLongTuplet(start, length)))
                length /= 2;
            Find(start, std::min(length, measure - start));
            start += length;
        }
    }

    const std::vector<Tuplet>& GetTuplets() const { return m_tuplets; }

private:
    template <class Function>
    bool All(int start, int length, Function function) const
    {
        const auto first = std::lower_bound(m_attacks.begin(), m_attacks.end(), start - Rounding);
        const auto end = std::lower_bound(first, m_attacks.end(), start + length - Rounding);
        return std::all_of(first, end, [&](int attack) { return function(attack - start); });
    }
    bool AllOn(int start, int length, int parts) const
    {
        return length % parts == 0 &&
               All(start, length, [&](int at) { return IsOn(at, length / parts); });
    }
    bool HasAttackAt(int tick) const
    {
        const auto found = std::lower_bound(m_attacks.begin(), m_attacks.end(), tick - Rounding);
        return found != m_attacks.end() && *found <= tick + Rounding;
    }

    // Three notes in the time of two beats or more: none of the beats is struck.
    bool IsOneLongTuplet(int start, int length) const
    {
        return HasAttackAt(start + length / 3) && HasAttackAt(start + length * 2 / 3) &&
               !HasAttackAt(start + length / 2) && AllOn(start, length, 6);
    }

    bool IsPlain(int start, int length) const
    {
        return All(start, length, [](int at) { return IsOn(at, FinestGrid); });
    }

    void Find(int start, int length)
    {
        if (IsPlain(start, length))
            return;
        const bool divides = length > Sixteenth;
        if (AllOn(start, length, 3))
            m_tuplets.push_back({ 3, start, length });
        else if (AllOn(start, length, 5))
            m_tuplets.push_back({ 5, start, length });
        else if (divides && HasAttackAt(start + length / 2) &&
                 (!AllOn(start, length, 6) || IsPlain(start, length / 2) ||
                  IsPlain(start + length / 2, length / 2)))
            Halve(start, length);
        else if (AllOn(start, length, 6) || AllOn(start, length, 12))
            m_tuplets.push_back({ 3, start, length });
        else if (AllOn(start, length, 10))
            m_tuplets.push_back({ 5, start, length });
        else if (divides)
            Halve(start, length);
    }
    void Halve(int start, int length)
    {
        Find(start, length / 2);
        Find(start + length / 2, length - length / 2);
    }

    const Ticks& m_attacks;
    std::vector<Tuplet> m_tuplets;
};

}

bool CNoteClusterArray::IsPlayedExactly() const
{
    constexpr int EnoughPercent = 75;
    const auto exact = std::count_if(m_notes.begin(), m_notes.end(), [](const Note& note) {
        return IsOnWrittenPlace(note.event->GetTick());
    });
    return exact * 100 >= EnoughPercent * static_cast<std::ptrdiff_t>(m_notes.size());
}

// Gathers the notes in clusters and gives each its place.
void CNoteClusterArray::ReadExactRhythm()
{
    m_exact = true;
    std::stable_sort(m_notes.begin(), m_notes.end(),
                     [](const Note& a, const Note& b) { return a.tick < b.tick; });
    for (int i = 0; i < static_cast<int>(m_notes.size()); ++i) {
        const Note& note = m_notes[i];
        const bool together = !m_clusters.empty() &&
                              note.tick - m_clusters.back().time < ClosestAttacks &&
                              !(IsOn(note.tick, FinestGrid) && note.tick > m_clusters.back().time &&
                                note.event->GetEndTime() - note.tick <= ThirtySecond);
        if (!together) {
            CNoteCluster cluster;
            cluster.time = note.tick;
            cluster.attack = note.start;
            cluster.firstNote = i;
            m_clusters.push_back(cluster);
        }
        ++m_clusters.back().noteCount;
    }

    for (std::size_t first = 0; first < m_clusters.size();) {
        const int measure = m_conductor.TicksToLocation(m_clusters[first].time + Rounding).measure;
        const CConductorMeasure* conductorMeasure =
            m_conductor.GetConductorMeasure(measure, nullptr, true);
        const CMeterDef& meter = conductorMeasure->GetMeter();
        const int start = conductorMeasure->GetStartTick();
        const int end = start + meter.GetMeasureLength();
        Ticks attacks;
        std::size_t last = first;
        for (; last < m_clusters.size() && m_clusters[last].time + Rounding < end; ++last)
            attacks.push_back(std::max(m_clusters[last].time - start, 0));
        PlaceExactly(first, measure, meter, attacks);
        first = std::max(last, first + 1);
    }
}

void CNoteClusterArray::PlaceExactly(std::size_t first, int measure, const CMeterDef& meter,
                                     const std::vector<int>& attacks)
{
    const CTupletFinder finder(attacks, meter);
    int previous = -1;
    for (std::size_t i = 0; i < attacks.size(); ++i) {
        const int attack = attacks[i];
        CNoteCluster& cluster = m_clusters[first + i];
        const auto& tuplets = finder.GetTuplets();
        const auto tuplet = std::find_if(tuplets.begin(), tuplets.end(), [&](const Tuplet& t) {
            return t.Holds(attack + Rounding);
        });
        if (tuplet != tuplets.end()) {
            const int offset = RoundTo(attack - tuplet->start, tuplet->length / tuplet->kind / 4);
            if (offset < tuplet->length) {
                const int normal = tuplet->kind == 3 ? 2 : 4;
                cluster.SetNotatedLocation(measure, tuplet->start + offset, meter, tuplet->kind,
                                           tuplet->kind * offset / normal, tuplet->length);
                previous = tuplet->start + offset;
                continue;
            }
        }
        // Ornaments may be played between the places: each attack gets the nearest that is free.
        int position = attack;
        for (const int grid : { ThirtySecond, ThirtySecond / 2, FinestGrid }) {
            position = RoundTo(attack, grid);
            const bool exact = IsOn(attack, grid);
            const int next = i + 1 < attacks.size() ? attacks[i + 1] : meter.GetMeasureLength();
            if (position > previous && (exact || grid == FinestGrid || next - attack > grid))
                break;
        }
        position = std::max(position, previous);
        cluster.SetNotatedLocation(measure, position, meter);
        previous = position;
    }
}

namespace {

// A short note with silence after it is struck briefly. It is written with the value that fills its
// place, at most the longest given and so many times as long as it sounds.
int FillBriefNote(int start, int end, int longest, int times, int next)
{
    const int length = std::max(end - start, FinestGrid) + Rounding;
    for (int value = longest; value > length; value /= 2) {
        if (start % value == 0 && value <= times * length && start + value <= next)
            return start + value;
    }
    return end;
}

}

CLocation CNoteClusterArray::ChooseExactEnd(std::size_t cluster, const Note& note) const
{
    const CNoteCluster& own = m_clusters[cluster];
    const auto after = std::upper_bound(
        m_clusters.begin() + static_cast<std::ptrdiff_t>(cluster), m_clusters.end(), own.location,
        [](const CLocation& location, const CNoteCluster& c) { return location < c.location; });
    int release = note.event->GetEndTime();
    const int length = release - own.time;
    const auto startsAt = [&](int tick) {
        return std::lower_bound(after, m_clusters.end(), tick,
                                [](const CNoteCluster& c, int t) { return c.time < t; });
    };

    // The next notes are struck as this one is let go.
    auto next = startsAt(release - Rounding);
    const bool exact = IsOnWrittenPlace(release);
    const int tolerance = exact ? Rounding : std::min(ThirtySecond, length / 3);
    if (!exact && next != after && release - next[-1].time <= tolerance)
        return next[-1].location;
    if (next != m_clusters.end() && next->time - release <= tolerance)
        return next->location;
    const int nextTick = next == m_clusters.end() ? release + 4 * Quarter : next->time;

    CLocation end = m_conductor.TicksToLocation(release + Rounding);
    if (end.measure >= m_conductor.GetMeasureCount())
        return CLocation(m_conductor.GetMeasureCount());
    const int measureStart = m_conductor.LocationToTicks(CLocation(end.measure));
    const CMeterDef& meter = m_conductor.GetConductorMeasure(end.measure)->GetMeter();
    const int start = m_conductor.LocationToTicks(own.location) - measureStart;
    const int limit = std::min(nextTick - measureStart, meter.GetMeasureLength());
    release -= measureStart;

    const CTrackMeasure* written = m_track->FindTrackMeasure(end.measure);
    const CTrackMeasureZone* zone = written
                                        ? written->FindZone(CTrackMeasureZone::AnyVoice,
                                                            CSlice(std::max(release - Rounding, 0)))
                                        : nullptr;
    // How much shorter than written a brief note is played: half as long, or as the player likes.
    const int times = exact ? 2 : 4;
    const int grid = zone && zone->IsTuplet() ? zone->GetTupletDivision() : Eighth;
    const int from = zone && zone->IsTuplet() ? zone->GetStart().ToUnits() : 0;
    int position = release;
    if (start >= from && length < grid)
        position = from + FillBriefNote(start - from, release - from, grid, times, limit - from);
    if (position == release) {
        if (grid != Eighth || !exact)
            position = from + RoundUpTo(release - Rounding - from, exact ? grid / 2 : grid);
        else
            position = RoundTo(release, IsOn(release, ThirtySecond) ? ThirtySecond : FinestGrid);
    }
    if (start >= 0)
        position = std::clamp(position, start + FinestGrid, std::max(limit, start + FinestGrid));
    return LimitToSong(CLocation(end.measure, CSlice(std::max(position, 0)), meter));
}

}

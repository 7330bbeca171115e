#include "engine/engrave/NoteValues.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/NoteCluster.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <tuple>
#include <utility>

namespace NE {

using namespace Places;

namespace {

constexpr int SnapDistance = 32;
constexpr int ShortestDividedSpan = 30;
constexpr int PatternLength = 480;

// The spans of a measure that are matched one by one, each of them halved as often as needed.
int GetSpanLength(const CMeterDef& meter)
{
    if (meter.denominator > 4)
        return Eighth;
    const int length = meter.GetMeasureLength();
    int span = Eighth;
    while (length % (span * 2) == 0)
        span *= 2;
    return length % Eighth == 0 ? span : Eighth / 2;
}

}

// A stretch of a measure as it is written, and as it was played.
struct CNoteClusterArray::Span
{
    int startTime, startCluster; // NoCluster: nothing was struck at the start
    int endTime, endCluster;
    int measure;
    int position, length; // ticks as written
    int searchStart;
    const CMeterDef* meter;
};

// The cluster that was played nearest to a time, or NoCluster.
int CNoteClusterArray::FindCluster(int time, int from) const
{
    const int window = CRhythmStyleOptions::SearchWindow;
    const auto begin =
        std::lower_bound(m_clusters.begin() + from, m_clusters.end(), time - window,
                         [](const CNoteCluster& cluster, int t) { return cluster.time < t; });
    auto best = m_clusters.end();
    for (auto it = begin; it != m_clusters.end() && it->time <= time + window; ++it) {
        if (best == m_clusters.end() || std::abs(it->time - time) < std::abs(best->time - time))
            best = it;
    }
    return best == m_clusters.end() ? NoCluster : static_cast<int>(best - m_clusters.begin());
}

// An attack beside a boundary of the grid was meant to be on it, unless it goes on a run of attacks
// that are as close to each other.
bool CNoteClusterArray::IsMeantFor(int time, int cluster) const
{
    const int distance = m_clusters[cluster].time - time;
    const int neighbour = distance < 0 ? cluster - 1 : cluster + 1;
    if (std::abs(distance) > SnapDistance)
        return false;
    return neighbour < 0 || neighbour >= static_cast<int>(m_clusters.size()) ||
           std::abs(m_clusters[neighbour].time - m_clusters[cluster].time) * 3 >
               std::abs(distance) * 4;
}

void CNoteClusterArray::QuantizeRhythm(const CRhythmStyleOptions& options)
{
    m_options = &options;
    for (CNoteCluster& cluster : m_clusters)
        cluster.location.slice.SetUnset();
    if (m_clusters.empty())
        return;

    Span span{};
    span.startCluster = FindCluster(0, 0);
    if (span.startCluster != NoCluster) {
        CNoteCluster& first = m_clusters[span.startCluster];
        first.SetNotatedLocation(0, 0, m_conductor.GetConductorMeasure(0)->GetMeter());
        span.startTime = first.time;
        span.searchStart = span.startCluster;
    }
    const int lastMeasure = m_conductor.TicksToLocation(m_clusters.back().time).measure;
    for (span.measure = 0; span.measure <= lastMeasure; ++span.measure) {
        span.meter = &m_conductor.GetMeter(span.measure);
        const int measureStart = m_conductor.LocationToTicks(CLocation(span.measure));
        const int measureLength = span.meter->GetMeasureLength();
        const int spanLength = GetSpanLength(*span.meter);
        for (span.position = 0; span.position < measureLength; span.position += span.length) {
            span.length = std::min(spanLength, measureLength - span.position);
            const int end = measureStart + span.position + span.length;
            span.endCluster = FindCluster(end, span.searchStart);
            span.endTime = end;
            if (span.endCluster == span.startCluster)
                span.endCluster = NoCluster;
            if (span.endCluster != NoCluster) {
                if (IsMeantFor(end, span.endCluster))
                    span.endTime = m_clusters[span.endCluster].time;
                else
                    span.endCluster = NoCluster;
            }
            QuantizeSpan(span);
            span.startTime = span.endTime;
            span.startCluster = span.endCluster;
            if (span.endCluster != NoCluster)
                span.searchStart = span.endCluster;
        }
    }
    KeepAttacksApart();
}

// Attacks that are closer than a sixteenth follow each other where a key is let go about when the next
// is struck. The hands of a short chord are not as far apart as the quickest notes.
bool CNoteClusterArray::FollowEachOther(const CNoteCluster& earlier,
                                        const CNoteCluster& later) const
{
    constexpr int QuickestNote = 45;
    const int gap = later.time - earlier.time;
    const auto leadsOn = [&](const Note& note) {
        return (gap >= QuickestNote && note.release <= later.time + gap / 2) ||
               SlidesTo(note, GetNotes(later).front());
    };
    return gap >= CRhythmStyleOptions::SeparateAttacks ||
           (!m_track->IsPercussion() && std::ranges::any_of(GetNotes(earlier), leadsOn));
}

// A lone attack between the beats goes to an end of its span, though another attack may stand there
// already. Of two that were played clearly one after the other, the one farther from the place moves.
void CNoteClusterArray::KeepAttacksApart()
{
    for (std::size_t first = 0, i = 1; i < m_clusters.size(); ++i) {
        const CNoteCluster &earlier = m_clusters[first], &later = m_clusters[i];
        if (later.location == earlier.location && FollowEachOther(earlier, later)) {
            const int place = m_conductor.LocationToTicks(later.location);
            MoveToFreePlace(place - earlier.time > later.time - place ? first++ : i,
                            later.time - earlier.time);
        }
        if (m_clusters[first].location != later.location)
            first = i;
    }
}

// Moves a cluster towards where it was played, to the nearest plain place that lies between its
// neighbours. In a tuplet only the places of the tuplet will do. A quick note, which is played `gap`
// ticks from the other one, is not written much further away.
void CNoteClusterArray::MoveToFreePlace(std::size_t index, int gap)
{
    CNoteCluster& cluster = m_clusters[index];
    const int shared = m_conductor.LocationToTicks(cluster.location);
    const bool back = cluster.time < shared;
    const std::size_t beside = back ? index - 1 : index + 1;
    const CNoteCluster* neighbour = beside < m_clusters.size() ? &m_clusters[beside] : nullptr;
    const int measure = m_conductor.TicksToLocation(cluster.time).measure;
    const int barline = m_conductor.LocationToTicks(CLocation(measure));

    int start = barline, kind = 0, span = 0;
    for (const CNoteCluster* member : { neighbour, &std::as_const(cluster) }) {
        if (!member || !member->tupletKind)
            continue;
        const int first =
            m_conductor.LocationToTicks(member->location) -
            member->tupletPosition * GetTupletNormalCount(member->tupletKind) / member->tupletKind;
        if (cluster.time >= first && cluster.time < first + member->tupletSpan)
            std::tie(start, kind, span) = std::tuple(first, member->tupletKind, member->tupletSpan);
    }
    const int limit = neighbour ? m_conductor.LocationToTicks(neighbour->location)
                      : back    ? -1
                                : std::numeric_limits<int>::max();
    const int coarsest = kind ? span / kind : m_options->evensOutSwing ? 2 * Sixteenth : Sixteenth;
    for (const int step : { coarsest, coarsest / 2, coarsest / 4 }) {
        if (gap < CRhythmStyleOptions::SeparateAttacks &&
            step > std::max(gap * 3 / 2, coarsest / 4))
            continue;
        int tick = start + (cluster.time - start + step / 2) / step * step;
        if (tick == shared)
            tick += back ? -step : step;
        if (back ? tick <= limit || tick > shared : tick >= limit || tick < shared)
            continue;
        const bool inTuplet = kind && tick < start + span;
        cluster.SetNotatedLocation(
            measure, tick - barline, m_conductor.GetMeter(measure), inTuplet ? kind : 0,
            inTuplet ? kind * (tick - start) / GetTupletNormalCount(kind) : 0, inTuplet ? span : 0);
        return;
    }
}

std::int64_t CNoteClusterArray::QuantizeSpan(const Span& span)
{
    if (span.endCluster != NoCluster)
        m_clusters[span.endCluster].SetNotatedLocation(span.measure, span.position + span.length,
                                                       *span.meter);

    const int last =
        span.endCluster != NoCluster ? span.endCluster : static_cast<int>(m_clusters.size());
    int first = span.startCluster != NoCluster ? span.startCluster + 1 : span.searchStart;
    int count = last - first;
    if (span.startCluster == NoCluster || span.endCluster == NoCluster) {
        while (first < last && m_clusters[first].time < span.startTime)
            ++first;
        for (count = 0; first + count < last && m_clusters[first + count].time <= span.endTime;)
            ++count;
    }

    if (count <= 0)
        return 0;
    if (count == 1 && span.length <= CRhythmStyleOptions::LongestSpanOfOneAttack)
        return PlaceOneCluster(span, first);
    if (count == 2)
        return PlaceTwoClusters(span, first);
    if (count == 3 ||
        (count == 4 && span.startCluster != NoCluster && span.endCluster != NoCluster))
        return PlaceOrKeepSplit(span, first, count);
    if (span.length >= ShortestDividedSpan)
        return SplitSpan(span);

    // More attacks than the shortest notes have room for: each goes to the nearer end.
    for (int i = first; i < first + count; ++i) {
        Span both = span;
        both.startCluster = both.endCluster = i;
        PlaceOneCluster(both, i);
    }
    return CRhythmStyleOptions::DenseSpanCost;
}

std::int64_t CNoteClusterArray::SplitSpan(const Span& span)
{
    Span first = span;
    first.length = span.length / 2;
    first.endTime = (span.startTime + span.endTime) / 2;
    first.endCluster = FindCluster(first.endTime, span.searchStart);
    const bool usable = first.endCluster != NoCluster && first.endCluster != span.startCluster &&
                        first.endCluster != span.endCluster &&
                        IsMeantFor(first.endTime, first.endCluster);
    if (usable)
        first.endTime = m_clusters[first.endCluster].time;
    else
        first.endCluster = NoCluster;

    Span second = span;
    second.position += first.length;
    second.length = span.length - first.length;
    second.startTime = first.endTime;
    second.startCluster = first.endCluster;
    if (first.endCluster != NoCluster)
        second.searchStart = first.endCluster;
    const std::int64_t cost = QuantizeSpan(first);
    return cost + QuantizeSpan(second);
}

// How far the playing is off the pattern, times its weight.
std::int64_t CNoteClusterArray::GetCost(const Span& span, int first, int count,
                                        const RhythmPattern& pattern) const
{
    std::int64_t error = 0;
    for (int i = 0; i < count; ++i) {
        const int position = pattern.positions[i] * span.length / PatternLength;
        const int expected = static_cast<int>(static_cast<std::int64_t>(position) *
                                              (span.endTime - span.startTime) / span.length);
        error += std::abs(expected - (m_clusters[first + i].time - span.startTime));
    }
    return error * pattern.weight;
}

void CNoteClusterArray::Place(const Span& span, int first, int count, const RhythmPattern& pattern)
{
    const int kind = pattern.tupletKind;
    for (int i = 0; i < count; ++i) {
        CNoteCluster& cluster = m_clusters[first + i];
        const int offset = pattern.positions[i] * span.length / PatternLength;
        if (kind && offset < span.length)
            cluster.SetNotatedLocation(span.measure, span.position + offset, *span.meter, kind,
                                       kind * offset / GetTupletNormalCount(kind), span.length);
        else
            cluster.SetNotatedLocation(span.measure, span.position + offset, *span.meter);
    }
    if (kind && span.startCluster != NoCluster)
        m_clusters[span.startCluster].OpenTuplet(kind, span.length);
}

std::int64_t CNoteClusterArray::PlaceOneCluster(const Span& span, int cluster)
{
    const auto holds = [](RhythmPattern::At rule, int neighbour) {
        return rule == RhythmPattern::Any ||
               (rule == RhythmPattern::Some) == (neighbour != NoCluster);
    };
    const RhythmPattern *best = nullptr, *offBeat = nullptr;
    std::int64_t bestCost = 0;
    int lastPosition = -1;
    for (const RhythmPattern& pattern : m_options->GetPatterns(1)) {
        if (pattern.positions[0] == lastPosition || span.length < pattern.minimumSpan ||
            !holds(pattern.start, span.startCluster) || !holds(pattern.end, span.endCluster))
            continue;
        lastPosition = pattern.positions[0];
        if (lastPosition == Eighth)
            offBeat = &pattern;
        const std::int64_t cost = GetCost(span, cluster, 1, pattern);
        if (!best || cost < bestCost) {
            best = &pattern;
            bestCost = cost;
        }
    }
    ENGINE_ASSERT(best, "Rhythm");
    // In swing an eighth off the beat may come as late as a sixteenth before the next one.
    const int played = (m_clusters[cluster].time - span.startTime) * Quarter /
                       std::max(span.endTime - span.startTime, 1);
    if (m_options->evensOutSwing && span.length == Quarter && offBeat && played > Eighth &&
        played <= 3 * Sixteenth + SnapDistance)
        best = offBeat;
    Place(span, cluster, 1, *best);
    return bestCost;
}

std::int64_t CNoteClusterArray::PlaceTwoClusters(const Span& span, int first)
{
    const auto patterns = m_options->GetPatterns(2);
    const RhythmPattern* best = &patterns[0];
    std::int64_t bestCost = std::numeric_limits<std::int32_t>::max();
    for (const RhythmPattern& pattern : patterns) {
        if (span.length < pattern.minimumSpan || span.length > pattern.maximumSpan)
            continue;
        const std::int64_t cost = GetCost(span, first, 2, pattern);
        if (cost < bestCost) {
            best = &pattern;
            bestCost = cost;
        }
    }
    if (!best->tupletKind && span.length > Sixteenth) {
        Span inner = span;
        inner.searchStart = first;
        return SplitSpan(inner);
    }
    Place(span, first, 2, *best);
    return bestCost;
}

// Three or four attacks are written in halves of the span, unless a tuplet fits them better.
std::int64_t CNoteClusterArray::PlaceOrKeepSplit(const Span& span, int first, int count)
{
    std::int64_t cost = SplitSpan(span);
    const RhythmPattern* best = nullptr;
    for (const RhythmPattern& pattern : m_options->GetPatterns(count)) {
        if (span.length < pattern.minimumSpan || span.length > pattern.maximumSpan)
            continue;
        const std::int64_t patternCost = GetCost(span, first, count, pattern);
        if (patternCost < cost + (best ? 0 : 1)) {
            best = &pattern;
            cost = patternCost;
        }
    }
    if (best)
        Place(span, first, count, *best);
    return cost;
}

}

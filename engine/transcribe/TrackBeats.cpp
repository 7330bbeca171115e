#include "engine/transcribe/TrackBeats.h"

#include "engine/model/values/MusicDefinitions.h"
#include "engine/transcribe/DurationChain.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <optional>
#include <tuple>

namespace NE {

namespace {

// The step of a chain that begins at one of its members.
struct Step
{
    const CDurationChain* chain;
    int place; // among the members

    int From() const { return chain->members[place]; }
    int To() const { return chain->members[place + 1]; }
};

// A step that other chains support.
struct Link
{
    Step step;
    int strength;
};

// What the search knows of one cluster.
struct Node
{
    std::vector<Step> steps; // that begin here
    std::vector<Link> links; // that end here
    int score = 0;           // the sum of the strengths along the best path to here
    std::optional<Step> bestLink;
};

// A length in ticks, and how many milliseconds it takes.
struct Unit
{
    int ticks;
    std::int64_t milliseconds;
};

// Returns how often in a row a coarse chain meets every n-th member of a finer one, counted from two
// steps that begin at the same cluster; 0 when the coarse step is no multiple of the fine one.
int ChainAgreement(const Step& coarse, const Step& fine)
{
    const std::optional<int> met = fine.chain->Find(coarse.To());
    const int ratio = met ? *met - fine.place : 0;
    if (ratio < 2)
        return 0;
    const auto meetAfter = [&](int steps) {
        const int a = coarse.place + steps, b = fine.place + steps * ratio;
        return a >= 0 && b >= 0 && a <= coarse.chain->GetStepCount() &&
               b <= fine.chain->GetStepCount() &&
               coarse.chain->members[a] == fine.chain->members[b];
    };
    int strength = 1;
    for (int steps = 2; meetAfter(steps); ++steps)
        ++strength;
    for (int steps = -1; meetAfter(steps); --steps)
        ++strength;
    return strength;
}

// Returns the ticks of a step from those of another that begins at the same cluster; 0 when neither
// is a multiple of the other, or when no note value comes of it.
int LinkRatio(const Step& known, int length, const Step& target)
{
    if (const auto met = known.chain->Find(target.To()))
        return length * (*met - known.place);
    const auto met = target.chain->Find(known.To());
    const int parts = met ? *met - target.place : 0;
    return parts && length % parts == 0 && IsValidBeatLength(length / parts) ? length / parts : 0;
}

// The very first length: the note value that brings the tempo nearest to 120 quarters a minute.
int GetFirstLength(int milliseconds)
{
    int limit = 45;
    while (limit < milliseconds)
        limit *= 2;
    return limit * 2 / 3;
}

// Chains drift, and errors add up from chain to chain. A length that would make a quarter note absurdly
// short or long is halved or doubled.
int KeepTempoPlayable(int length, int milliseconds)
{
    constexpr std::int64_t ShortestQuarter = 200, LongestQuarter = 2000; // milliseconds
    const std::int64_t scaled = std::int64_t{ milliseconds } * TicksPerQuarterNote;
    while (scaled < ShortestQuarter * length && length % 2 == 0)
        length /= 2;
    while (scaled > LongestQuarter * length)
        length *= 2;
    return length;
}

class CBeatTracker
{
public:
    explicit CBeatTracker(std::vector<CBeatCluster>& clusters)
        : m_clusters(clusters), m_chains(FindDurationChains(clusters)), m_nodes(clusters.size())
    {
    }

    void IndexChainMembers();
    void LinkChains();
    void ChooseBestLinks();
    void AssignBeatLengths();
    void AssignClusterTicks();

private:
    int GetInterval(int from, int to) const
    {
        return m_clusters[to].attack - m_clusters[from].attack;
    }
    int GetInterval(const Step& step) const { return GetInterval(step.From(), step.To()); }
    void AddLink(const Step& step, int strength);
    double GetLikeness(const Step& step) const;

    std::optional<int> FindBestEnd(int first, int last) const;
    void SetBeat(int from, int to, int length);
    int LinkLength(const Step& step);
    int DeriveLength(const Step& step) const;
    int DeriveLengthNearby(const Step& step) const;
    int BeatLength(int from, int to, int tempo) const;
    Unit FindUnitNear(int from, int to) const;

    std::vector<CBeatCluster>& m_clusters;
    const std::vector<CDurationChain> m_chains;
    std::vector<Node> m_nodes;
    std::map<const CDurationChain*, int> m_lengths; // ticks of one step, where they are known
};

// ---- The path of beats --------------------------------------------------------------------------

void CBeatTracker::IndexChainMembers()
{
    for (const CDurationChain& chain : m_chains)
        for (int place = 0; place < chain.GetStepCount(); ++place)
            m_nodes[chain.members[place]].steps.push_back({ &chain, place });
}

void CBeatTracker::AddLink(const Step& step, int strength)
{
    std::vector<Link>& links = m_nodes[step.To()].links;
    const auto found =
        std::ranges::find(links, step.chain, [](const Link& link) { return link.step.chain; });
    if (found == links.end())
        links.push_back({ step, strength });
    else
        found->strength = std::max(found->strength, strength);
}

// Two chains that fit inside each other, as quarters and eighths do, support each other.
void CBeatTracker::LinkChains()
{
    for (const Node& node : m_nodes)
        for (const Step& coarse : node.steps)
            for (const Step& fine : node.steps)
                if (const int strength = ChainAgreement(coarse, fine)) {
                    AddLink(coarse, strength);
                    AddLink(fine, strength);
                }
}

// Returns 1 for a step as long as the usual beat, and less for longer and shorter ones.
double CBeatTracker::GetLikeness(const Step& step) const
{
    constexpr int UsualBeat = 500; // milliseconds
    const int interval = GetInterval(step);
    return static_cast<double>(std::min(interval, UsualBeat)) / std::max(interval, UsualBeat);
}

void CBeatTracker::ChooseBestLinks()
{
    for (Node& node : m_nodes)
        for (const Link& link : node.links) {
            const int score = m_nodes[link.step.From()].score + link.strength;
            if (score > node.score ||
                (score == node.score && GetLikeness(link.step) > GetLikeness(*node.bestLink))) {
                node.score = score;
                node.bestLink = link.step;
            }
        }
}

// ---- Their lengths in ticks ---------------------------------------------------------------------

// Returns the cluster of the stretch with the highest score whose link begins inside the stretch.
std::optional<int> CBeatTracker::FindBestEnd(int first, int last) const
{
    std::optional<int> best;
    for (int i = first + 1; i <= last; ++i) {
        const Node& node = m_nodes[i];
        if (node.bestLink && node.bestLink->From() >= first &&
            (!best || node.score >= m_nodes[*best].score))
            best = i;
    }
    return best;
}

void CBeatTracker::SetBeat(int from, int to, int length)
{
    m_clusters[from].nextBeat = to;
    m_clusters[from].beatLength = length;
}

// The best path is followed backwards as far as it goes. What lies before it and behind it is then
// treated in the same way; a stretch without any link is one long beat.
void CBeatTracker::AssignBeatLengths()
{
    struct Stretch
    {
        int first, last;
        int tempo; // milliseconds of a quarter note, next to the stretch
    };
    std::vector<Stretch> open = { { 0, static_cast<int>(m_clusters.size()) - 1, 0 } };
    while (!open.empty()) {
        auto [first, last, tempo] = open.back();
        open.pop_back();
        const std::optional<int> end = FindBestEnd(first, last);
        if (!end) {
            if (first < last)
                SetBeat(first, last, BeatLength(first, last, tempo));
            continue;
        }
        int start = *end;
        while (m_nodes[start].bestLink && m_nodes[start].bestLink->From() >= first) {
            const Step step = *m_nodes[start].bestLink;
            int length = LinkLength(step);
            if (!length)
                length = BeatLength(step.From(), step.To(), tempo);
            length = KeepTempoPlayable(length, GetInterval(step));
            m_lengths[step.chain] = length;
            SetBeat(step.From(), step.To(), length);
            tempo =
                static_cast<int>(std::int64_t{ GetInterval(step) } * TicksPerQuarterNote / length);
            start = step.From();
        }
        open.push_back({ *end, last, tempo });
        open.push_back({ first, start, tempo });
    }
}

// Returns the ticks of a step as the chains that are already measured tell them, or 0. The other
// chains that begin at its cluster learn their lengths from it.
int CBeatTracker::LinkLength(const Step& step)
{
    const auto known = m_lengths.find(step.chain);
    const int length = m_lengths.empty()          ? GetFirstLength(GetInterval(step))
                       : known != m_lengths.end() ? known->second
                                                  : DeriveLengthNearby(step);
    for (const Step& other : m_nodes[step.From()].steps)
        if (const int derived = LinkRatio(step, length, other))
            m_lengths.emplace(other.chain, derived);
    return length;
}

int CBeatTracker::DeriveLength(const Step& step) const
{
    for (const Step& other : m_nodes[step.From()].steps)
        if (const auto known = m_lengths.find(other.chain); known != m_lengths.end())
            if (const int length = LinkRatio(other, known->second, step))
                return length;
    return 0;
}

// Asks at the step itself, then at the other steps of its chain, the nearest first.
int CBeatTracker::DeriveLengthNearby(const Step& step) const
{
    const int count = step.chain->GetStepCount();
    for (int distance = 0; distance < count; ++distance)
        for (const int place : { step.place + distance, step.place - distance })
            if (place >= 0 && place < count)
                if (const int length = DeriveLength({ step.chain, place }))
                    return length;
    return 0;
}

// Returns a step of the measured chain that lies nearest to the interval, made as fine as the
// shortest measured step allows, and neither dotted nor a triplet.
Unit CBeatTracker::FindUnitNear(int from, int to) const
{
    const int begin = m_clusters[from].attack, end = m_clusters[to].attack;
    std::optional<std::tuple<bool, int>> best; // no valid length; the time that both span
    Unit unit = {};
    for (const auto& [chain, length] : m_lengths) {
        const auto next = std::ranges::upper_bound(
            chain->members.begin() + 1, chain->members.end() - 1, (begin + end) / 2, {},
            [this](int member) { return m_clusters[member].attack; });
        const int stepBegin = m_clusters[next[-1]].attack, stepEnd = m_clusters[next[0]].attack;
        const std::tuple rank(!IsValidBeatLength(length),
                              std::max(end, stepEnd) - std::min(begin, stepBegin));
        if (!best || rank < *best) {
            best = rank;
            unit = { length, stepEnd - stepBegin };
        }
    }
    int finest = unit.ticks;
    for (const auto& [chain, length] : m_lengths)
        if (length < finest && unit.ticks % length == 0)
            finest = length;
    const int plain = finest % 9 == 0 ? finest / 3 : finest % 3 != 0 ? finest * 3 : finest;
    return { plain, unit.milliseconds * plain / unit.ticks };
}

// Returns the ticks of an interval that no chain measures: the multiple or part of a step nearby that
// changes the tempo least.
int CBeatTracker::BeatLength(int from, int to, int tempo) const
{
    const int interval = GetInterval(from, to);
    if (m_lengths.empty())
        return GetFirstLength(interval);
    const Unit unit = FindUnitNear(from, to);
    const auto getChange = [&](int length) {
        return std::abs(std::int64_t{ interval } * TicksPerQuarterNote / length - tempo);
    };
    int best = unit.ticks;
    if (unit.milliseconds < interval) {
        for (int times = 2; getChange(best) > 0; ++times) {
            if (times % 2 != 0 && times % 3 != 0)
                continue;
            if (getChange(unit.ticks * times) > getChange(best))
                break;
            best = unit.ticks * times;
        }
    } else {
        for (int parts = 2; parts <= unit.ticks; ++parts) {
            const int length = unit.ticks / parts;
            if (getChange(length) > getChange(best))
                break;
            if (IsValidBeatLength(length))
                best = length;
        }
    }
    return best;
}

void CBeatTracker::AssignClusterTicks()
{
    m_clusters.front().time = 0;
    for (int beat = 0; m_clusters[beat].nextBeat; beat = m_clusters[beat].nextBeat) {
        const CBeatCluster& from = m_clusters[beat];
        for (int i = beat + 1; i <= from.nextBeat; ++i)
            m_clusters[i].time =
                from.time + static_cast<int>(std::int64_t{ GetInterval(beat, i) } *
                                             from.beatLength / GetInterval(beat, from.nextBeat));
    }
}

}

bool IsValidBeatLength(int ticks)
{
    const int unit = ticks % 15 == 0 ? 15 : 20;
    return ticks > 0 && ticks % unit == 0 &&
           std::has_single_bit(static_cast<unsigned>(ticks / unit));
}

void TrackBeats(std::vector<CBeatCluster>& clusters)
{
    CBeatTracker tracker(clusters);
    tracker.IndexChainMembers();
    tracker.LinkChains();
    tracker.ChooseBestLinks();
    tracker.AssignBeatLengths();
    tracker.AssignClusterTicks();
}

}

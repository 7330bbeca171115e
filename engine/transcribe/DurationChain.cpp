#include "engine/transcribe/DurationChain.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <utility>

namespace NE {

namespace {

constexpr int ChainReach = 2500; // milliseconds

// Two steps count as equal within a quarter of a short step, or an eighth of a long one.
int GetTolerance(int step)
{
    constexpr int Short = 125, Long = 1000, ShortWeight = 32, LongWeight = 16, Whole = 128;
    const int weight = ShortWeight + (std::clamp(step, Short, Long) - Short) *
                                         (LongWeight - ShortWeight) / (Long - Short);
    return std::min(step, Long) * weight / Whole;
}

class CChainFinder
{
public:
    explicit CChainFinder(const std::vector<CBeatCluster>& clusters) : m_clusters(clusters) {}

    std::vector<CDurationChain> Find()
    {
        for (int middle = 1; IsCluster(middle + 1); ++middle)
            FindTriplesAround(middle);
        return std::move(m_chains);
    }

private:
    bool IsCluster(int index) const { return index >= 0 && index < std::ssize(m_clusters); }
    int GetDistance(int a, int b) const
    {
        return std::abs(m_clusters[a].attack - m_clusters[b].attack);
    }

    // Returns the most beat-like cluster that lies about one step from the middle, looking from the
    // given cluster outwards. None of these is nearer than the step.
    std::optional<int> FindPartner(int middle, int from, int step) const
    {
        const int direction = from < middle ? -1 : 1, farthest = step + GetTolerance(step);
        std::optional<int> best;
        for (int i = from; IsCluster(i) && GetDistance(middle, i) <= farthest; i += direction)
            if (!best || m_clusters[i].priority > m_clusters[*best].priority)
                best = i;
        return best;
    }

    // Goes outwards on both sides, from the shortest step to the longest.
    void FindTriplesAround(int middle)
    {
        int left = middle - 1, right = middle + 1;
        for (bool isFirst = true; IsCluster(left) && IsCluster(right); isFirst = false) {
            const int step = std::min(GetDistance(middle, left), GetDistance(middle, right));
            if (step > ChainReach && !isFirst)
                return;
            const auto before = FindPartner(middle, left, step);
            const auto after = FindPartner(middle, right, step);
            if (!before) {
                ++right;
            } else if (!after) {
                --left;
            } else {
                AddTriple(*before, middle, *after);
                const bool isLeftFarther =
                    GetDistance(middle, *before) > GetDistance(middle, *after);
                left = isLeftFarther ? *before : *before - 1;
                right = isLeftFarther ? *after + 1 : *after;
            }
        }
    }

    void AddTriple(int before, int middle, int after)
    {
        const auto growing = m_byLastStep.find({ before, middle });
        std::size_t chain = m_chains.size();
        if (growing == m_byLastStep.end()) {
            m_chains.push_back({ { before, middle } });
        } else {
            chain = growing->second;
            m_byLastStep.erase(growing);
        }
        m_chains[chain].members.push_back(after);
        m_byLastStep.insert({ { middle, after }, chain });
    }

    const std::vector<CBeatCluster>& m_clusters;
    std::vector<CDurationChain> m_chains;
    std::map<std::pair<int, int>, std::size_t> m_byLastStep; // the chains that can still grow
};

}

std::optional<int> CDurationChain::Find(int cluster) const
{
    const auto found = std::lower_bound(members.begin(), members.end(), cluster);
    if (found == members.end() || *found != cluster)
        return {};
    return static_cast<int>(found - members.begin());
}

std::vector<CDurationChain> FindDurationChains(const std::vector<CBeatCluster>& clusters)
{
    return CChainFinder(clusters).Find();
}

}

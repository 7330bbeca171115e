#pragma once
#include "engine/transcribe/BeatCluster.h"

#include <optional>
#include <vector>

namespace NE {

// Three or more clusters that follow each other at nearly equal distances: a pulse that a listener
// could tap. Each step is compared with its neighbour only, so a chain follows a changing tempo.
struct CDurationChain
{
    std::vector<int> members; // indices of clusters, rising

    // Returns how many steps from its start the chain meets the cluster.
    std::optional<int> Find(int cluster) const;
    int GetStepCount() const { return static_cast<int>(members.size()) - 1; }
};

// Returns all chains whose steps are at most two and a half seconds long.
std::vector<CDurationChain> FindDurationChains(const std::vector<CBeatCluster>& clusters);

}

#pragma once
#include <utility>
#include <vector>

namespace NE {

// The user's layout decisions are kept with each measure, so that they stay with the music when
// systems break elsewhere. A system or staff takes the value that most of its measures have; in a
// tie, the first.
template <class ValueOf>
int MostFrequentValue(int firstMeasure, int lastMeasure, ValueOf valueOf)
{
    std::vector<std::pair<int, int>> counts; // of each value
    for (int n = firstMeasure; n <= lastMeasure; ++n) {
        const int value = valueOf(n);
        std::size_t i = 0;
        while (i < counts.size() && counts[i].first != value)
            ++i;
        if (i == counts.size())
            counts.emplace_back(value, 0);
        ++counts[i].second;
    }
    std::pair<int, int> most{ 0, 0 };
    for (const auto& entry : counts)
        if (entry.second > most.second)
            most = entry;
    return most.first;
}
}

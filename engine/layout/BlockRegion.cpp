#include "engine/layout/BlockRegion.h"

#include <algorithm>

namespace NE {

namespace {

// Adds a piece of a source block; pieces of one block that follow each other stay one block.
class CPieces
{
public:
    explicit CPieces(std::size_t expected) { m_blocks.reserve(expected); }

    void Add(int start, int end, const CBlock& source)
    {
        if (m_last == &source && m_blocks.back().end == start)
            m_blocks.back().end = end;
        else if (start < end)
            m_blocks.push_back({ start, end, source.height });
        m_last = &source;
    }

    std::vector<CBlock> Take() { return std::move(m_blocks); }

private:
    std::vector<CBlock> m_blocks;
    const CBlock* m_last = nullptr;
};

}

int CBlockRegion::GetMaxHeight() const
{
    if (m_blocks.empty())
        return 0;
    return std::max_element(m_blocks.begin(), m_blocks.end(),
                            [](const CBlock& a, const CBlock& b) { return a.height < b.height; })
        ->height;
}

int CBlockRegion::GetMaxHeightBetween(int a, int b) const
{
    std::optional<int> highest;
    for (const CBlock& block : m_blocks) {
        if (block.start <= b && block.end >= a)
            highest = std::max(highest.value_or(block.height), block.height);
    }
    return highest.value_or(0);
}

void CBlockRegion::OffsetHeights(int distance)
{
    for (CBlock& block : m_blocks)
        block.height += distance;
}

void CBlockRegion::Shift(int distance)
{
    for (CBlock& block : m_blocks) {
        block.start += distance;
        block.end += distance;
    }
}

void CBlockRegion::MergeMax(const CBlock& block)
{
    const auto first =
        std::partition_point(m_blocks.begin(), m_blocks.end(),
                             [&](const CBlock& mine) { return mine.end <= block.start; });
    auto last = first;
    bool hidden = false;
    while (last != m_blocks.end() && last->start < block.end) {
        hidden |=
            last->height >= block.height && last->start <= block.start && last->end >= block.end;
        ++last;
    }
    if (hidden || block.start >= block.end)
        return;

    // What was there stays where it is as high; the block fills the gaps.
    static thread_local std::vector<CBlock> merged; // its memory is used again
    merged.clear();
    int from = block.start;
    const auto add = [&](int start, int end, int height) {
        if (start < end)
            merged.push_back({ start, end, height });
    };
    for (auto mine = first; mine != last; ++mine) {
        if (mine->height >= block.height) {
            add(from, mine->start, block.height);
            merged.push_back(*mine);
            from = mine->end;
        } else {
            add(mine->start, block.start, mine->height);
        }
    }
    add(from, block.end, block.height);
    if (first != last && last[-1].height < block.height)
        add(block.end, last[-1].end, last[-1].height);

    const auto room = std::min(last - first, static_cast<std::ptrdiff_t>(merged.size()));
    const auto rest = std::copy_n(merged.begin(), room, first);
    if (rest != last)
        m_blocks.erase(rest, last);
    else
        m_blocks.insert(last, merged.begin() + room, merged.end());
}

void CBlockRegion::MergeMax(const CBlockRegion& other)
{
    if (other.m_blocks.empty() || &other == this)
        return;
    if (other.m_blocks.size() == 1 && !m_blocks.empty())
        return MergeMax(other.m_blocks.front());
    if (m_blocks.empty()) {
        m_blocks = other.m_blocks;
        return;
    }

    const std::vector<CBlock> mine = std::move(m_blocks);
    CPieces pieces(mine.size() + other.m_blocks.size() + 1);
    auto a = mine.begin();
    auto b = other.m_blocks.begin();
    int x = std::min(a->start, b->start);
    while (a != mine.end() || b != other.m_blocks.end()) {
        // Pass the blocks that end here, then see which of the two stand at x.
        if (a != mine.end() && a->end <= x) {
            ++a;
            continue;
        }
        if (b != other.m_blocks.end() && b->end <= x) {
            ++b;
            continue;
        }
        const bool inA = a != mine.end() && a->start <= x;
        const bool inB = b != other.m_blocks.end() && b->start <= x;
        int next = 2147483647;
        if (a != mine.end())
            next = std::min(next, inA ? a->end : a->start);
        if (b != other.m_blocks.end())
            next = std::min(next, inB ? b->end : b->start);
        if (inA && (!inB || a->height >= b->height))
            pieces.Add(x, next, *a);
        else if (inB)
            pieces.Add(x, next, *b);
        x = next;
    }
    m_blocks = pieces.Take();
}

void CBlockRegion::MergeMax(const CBlockRegion& other, int raise)
{
    CBlockRegion raised;
    raised.m_blocks.reserve(other.m_blocks.size());
    for (const CBlock& block : other.m_blocks) {
        if (block.height + raise > 0)
            raised.m_blocks.push_back({ block.start, block.end, block.height + raise });
    }
    if (m_blocks.empty())
        *this = std::move(raised);
    else
        MergeMax(raised);
}

int CBlockRegion::GetStackHeight(const CBlockRegion& other) const
{
    if (m_blocks.empty())
        return other.GetMaxHeight();
    if (other.m_blocks.empty())
        return GetMaxHeight();

    std::optional<int> highest;
    const auto candidate = [&](int height) {
        highest = std::max(highest.value_or(height), height);
    };
    auto r = other.m_blocks.begin();
    for (auto s = m_blocks.begin(); s != m_blocks.end();) {
        if (r == other.m_blocks.end()) {
            candidate(s->height);
            ++s;
            continue;
        }
        const bool overlap = r->start < s->end && s->start < r->end;
        candidate(overlap ? s->height + r->height : s->height);
        const int sEnd = s->end;
        const int rEnd = r->end;
        if (rEnd <= sEnd)
            ++r;
        if (sEnd <= rEnd)
            ++s;
    }
    for (; r != other.m_blocks.end(); ++r)
        candidate(r->height);
    return highest.value_or(0);
}

}

#pragma once
#include <optional>
#include <utility>
#include <vector>

namespace NE {

// One step of a skyline: from start up to end it stands height high.
struct CBlock
{
    int start = 0;
    int end = 0;
    int height = 0;

    bool operator==(const CBlock&) const = default;
};

// A skyline: the outline by which layout places one object against another without collisions.
// Blocks lie in order and do not overlap; two that only touch are clear of each other. The same
// type serves outlines seen from above (x and heights) and from the side (y and widths).
class CBlockRegion
{
public:
    CBlockRegion() = default;
    CBlockRegion(int start, int end, int height) : m_blocks{ { start, end, height } } {}

    const std::vector<CBlock>& Blocks() const { return m_blocks; }
    bool IsEmpty() const { return m_blocks.empty(); }
    void Clear() { m_blocks.clear(); }
    bool operator==(const CBlockRegion&) const = default;

    int GetMaxHeight() const; // 0 when empty
    int GetMaxHeightBetween(int a, int b) const;

    void OffsetHeights(int distance);
    void Shift(int distance);

    // Takes the higher of the two skylines everywhere. Merging a single block only visits the
    // blocks that it overlaps.
    void MergeMax(const CBlockRegion& other);
    void MergeMax(const CBlock& block);
    // The same with the other raised first; what does not rise above 0 then is left out.
    void MergeMax(const CBlockRegion& other, int raise);

    // How high the foot of an object must stand to clear this skyline, when the other is the
    // object's outline hanging down from its foot.
    int GetStackHeight(const CBlockRegion& other) const;

private:
    std::vector<CBlock> m_blocks;
};

}

#include "engine/layout/BlockRegion.h"

#include <gtest/gtest.h>

#include <random>

using NE::CBlock;
using NE::CBlockRegion;

namespace {

CBlockRegion Region(std::initializer_list<CBlock> blocks)
{
    CBlockRegion region;
    for (const CBlock& b : blocks)
        region.MergeMax(CBlockRegion(b.start, b.end, b.height));
    return region;
}

TEST(BlockRegion, MergesByTheHigherBlock)
{
    struct
    {
        CBlockRegion base, other;
        std::vector<CBlock> merged;
    } cases[] = {
        { { 0, 100, 10 }, { 50, 150, 20 }, { { 0, 50, 10 }, { 50, 150, 20 } } },
        { { 0, 100, 20 }, { 50, 150, 10 }, { { 0, 100, 20 }, { 100, 150, 10 } } },
        { { 0, 100, 10 }, { 25, 75, 20 }, { { 0, 25, 10 }, { 25, 75, 20 }, { 75, 100, 10 } } },
        { { 0, 100, 10 }, { 0, 100, 10 }, { { 0, 100, 10 } } },
        { { 0, 10, 5 }, { 20, 30, 7 }, { { 0, 10, 5 }, { 20, 30, 7 } } },
        { {}, { 3, 4, 5 }, { { 3, 4, 5 } } },
    };
    for (auto& c : cases) {
        c.base.MergeMax(c.other);
        EXPECT_EQ(c.base.Blocks(), c.merged);
    }
}

TEST(BlockRegion, MergeIsTheMaximumAtEveryPlace)
{
    std::mt19937 random(7);
    for (int round = 0; round < 300; ++round) {
        CBlockRegion region;
        int heights[60] = {};
        for (int i = 0; i < 8; ++i) {
            const int start = static_cast<int>(random() % 50);
            const int end = start + 1 + static_cast<int>(random() % 10);
            const int height = 1 + static_cast<int>(random() % 9);
            region.MergeMax(CBlockRegion(start, end, height));
            for (int x = start; x < end; ++x)
                heights[x] = std::max(heights[x], height);
        }
        int at[60] = {};
        int last = -1;
        for (const CBlock& b : region.Blocks()) {
            ASSERT_GE(b.start, last);
            ASSERT_LT(b.start, b.end);
            last = b.end;
            std::fill(at + b.start, at + b.end, b.height);
        }
        ASSERT_TRUE(std::equal(at, at + 60, heights));
    }
}

TEST(BlockRegion, StacksClearOfWhatIsThere)
{
    const CBlockRegion base(0, 100, 10);
    EXPECT_EQ(base.GetStackHeight({ 100, 200, 5 }), 10); // touching blocks are clear
    EXPECT_EQ(base.GetStackHeight({ 50, 150, 5 }), 15);
    EXPECT_EQ(Region({ { 0, 10, 3 }, { 10, 20, 9 } })
                  .GetStackHeight(Region({ { 0, 10, 8 }, { 12, 15, 1 } })),
              11);
}

}

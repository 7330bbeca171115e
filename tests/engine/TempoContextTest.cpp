#include "engine/model/conductor/TempoContext.h"
#include "tests/engine/EventText.h"

#include <gtest/gtest.h>

using namespace NE;

TEST(TempoContext, ConvertsBothWays)
{
    struct
    {
        const char* tempos;
        int tick, time;
    } cases[] = {
        { "", 480, 50000 },
        { "0:t500000 960:t250000", 1920, 150000 },
        { "0:t500000 960:t250000", 960, 100000 },
        { "960:t500000", 0, -100000 },
        { "0:t500000 960:t1000000", 480000, 99900000 },
    };
    for (auto& c : cases) {
        CTestStream tempos(c.tempos);
        CTempoContext context(tempos);
        EXPECT_EQ(context.TicksToTime(c.tick), c.time) << c.tempos;
        EXPECT_EQ(context.TimeToTicks(c.time), c.tick) << c.tempos;
        context.TicksToTime(1000000);
        EXPECT_EQ(context.TicksToTime(c.tick), c.time) << "after a later one: " << c.tempos;
    }
}

TEST(TempoContext, FollowsScalesAndJumps)
{
    CTestStream tempos("0:t500000 960:t250000");
    CTempoContext scaled(tempos);
    scaled.SetTempoScale(2.0, 0);
    EXPECT_EQ(scaled.TicksToTime(1920), 300000);
    scaled.SetTempoScale(0.5, 1920);
    EXPECT_EQ(scaled.TicksToTime(1920), 300000);
    EXPECT_EQ(scaled.TicksToTime(2400), 300000 + 12500);

    // From 1920 back to 480, in the tempo that holds there.
    CTempoContext repeated(tempos);
    EXPECT_EQ(repeated.TicksToTime(1920), 150000);
    repeated.RebaseAtJump({ .source = 1920, .target = 480, .limit = CTempoContext::NoTick });
    EXPECT_EQ(repeated.TicksToTime(1920), 150000);
    EXPECT_EQ(repeated.TicksToTime(1920 + 480), 200000);
    EXPECT_EQ(repeated.TicksToTime(1920 + 960), 225000);
}

#include "platform/core/Timer.h"

#include "platform/core/Clock.h"
#include "platform/core/Messages.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

TEST(Clock, SurvivesItsWrap)
{
    CTestClock clock(0xFFFFFFF0);
    const std::uint32_t then = Milliseconds();
    clock.Advance(0x20);
    EXPECT_EQ(Milliseconds(), 0x10u);
    EXPECT_EQ(MillisecondsSince(then), 0x20);
}

TEST(Timer, TicksUntilItCancelsItself)
{
    std::atomic<int> ticks = 0, running = 0, overlaps = 0;
    const TimerId timer = StartTimer(1, [&](TimerId id) {
        overlaps += running++ > 0;
        std::this_thread::sleep_for(3ms);
        if (++ticks == 5)
            CancelTimerAndWait(id);
        --running;
    });
    while (ticks < 5)
        std::this_thread::sleep_for(1ms);
    CancelTimerAndWait(timer);
    EXPECT_EQ(ticks, 5);
    EXPECT_EQ(overlaps, 0);
}

TEST(Timer, IsQuietAfterTheWait)
{
    for (int i = 0; i < 50; ++i) {
        auto value = std::make_unique<int>(0);
        const TimerId timer = StartTimer(1, [&](TimerId) { ++*value; });
        std::this_thread::sleep_for(i % 5 * 500us);
        CancelTimerAndWait(timer);
        value.reset(); // a late tick would show in the sanitizers
    }
}

TEST(Timer, GoesOffOnce)
{
    std::atomic<int> calls = 0;
    const TimerId late = StartOneShotTimer(60'000, [&](TimerId) { calls += 100; });
    const TimerId soon = StartOneShotTimer(1, [&](TimerId) { ++calls; });
    while (calls == 0)
        std::this_thread::sleep_for(1ms);
    CancelTimerAndWait(soon);
    CancelTimerAndWait(late);
    EXPECT_EQ(calls, 1);
}

TEST(Messages, ArriveInOrderAndNeverAtAGoneWindow)
{
    std::vector<std::intptr_t> got;
    std::atomic<int> wakes = 0;
    SetMessageWaker([&] { ++wakes; });
    WindowHandle window = 0;
    window = RegisterWindow([&](unsigned message, std::intptr_t w, std::intptr_t) {
        got.push_back(w);
        if (message == 2)
            UnregisterWindow(window);
        return w;
    });
    std::thread([&] {
        for (int i = 0; i < 3; ++i)
            PostMessage(window, 1, i);
        PostMessage(window, 2, 3);
        PostMessage(window, 1, 4);
    }).join();
    EXPECT_EQ(wakes, 1);
    EXPECT_EQ(SendMessage(window, 1, 9), 9);
    while (DispatchPostedMessage()) {
    }
    EXPECT_EQ(got, (std::vector<std::intptr_t>{ 9, 0, 1, 2, 3 }));
    PostMessage(window, 1);
    EXPECT_EQ(SendMessage(window, 1, 9), 0);
    EXPECT_FALSE(DispatchPostedMessage());
    SetMessageWaker(nullptr);
}

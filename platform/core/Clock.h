#pragma once
#include <atomic>
#include <cstdint>

// The one clock of playing, recording and highlighting: milliseconds that never run backwards and
// start anew at 0 after 49 days. So only differences are compared: MillisecondsSince(then) < 500.

std::uint32_t Milliseconds();

inline std::int32_t MillisecondsSince(std::uint32_t then)
{
    return static_cast<std::int32_t>(Milliseconds() - then);
}

// While it lives, the clock shows what a test sets. Timers keep running by the real time.
class CTestClock
{
public:
    explicit CTestClock(std::uint32_t now = 0);
    ~CTestClock();
    CTestClock(const CTestClock&) = delete;
    CTestClock& operator=(const CTestClock&) = delete;

    void Advance(std::uint32_t milliseconds) { m_now += milliseconds; }

private:
    friend std::uint32_t Milliseconds();
    std::atomic<std::uint32_t> m_now;
};

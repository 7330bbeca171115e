#include "platform/core/Clock.h"

#include <chrono>

static std::atomic<const CTestClock*> s_testClock;

std::uint32_t Milliseconds()
{
    if (const CTestClock* test = s_testClock)
        return test->m_now;
    using namespace std::chrono;
    const auto now = steady_clock::now().time_since_epoch();
    return static_cast<std::uint32_t>(duration_cast<milliseconds>(now).count());
}

CTestClock::CTestClock(std::uint32_t now) : m_now(now) { s_testClock = this; }

CTestClock::~CTestClock() { s_testClock = nullptr; }

#include "platform/core/Timer.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <unordered_map>

namespace {

using Time = std::chrono::steady_clock::time_point;

struct Timer
{
    std::mutex lock;
    std::condition_variable changed;
    bool cancelled = false;
    bool ended = false; // no call will come and none is running
    std::thread::id thread;
};

struct Timers
{
    std::mutex lock;
    std::unordered_map<TimerId, std::shared_ptr<Timer>> running;
    TimerId last = 0;
};

// Never destroyed: timers may run until the very end of the program.
Timers& All()
{
    static Timers& timers = *new Timers;
    return timers;
}

std::shared_ptr<Timer> Find(TimerId id)
{
    Timers& all = All();
    std::lock_guard lock(all.lock);
    const auto found = all.running.find(id);
    return found == all.running.end() ? nullptr : found->second;
}

// Waits for the time; false when the timer was cancelled before.
bool WaitUntil(Timer& timer, Time time)
{
    std::unique_lock lock(timer.lock);
    return !timer.changed.wait_until(lock, time, [&] { return timer.cancelled; });
}

// The next full period after now, counted from the time that was due.
Time NextTime(Time due, std::chrono::milliseconds period)
{
    const auto late = std::max(Time::duration::zero(), std::chrono::steady_clock::now() - due);
    return due + (late / period + 1) * period;
}

// Ticks come more evenly when the system lets them go first; few systems do, and none has to.
void AskForPriority()
{
    sched_param parameters = {};
    parameters.sched_priority = 10;
    pthread_setschedparam(pthread_self(), SCHED_RR, &parameters);
}

void Run(TimerId id, Timer& timer, std::chrono::milliseconds period, bool once,
         const TimerCallback& callback)
{
    AskForPriority();
    Time due = std::chrono::steady_clock::now() + period;
    while (WaitUntil(timer, due)) {
        callback(id);
        if (once)
            break;
        due = NextTime(due, period);
    }
}

TimerId Start(int milliseconds, bool once, TimerCallback callback)
{
    const auto timer = std::make_shared<Timer>();
    Timers& all = All();
    std::lock_guard lock(all.lock);
    const TimerId id = ++all.last;
    const std::chrono::milliseconds period(std::max(milliseconds, once ? 0 : 1));
    std::thread([=, callback = std::move(callback)]() mutable {
        {
            std::lock_guard lock(timer->lock);
            timer->thread = std::this_thread::get_id();
        }
        Run(id, *timer, period, once, callback);
        callback = nullptr; // what it holds is gone before anyone who waits goes on
        {
            Timers& all = All();
            std::lock_guard lock(all.lock);
            all.running.erase(id);
        }
        std::lock_guard lock(timer->lock);
        timer->ended = true;
        timer->changed.notify_all();
    }).detach();
    all.running.emplace(id, timer); // the thread needs the lock before it can take this away again
    return id;
}

} // namespace

TimerId StartTimer(int periodInMilliseconds, TimerCallback callback)
{
    return Start(periodInMilliseconds, false, std::move(callback));
}

TimerId StartOneShotTimer(int delayInMilliseconds, TimerCallback callback)
{
    return Start(delayInMilliseconds, true, std::move(callback));
}

void CancelTimer(TimerId id)
{
    if (const auto timer = Find(id)) {
        std::lock_guard lock(timer->lock);
        timer->cancelled = true;
        timer->changed.notify_all();
    }
}

void CancelTimerAndWait(TimerId id)
{
    if (const auto timer = Find(id)) {
        std::unique_lock lock(timer->lock);
        timer->cancelled = true;
        timer->changed.notify_all();
        if (timer->thread != std::this_thread::get_id())
            timer->changed.wait(lock, [&] { return timer->ended; });
    }
}

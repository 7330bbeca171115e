#pragma once
#include <cstdint>
#include <functional>

// Calls a function on a thread of its own, once or periodically.
//
//     m_timer = StartOneShotTimer(10, [this](TimerId id) { OnTick(id); });
//     ...
//     CancelTimerAndWait(m_timer);        in the destructor, holding no lock that OnTick takes
//
// Calls of one timer never overlap; those that come too late are merged into one. Ids are never
// given again, so a late call of an old timer can be told by its id.

using TimerId = std::uint32_t; // 0: no timer
using TimerCallback = std::function<void(TimerId)>;

// The first call may come before the id is returned.
TimerId StartTimer(int periodInMilliseconds, TimerCallback callback); // No command uses this.
TimerId StartOneShotTimer(int delayInMilliseconds, TimerCallback callback);

// No call begins afterwards, but one may still be running. May be used anywhere, also in the call.
void CancelTimer(TimerId timer);
// Afterwards none is running either, unless this is called from the very call.
void CancelTimerAndWait(TimerId timer);

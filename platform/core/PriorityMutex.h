#pragma once
#include <mutex>

#include <pthread.h>
#include <sched.h>

// Where the system lets us, this thread runs before all other programs: a note may not wait for them.
inline void AskForPriority()
{
    sched_param parameters{};
    parameters.sched_priority = sched_get_priority_min(SCHED_RR) + 10;
    pthread_setschedparam(pthread_self(), SCHED_RR, &parameters);
}

// A mutex with priority inheritance, shared by the playback thread and others. The holder gets the
// priority of the thread that waits, so that a preempted holder cannot delay a note.
class CPriorityMutex : public std::mutex
{
public:
    CPriorityMutex()
    {
        pthread_mutexattr_t attributes;
        pthread_mutexattr_init(&attributes);
        pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
        pthread_mutex_destroy(native_handle());
        pthread_mutex_init(native_handle(), &attributes);
        pthread_mutexattr_destroy(&attributes);
    }
};

#pragma once
#include <mutex>

#include <pthread.h>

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

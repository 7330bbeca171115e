#pragma once
#include <mutex>

#include <pthread.h>

// A mutex between the thread that plays and others. Who holds it while other programs push him aside has
// the priority of the one who waits, so that no note does.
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

#include "platform/core/Messages.h"

#include "platform/core/PriorityMutex.h"

#include <deque>
#include <mutex>
#include <unordered_map>

namespace {

struct Posted
{
    WindowHandle window;
    unsigned message;
    std::intptr_t wParam, lParam;
};

struct Windows
{
    CPriorityMutex lock;
    std::unordered_map<WindowHandle, WindowProc> procs;
    std::deque<Posted> queue;
    std::function<void()> waker;
    WindowHandle last = 0;
};

// Never destroyed: other threads may post until the very end of the program.
Windows& All()
{
    static Windows& windows = *new Windows;
    return windows;
}

} // namespace

WindowHandle RegisterWindow(WindowProc proc)
{
    Windows& all = All();
    std::lock_guard lock(all.lock);
    all.procs.emplace(++all.last, std::move(proc));
    return all.last;
}

void UnregisterWindow(WindowHandle window)
{
    Windows& all = All();
    decltype(all.procs)::node_type gone; // its destructor runs without the lock
    std::lock_guard lock(all.lock);
    gone = all.procs.extract(window);
}

void PostMessage(WindowHandle window, unsigned message, std::intptr_t wParam, std::intptr_t lParam)
{
    Windows& all = All();
    std::function<void()> waker;
    {
        std::lock_guard lock(all.lock);
        if (!all.procs.contains(window))
            return;
        if (all.queue.empty())
            waker = all.waker;
        all.queue.push_back({ window, message, wParam, lParam });
    }
    if (waker)
        waker();
}

std::intptr_t SendMessage(WindowHandle window, unsigned message, std::intptr_t wParam,
                          std::intptr_t lParam)
{
    WindowProc proc; // a copy, since the window may go while it handles the message
    {
        Windows& all = All();
        std::lock_guard lock(all.lock);
        const auto found = all.procs.find(window);
        if (found == all.procs.end())
            return 0;
        proc = found->second;
    }
    return proc(message, wParam, lParam);
}

void SetMessageWaker(std::function<void()> waker)
{
    Windows& all = All();
    std::lock_guard lock(all.lock);
    all.waker = std::move(waker);
}

bool DispatchPostedMessage()
{
    Posted next;
    {
        Windows& all = All();
        std::lock_guard lock(all.lock);
        if (all.queue.empty())
            return false;
        next = all.queue.front();
        all.queue.pop_front();
    }
    SendMessage(next.window, next.message, next.wParam, next.lParam);
    return true;
}

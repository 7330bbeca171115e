#include "platform/ui/Messages.h"

#include <deque>
#include <map>
#include <mutex>

struct CPosted { WindowHandle to; unsigned message; std::intptr_t w, l; };
static std::mutex s_lock;
static std::map<WindowHandle, WindowProc> s_windows;
static std::deque<CPosted> s_queue;
static std::function<void()> s_waker;
static WindowHandle s_last;

WindowHandle RegisterWindow(WindowProc proc)
{
    std::lock_guard lock(s_lock);
    s_windows[++s_last] = std::move(proc);
    return s_last;
}
void UnregisterWindow(WindowHandle window)
{
    std::lock_guard lock(s_lock);
    s_windows.erase(window);
}
void PostMessage(WindowHandle to, unsigned m, std::intptr_t w, std::intptr_t l)
{
    std::lock_guard lock(s_lock);
    s_queue.push_back({ to, m, w, l });
    if (s_queue.size() == 1 && s_waker)
        s_waker();
}
std::intptr_t SendMessage(WindowHandle to, unsigned m, std::intptr_t w, std::intptr_t l)
{
    WindowProc proc;
    {
        std::lock_guard lock(s_lock);
        if (auto found = s_windows.find(to); found != s_windows.end())
            proc = found->second;
    }
    return proc ? proc(m, w, l) : 0;
}
void SetMessageWaker(std::function<void()> waker)
{
    std::lock_guard lock(s_lock);
    s_waker = std::move(waker);
}
bool DispatchPostedMessage()
{
    CPosted next;
    {
        std::lock_guard lock(s_lock);
        if (s_queue.empty())
            return false;
        next = s_queue.front();
        s_queue.pop_front();
    }
    SendMessage(next.to, next.message, next.w, next.l);
    return true;
}

#pragma once
#include <cstdint>
#include <functional>

// Messages to windows, from any thread and to windows that may be gone. A window is known by a
// number that is never given again, so a message that comes too late is lost without harm.
//
//     m_handle = RegisterWindow([this](auto... message) { return OnMessage(message...); });
//     PostMessage(m_handle, KeyStruck, pitch);        from the thread of an instrument
//     UnregisterWindow(m_handle);                     in the destructor
//
// Registering, unregistering and SendMessage are for the user-interface thread only.

using WindowHandle = std::uint32_t; // 0: no window
using WindowProc = std::function<std::intptr_t(unsigned message, std::intptr_t, std::intptr_t)>;

WindowHandle RegisterWindow(WindowProc proc);
void UnregisterWindow(WindowHandle window);

// Delivered later on the user-interface thread, in the order of posting.
void PostMessage(WindowHandle window, unsigned message, std::intptr_t wParam = 0,
                 std::intptr_t lParam = 0);
// Delivered at once; 0 when the window is gone.
std::intptr_t SendMessage(WindowHandle window, unsigned message, std::intptr_t wParam = 0,
                          std::intptr_t lParam = 0);

// For the loop of the user interface. The waker is called, on any thread, when a first message
// waits; the loop then delivers one after the other until none is left.
void SetMessageWaker(std::function<void()> waker);
bool DispatchPostedMessage(); // false when none waits

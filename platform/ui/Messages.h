#pragma once
#include <cstdint>
#include <functional>

// Stand-in until platform/core/Messages.h is there.
using WindowHandle = std::uint32_t;
using WindowProc = std::function<std::intptr_t(unsigned, std::intptr_t, std::intptr_t)>;
WindowHandle RegisterWindow(WindowProc);
void UnregisterWindow(WindowHandle);
void PostMessage(WindowHandle, unsigned, std::intptr_t, std::intptr_t);
std::intptr_t SendMessage(WindowHandle, unsigned, std::intptr_t, std::intptr_t);
void SetMessageWaker(std::function<void()>);
bool DispatchPostedMessage();

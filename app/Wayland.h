#pragma once
#include <QGuiApplication>

// Under Wayland no program can place its windows, raise them without a token from the desktop, or hear
// that the session ends.
inline bool IsOnWayland() { return QGuiApplication::platformName().startsWith("wayland"); }

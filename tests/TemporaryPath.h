#pragma once
#include <unistd.h>

#include <filesystem>
#include <string>

// A file for this run alone: tests run side by side. Whoever makes it removes it.
inline std::string TemporaryPath(const std::string& name)
{
    return (std::filesystem::temp_directory_path() / (std::to_string(getpid()) + name)).string();
}

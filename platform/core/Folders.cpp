#include "platform/core/Folders.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

namespace fs = std::filesystem;

static fs::path Variable(const char* name)
{
    const char* value = std::getenv(name);
    return value ? value : "";
}

static fs::path Home()
{
    if (const fs::path home = Variable("HOME"); home.is_absolute())
        return home;
    const passwd* user = getpwuid(getuid());
    return user && user->pw_dir ? user->pw_dir : fs::temp_directory_path();
}

// The variable of the desktop's own convention counts only when it holds a whole path.
static std::string UserFolder(const char* variable, const char* usual, const char* portable)
{
    fs::path folder;
    if (const fs::path moved = Variable("SOLVIO_HOME"); !moved.empty())
        folder = fs::absolute(moved) / portable;
    else if (const fs::path base = Variable(variable); base.is_absolute())
        folder = base / "solvio";
    else
        folder = Home() / usual / "solvio";
    std::error_code failure; // shows when a file is written there
    fs::create_directories(folder, failure);
    return folder.string();
}

std::string ConfigFolder() { return UserFolder("XDG_CONFIG_HOME", ".config", "config"); }

std::string SettingsFile() { return ConfigFolder() + "/settings.ini"; }

std::string DataFolder() { return UserFolder("XDG_DATA_HOME", ".local/share", "data"); }

std::string RecoverFolder()
{
    const fs::path folder = fs::path(DataFolder()) / "Recover";
    std::error_code failure;
    fs::create_directories(folder, failure);
    return folder.string();
}

std::string ProgramFolder()
{
    std::error_code failure;
    return fs::read_symlink("/proc/self/exe", failure).parent_path().string();
}

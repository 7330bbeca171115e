#include "app/FileKind.h"

#include "platform/core/File.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string_view>

static const std::string_view s_midiExtensions[] = { ".mid", ".midi", ".kar", ".rmi" };
static constexpr std::string_view SongExtension = ".qsf";

static bool EndsWith(std::string_view name, std::string_view extension)
{
    return name.size() > extension.size() &&
           std::equal(extension.rbegin(), extension.rend(), name.rbegin(), [](char a, char b) {
               return a == (b >= 'A' && b <= 'Z' ? b - 'A' + 'a' : b);
           });
}

FileKind GetFileKindOfStart(std::string_view bytes)
{
    if (bytes.starts_with("\xFF\xFF") && bytes.size() > 6 && bytes.substr(6, 5) == "CSong")
        return FileKind::Song;
    if (bytes.starts_with("MThd") || (bytes.starts_with("RIFF") && bytes.find("RMID") == 8))
        return FileKind::Midi;
    return FileKind::Unknown;
}

FileKind GetFileKind(const std::string& path)
{
    char start[16] = {};
    const std::string file = FindOnDisk(path);
    std::error_code missing;
    if (std::filesystem::is_regular_file(file, missing)) // a pipe may never send anything
        std::ifstream(file, std::ios::binary).read(start, sizeof start);
    const FileKind kind = GetFileKindOfStart({ start, sizeof start });
    if (kind != FileKind::Unknown)
        return kind;
    if (EndsWith(path, SongExtension))
        return FileKind::Song;
    return IsMidiFileName(path) ? FileKind::Midi : FileKind::Unknown;
}

bool IsMidiFileName(const std::string& path)
{
    return std::any_of(std::begin(s_midiExtensions), std::end(s_midiExtensions),
                       [&](std::string_view extension) { return EndsWith(path, extension); });
}

bool IsRiffFileName(const std::string& path) { return EndsWith(path, ".rmi"); }

bool HasKnownExtension(const std::string& path)
{
    return IsMidiFileName(path) || EndsWith(path, SongExtension);
}

std::string WithoutKnownExtension(const std::string& path)
{
    return HasKnownExtension(path) ? path.substr(0, path.rfind('.')) : path;
}

std::string WithExtension(const std::string& name, const std::string& chosen)
{
    const bool fits = IsMidiFileName(name) || (chosen == "qsf" && EndsWith(name, SongExtension));
    return chosen.empty() || fits ? name : WithoutKnownExtension(name) + "." + chosen;
}

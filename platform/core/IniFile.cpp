#include "platform/core/IniFile.h"

#include "platform/core/Encoding.h"
#include "platform/core/File.h"

#include <algorithm>
#include <charconv>
#include <filesystem>

static std::string_view Trimmed(std::string_view text)
{
    constexpr const char* blanks = " \t\r\n";
    const std::size_t first = text.find_first_not_of(blanks);
    if (first == text.npos)
        return {};
    return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

static std::string_view WithoutQuotes(std::string_view text)
{
    const bool quoted = text.size() >= 2 && text.front() == text.back() &&
                        (text.front() == '"' || text.front() == '\'');
    return quoted ? text.substr(1, text.size() - 2) : text;
}

static bool SameName(std::string_view a, std::string_view b)
{
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [&](char x, char y) { return lower(x) == lower(y); });
}

// Reads the file anew when someone has written it since. False when it is there but cannot be read:
// it must not be written then, or all that it holds would be lost.
bool CIniFile::Refresh()
{
    const std::optional<CFileStamp> stamp = GetFileStamp(m_path);
    if (stamp && stamp == m_stamp)
        return true;
    m_lines.clear();
    m_stamp.reset();
    if (!stamp)
        return true;
    std::vector<std::uint8_t> bytes;
    try {
        bytes = ReadFile(m_path);
    } catch (const CFileException&) {
        return false;
    }
    for (auto at = bytes.begin(); at != bytes.end();) {
        auto end = std::find(at, bytes.end(), '\n');
        end += end != bytes.end();
        m_lines.emplace_back(at, end);
        at = end;
    }
    m_stamp = stamp;
    return true;
}

CIniFile::Place CIniFile::Locate(std::string_view section, std::string_view key) const
{
    Place place;
    place.line = m_lines.size();
    for (std::size_t i = 0; i < m_lines.size(); ++i) {
        const std::string_view line = Trimmed(m_lines[i]);
        if (line.empty() || line.front() == ';')
            continue;
        if (line.front() == '[') {
            if (place.inSection)
                break; // only the first section of a name counts
            place.inSection = SameName(Trimmed(line.substr(1, line.find(']') - 1)), section);
            if (place.inSection)
                place.line = i + 1;
        } else if (place.inSection) {
            place.line = i + 1;
            if (SameName(Trimmed(line.substr(0, line.find('='))), key))
                return { true, true, i };
        }
    }
    return place;
}

std::optional<std::string> CIniFile::Find(std::string_view section, std::string_view key)
{
    std::lock_guard lock(m_lock);
    Refresh();
    const Place place = Locate(section, key);
    if (!place.found)
        return std::nullopt;
    const std::string_view line = m_lines[place.line];
    const std::size_t equals = line.find('=');
    return equals == line.npos ? "" : FromBytes(WithoutQuotes(Trimmed(line.substr(equals + 1))));
}

std::string CIniFile::GetText(std::string_view section, std::string_view key,
                              std::string_view absent)
{
    return Find(section, key).value_or(std::string(absent));
}

int CIniFile::GetInt(std::string_view section, std::string_view key, int absent)
{
    const auto text = Find(section, key);
    return text ? ToInt(*text) : absent;
}

int CIniFile::ToInt(std::string_view text)
{
    const char* first = text.data() + (text.starts_with('+') ? 1 : 0);
    long long value = 0;
    std::from_chars(first, text.data() + text.size(), value);
    return static_cast<int>(value);
}

bool CIniFile::SetText(std::string_view section, std::string_view key, std::string_view value)
{
    return SetTexts(section, { { std::string(key), std::string(value) } });
}

bool CIniFile::SetTexts(std::string_view section, const Values& values)
{
    std::lock_guard lock(m_lock);
    const CFolderLock alone(std::filesystem::path(m_path).parent_path().string());
    if (!Refresh())
        return false;
    bool changed = false;
    for (const auto& [key, value] : values)
        changed |= Put(section, key, value);
    return !changed || Save();
}

bool CIniFile::Put(std::string_view section, std::string_view key, std::string_view value)
{
    const std::string end = !m_lines.empty() && m_lines[0].ends_with("\r\n") ? "\r\n" : "\n";
    if (!m_lines.empty() && !m_lines.back().ends_with('\n'))
        m_lines.back() += end;

    std::string line = std::string(key) + "=" + std::string(value);
    std::replace_if(
        line.begin(), line.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
    line += end;
    Place place = Locate(section, key);
    if (place.found) {
        if (m_lines[place.line] == line)
            return false;
        m_lines[place.line] = line;
        return true;
    }
    if (!place.inSection)
        m_lines.insert(m_lines.begin() + place.line++, "[" + std::string(section) + "]" + end);
    m_lines.insert(m_lines.begin() + place.line, line);
    return true;
}

bool CIniFile::SetInt(std::string_view section, std::string_view key, int value)
{
    return SetText(section, key, std::to_string(value));
}

bool CIniFile::Remove(std::string_view section, std::string_view key)
{
    std::lock_guard lock(m_lock);
    const CFolderLock alone(std::filesystem::path(m_path).parent_path().string());
    if (!Refresh())
        return false;
    const Place place = Locate(section, key);
    if (!place.found)
        return true;
    m_lines.erase(m_lines.begin() + place.line);
    return Save();
}

bool CIniFile::Save()
{
    std::string text;
    for (const std::string& line : m_lines)
        text += line;
    m_stamp.reset(); // the next look reads what is really there
    try {
        WriteFile(m_path, text.data(), text.size(), WriteSpeed::Quick);
        return true;
    } catch (const CFileException&) {
        return false;
    }
}

#include "platform/core/StoredSettings.h"

#include "platform/core/Folders.h"

// The file has one line for a value and drops blanks and quotes around it. So line ends are written
// as \n and \r, and quotes are put around a text that would lose something.
static std::string Encoded(std::string_view text)
{
    std::string encoded;
    for (const char c : text) {
        if (c == '\\' || c == '\n' || c == '\r') {
            encoded += '\\';
            encoded += c == '\n' ? 'n' : c == '\r' ? 'r' : c;
        } else {
            encoded += c;
        }
    }
    constexpr std::string_view lost = " \t\"'";
    const bool quote = !text.empty() && (lost.find(text.front()) != lost.npos ||
                                         lost.find(text.back()) != lost.npos);
    return quote ? '"' + encoded + '"' : encoded;
}

static std::string Decoded(std::string_view encoded)
{
    std::string text;
    for (std::size_t i = 0; i < encoded.size(); ++i) {
        if (encoded[i] == '\\' && i + 1 < encoded.size()) {
            const char c = encoded[++i];
            text += c == 'n' ? '\n' : c == 'r' ? '\r' : c;
        } else {
            text += encoded[i];
        }
    }
    return text;
}

CStoredSettings::CStoredSettings() : m_file(SettingsFile()) {}

std::optional<std::string> CStoredSettings::Find(std::string_view section, std::string_view key)
{
    const std::lock_guard lock(m_lock);
    const auto kept = m_unwritten.find({ std::string(section), std::string(key) });
    if (kept != m_unwritten.end())
        return kept->second;
    const auto value = m_file.Find(section, key);
    return value ? std::optional(Decoded(*value)) : std::nullopt;
}

int CStoredSettings::GetInt(std::string_view section, std::string_view key, int absent)
{
    const auto text = Find(section, key);
    return text ? CIniFile::ToInt(*text) : absent;
}

std::string CStoredSettings::GetText(std::string_view section, std::string_view key,
                                     std::string_view absent)
{
    return Find(section, key).value_or(std::string(absent));
}

void CStoredSettings::SetInt(std::string_view section, std::string_view key, int value)
{
    SetText(section, key, std::to_string(value));
}

void CStoredSettings::SetText(std::string_view section, std::string_view key,
                              std::string_view value)
{
    SetTexts(section, { { std::string(key), std::string(value) } });
}

void CStoredSettings::SetTexts(std::string_view section, const CIniFile::Values& values)
{
    CIniFile::Values encoded;
    for (const auto& [key, value] : values)
        encoded.emplace_back(key, Encoded(value));
    const std::lock_guard lock(m_lock);
    const bool isWritten = m_file.SetTexts(section, encoded);
    for (const auto& [key, value] : values) {
        if (isWritten)
            m_unwritten.erase({ std::string(section), key });
        else
            m_unwritten[{ std::string(section), key }] = value;
    }
}

void CStoredSettings::Remove(std::string_view section, std::string_view key)
{
    const std::lock_guard lock(m_lock);
    const std::pair name{ std::string(section), std::string(key) };
    if (m_file.Remove(section, key))
        m_unwritten.erase(name);
    else
        m_unwritten[name] = std::nullopt;
}

#include "platform/core/Settings.h"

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

CSettings::CSettings() : m_file(ConfigFolder() + "/settings.ini") {}

int CSettings::GetInt(std::string_view section, std::string_view key, int absent)
{
    return m_file.GetInt(section, key, absent);
}

std::string CSettings::GetText(std::string_view section, std::string_view key,
                               std::string_view absent)
{
    const auto value = m_file.Find(section, key);
    return value ? Decoded(*value) : std::string(absent);
}

void CSettings::SetInt(std::string_view section, std::string_view key, int value)
{
    m_file.SetInt(section, key, value);
}

void CSettings::SetText(std::string_view section, std::string_view key, std::string_view value)
{
    m_file.SetText(section, key, Encoded(value));
}

void CSettings::SetTexts(std::string_view section, const CIniFile::Values& values)
{
    CIniFile::Values encoded;
    for (const auto& [key, value] : values)
        encoded.emplace_back(key, Encoded(value));
    m_file.SetTexts(section, encoded);
}

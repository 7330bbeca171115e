#pragma once
#include "platform/core/IniFile.h"

#include <map>

// What the user has chosen, by section and key: numbers and texts of any content. Absent values
// give the default that the caller names; nothing is written by reading. It lives in the user's
// configuration folder (see Folders.h), and a change is in the file at once. Where the file cannot
// be written, the change holds for as long as this object lives.
class CStoredSettings
{
public:
    CStoredSettings();

    std::optional<std::string> Find(std::string_view section, std::string_view key);
    int GetInt(std::string_view section, std::string_view key, int absent);
    std::string GetText(std::string_view section, std::string_view key, std::string_view absent);

    void SetInt(std::string_view section, std::string_view key, int value);
    void SetText(std::string_view section, std::string_view key, std::string_view value);
    // In one go. The file is written when any of them is new.
    void SetTexts(std::string_view section, const CIniFile::Values& values);
    void Remove(std::string_view section, std::string_view key);

private:
    CIniFile m_file;
    std::mutex m_lock;
    // By section and key; none for what is removed.
    std::map<std::pair<std::string, std::string>, std::optional<std::string>> m_unwritten;
};

#pragma once
#include "platform/core/File.h"

#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// A text file with values by section and key:
//
//     [NotationFont]
//     CharSet=2
//
// Names are compared without regard to case; blanks around a value and one pair of quotes are
// dropped. A change keeps all other lines as they are. Several objects, also in other programs, may
// use one file: each sees what the others wrote, and loses none of it.
class CIniFile
{
public:
    explicit CIniFile(std::string path) : m_path(std::move(path)) {}

    // None when the key is absent, which is not the same as an empty value.
    std::optional<std::string> Find(std::string_view section, std::string_view key);
    std::string GetText(std::string_view section, std::string_view key,
                        std::string_view absent = {});
    // Digits up to the first other character.
    int GetInt(std::string_view section, std::string_view key, int absent = 0);
    static int ToInt(std::string_view text);

    // Changes are in the file at once; it is not touched when it holds the value already. False when
    // it could not be written.
    using Values = std::vector<std::pair<std::string, std::string>>; // by key
    bool SetTexts(std::string_view section, const Values& values);
    bool SetText(std::string_view section, std::string_view key, std::string_view value);
    bool SetInt(std::string_view section, std::string_view key, int value);
    bool Remove(std::string_view section, std::string_view key);

private:
    // Where a key stands; without it, where it would have to be inserted.
    struct Place
    {
        bool inSection = false;
        bool found = false;
        std::size_t line = 0;
    };

    bool Refresh();
    Place Locate(std::string_view section, std::string_view key) const;
    // False when it stands there already.
    bool Put(std::string_view section, std::string_view key, std::string_view value);
    bool Save();

    const std::string m_path;
    std::mutex m_lock;
    std::vector<std::string> m_lines;  // with their ends
    std::optional<CFileStamp> m_stamp; // of the file when it was read
};

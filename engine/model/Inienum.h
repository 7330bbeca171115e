#pragma once
#include <optional>
#include <string>

namespace NE {

// A list of names kept in a section of an INI file, such as the user's chord styles: "Style0",
// "Style1"... and their number under "StyleCount". Removing a name leaves a hole that readers skip.
class CIniFileEnumSection
{
public:
    CIniFileEnumSection(std::string path, std::string section, std::string prefix);

    int GetCount() const; // with the holes
    std::optional<std::string> GetEntry(int index) const;
    int Find(const std::string& name) const; // -1 when it is not there
    // The index of the name, which is added if need be.
    int Insert(const std::string& name, bool keepSorted);
    bool Remove(const std::string& name);

    // Other keys of the section.
    std::string ReadValue(const std::string& key, const std::string& missing) const;
    void WriteValue(const std::string& key, const std::string& value);

private:
    std::string KeyOf(int index) const { return m_prefix + std::to_string(index); }

    std::string m_path;
    std::string m_section;
    std::string m_prefix;
};
}

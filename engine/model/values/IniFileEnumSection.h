#pragma once
#include "platform/core/IniFile.h"

#include <optional>
#include <string>

namespace NE {

// A list of names kept in a section of an INI file, such as the user's chord styles: "Style0",
// "Style1"... and their number under "StyleCount". Removing a name leaves a hole that readers skip.
class CIniFileEnumSection
{
public:
    // The file must outlive this.
    CIniFileEnumSection(CIniFile& file, std::string section, std::string prefix)
        : m_file(file), m_section(std::move(section)), m_prefix(std::move(prefix))
    {
    }

    int GetCount(); // with the holes
    std::optional<std::string> GetEntry(int index);
    int Find(const std::string& name); // -1 when it is not there
    // The index of the name, which is added if need be.
    int Insert(const std::string& name, bool keepSorted);
    bool Remove(const std::string& name);

    // Other keys of the section.
    std::string ReadValue(const std::string& key, const std::string& missing)
    {
        return m_file.GetText(m_section, key, missing);
    }
    void WriteValue(const std::string& key, const std::string& value)
    {
        m_file.SetText(m_section, key, value);
    }

private:
    std::string KeyOf(int index) const { return m_prefix + std::to_string(index); }

    CIniFile& m_file;
    std::string m_section;
    std::string m_prefix;
};
}

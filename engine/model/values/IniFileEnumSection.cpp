#include "engine/model/values/IniFileEnumSection.h"

#include <algorithm>

namespace NE {

int CIniFileEnumSection::GetCount()
{
    return std::max(0, m_file.GetInt(m_section, m_prefix + "Count"));
}

std::optional<std::string> CIniFileEnumSection::GetEntry(int index)
{
    return m_file.Find(m_section, KeyOf(index));
}

int CIniFileEnumSection::Find(const std::string& name)
{
    const int count = GetCount();
    for (int i = 0; i < count; ++i) {
        if (GetEntry(i) == name)
            return i;
    }
    return -1;
}

int CIniFileEnumSection::Insert(const std::string& name, bool keepSorted)
{
    if (const int found = Find(name); found >= 0)
        return found;
    const int count = GetCount();
    int place = count;
    if (keepSorted) {
        place = 0;
        for (int i = count - 1; i >= 0; --i) {
            const auto entry = GetEntry(i);
            if (!entry)
                continue;
            if (*entry < name) {
                place = i + 1;
                break;
            }
            m_file.Remove(m_section, KeyOf(i));
            m_file.SetText(m_section, KeyOf(i + 1), *entry);
        }
    }
    m_file.SetText(m_section, KeyOf(place), name);
    m_file.SetInt(m_section, m_prefix + "Count", count + 1);
    return place;
}

bool CIniFileEnumSection::Remove(const std::string& name)
{
    const int index = Find(name);
    return index >= 0 && m_file.Remove(m_section, KeyOf(index));
}

}

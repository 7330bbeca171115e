#include "grid/GridStylesMap.h"

CGridStylesMap::CGridStylesMap()
{
    QFont bold;
    bold.setBold(true);
    AddBaseStyleByName(Standard, {}, true);
    AddBaseStyleByName(
        ColumnHeader,
        { .control = CGridControlId::Header, .alignment = Qt::AlignHCenter, .font = bold }, true);
    AddBaseStyleByName(RowHeader, { .control = CGridControlId::Header }, true);
}

void CGridStylesMap::AddBaseStyleByName(const std::string& name, const CGridStyle& style,
                                        bool isSystem)
{
    m_styles.emplace(name, CBaseStyle{ {}, isSystem }).first->second.style = style;
}

const CGridStyle* CGridStylesMap::FindBaseStyle(const std::string& name) const
{
    const auto found = m_styles.find(name);
    return found == m_styles.end() ? nullptr : &found->second.style;
}

bool CGridStylesMap::IsSystemStyle(const std::string& name) const
{
    const auto found = m_styles.find(name);
    return found != m_styles.end() && found->second.isSystem;
}

bool CGridStylesMap::DeleteBaseStyle(const std::string& name)
{
    return !IsSystemStyle(name) && m_styles.erase(name);
}

void CGridStylesMap::AddDefaultControls()
{
    using enum CGridControlId;
    m_controlNames.insert({
        { Edit, "Edit Control" },
        { Static, "Static Text" },
        { Header, "Header" },
        { Button, "Pushbutton" },
        { CheckBox, "Checkbox, 1/0" },
        { ComboBox, "ComboBox, text-fit" },
        { ComboEdit, "ComboBox, no text-fit" },
        { CheckList, "Dropdown CheckListBox" },
    });
}

void CGridStylesMap::AddDefaultUserAttributes()
{
    constexpr int ToolTip = 51022, Ellipsis = 52792;
    AddUserAttributeInfo(ToolTip, { "Tooltip-Text", { .wrapText = true, .allowEnter = true } });
    const auto kinds = [] {
        return std::vector<std::string>{ "No ellipse", "Dotted....", "Pound###" };
    };
    AddUserAttributeInfo(Ellipsis,
                         { "Type of ellipses that will be drawn",
                           { .control = CGridControlId::ComboBox, .choiceList = kinds } });
}

#pragma once
#include "grid/GridStyle.h"

// The named styles of a table, which cells name as their baseStyle. Three are always there: "Standard"
// holds for all cells, "Column Header" and "Row Header" for the headings. The map also knows what cell
// types and user attributes are called, for whoever lets a user edit styles.
class CGridStylesMap
{
public:
    static constexpr char Standard[] = "Standard", ColumnHeader[] = "Column Header",
                          RowHeader[] = "Row Header";
    struct CBaseStyle
    {
        CGridStyle style;
        bool isSystem;
    };
    struct CAttributeInfo
    {
        std::string name;
        CGridStyle editStyle; // of a cell in which the attribute is edited
    };

    CGridStylesMap();

    // A name that is there already gets the new style.
    void AddBaseStyleByName(const std::string& name, const CGridStyle& style,
                            bool isSystem = false);
    const CGridStyle* FindBaseStyle(const std::string& name) const;
    // No command uses these three.
    bool IsSystemStyle(const std::string& name) const;
    bool DeleteBaseStyle(const std::string& name); // refuses system styles
    const std::map<std::string, CBaseStyle>& GetBaseStyles() const { return m_styles; }

    // An id keeps the first name that it gets. No command uses these names.
    void AddControlName(CGridControlId id, const std::string& name)
    {
        m_controlNames.emplace(id, name);
    }
    void AddDefaultControls(); // No command uses this.
    const std::map<CGridControlId, std::string>& GetControlNames() const { return m_controlNames; }
    void AddUserAttributeInfo(int id, const CAttributeInfo& info)
    {
        m_attributes.emplace(id, info);
    }
    // No command uses these two.
    void AddDefaultUserAttributes();
    const std::map<int, CAttributeInfo>& GetUserAttributeInfos() const { return m_attributes; }

private:
    std::map<std::string, CBaseStyle> m_styles;
    std::map<CGridControlId, std::string> m_controlNames;
    std::map<int, CAttributeInfo> m_attributes;
};

#pragma once
#include "grid/GridData.h"

// How CGridWnd::PrintCells puts a table on paper. Lengths are in inches. Nothing draws the texts in the margins,
// and no command uses this.
struct CGridPrintSettings
{
    CGridPrintSettings();
    // No command uses this.
    int RegisterPageToken(const std::string& token); // returns its index

    double leftMargin = 1, rightMargin = 1, topMargin = 1.5, bottomMargin = 1.5;
    double pageTextDistances[2] = { 0.4, 0.4 };
    bool rowHeaders = true, colHeaders = true, horizontalLines = true, verticalLines = true;
    bool blackAndWhite = true;
    std::vector<std::string> pageTokens = { "$F", "$A", "$P", "$N", "$D", "$R" };
    CGridData pageTables[2]; // the texts in the two margins of a page
};

// What the lines of a table look like, and how the table shows where the user is.
class CGridProperties
{
public:
    CGridProperties();

    bool verticalLines = true, horizontalLines = true;
    bool flatHeaders = true;                           // else they are raised
    bool markCurrentRow = true, markCurrentCol = true; // in the headings
    bool tintCurrentRow = false;
    int zoom = 100; // percent
    CGridPrintSettings print;

    // ---- Named colours. One without a value follows the colours of the window.
    enum Color { GridLines, FixedLines, TrackingLine, DraggingLine, Background };
    // Returns the index of the colour. A name that is there already keeps its value.
    // No command uses RegisterColorName.
    int RegisterColorName(const std::string& name, const std::optional<QColor>& value);
    std::optional<QColor> ColorAt(int index) const;
    void ReplaceColorAt(int index, const std::optional<QColor>& value); // No command uses this.

    // ---- Named settings. The style of each holds its value and says how a user would edit it.
    struct CUserProperty
    {
        std::string name;
        CGridStyle style;
    };
    static constexpr int CurrentCell = 51005;
    void RegisterUserProperty(int id, const CUserProperty& property)
    {
        m_userProperties[id] = property;
    }
    void ChangeUserProperty(int id, const CGridStyle& style); // throws for an unknown id
    CGridStyle UserPropertyStyle(int id) const;
    const std::map<int, CUserProperty>& UserPropertyMap() const { return m_userProperties; }

    // These are the values of the setting CurrentCell.
    enum Frame { InvertThin, InvertThick, ThinBorder, ThickBorder, NoBorder };
    Frame GetCurrentCellFrame() const;
    void SetCurrentCellFrame(Frame frame);

private:
    std::vector<std::pair<std::string, std::optional<QColor>>> m_colors;
    std::map<int, CUserProperty> m_userProperties;
};

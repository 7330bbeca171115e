#include "grid/DialogGrid.h"
#include "platform/ui/Form.h"
#include "res/font/Tessivo.h"
#include "tools/TextDialogs.h"
#include "view/CommandPicture.h"

#include <QDialog>

#include <algorithm>
#include <cstring>

// Groups of the font that stand for themselves in a score; the others are parts of signs.
static const char* const Categories[] = {
    "Navigation",  "Articulations", "Ornaments",     "Breath and pauses",
    "Dynamics",    "Accidentals",   "Quarter tones", "Tempo notes",
    "Rests",       "Clefs",         "Pedal",         "Note heads",
    "Chord names", "Feet",          "Accordion",     "Time signatures",
};

static int FindCategory(int code)
{
    const char* group = code > 0 && code < 256 ? tessivoGlyphs[code].group : nullptr;
    const auto found =
        std::find_if(std::begin(Categories), std::end(Categories),
                     [&](const char* name) { return group && !strcmp(name, group); });
    return found == std::end(Categories) ? 0 : int(found - std::begin(Categories));
}

namespace {

// The signs of one category, from left to right and from top to bottom. The current one is chosen.
class CSymbolGrid : public CDialogGrid
{
public:
    explicit CSymbolGrid(std::function<void(int code)> onChoose);
    void Show(int category, int chosen);

private:
    static constexpr int Columns = 6;

    // 0: nothing there.
    int GetCode(int row, int col) const
    {
        const std::size_t place = std::size_t((row - 1) * Columns + col - 1);
        return row > 0 && col > 0 && place < m_codes.size() ? m_codes[place] : 0;
    }
    CGridStyle ReadCellStyle(int row, int col) const override;
    void OnCurrentCellChanged(int row, int col) override
    {
        if (const int code = GetCode(row, col))
            m_onChoose(code);
    }
    bool OnLButtonDblClkRowCol(int row, int col, const QMouseEvent&) override
    {
        if (GetCode(row, col))
            static_cast<QDialog*>(window())->accept();
        return true;
    }

    std::vector<int> m_codes;
    std::function<void(int)> m_onChoose;
};

CSymbolGrid::CSymbolGrid(std::function<void(int)> onChoose) : m_onChoose(std::move(onChoose))
{
    constexpr int Width = 62, Height = 56, Rows = 5;
    SetColCount(Columns);
    HideRows(0, 0);
    GetParam().selectionFlags = 0;
    GetParam().colResizeFlags = 0;
    GetParam().spreadsheetSelection = true; // the chosen sign shows without the focus too
    CGridProperties properties = GetProperties();
    properties.horizontalLines = false;
    ChangeProperties(properties);
    SetColWidth(1, Columns, Width);
    SetDefaultRowHeight(Height);
    setSizeAdjustPolicy(AdjustIgnored);
    setMinimumSize(Columns * Width + 24, Rows * Height);
}

void CSymbolGrid::Show(int category, int chosen)
{
    m_codes.clear();
    for (int code = 1; code < 256; ++code) {
        const char* group = tessivoGlyphs[code].group;
        if (group && !strcmp(group, Categories[category]))
            m_codes.push_back(code);
    }
    SetRowCount((int(m_codes.size()) + Columns - 1) / Columns);
    const auto found = std::find(m_codes.begin(), m_codes.end(), chosen);
    const int place = found == m_codes.end() ? 0 : int(found - m_codes.begin());
    setCurrentIndex(QModelIndex()); // the same place may have another sign now
    MoveCurrentCell(place / Columns + 1, place % Columns + 1);
    Redraw();
}

CGridStyle CSymbolGrid::ReadCellStyle(int row, int col) const
{
    const int code = GetCode(row, col);
    if (!code)
        return { .value = "", .control = CGridControlId::Static, .enabled = false };
    return { .value = tessivoGlyphs[code].name,
             .control = CGridControlId::Static,
             .toolTip = tessivoGlyphs[code].name,
             .picture = MakeCommandPicture("#" + std::to_string(code)) };
}

}

std::optional<int> AskForSymbol(int present)
{
    int category = FindCategory(present), code = present;
    CForm form("Select Symbol");
    form.DropDown("Symbol category", category,
                  CForm::Texts(std::begin(Categories), std::end(Categories)));
    auto* grid = new CSymbolGrid([&](int chosen) {
        code = chosen;
        form.Changed();
    });
    form.Widget("Symbol", grid);
    form.Note([&] { return std::string(code ? tessivoGlyphs[code].name : ""); });
    int shown = category;
    form.OnChange([&] {
        if (std::exchange(shown, category) != category)
            grid->Show(category, code);
    });
    grid->Show(category, code);
    if (!form.Ask())
        return {};
    return code;
}

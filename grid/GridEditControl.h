#pragma once
#include "grid/GridControl.h"

class CGridWnd;

struct CGridFindReplaceState
{
    std::string search, replacement = {};
    bool matchCase = false;
};

// A text that the user types: in one line, or in several where the style wraps it or allows Enter.
class CGridEditControl : public CGridStatic
{
public:
    bool CanOpen(bool) const override { return true; } // a read-only text can be copied
    QWidget* CreateEditor(QWidget* parent, const CGridCell& cell,
                          std::function<void()> finish) override;

    // No command uses the following functions. An open cell is searched from its selection on, a closed
    // one from its start.
    // With `select`, the cell is opened and the match is selected.
    static bool FindText(CGridWnd& grid, const CGridFindReplaceState& state, int row, int col,
                         bool fromCaret, bool select);
    static bool ReplaceAll(CGridWnd& grid, const CGridFindReplaceState& state, int row, int col);
    // These work on the current cell, and on its whole text while it is closed.
    // No command uses these two.
    static void ReplaceSel(CGridWnd& grid, const std::string& text);
    static std::string GetSelectedText(const CGridWnd& grid); // all of it when nothing is selected
};

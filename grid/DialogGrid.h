#pragma once
#include "grid/GridWnd.h"

// A table as the program's dialogs have it: quiet lines, no numbers beside the rows, and a last column
// that takes the room that is left. A click opens a cell, and Enter stores it and stays there. The rows
// show data that is kept elsewhere, so they cannot be moved or sorted.
class CDialogGrid : public CGridWnd
{
public:
    CDialogGrid();

    void TintCurrentRow();
    // For buttons, which must not change what is out of sight: returns whether the user sees one of these rows.
    // If not, scrolls to the first.
    bool ShowsRows(const std::vector<int>& rows);
    QSize minimumSizeHint() const override;

protected:
    bool StoreMoveRows(int, int, int) override { return false; }
    bool StoreMoveCols(int, int, int) override { return false; }
    bool StoreRowOrder(int, const std::vector<int>&) override { return false; }
    bool StoreColOrder(int, const std::vector<int>&) override { return false; }
    bool OnEndColResize(int col, int width) override;
    void showEvent(QShowEvent* event) override;

private:
    int m_neededWidth = 0; // of all columns, before the last one is stretched
};

#pragma once
#include <algorithm>

// A block of cells, whole rows, whole columns or the whole table.
//
//     grid.ApplyStyleToRange(CGridCellRange::Cols(2, 4), style);
struct CGridCellRange
{
    int top = 0, left = 0, bottom = 0, right = 0; // 0 and 0: all rows, or all columns

    static CGridCellRange Cells(int row, int col, int otherRow, int otherCol)
    {
        return { std::min(row, otherRow), std::min(col, otherCol), std::max(row, otherRow),
                 std::max(col, otherCol) };
    }
    static CGridCellRange Cell(int row, int col) { return { row, col, row, col }; }
    static CGridCellRange Rows(int first, int last) { return Cells(first, 0, last, 0); }
    static CGridCellRange Cols(int first, int last) { return Cells(0, first, 0, last); }
    static CGridCellRange Table() { return {}; }

    bool operator==(const CGridCellRange&) const = default;
};

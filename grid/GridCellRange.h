#pragma once
#include <algorithm>

// A block of cells, whole rows, whole columns or the whole table.
//
//     grid.ApplyStyleToRange(CGridCellRange::Cols(2, 4), style);
struct CGridCellRange
{
    enum Kind { OfCells, OfRows, OfCols, OfTable };

    Kind kind = OfTable;
    int top = 0, left = 0, bottom = 0, right = 0; // 0 where the kind takes all

    static CGridCellRange Cells(int row, int col, int otherRow, int otherCol)
    {
        return { OfCells, std::min(row, otherRow), std::min(col, otherCol), std::max(row, otherRow),
                 std::max(col, otherCol) };
    }
    static CGridCellRange Cell(int row, int col) { return Cells(row, col, row, col); }
    static CGridCellRange Rows(int first, int last) { return { OfRows, first, 0, last, 0 }; }
    static CGridCellRange Cols(int first, int last) { return { OfCols, 0, first, 0, last }; }
    static CGridCellRange Table() { return {}; }

    // As cells, of a table with so many rows and columns.
    CGridCellRange ExpandToCells(int rows, int cols) const
    {
        const bool allRows = kind == OfCols || kind == OfTable;
        const bool allCols = kind == OfRows || kind == OfTable;
        return { OfCells, top, left, allRows ? rows : bottom, allCols ? cols : right };
    }
    bool HasCell(int row, int col) const
    {
        return (kind == OfCols || kind == OfTable || (row >= top && row <= bottom)) &&
               (kind == OfRows || kind == OfTable || (col >= left && col <= right));
    }
    bool IsOneCell() const { return kind == OfCells && top == bottom && left == right; }
    // Both of cells.
    bool Meets(const CGridCellRange& other) const
    {
        return top <= other.bottom && other.top <= bottom && left <= other.right &&
               other.left <= right;
    }

    bool operator==(const CGridCellRange&) const = default;
};

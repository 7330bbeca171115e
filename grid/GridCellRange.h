#pragma once
#include <algorithm>
#include <optional>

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

    bool HasAllRows() const { return kind == OfCols || kind == OfTable; }
    bool HasAllCols() const { return kind == OfRows || kind == OfTable; }
    // Returns the range as cells of a table with so many rows and columns.
    CGridCellRange ExpandToCells(int rows, int cols) const
    {
        return { OfCells, top, left, HasAllRows() ? rows : bottom, HasAllCols() ? cols : right };
    }
    bool HasRow(int row) const { return HasAllRows() || (row >= top && row <= bottom); }
    bool HasCol(int col) const { return HasAllCols() || (col >= left && col <= right); }
    bool IsCellInRange(int row, int col) const { return HasRow(row) && HasCol(col); }
    bool IsOneCell() const { return kind == OfCells && top == bottom && left == right; }
    // Steps to the next cell of a block, row by row or else column by column. Returns false behind
    // the last cell, where row and column become 0.
    bool GetNextCell(int& row, int& col, bool across = true) const; // No command uses this.
    // Returns the cells that both ranges have, if there are any.
    static std::optional<CGridCellRange> Intersect(const CGridCellRange& a,
                                                   const CGridCellRange& b);
    // Returns the smallest range that holds both.
    static CGridCellRange UnionOf(const CGridCellRange& a, const CGridCellRange& b);
    bool Meets(const CGridCellRange& other) const { return Intersect(*this, other).has_value(); }

    bool operator==(const CGridCellRange&) const = default;
};

// Returns the number that a row or column has after those from `first` to `last` were moved so that
// the first of them is at `destination`.
int GetPlaceAfterMove(int place, int first, int last, int destination);

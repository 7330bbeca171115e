#pragma once
#include "grid/GridCellRange.h"

#include <optional>
#include <vector>

// The merged blocks of a table, each shown as one cell. They move with their rows and columns.
class CGridCoveredCellPool
{
public:
    // A range of one cell removes the block that starts there. Returns false if the range overlaps another block.
    bool Set(const CGridCellRange& range); // No command uses this.
    std::optional<CGridCellRange> Find(int row, int col) const;
    const std::vector<CGridCellRange>& GetAll() const { return m_ranges; }

    void InsertRows(int first, int count);
    void InsertCols(int first, int count);
    // A block that starts in the removed lines is dropped. One that only reaches into them shrinks.
    void RemoveRows(int first, int last);
    void RemoveCols(int first, int last);
    // A block moves with its first row or column, and is cut off at the end of the table.
    void MoveRows(int first, int last, int destination, int rowCount);
    void MoveCols(int first, int last, int destination, int colCount);

private:
    struct CEnds // of a range: of its rows or its columns
    {
        int CGridCellRange::*first;
        int CGridCellRange::*last;
    };
    static constexpr CEnds Rows{ &CGridCellRange::top, &CGridCellRange::bottom };
    static constexpr CEnds Cols{ &CGridCellRange::left, &CGridCellRange::right };

    void Insert(CEnds ends, int first, int count);
    void Remove(CEnds ends, int first, int last);
    void Move(CEnds ends, int first, int last, int destination, int count);

    std::vector<CGridCellRange> m_ranges;
};

#pragma once
#include "grid/GridCellRange.h"

#include <utility>
#include <vector>

class CArchive;

// Several ranges of a table, such as those that are selected. They may overlap.
class CGridRangeList : public std::vector<CGridCellRange>
{
public:
    using vector::vector;

    // No command uses these three.
    bool FindRange(int row, int col) const; // does any range hold the cell?
    bool IsRowTouched(int row) const;
    bool IsColTouched(int col) const;
    // Returns the first and last number of each run of touched rows or columns, in rising order.
    using CSpans = std::vector<std::pair<int, int>>;
    CSpans GetRowSpans(int rowCount, bool wholeRowsOnly = false) const;
    CSpans GetColSpans(int colCount, bool wholeColsOnly = false) const;

    // The ranges stay with their cells. A range that loses all its cells leaves the list.
    void InsertRows(int first, int count);
    void InsertCols(int first, int count);
    void RemoveRows(int first, int last);
    void RemoveCols(int first, int last);
    void MoveRows(int first, int last, int destination, int rowCount);
    void MoveCols(int first, int last, int destination, int colCount);

    // Loading appends to the list. No command uses this.
    void Serialize(CArchive& ar);
};

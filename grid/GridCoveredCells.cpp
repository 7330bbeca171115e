#include "grid/GridCoveredCells.h"

std::optional<CGridCellRange> CGridCoveredCells::Find(int row, int col) const
{
    for (const CGridCellRange& range : m_ranges) {
        if (range.HasCell(row, col))
            return range;
    }
    return {};
}

bool CGridCoveredCells::Set(const CGridCellRange& range)
{
    const auto isSame = [&](const CGridCellRange& each) {
        return each.top == range.top && each.left == range.left;
    };
    for (const CGridCellRange& each : m_ranges) {
        if (!isSame(each) && each.Meets(range))
            return false;
    }
    std::erase_if(m_ranges, isSame);
    if (!range.IsOneCell())
        m_ranges.push_back(range);
    return true;
}

void CGridCoveredCells::Insert(CEnds ends, int first, int count)
{
    for (CGridCellRange& range : m_ranges) {
        for (const auto end : { ends.first, ends.last })
            range.*end += range.*end >= first ? count : 0;
    }
}

void CGridCoveredCells::Remove(CEnds ends, int first, int last)
{
    std::erase_if(m_ranges, [&](const CGridCellRange& range) {
        return range.*ends.first >= first && range.*ends.first <= last;
    });
    const int count = last - first + 1;
    for (CGridCellRange& range : m_ranges) {
        if (range.*ends.first > last)
            range.*ends.first -= count;
        if (range.*ends.last > last)
            range.*ends.last -= count;
        else if (range.*ends.last >= first)
            range.*ends.last = first - 1;
    }
    std::erase_if(m_ranges, [](const CGridCellRange& range) { return range.IsOneCell(); });
}

void CGridCoveredCells::Move(CEnds ends, int first, int last, int destination)
{
    const int count = last - first + 1;
    std::vector<CGridCellRange> moved;
    for (CGridCellRange range : m_ranges) {
        const int start = range.*ends.first;
        int by = 0;
        if (start >= first && start <= last)
            by = destination - first;
        else if (start > last && start < destination + count)
            by = -count;
        else if (start < first && start >= destination)
            by = count;
        range.*ends.first += by;
        range.*ends.last += by;
        // One that was torn apart could lie on another now.
        if (std::none_of(moved.begin(), moved.end(),
                         [&](const CGridCellRange& other) { return other.Meets(range); }))
            moved.push_back(range);
    }
    m_ranges = std::move(moved);
}

void CGridCoveredCells::InsertRows(int first, int count) { Insert(Rows, first, count); }
void CGridCoveredCells::InsertCols(int first, int count) { Insert(Cols, first, count); }
void CGridCoveredCells::RemoveRows(int first, int last) { Remove(Rows, first, last); }
void CGridCoveredCells::RemoveCols(int first, int last) { Remove(Cols, first, last); }
void CGridCoveredCells::MoveRows(int first, int last, int destination)
{
    Move(Rows, first, last, destination);
}
void CGridCoveredCells::MoveCols(int first, int last, int destination)
{
    Move(Cols, first, last, destination);
}

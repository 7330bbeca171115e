#include "grid/GridCoveredCellPool.h"

std::optional<CGridCellRange> CGridCoveredCellPool::Find(int row, int col) const
{
    for (const CGridCellRange& range : m_ranges) {
        if (range.IsCellInRange(row, col))
            return range;
    }
    return {};
}

bool CGridCoveredCellPool::Set(const CGridCellRange& range)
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

void CGridCoveredCellPool::Insert(CEnds ends, int first, int count)
{
    for (CGridCellRange& range : m_ranges) {
        for (const auto end : { ends.first, ends.last })
            range.*end += range.*end >= first ? count : 0;
    }
}

void CGridCoveredCellPool::Remove(CEnds ends, int first, int last)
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

void CGridCoveredCellPool::Move(CEnds ends, int first, int last, int destination, int count)
{
    std::vector<CGridCellRange> moved;
    for (CGridCellRange range : m_ranges) {
        const int start = range.*ends.first;
        const int by = GetPlaceAfterMove(start, first, last, destination) - start;
        range.*ends.first += by;
        range.*ends.last = std::min(range.*ends.last + by, count);
        // A block that was torn apart could lie on another one now.
        if (!range.IsOneCell() &&
            std::none_of(moved.begin(), moved.end(),
                         [&](const CGridCellRange& other) { return other.Meets(range); }))
            moved.push_back(range);
    }
    m_ranges = std::move(moved);
}

void CGridCoveredCellPool::InsertRows(int first, int count) { Insert(Rows, first, count); }
void CGridCoveredCellPool::InsertCols(int first, int count) { Insert(Cols, first, count); }
void CGridCoveredCellPool::RemoveRows(int first, int last) { Remove(Rows, first, last); }
void CGridCoveredCellPool::RemoveCols(int first, int last) { Remove(Cols, first, last); }
void CGridCoveredCellPool::MoveRows(int first, int last, int destination, int rowCount)
{
    Move(Rows, first, last, destination, rowCount);
}
void CGridCoveredCellPool::MoveCols(int first, int last, int destination, int colCount)
{
    Move(Cols, first, last, destination, colCount);
}

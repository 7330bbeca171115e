#include "grid/GridCellRange.h"

#include <limits>

static constexpr int Endless = std::numeric_limits<int>::max();

// Rows or columns without an end stand for all of them.
static CGridCellRange MakeRange(int top, int left, int bottom, int right)
{
    if (bottom == Endless)
        return right == Endless ? CGridCellRange::Table() : CGridCellRange::Cols(left, right);
    return right == Endless ? CGridCellRange::Rows(top, bottom)
                            : CGridCellRange::Cells(top, left, bottom, right);
}

bool CGridCellRange::GetNextCell(int& row, int& col, bool across) const
{
    if (across ? col < right : row < bottom) {
        ++(across ? col : row);
    } else if (across ? row < bottom : col < right) {
        row = across ? row + 1 : top;
        col = across ? left : col + 1;
    } else {
        row = col = 0;
    }
    return row || col;
}

std::optional<CGridCellRange> CGridCellRange::Intersect(const CGridCellRange& a,
                                                        const CGridCellRange& b)
{
    const CGridCellRange one = a.ExpandToCells(Endless, Endless),
                         other = b.ExpandToCells(Endless, Endless);
    const int top = std::max(one.top, other.top), bottom = std::min(one.bottom, other.bottom);
    const int left = std::max(one.left, other.left), right = std::min(one.right, other.right);
    if (top > bottom || left > right)
        return {};
    return MakeRange(top, left, bottom, right);
}

CGridCellRange CGridCellRange::UnionOf(const CGridCellRange& a, const CGridCellRange& b)
{
    const CGridCellRange one = a.ExpandToCells(Endless, Endless),
                         other = b.ExpandToCells(Endless, Endless);
    return MakeRange(std::min(one.top, other.top), std::min(one.left, other.left),
                     std::max(one.bottom, other.bottom), std::max(one.right, other.right));
}

int GetPlaceAfterMove(int place, int first, int last, int destination)
{
    const int count = last - first + 1;
    if (place >= first && place <= last)
        return place + destination - first;
    if (place > last && place < destination + count)
        return place - count;
    return place < first && place >= destination ? place + count : place;
}

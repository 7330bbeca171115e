#include "grid/GridRangeList.h"

#include "platform/core/Archive.h"

namespace {

// The members of a range that belong to its rows, or to its columns.
struct CAxis
{
    int CGridCellRange::*first;
    int CGridCellRange::*last;
    bool (CGridCellRange::*hasAll)() const;
    bool (CGridCellRange::*isWhole)() const;
};
constexpr CAxis Rows{ &CGridCellRange::top, &CGridCellRange::bottom, &CGridCellRange::HasAllRows,
                      &CGridCellRange::HasAllCols };
constexpr CAxis Cols{ &CGridCellRange::left, &CGridCellRange::right, &CGridCellRange::HasAllCols,
                      &CGridCellRange::HasAllRows };

CGridRangeList::CSpans GetSpans(const CGridRangeList& list, CAxis axis, int count, bool wholeOnly)
{
    CGridRangeList::CSpans all, joined;
    for (const CGridCellRange& range : list) {
        if (!wholeOnly || (range.*axis.isWhole)())
            all.emplace_back(range.*axis.first, (range.*axis.hasAll)() ? count : range.*axis.last);
    }
    std::sort(all.begin(), all.end());
    for (const auto& span : all) {
        if (!joined.empty() && joined.back().second + 1 >= span.first)
            joined.back().second = std::max(joined.back().second, span.second);
        else
            joined.push_back(span);
    }
    return joined;
}

// Lets `change` renumber the two ends of each range, and drops the ranges that become empty.
template <class Change>
void Renumber(CGridRangeList& list, CAxis axis, Change change)
{
    for (CGridCellRange& range : list) {
        if (!(range.*axis.hasAll)())
            change(range.*axis.first, range.*axis.last);
    }
    std::erase_if(
        list, [&](const CGridCellRange& range) { return range.*axis.first > range.*axis.last; });
}

void Insert(CGridRangeList& list, CAxis axis, int first, int count)
{
    Renumber(list, axis, [&](int& from, int& to) {
        from += from >= first ? count : 0;
        to += to >= first ? count : 0;
    });
}

void Remove(CGridRangeList& list, CAxis axis, int first, int last)
{
    const int count = last - first + 1;
    Renumber(list, axis, [&](int& from, int& to) {
        from = from > last ? from - count : std::min(from, first);
        to = to > last ? to - count : std::min(to, first - 1);
    });
}

void Move(CGridRangeList& list, CAxis axis, int first, int last, int destination, int count)
{
    Renumber(list, axis, [&](int& from, int& to) {
        const int by = GetPlaceAfterMove(from, first, last, destination) - from;
        from += by;
        to = std::min(to + by, count);
    });
}

// Returns whether the range is marked as valid.
bool SerializeRange(CArchive& ar, CGridCellRange& range)
{
    for (int* limit : { &range.top, &range.left, &range.bottom, &range.right })
        ar.Int32(*limit);
    int kind = range.kind, isValid = 1;
    ar.UInt8(kind);
    ar.UInt8(isValid);
    if (kind > CGridCellRange::OfTable)
        throw CArchiveException(CArchiveException::BadData, "unknown kind of cell range");
    range.kind = CGridCellRange::Kind(kind);
    return isValid;
}

}

bool CGridRangeList::FindRange(int row, int col) const
{
    return std::any_of(begin(), end(),
                       [&](const auto& range) { return range.IsCellInRange(row, col); });
}

bool CGridRangeList::IsRowTouched(int row) const
{
    return std::any_of(begin(), end(), [row](const auto& range) { return range.HasRow(row); });
}

bool CGridRangeList::IsColTouched(int col) const
{
    return std::any_of(begin(), end(), [col](const auto& range) { return range.HasCol(col); });
}

CGridRangeList::CSpans CGridRangeList::GetRowSpans(int rowCount, bool wholeRowsOnly) const
{
    return GetSpans(*this, Rows, rowCount, wholeRowsOnly);
}

CGridRangeList::CSpans CGridRangeList::GetColSpans(int colCount, bool wholeColsOnly) const
{
    return GetSpans(*this, Cols, colCount, wholeColsOnly);
}

void CGridRangeList::InsertRows(int first, int count) { Insert(*this, Rows, first, count); }
void CGridRangeList::InsertCols(int first, int count) { Insert(*this, Cols, first, count); }
void CGridRangeList::RemoveRows(int first, int last) { Remove(*this, Rows, first, last); }
void CGridRangeList::RemoveCols(int first, int last) { Remove(*this, Cols, first, last); }

void CGridRangeList::MoveRows(int first, int last, int destination, int rowCount)
{
    Move(*this, Rows, first, last, destination, rowCount);
}

void CGridRangeList::MoveCols(int first, int last, int destination, int colCount)
{
    Move(*this, Cols, first, last, destination, colCount);
}

void CGridRangeList::Serialize(CArchive& ar)
{
    constexpr int Version = 1;
    int version = Version;
    ar.UInt16(version);
    if (version != Version)
        throw CArchiveException(CArchiveException::BadSchema, "unknown version of a range list");
    std::size_t count = size();
    ar.UInt32(count);
    for (std::size_t i = 0; i < count; ++i) {
        CGridCellRange range = ar.IsStoring() ? at(i) : CGridCellRange();
        if (SerializeRange(ar, range) && ar.IsLoading())
            push_back(range);
    }
}

#include "grid/GridData.h"

#include <algorithm>
#include <iterator>
#include <utility>

// ---- Rows and columns ---------------------------------------------------------------------------

template <class T>
static void Open(std::vector<T>& list, int at, int count)
{
    std::vector<T> opened(static_cast<std::size_t>(count));
    list.insert(list.begin() + at, std::make_move_iterator(opened.begin()),
                std::make_move_iterator(opened.end()));
}

template <class T>
static void Drop(std::vector<T>& list, int first, int last)
{
    const int end = std::min(last + 1, int(list.size()));
    if (first < end)
        list.erase(list.begin() + first, list.begin() + end);
}

bool CGridData::OpenRows(int row, int count)
{
    Open(m_rows, row, count);
    return true;
}

bool CGridData::OpenCols(int col, int count)
{
    Open(m_columns, col, count);
    for (CRow& row : m_rows) {
        if (col < int(row.cells.size()))
            Open(row.cells, col, count);
    }
    return true;
}

bool CGridData::DropRows(int first, int last)
{
    Drop(m_rows, std::max(first, 1), last);
    return true;
}

bool CGridData::DropCols(int first, int last)
{
    Drop(m_columns, std::max(first, 1), last);
    for (CRow& row : m_rows)
        Drop(row.cells, std::max(first, 1), last);
    return true;
}

template <class T>
static void Shift(std::vector<T>& list, int first, int last, int destination)
{
    const auto begin = list.begin();
    const int count = last - first + 1;
    if (destination < first)
        std::rotate(begin + destination, begin + first, begin + last + 1);
    else
        std::rotate(begin + first, begin + last + 1, begin + destination + count);
}

template <class T>
static void Permute(std::vector<T>& list, int first, const std::vector<int>& order)
{
    std::vector<T> ordered;
    ordered.reserve(order.size());
    for (const int from : order)
        ordered.push_back(std::move(list[std::size_t(first + from)]));
    std::move(ordered.begin(), ordered.end(), list.begin() + first);
}

bool CGridData::ShiftRowBlock(int first, int last, int destination)
{
    Shift(m_rows, first, last, destination);
    return true;
}

bool CGridData::PermuteRows(int first, const std::vector<int>& order)
{
    Permute(m_rows, first, order);
    return true;
}

// Rows hold no cells behind the last that was stored.
bool CGridData::ShiftColBlock(int first, int last, int destination)
{
    Shift(m_columns, first, last, destination);
    for (CRow& row : m_rows) {
        if (int(row.cells.size()) > std::min(first, destination)) {
            row.cells.resize(m_columns.size());
            Shift(row.cells, first, last, destination);
        }
    }
    return true;
}

bool CGridData::PermuteCols(int first, const std::vector<int>& order)
{
    Permute(m_columns, first, order);
    for (CRow& row : m_rows) {
        if (int(row.cells.size()) > first) {
            row.cells.resize(m_columns.size());
            Permute(row.cells, first, order);
        }
    }
    return true;
}

void CGridData::Enlarge(int row, int col)
{
    if (row >= int(m_rows.size()))
        m_rows.resize(std::size_t(row) + 1);
    if (col >= int(m_columns.size()))
        m_columns.resize(std::size_t(col) + 1);
}

// ---- Styles -------------------------------------------------------------------------------------

void CGridData::Change(CStylePtr& kept, const CGridStyle& style, CGridStyle::Mode mode)
{
    if (!kept)
        kept.reset(new CGridStyle);
    kept->ChangeStyle(style, mode);
    if (kept->IsEmpty())
        kept.reset();
}

bool CGridData::PutStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode)
{
    Enlarge(row, col);
    std::vector<CCell>& cells = m_rows[std::size_t(row)].cells;
    if (col >= int(cells.size())) {
        cells.reserve(m_columns.size());
        cells.resize(std::size_t(col) + 1);
    }
    CCell& cell = cells[std::size_t(col)];
    CGridStyle changed = CGridData::FetchStyle(row, col);
    changed.ChangeStyle(style, mode);
    cell.value = std::exchange(changed.value, {});
    cell.rest.reset(changed.IsEmpty() ? nullptr : new CGridStyle(std::move(changed)));
    return true;
}

CGridStyle CGridData::FetchStyle(int row, int col) const
{
    if (row >= int(m_rows.size()) || col >= int(m_rows[std::size_t(row)].cells.size()))
        return {};
    const CCell& cell = m_rows[std::size_t(row)].cells[std::size_t(col)];
    CGridStyle style = cell.rest ? *cell.rest : CGridStyle();
    style.value = cell.value;
    return style;
}

bool CGridData::PutRowStyle(int row, const CGridStyle& style, CGridStyle::Mode mode)
{
    Enlarge(row, 0);
    Change(m_rows[std::size_t(row)].style, style, mode);
    return true;
}

bool CGridData::PutColStyle(int col, const CGridStyle& style, CGridStyle::Mode mode)
{
    Enlarge(0, col);
    Change(m_columns[std::size_t(col)], style, mode);
    return true;
}

bool CGridData::PutTableStyle(const CGridStyle& style, CGridStyle::Mode mode)
{
    Change(m_table, style, mode);
    return true;
}

const CGridStyle* CGridData::FetchRowStyle(int row) const
{
    return row >= int(m_rows.size()) ? nullptr : m_rows[std::size_t(row)].style.get();
}

const CGridStyle* CGridData::FetchColStyle(int col) const
{
    return col >= int(m_columns.size()) ? nullptr : m_columns[std::size_t(col)].get();
}

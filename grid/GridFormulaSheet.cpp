#include "grid/GridFormulaSheet.h"

std::unique_ptr<CGridData> CGridFormulaSheet::CopyStore() const
{
    return std::make_unique<CGridFormulaSheet>(*this);
}

template <class... Numbers>
void CGridFormulaSheet::Renumber(void (CGridRangeList::*change)(Numbers...), Numbers... numbers)
{
    for (auto& [name, ranges] : m_names)
        (ranges.*change)(numbers...);
    std::erase_if(m_names, [](const auto& named) { return named.second.empty(); });
}

bool CGridFormulaSheet::OpenRows(int row, int count)
{
    Renumber(&CGridRangeList::InsertRows, row, count);
    return CGridData::OpenRows(row, count);
}

bool CGridFormulaSheet::OpenCols(int col, int count)
{
    Renumber(&CGridRangeList::InsertCols, col, count);
    return CGridData::OpenCols(col, count);
}

bool CGridFormulaSheet::DropRows(int first, int last)
{
    Renumber(&CGridRangeList::RemoveRows, first, last);
    return CGridData::DropRows(first, last);
}

bool CGridFormulaSheet::DropCols(int first, int last)
{
    Renumber(&CGridRangeList::RemoveCols, first, last);
    return CGridData::DropCols(first, last);
}

bool CGridFormulaSheet::ShiftRowBlock(int first, int last, int destination)
{
    Renumber(&CGridRangeList::MoveRows, first, last, destination, RowCount());
    return CGridData::ShiftRowBlock(first, last, destination);
}

bool CGridFormulaSheet::ShiftColBlock(int first, int last, int destination)
{
    Renumber(&CGridRangeList::MoveCols, first, last, destination, ColCount());
    return CGridData::ShiftColBlock(first, last, destination);
}

bool CGridFormulaSheet::DefineRangeName(const std::string& name, const CGridCellRange& range)
{
    m_names[name] = { range };
    return true;
}

std::optional<CGridCellRange> CGridFormulaSheet::LookupRangeName(const std::string& name) const
{
    const auto found = m_names.find(name);
    return found == m_names.end() ? std::nullopt : std::optional(found->second.front());
}

bool CGridFormulaSheet::RemoveRangeName(const std::string& name) { return m_names.erase(name); }

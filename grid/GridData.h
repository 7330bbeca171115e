#pragma once
#include "grid/GridStyle.h"

#include <memory>

// The cells of a table. Rows and columns count from 1; row 0 and column 0 are the headings. Only what was
// stored takes room, and it stays with its row and column when others are inserted, removed or moved.
class CGridData
{
public:
    int RowCount() const { return int(m_rows.size()) - 1; }
    int ColCount() const { return int(m_columns.size()) - 1; }
    void OpenRows(int row, int count);
    void OpenCols(int col, int count);
    void DropRows(int first, int last);
    void DropCols(int first, int last);
    // The first of them is row DESTINATION afterwards.
    void ShiftRowBlock(int first, int last, int destination);
    void ShiftColBlock(int first, int last, int destination);
    // The row that was first + order[i] becomes first + i.
    void PermuteRows(int first, const std::vector<int>& order);
    void PermuteCols(int first, const std::vector<int>& order);

    // A place beyond the table enlarges it.
    void PutStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode);
    CGridStyle FetchStyle(int row, int col) const;
    // For all cells of a row or a column that do not say it themselves. Column 0 stands for the table.
    void PutRowStyle(int row, const CGridStyle& style, CGridStyle::Mode mode);
    void PutColStyle(int col, const CGridStyle& style, CGridStyle::Mode mode);
    const CGridStyle* FetchRowStyle(int row) const; // null: none
    const CGridStyle* FetchColStyle(int col) const;

private:
    struct CStylePtr : std::unique_ptr<CGridStyle>
    {
        using unique_ptr::unique_ptr;
        CStylePtr() = default;
        CStylePtr(CStylePtr&&) = default;
        CStylePtr& operator=(CStylePtr&&) = default;
        CStylePtr(const CStylePtr& other)
            : unique_ptr(other ? std::make_unique<CGridStyle>(*other) : nullptr)
        {
        }
        CStylePtr& operator=(const CStylePtr& other) { return *this = CStylePtr(other); }
    };
    // Most cells have a value and nothing else.
    struct CCell
    {
        std::optional<std::string> value;
        CStylePtr rest;
    };
    struct CRow
    {
        CStylePtr style;
        std::vector<CCell> cells;
    };

    void Enlarge(int row, int col);
    static void Change(CStylePtr& kept, const CGridStyle& style, CGridStyle::Mode mode);

    std::vector<CRow> m_rows = std::vector<CRow>(1);
    std::vector<CStylePtr> m_columns = std::vector<CStylePtr>(1);
};

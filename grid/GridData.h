#pragma once
#include "grid/GridCellRange.h"
#include "grid/GridStyle.h"

#include <memory>

// The cells of a table. Rows and columns count from 1; row 0 and column 0 are the headings. Only what was
// stored takes room, and it stays with its row and column when others are inserted, removed or moved.
//
// A table that keeps its cells in another way derives from this class and gives the grid its store with
// CGridWnd::SetData. A function that returns false refuses the change.
class CGridData
{
public:
    virtual ~CGridData() = default;
    virtual std::unique_ptr<CGridData> CopyStore() const
    {
        return std::make_unique<CGridData>(*this);
    }

    virtual int RowCount() const { return int(m_rows.size()) - 1; }
    virtual int ColCount() const { return int(m_columns.size()) - 1; }
    virtual bool OpenRows(int row, int count);
    virtual bool OpenCols(int col, int count);
    virtual bool DropRows(int first, int last);
    virtual bool DropCols(int first, int last);
    // The destination is the number that the row or column `first` has afterwards.
    virtual bool ShiftRowBlock(int first, int last, int destination);
    virtual bool ShiftColBlock(int first, int last, int destination);
    // The row that was first + order[i] becomes first + i.
    virtual bool PermuteRows(int first, const std::vector<int>& order);
    virtual bool PermuteCols(int first, const std::vector<int>& order);

    // Storing beyond the last row or column enlarges the table.
    virtual bool PutStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode);
    virtual CGridStyle FetchStyle(int row, int col) const;
    // These styles hold for all cells of a row, a column or the table that do not say otherwise.
    virtual bool PutRowStyle(int row, const CGridStyle& style, CGridStyle::Mode mode);
    virtual bool PutColStyle(int col, const CGridStyle& style, CGridStyle::Mode mode);
    virtual bool PutTableStyle(const CGridStyle& style, CGridStyle::Mode mode);
    virtual const CGridStyle* FetchRowStyle(int row) const; // null: none
    virtual const CGridStyle* FetchColStyle(int col) const;
    virtual const CGridStyle* FetchTableStyle() const { return m_table.get(); }

    // ---- For a store that calculates. This one does not: here, these functions do nothing. No command uses
    // them.
    // Returns whether the cell has a calculated value, or is marked because its value has changed. The grid
    // clears the mark when it has drawn the cell.
    virtual bool IsCalcCell(int row, int col) const { return false; }
    virtual void MarkCalcCell(int row, int col, bool mark) {}
    virtual void RecalcRange(const CGridCellRange& range) {} // these cells were stored
    // Whether values have to be calculated when they are read: no longer after an entry, again after sorting.
    virtual void SetRecalcSwitch(bool on) {}
    virtual bool Recalc() { return false; } // calculates all cells; false: it cannot calculate
    virtual std::optional<std::string> GetCalcErrorText() const { return {}; } // for the user

    // Only a CGridFormulaSheet keeps names of ranges.
    virtual bool DefineRangeName(const std::string& name, const CGridCellRange& range)
    {
        return false;
    }
    virtual std::optional<CGridCellRange> LookupRangeName(const std::string& name) const
    {
        return {};
    }
    virtual bool RemoveRangeName(const std::string& name) { return false; }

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
    CStylePtr m_table;
};

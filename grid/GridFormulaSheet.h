#pragma once
#include "grid/GridData.h"
#include "grid/GridRangeList.h"

#include <map>

// A store that also keeps names for ranges of its cells. A name stays with its cells when rows or columns
// are inserted, removed or moved. The sheet calculates nothing. No command uses this.
class CGridFormulaSheet : public CGridData
{
public:
    std::unique_ptr<CGridData> CopyStore() const override;

    bool OpenRows(int row, int count) override;
    bool OpenCols(int col, int count) override;
    bool DropRows(int first, int last) override;
    bool DropCols(int first, int last) override;
    bool ShiftRowBlock(int first, int last, int destination) override;
    bool ShiftColBlock(int first, int last, int destination) override;

    bool DefineRangeName(const std::string& name, const CGridCellRange& range) override;
    std::optional<CGridCellRange> LookupRangeName(const std::string& name) const override;
    bool RemoveRangeName(const std::string& name) override;

private:
    template <class... Numbers>
    void Renumber(void (CGridRangeList::*change)(Numbers...), Numbers... numbers);

    std::map<std::string, CGridRangeList> m_names; // each list holds one range
};

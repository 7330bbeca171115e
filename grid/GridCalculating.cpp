#include "grid/GridHeaderView.h"
#include "grid/GridWnd.h"
#include "platform/ui/MessageBox.h"

// From the first calculated cell of each row on, since its text may run on to the right.
void CGridWnd::RedrawCalcCells()
{
    const auto listInSight = [](const CGridHeaderView& header) {
        std::vector<int> lines;
        for (int line = 1; line <= header.FindNearestLine(header.GetRoom() - 1); ++line) {
            if (line <= header.GetFrozen() || line >= header.GetFirstScrolled())
                lines.push_back(line);
        }
        return lines;
    };
    for (CGridWnd* view : m_shared->views) {
        const std::vector<int> cols = listInSight(*view->m_colHeader);
        for (const int row : listInSight(*view->m_rowHeader)) {
            const auto first = std::find_if(cols.begin(), cols.end(), [&](int col) {
                const CGridCellRange block = ExpandToCovered(CGridCellRange::Cell(row, col));
                return GetData().IsCalcCell(block.top, block.left);
            });
            if (first == cols.end())
                continue;
            QRect rest = view->CalcRangeRect(CGridCellRange::Cell(row, *first));
            rest.setRight(view->viewport()->width());
            view->viewport()->update(rest);
        }
    }
}

bool CGridWnd::Recalc(std::string* error)
{
    if (!GetRowCount() || !GetColCount() || !m_shared->data->Recalc())
        return false;
    m_shared->data->SetRecalcSwitch(false);
    RedrawCalcCells();
    const auto found = GetData().GetCalcErrorText();
    if (found && error)
        *error = *found;
    else if (found)
        AfxMessageBox(*found);
    return !found;
}

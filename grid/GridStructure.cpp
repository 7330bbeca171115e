#include "grid/GridHeaderView.h"
#include "grid/GridModel.h"
#include "grid/GridWnd.h"

#include <QScopedValueRollback>

// ---- The store ----------------------------------------------------------------------------------

bool CGridWnd::StoreInsertRows(int first, int count)
{
    return m_shared->data->OpenRows(first, count);
}
bool CGridWnd::StoreInsertCols(int first, int count)
{
    return m_shared->data->OpenCols(first, count);
}
bool CGridWnd::StoreRemoveRows(int first, int last)
{
    return m_shared->data->DropRows(first, last);
}
bool CGridWnd::StoreRemoveCols(int first, int last)
{
    return m_shared->data->DropCols(first, last);
}
bool CGridWnd::StoreMoveRows(int first, int last, int destination)
{
    return m_shared->data->ShiftRowBlock(first, last, destination);
}
bool CGridWnd::StoreMoveCols(int first, int last, int destination)
{
    return m_shared->data->ShiftColBlock(first, last, destination);
}
bool CGridWnd::StoreRowOrder(int first, const std::vector<int>& order)
{
    return m_shared->data->PermuteRows(first, order);
}
bool CGridWnd::StoreColOrder(int first, const std::vector<int>& order)
{
    return m_shared->data->PermuteCols(first, order);
}

// ---- Inserting, removing and moving -------------------------------------------------------------

// The store changes first, since it may refuse. Then all else that belongs to the rows and columns follows.
bool CGridWnd::Restructure(const std::function<bool()>& store, const std::function<void()>& follow)
{
    if (IsProtected() || !StoreOpenCells())
        return false;
    {
        const QScopedValueRollback restructuring(m_shared->isRestructuring, true);
        if (!store())
            return false;
        for (CGridWnd* view : m_shared->views) { // the headings that a pane hides do not move along
            view->m_rowHeader->Freeze(0, 0);
            view->m_colHeader->Freeze(0, 0);
        }
        follow();
    }
    FollowTable();
    return true;
}

bool CGridWnd::Insert(bool ofRows, int first, int count)
{
    if (count < 1 || first < 1 || first > GetHeader(ofRows).count() + 1)
        return false;
    return Restructure(
        [&] {
            return ofRows ? m_table.StoreInsertRows(first, count)
                          : m_table.StoreInsertCols(first, count);
        },
        [&] {
            ofRows ? m_shared->covered.InsertRows(first, count)
                   : m_shared->covered.InsertCols(first, count);
            m_model->TellInserted(ofRows, first, count);
        });
}

bool CGridWnd::Remove(bool ofRows, int first, int last)
{
    last = std::min(last, GetHeader(ofRows).count());
    if (first < 1 || first > last)
        return false;
    const bool isRemoved = Restructure(
        [&] {
            return ofRows ? m_table.StoreRemoveRows(first, last)
                          : m_table.StoreRemoveCols(first, last);
        },
        [&] {
            ofRows ? m_shared->covered.RemoveRows(first, last)
                   : m_shared->covered.RemoveCols(first, last);
            for (CGridWnd* view : m_shared->views) {
                const int current =
                    1 + (ofRows ? view->currentIndex().row() : view->currentIndex().column());
                view->selectionModel()->clearSelection();
                if (current >= first && current <= last) // the toolkit would choose a neighbour
                    view->selectionModel()->clearCurrentIndex();
            }
            m_model->TellRemoved(ofRows, first, last);
        });
    if (isRemoved)
        Recalc();
    return isRemoved;
}

bool CGridWnd::Move(bool ofRows, int first, int last, int destination)
{
    const int count = GetHeader(ofRows).count();
    if (first < 1 || first > last || last > count || destination == first || destination < 1 ||
        destination + last - first > count)
        return false;
    const auto store = [&] {
        return ofRows ? m_table.StoreMoveRows(first, last, destination)
                      : m_table.StoreMoveCols(first, last, destination);
    };
    CGridRangeList selected = CopySelectedRanges();
    const auto follow = [&] {
        for (CGridWnd* view : m_shared->views) // the toolkit would move the selection cell by cell
            view->selectionModel()->clearSelection();
        ofRows ? m_shared->covered.MoveRows(first, last, destination, count)
               : m_shared->covered.MoveCols(first, last, destination, count);
        ofRows ? selected.MoveRows(first, last, destination, count)
               : selected.MoveCols(first, last, destination, count);
        m_model->TellMoved(ofRows, first, last, destination);
    };
    if (!Restructure(store, follow))
        return false;
    for (const CGridCellRange& range : selected)
        SelectRange(range);
    return true;
}

bool CGridWnd::InsertRows(int first, int count) { return Insert(true, first, count); }
bool CGridWnd::InsertCols(int first, int count) { return Insert(false, first, count); }
bool CGridWnd::RemoveRows(int first, int last) { return Remove(true, first, last); }
bool CGridWnd::RemoveCols(int first, int last) { return Remove(false, first, last); }
bool CGridWnd::MoveRows(int first, int last, int destination)
{
    return Move(true, first, last, destination);
}
bool CGridWnd::MoveCols(int first, int last, int destination)
{
    return Move(false, first, last, destination);
}

bool CGridWnd::SetRowCount(int count)
{
    if (count < GetRowCount())
        return RemoveRows(count + 1, GetRowCount());
    return count == GetRowCount() || InsertRows(GetRowCount() + 1, count - GetRowCount());
}

bool CGridWnd::SetColCount(int count)
{
    if (count < GetColCount())
        return RemoveCols(count + 1, GetColCount());
    return count == GetColCount() || InsertCols(GetColCount() + 1, count - GetColCount());
}

// ---- Frozen rows and columns --------------------------------------------------------------------

int CGridWnd::GetFrozenRows() const { return m_rowHeader->GetFrozen(); }
int CGridWnd::GetFrozenCols() const { return m_colHeader->GetFrozen(); }

bool CGridWnd::SetFrozenRows(int count, int headers)
{
    if (IsProtected())
        return false;
    m_shared->frozenRows = count;
    m_shared->headerRows = headers;
    FollowTable();
    return true;
}

bool CGridWnd::SetFrozenCols(int count, int headers)
{
    if (IsProtected())
        return false;
    m_shared->frozenCols = count;
    m_shared->headerCols = headers;
    FollowTable();
    return true;
}

// ---- Covered cells ------------------------------------------------------------------------------

bool CGridWnd::SetCoveredCellsRowCol(const CGridCellRange& range)
{
    const bool isInTable = range.kind == CGridCellRange::OfCells && range.top >= 1 &&
                           range.left >= 1 && range.bottom <= GetRowCount() &&
                           range.right <= GetColCount();
    if (!isInTable || IsProtected(*GetStylesMap().FindBaseStyle(CGridStylesMap::Standard)) ||
        !StoreOpenCells() || !m_shared->covered.Set(range))
        return false;
    FollowTable();
    return true;
}

std::optional<CGridCellRange> CGridWnd::GetCoveredCellsRowCol(int row, int col) const
{
    return m_shared->covered.Find(row, col);
}

// Returns the smallest block around this one that cuts no covered block.
CGridCellRange CGridWnd::ExpandToCovered(CGridCellRange block) const
{
    for (CGridCellRange before; before != block;) {
        before = block;
        for (const CGridCellRange& covered : m_shared->covered.GetAll()) {
            if (block.Meets(covered))
                block = CGridCellRange::UnionOf(block, covered);
        }
    }
    return block;
}

void CGridWnd::ShowCoveredCells()
{
    clearSpans();
    for (const CGridCellRange& range : m_shared->covered.GetAll())
        setSpan(range.top - 1, range.left - 1, range.bottom - range.top + 1,
                range.right - range.left + 1);
    const auto current = GetCurrentCell();
    const auto covered = current ? GetCoveredCellsRowCol(current->row, current->col) : std::nullopt;
    if (covered && *current != CCell{ covered->top, covered->left })
        MoveCurrentCell(covered->top, covered->left);
}

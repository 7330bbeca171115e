#include "grid/GridModel.h"
#include "grid/GridWnd.h"

#include <QMouseEvent>
#include <QScopedValueRollback>

#include <utility>

// A list ignores the selection flags. It selects rows, and several only in the mode SeveralRows.
bool CGridWnd::CanSelect(int way) const
{
    if (!IsList())
        return GetParam().selectionFlags & way;
    return way & (CGridParam::SelectRows | CGridParam::SelectCells) ||
           (GetParam().listBoxMode == CGridParam::SeveralRows && way != CGridParam::SelectCols);
}

// All views have the same selection.
void CGridWnd::PassSelectionOn()
{
    const QScopedValueRollback passing(m_shared->isPassingSelection, true);
    for (CGridWnd* view : m_shared->views) {
        if (view != this)
            view->selectionModel()->select(selectionModel()->selection(),
                                           QItemSelectionModel::ClearAndSelect);
    }
}

void CGridWnd::OnSelectionChanged()
{
    UpdateAll();
    if (m_shared->isRestructuring || m_shared->isPassingSelection)
        return;
    PassSelectionOn();
    m_table.UpdateSelectRange();
}

// The blocks may overlap. Adding them one by one would let the toolkit cut them into pieces, and a row in
// pieces is no longer selected as a whole.
void CGridWnd::SelectBlocks(const QItemSelection& blocks)
{
    selectionModel()->select(blocks, QItemSelectionModel::ClearAndSelect);
    PassSelectionOn(); // no signal comes when other blocks cover the same cells
}

// The toolkit only ever moves the current cell; blocks are selected here.
QItemSelectionModel::SelectionFlags CGridWnd::selectionCommand(const QModelIndex&,
                                                               const QEvent*) const
{
    return m_isExtending ? QItemSelectionModel::NoUpdate : QItemSelectionModel::Clear;
}

QRegion CGridWnd::visualRegionForSelection(const QItemSelection&) const
{
    return viewport()->rect(); // frozen cells are not where the toolkit looks for them
}

CGridRangeList CGridWnd::CopySelectedRanges() const
{
    CGridRangeList ranges;
    for (const QItemSelectionRange& block : selectionModel()->selection()) {
        const int top = block.top() + 1, left = block.left() + 1;
        const int bottom = block.bottom() + 1, right = block.right() + 1;
        const bool wholeRows = block.width() == GetColCount();
        const bool wholeCols = block.height() == GetRowCount();
        ranges.push_back(wholeRows && wholeCols ? CGridCellRange::Table()
                         : wholeRows            ? CGridCellRange::Rows(top, bottom)
                         : wholeCols            ? CGridCellRange::Cols(left, right)
                                                : CGridCellRange::Cells(top, left, bottom, right));
    }
    return ranges;
}

static std::vector<int> ListLines(const CGridRangeList::CSpans& spans, int current)
{
    std::vector<int> lines;
    for (const auto& [first, last] : spans) {
        for (int line = std::max(first, 1); line <= last; ++line)
            lines.push_back(line);
    }
    if (lines.empty() && current)
        lines.push_back(current);
    return lines;
}

std::vector<int> CGridWnd::GetSelectedRowList(bool wholeRowsOnly, bool useCurrentCell) const
{
    return ListLines(CopySelectedRanges().GetRowSpans(GetRowCount(), wholeRowsOnly),
                     useCurrentCell ? currentIndex().row() + 1 : 0);
}

std::vector<int> CGridWnd::GetSelectedColList(bool wholeColsOnly, bool useCurrentCell) const
{
    return ListLines(CopySelectedRanges().GetColSpans(GetColCount(), wholeColsOnly),
                     useCurrentCell ? currentIndex().column() + 1 : 0);
}

// Returns the first and last line of the selected block of whole rows or columns that contains this line.
// A selection of the whole table does not count.
std::optional<std::pair<int, int>> CGridWnd::FindSelectedLines(bool ofRows, int line) const
{
    for (const CGridCellRange& range : CopySelectedRanges()) {
        if (range.kind == (ofRows ? CGridCellRange::OfRows : CGridCellRange::OfCols) &&
            range.IsCellInRange(line, line))
            return ofRows ? std::pair(range.top, range.bottom) : std::pair(range.left, range.right);
    }
    return {};
}

void CGridWnd::SelectRange(const CGridCellRange& range, bool select)
{
    const CGridCellRange cells = range.ExpandToCells(GetRowCount(), GetColCount());
    const QModelIndex from = IndexOf(std::max(cells.top, 1), std::max(cells.left, 1));
    const QModelIndex to =
        IndexOf(std::min(cells.bottom, GetRowCount()), std::min(cells.right, GetColCount()));
    if (!from.isValid() || !to.isValid())
        return;
    if (!select) {
        selectionModel()->select(QItemSelection(from, to), QItemSelectionModel::Deselect);
        return;
    }
    QItemSelection blocks = selectionModel()->selection();
    blocks.removeAll(QItemSelectionRange(from, to));
    blocks.select(from, to);
    SelectBlocks(blocks);
}

// Called for a click on the corner and for Ctrl+A. A second call clears the selection.
void CGridWnd::selectAll()
{
    if (!CanSelect(CGridParam::SelectTable) || !TransferCurrentCell() ||
        !m_table.CanSelectCurrentCell(0, 0, {}) ||
        !m_table.OnStartSelection(CGridCellRange::Table()))
        return;
    const bool isSelected = CopySelectedRanges() == CGridRangeList{ CGridCellRange::Table() };
    selectionModel()->clearSelection();
    if (!isSelected)
        SelectRange(CGridCellRange::Table());
}

// Starts a block of the selection. It replaces the other blocks, unless Ctrl is held.
void CGridWnd::BeginBlock(const QModelIndex& anchor, Qt::KeyboardModifiers modifiers)
{
    if (modifiers & Qt::ShiftModifier && CanSelect(CGridParam::ExtendWithShift) &&
        m_anchor.isValid())
        return; // the last block is extended
    m_selectedBefore = {};
    if (modifiers & Qt::ControlModifier && CanSelect(CGridParam::AddWithCtrl)) {
        m_selectedBefore = selectionModel()->selection();
        const QModelIndex current = currentIndex();
        if (m_selectedBefore.isEmpty() && !IsList() && current.isValid() && current != anchor)
            m_selectedBefore.select(current, current);
    }
    m_anchor = anchor;
}

void CGridWnd::SelectTo(const QModelIndex& index, CDragging what)
{
    if (!m_anchor.isValid() || !index.isValid())
        return;
    if (IsList())
        what = SelectingRows;
    CGridCellRange block = CGridCellRange::Cells(m_anchor.row() + 1, m_anchor.column() + 1,
                                                 index.row() + 1, index.column() + 1);
    if (what == SelectingRows)
        block = CGridCellRange::Rows(block.top, block.bottom);
    else if (what == SelectingCols)
        block = CGridCellRange::Cols(block.left, block.right);
    else
        block = ExpandToCovered(block);
    if (!m_table.OnStartSelection(block))
        return;
    block = block.ExpandToCells(GetRowCount(), GetColCount());
    QItemSelection selection = m_selectedBefore;
    selection.append(QItemSelectionRange(IndexOf(std::max(block.top, 1), std::max(block.left, 1)),
                                         IndexOf(block.bottom, block.right)));
    SelectBlocks(selection);
}

// The next block begins at the current cell. Some tables always have that cell or its row selected.
void CGridWnd::SelectCurrentCell()
{
    m_anchor = currentIndex();
    m_selectedBefore = {};
    if (IsList() || GetParam().spreadsheetSelection)
        SelectTo(currentIndex(), SelectingCells);
}

// ---- With the mouse -----------------------------------------------------------------------------

void CGridWnd::StartSelectingCells(const QModelIndex& index, const QMouseEvent& event)
{
    const Qt::KeyboardModifiers modifiers = event.modifiers();
    const bool selects =
        CanSelect(CGridParam::SelectCells) &&
        m_table.CanSelectCurrentCell(index.row() + 1, index.column() + 1, modifiers);
    const bool adds =
        selects && ((modifiers & Qt::ShiftModifier && CanSelect(CGridParam::ExtendWithShift)) ||
                    (modifiers & Qt::ControlModifier && CanSelect(CGridParam::AddWithCtrl)));
    if (selects)
        BeginBlock(index, modifiers);
    if (m_model->flags(index) & Qt::ItemIsEnabled &&
        (!GoTo(index, adds) || currentIndex() != index))
        return; // a hook refused the cell, or sent the user elsewhere
    if (selects)
        m_dragging = SelectingCells;
    if (adds)
        SelectTo(index, SelectingCells);
}

void CGridWnd::StartSelectingHeading(bool ofRows, int line, Qt::KeyboardModifiers modifiers)
{
    if (!CanSelect(ofRows ? CGridParam::SelectRows : CGridParam::SelectCols))
        return;
    if (modifiers & Qt::ControlModifier && CanSelect(CGridParam::AddWithCtrl) &&
        FindSelectedLines(ofRows, line)) {
        SelectRange(ofRows ? CGridCellRange::Rows(line, line) : CGridCellRange::Cols(line, line),
                    false);
        return;
    }
    // The first cell in sight of that row or column becomes current, so that nothing scrolls.
    const auto getFirst = [](int headers, int frozen, int scrolled) {
        return headers < frozen ? headers + 1 : std::max(scrolled, headers + 1);
    };
    const QModelIndex index =
        ofRows ? IndexOf(line, getFirst(GetHeaderCols(), GetFrozenCols(), GetLeftCol()))
               : IndexOf(getFirst(GetHeaderRows(), GetFrozenRows(), GetTopRow()), line);
    BeginBlock(index, modifiers);
    if (!(modifiers & Qt::ShiftModifier))
        GoTo(index, true);
    m_dragging = ofRows ? SelectingRows : SelectingCols;
    SelectTo(index, m_dragging);
}

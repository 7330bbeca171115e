#include "grid/GridCellDelegate.h"
#include "grid/GridHeader.h"
#include "grid/GridModel.h"
#include "grid/GridWnd.h"

#include <QComboBox>
#include <QLineEdit>
#include <QMouseEvent>
#include <QScrollBar>

// ---- The selection ------------------------------------------------------------------------------

void CGridWnd::SetSelectionFlags(int flags)
{
    m_selecting = flags;
    setSelectionMode(flags ? ExtendedSelection : NoSelection);
    setCornerButtonEnabled(flags & SelectTable);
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

std::vector<CGridCellRange> CGridWnd::GetSelectedRanges() const
{
    std::vector<CGridCellRange> ranges;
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

void CGridWnd::SelectRange(const CGridCellRange& range, bool select)
{
    const CGridCellRange cells = range.ExpandToCells(GetRowCount(), GetColCount());
    const QModelIndex from = IndexOf(std::max(cells.top, 1), std::max(cells.left, 1));
    const QModelIndex to = IndexOf(cells.bottom, cells.right);
    if (from.isValid() && to.isValid())
        selectionModel()->select(QItemSelection(from, to), select ? QItemSelectionModel::Select
                                                                  : QItemSelectionModel::Deselect);
}

// By the corner or by the keys; once more takes it back.
void CGridWnd::selectAll()
{
    if (!(m_selecting & SelectTable) || !TransferCurrentCell())
        return;
    const bool isSelected = GetSelectedRanges() == std::vector{ CGridCellRange::Table() };
    selectionModel()->clearSelection();
    if (!isSelected)
        SelectRange(CGridCellRange::Table());
}

// A new block: in place of the others, or beside them.
void CGridWnd::BeginBlock(const QModelIndex& anchor, Qt::KeyboardModifiers modifiers)
{
    if (modifiers & Qt::ShiftModifier && CanAdd(ExtendWithShift) && m_anchor.isValid())
        return; // the old one goes on
    m_selectedBefore = {};
    if (modifiers & Qt::ControlModifier && CanAdd(AddWithCtrl)) {
        m_selectedBefore = selectionModel()->selection();
        const QModelIndex current = currentIndex();
        if (m_selectedBefore.isEmpty() && current.isValid() && current != anchor)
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
    block = block.ExpandToCells(GetRowCount(), GetColCount());
    for (bool grows = true; grows;) { // no covered cell is cut
        grows = false;
        for (const CGridCellRange& covered : m_table.m_covered.GetAll()) {
            const CGridCellRange both = CGridCellRange::Cells(
                std::min(block.top, covered.top), std::min(block.left, covered.left),
                std::max(block.bottom, covered.bottom), std::max(block.right, covered.right));
            if (block.Meets(covered) && both != block) {
                block = both;
                grows = true;
            }
        }
    }
    QItemSelection selection = m_selectedBefore;
    selection.append(QItemSelectionRange(IndexOf(std::max(block.top, 1), std::max(block.left, 1)),
                                         IndexOf(block.bottom, block.right)));
    selectionModel()->select(selection, QItemSelectionModel::ClearAndSelect);
}

// ---- Cells and the mouse ------------------------------------------------------------------------

void CGridWnd::mousePressEvent(QMouseEvent* event)
{
    if (CancelDragging())
        return;
    m_pressed = QModelIndex();
    if (!TransferCurrentCell())
        return;
    const QModelIndex index = indexAt(event->pos());
    if (!index.isValid())
        return;
    const bool isInSelection = selectionModel()->isSelected(index);
    if (event->button() != Qt::LeftButton) {
        if (!isInSelection) // a menu is about the selection when it opens there
            MoveCurrentCell(index.row() + 1, index.column() + 1);
        return;
    }
    const Qt::KeyboardModifiers modifiers = event->modifiers();
    const bool extends = modifiers & Qt::ShiftModifier && CanAdd(ExtendWithShift);
    const bool adds = modifiers & Qt::ControlModifier && CanAdd(AddWithCtrl);
    m_pressed = index;
    const QModelIndex before = currentIndex();
    if (m_selecting & (SelectCells | OneRow | SeveralRows))
        BeginBlock(index, modifiers);
    m_isExtending = extends || adds;
    if (m_model->flags(index) & Qt::ItemIsEnabled)
        setCurrentIndex(index);
    m_isExtending = false;
    if (before != currentIndex() && currentIndex() != index)
        return; // somebody sent it elsewhere
    if (m_selecting & (SelectCells | OneRow | SeveralRows)) {
        m_dragging = SelectingCells;
        m_pointer = event->pos();
        if (extends || adds)
            SelectTo(index, SelectingCells);
    }
}

void CGridWnd::mouseMoveEvent(QMouseEvent* event)
{
    if (event->buttons() & Qt::LeftButton && m_pressed.isValid())
        FollowMouse(event->pos());
    else if (!event->buttons()) // the toolkit would leave a cell whose text was refused
        QTableView::mouseMoveEvent(event);
}

void CGridWnd::mouseReleaseEvent(QMouseEvent* event)
{
    StopFollowingMouse();
    const QPersistentModelIndex pressed = std::exchange(m_pressed, QModelIndex());
    const QModelIndex index = indexAt(event->pos());
    if (event->button() != Qt::LeftButton || !index.isValid() || index != pressed ||
        event->modifiers() & (Qt::ShiftModifier | Qt::ControlModifier) ||
        (!IsList() && !selectionModel()->selection().isEmpty()))
        return;
    const auto control =
        ComposeCellStyle(index.row() + 1, index.column() + 1).control.value_or(CGridControl::Edit);
    if (control == CGridControl::Button || IsOnCheckBox(index, event->pos())) {
        PressCell(index);
        return;
    }
    OpenCell(index);
    if (auto* line = qobject_cast<QLineEdit*>(m_editor))
        line->setCursorPosition(line->cursorPositionAt(line->mapFrom(viewport(), event->pos())));
    else if (auto* choices = qobject_cast<QComboBox*>(m_editor);
             choices && choices->isEditable() &&
             static_cast<CGridCellDelegate*>(itemDelegate())->IsOnArrow(index, event->pos()))
        choices->showPopup();
}

void CGridWnd::mouseDoubleClickEvent(QMouseEvent* event)
{
    mousePressEvent(event);
    if (event->button() == Qt::LeftButton && m_pressed.isValid())
        emit doubleClicked(m_pressed);
}

// ---- Dragging -----------------------------------------------------------------------------------

bool CGridWnd::StartSelectingHeading(Qt::Orientation orientation, int section,
                                     Qt::KeyboardModifiers modifiers)
{
    const bool ofRows = orientation == Qt::Vertical;
    if (!(m_selecting & (ofRows ? SelectRows : SelectCols)))
        return false;
    const CGridCellRange range = ofRows ? CGridCellRange::Rows(section + 1, section + 1)
                                        : CGridCellRange::Cols(section + 1, section + 1);
    const QModelIndex index = ofRows ? m_model->index(section, std::max(m_headerCols, 0))
                                     : m_model->index(std::max(m_headerRows, 0), section);
    if (modifiers & Qt::ControlModifier && m_selecting & AddWithCtrl) {
        for (const CGridCellRange& each : GetSelectedRanges()) {
            if (each.kind == range.kind && each.HasCell(section + 1, section + 1)) {
                SelectRange(range, false);
                return false;
            }
        }
    }
    BeginBlock(index, modifiers);
    m_isExtending = true;
    if (!(modifiers & Qt::ShiftModifier) && m_model->flags(index) & Qt::ItemIsEnabled)
        selectionModel()->setCurrentIndex(index, QItemSelectionModel::NoUpdate);
    m_isExtending = false;
    m_dragging = ofRows ? SelectingRows : SelectingCols;
    SelectTo(index, m_dragging);
    return true;
}

bool CGridWnd::StartMoving(Qt::Orientation orientation, int first, int last,
                           Qt::KeyboardModifiers modifiers)
{
    const bool ofRows = orientation == Qt::Vertical;
    if (!(ofRows ? m_canMoveRows : m_canMoveCols) ||
        first <= (ofRows ? m_headerRows : m_headerCols) ||
        modifiers & (Qt::ShiftModifier | Qt::ControlModifier))
        return false;
    m_dragging = ofRows ? MovingRows : MovingCols;
    m_movedFirst = first;
    m_movedLast = last;
    m_dropBefore = 0;
    return true;
}

void CGridWnd::ShowDropPlace(int before)
{
    before = std::max(before, (m_dragging == MovingRows ? m_headerRows : m_headerCols) + 1);
    const bool canDrop = m_dragging == MovingRows ? CanDropRows(m_movedFirst, m_movedLast, before)
                                                  : CanDropCols(m_movedFirst, m_movedLast, before);
    m_dropBefore = canDrop ? before : 0;
    for (QHeaderView* header : { horizontalHeader(), verticalHeader() })
        header->setCursor(canDrop ? Qt::ClosedHandCursor : Qt::ForbiddenCursor);
    viewport()->update();
}

// What is dragged reaches to the cell under the pointer, or to the last one on its way there.
void CGridWnd::FollowMouse(const QPoint& point)
{
    m_pointer = point;
    const QPoint inside(std::clamp(point.x(), 0, std::max(viewport()->width() - 1, 0)),
                        std::clamp(point.y(), 0, std::max(viewport()->height() - 1, 0)));
    const QModelIndex index = m_model->index(m_rowHeader->FindNearestSection(inside.y()),
                                             m_colHeader->FindNearestSection(inside.x()));
    if (m_dragging == MovingRows || m_dragging == MovingCols) {
        const bool ofRows = m_dragging == MovingRows;
        const int section =
            ofRows ? m_rowHeader->FindSection(inside.y()) : m_colHeader->FindSection(inside.x());
        ShowDropPlace(section >= 0 ? section + 1 : (ofRows ? GetRowCount() : GetColCount()) + 1);
    } else if (m_dragging != NoDrag && index.isValid() &&
               (m_dragging != SelectingCells || index != m_anchor ||
                !selectionModel()->selection().isEmpty())) {
        if (m_selecting & OneRow)
            MoveCurrentCell(index.row() + 1, index.column() + 1);
        else
            SelectTo(index, m_dragging);
    }
    if (m_dragging != NoDrag && !m_scrolling.isActive())
        m_scrolling.start();
}

// By Esc or another button: all stays as it was.
bool CGridWnd::CancelDragging()
{
    if (m_rowHeader->CancelResizing() || m_colHeader->CancelResizing())
        return true;
    if (m_dragging == NoDrag)
        return false;
    m_dropBefore = 0;
    m_pressed = QModelIndex();
    selectionModel()->clearSelection();
    StopFollowingMouse();
    return true;
}

void CGridWnd::StopFollowingMouse()
{
    m_scrolling.stop();
    m_scrollSpeed = 0;
    const CDragging done = std::exchange(m_dragging, NoDrag);
    if (done != MovingRows && done != MovingCols)
        return;
    for (QHeaderView* header : { horizontalHeader(), verticalHeader() })
        header->unsetCursor();
    viewport()->update();
    const int before = std::exchange(m_dropBefore, 0);
    if (!before || (before >= m_movedFirst && before <= m_movedLast + 1))
        return; // it stays where it is
    const int count = m_movedLast - m_movedFirst + 1;
    const int destination = before > m_movedFirst ? before - count : before;
    const CGridCellRange moved = done == MovingRows
                                     ? CGridCellRange::Rows(destination, destination + count - 1)
                                     : CGridCellRange::Cols(destination, destination + count - 1);
    selectionModel()->clearSelection();
    if (done == MovingRows ? MoveRows(m_movedFirst, m_movedLast, destination)
                           : MoveCols(m_movedFirst, m_movedLast, destination))
        SelectRange(moved);
}

// Outside the cells that scroll, the table comes towards the pointer: the farther away, the faster.
void CGridWnd::ScrollWithMouse()
{
    constexpr double Start = 0.25, Fastest = 8; // rows or columns a step
    constexpr int RowDivisor = 5, ColDivisor = 10;
    const int top = m_rowHeader->GetFrozenLength(), left = m_colHeader->GetFrozenLength();
    const bool vertically = m_dragging != SelectingCols && m_dragging != MovingCols &&
                            (m_dragging != SelectingCells || m_anchor.row() >= m_frozenRows);
    const bool horizontally = m_dragging != SelectingRows && m_dragging != MovingRows &&
                              (m_dragging != SelectingCells || m_anchor.column() >= m_frozenCols);
    const auto getDistance = [](int at, int from, int to) {
        return at < from ? at - from : at >= to ? at - to + 1 : 0;
    };
    const int down = vertically ? getDistance(m_pointer.y(), top, viewport()->height()) : 0;
    const int right = horizontally ? getDistance(m_pointer.x(), left, viewport()->width()) : 0;
    if (!down && !right) {
        m_scrollSpeed = 0;
        return;
    }
    const double distance =
        std::max(std::abs(down) / double(RowDivisor), std::abs(right) / double(ColDivisor));
    m_scrollSpeed = std::clamp(m_scrollSpeed + distance / 100, Start, Fastest);
    const auto scroll = [this](QScrollBar& bar, int towards, int size) {
        if (towards)
            bar.setValue(bar.value() + int(m_scrollSpeed * size) * (towards > 0 ? 1 : -1));
    };
    const int before = verticalScrollBar()->value() + horizontalScrollBar()->value();
    scroll(*verticalScrollBar(), down, m_rowHeader->defaultSectionSize());
    scroll(*horizontalScrollBar(), right, m_colHeader->defaultSectionSize());
    if (before != verticalScrollBar()->value() + horizontalScrollBar()->value())
        FollowMouse(m_pointer);
}

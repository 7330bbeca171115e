#include "grid/GridCellDelegate.h"
#include "grid/GridHeader.h"
#include "grid/GridModel.h"
#include "grid/GridWnd.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QScrollBar>

// The cell itself or the next one that can be the current one.
QModelIndex CGridWnd::FindEnabled(QModelIndex index, int rowStep, int colStep) const
{
    while (index.isValid()) {
        const auto covered = GetCoveredCells(index.row() + 1, index.column() + 1);
        const QModelIndex cell = covered ? IndexOf(covered->top, covered->left) : index;
        const bool isHeading = cell.row() < m_headerRows || cell.column() < m_headerCols;
        if (!isHeading && !isIndexHidden(index) && m_model->flags(cell) & Qt::ItemIsEnabled)
            return cell;
        index = m_model->index(index.row() + rowStep, index.column() + colStep);
    }
    return {};
}

// The cell one page on, at the same place of the window.
QModelIndex CGridWnd::GoPage(int direction)
{
    const QModelIndex current = currentIndex();
    const int page =
        std::max(viewport()->height() - m_rowHeader->GetFrozenLength() -
                     m_rowHeader->defaultSectionSize(), // one row of the last page stays in sight
                 m_rowHeader->defaultSectionSize());
    const int wanted = m_rowHeader->sectionPosition(current.row()) + direction * page;
    int row = m_rowHeader->logicalIndexAt(std::max(wanted, 0) - m_rowHeader->offset());
    if (row < 0)
        row = m_model->rowCount() - 1;
    if (current.row() >= m_frozenRows)
        verticalScrollBar()->setValue(verticalScrollBar()->value() + direction * page);
    const QModelIndex cell = current.siblingAtRow(row);
    const QModelIndex found = FindEnabled(cell, direction, 0);
    return found.isValid() ? found : FindEnabled(cell, -direction, 0);
}

// No key leads into the headings or from one row to the next.
QModelIndex CGridWnd::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers)
{
    const int rows = m_model->rowCount(), cols = m_model->columnCount();
    if (!rows || !cols)
        return {};
    const QModelIndex current = currentIndex();
    if (!current.isValid())
        return FindEnabled(m_model->index(0, 0), 0, 1).isValid()
                   ? FindEnabled(m_model->index(0, 0), 0, 1)
                   : FindEnabled(m_model->index(0, 0), 1, 0);
    const auto covered =
        GetCoveredCells(current.row() + 1, current.column() + 1)
            .value_or(CGridCellRange::Cell(current.row() + 1, current.column() + 1));
    const bool toEnd = modifiers & Qt::ControlModifier;
    QModelIndex found;
    switch (action) {
    case MoveUp:
        found = toEnd ? FindEnabled(current.siblingAtRow(0), 1, 0)
                      : FindEnabled(current.siblingAtRow(covered.top - 2), -1, 0);
        break;
    case MoveDown:
        if (!toEnd && covered.bottom == m_frozenRows) // to the first one that is in sight
            found = FindEnabled(
                current.siblingAtRow(m_rowHeader->FindSection(m_rowHeader->GetFrozenLength())), 1,
                0);
        else
            found = toEnd ? FindEnabled(current.siblingAtRow(rows - 1), -1, 0)
                          : FindEnabled(current.siblingAtRow(covered.bottom), 1, 0);
        break;
    case MovePrevious:
    case MoveLeft:
        found = toEnd ? FindEnabled(current.siblingAtColumn(0), 0, 1)
                      : FindEnabled(current.siblingAtColumn(covered.left - 2), 0, -1);
        break;
    case MoveNext:
    case MoveRight:
        if (!toEnd && covered.right == m_frozenCols)
            found = FindEnabled(
                current.siblingAtColumn(m_colHeader->FindSection(m_colHeader->GetFrozenLength())),
                0, 1);
        else
            found = toEnd ? FindEnabled(current.siblingAtColumn(cols - 1), 0, -1)
                          : FindEnabled(current.siblingAtColumn(covered.right), 0, 1);
        break;
    case MoveHome: {
        const QModelIndex row = FindEnabled(current.siblingAtColumn(0), 0, 1);
        found = FindEnabled(row.siblingAtRow(0), 1, 0);
        break;
    }
    case MoveEnd: {
        const QModelIndex row = FindEnabled(current.siblingAtColumn(cols - 1), 0, -1);
        found = FindEnabled(row.siblingAtRow(rows - 1), -1, 0);
        break;
    }
    case MovePageUp: found = GoPage(-1); break;
    case MovePageDown: found = GoPage(1); break;
    }
    return found.isValid() ? found : current;
}

bool CGridWnd::MoveToRecord(CRecord record)
{
    if (!StoreOpenCells())
        return false;
    const bool toEnd = record == FirstRecord || record == LastRecord;
    const bool up = record == FirstRecord || record == PreviousRecord;
    const QModelIndex before = currentIndex();
    setCurrentIndex(
        moveCursor(up ? MoveUp : MoveDown, toEnd ? Qt::ControlModifier : Qt::NoModifier));
    return currentIndex() != before;
}

bool CGridWnd::MoveToRecord(int number)
{
    const int row = std::min(number + m_headerRows, GetRowCount());
    return number > 0 && MoveCurrentCell(row, std::min(m_headerCols + 1, GetColCount()));
}

// With Shift, the block grows from the cell where it began.
void CGridWnd::GoTo(const QModelIndex& index, bool extend)
{
    if (!index.isValid())
        return;
    if (extend && !m_anchor.isValid())
        m_anchor = currentIndex();
    m_isExtending = extend;
    setCurrentIndex(index);
    m_isExtending = false;
    if (extend)
        SelectTo(index, SelectingCells);
}

bool CGridWnd::HandleMoveKey(const QKeyEvent& event)
{
    static constexpr struct
    {
        int key;
        CursorAction action;
        bool needsCtrl;
    } Moves[] = {
        { Qt::Key_Up, MoveUp, false },         { Qt::Key_Down, MoveDown, false },
        { Qt::Key_Left, MoveLeft, false },     { Qt::Key_Right, MoveRight, false },
        { Qt::Key_PageUp, MovePageUp, false }, { Qt::Key_PageDown, MovePageDown, false },
        { Qt::Key_Home, MoveHome, true },      { Qt::Key_End, MoveEnd, true },
    };
    const Qt::KeyboardModifiers modifiers = event.modifiers();
    if (modifiers & (Qt::AltModifier | Qt::MetaModifier))
        return false;
    for (const auto& move : Moves) {
        if (move.key != event.key() || (move.needsCtrl && !(modifiers & Qt::ControlModifier)))
            continue;
        if (!TransferCurrentCell())
            return true;
        const bool extend = modifiers & Qt::ShiftModifier && CanAdd(ExtendWithKeys) &&
                            m_selecting & (SelectCells | SeveralRows);
        GoTo(moveCursor(move.action, modifiers), extend);
        return true;
    }
    return false;
}

bool CGridWnd::HandleClipboardKey(const QKeyEvent& event)
{
    if (event.matches(QKeySequence::Copy))
        Copy();
    else if (event.matches(QKeySequence::Cut))
        Cut();
    else if (event.matches(QKeySequence::Paste))
        Paste();
    else
        return false;
    return true;
}

void CGridWnd::keyPressEvent(QKeyEvent* event)
{
    const bool isPlain = !(event->modifiers() & ~Qt::KeypadModifier);
    const int key = event->key();
    const QModelIndex current = currentIndex();
    const auto control = current.isValid()
                             ? ComposeCellStyle(current.row() + 1, current.column() + 1).control
                             : std::nullopt;
    const bool isPressed = control == CGridControl::CheckBox || control == CGridControl::Button;
    if (m_editor) { // it had no use for the key
        if (!HandleMoveKey(*event))
            event->ignore();
    } else if (key == Qt::Key_Escape && CancelDragging()) {
    } else if (m_dragging != NoDrag) { // no key changes what is dragged
    } else if (HandleMoveKey(*event) || HandleClipboardKey(*event)) {
    } else if (isPlain && (key == Qt::Key_Delete || key == Qt::Key_Backspace)) {
        Clear();
    } else if (isPlain && (key == Qt::Key_Home || key == Qt::Key_End)) {
        OpenCell(current);
        if (auto* line = qobject_cast<QLineEdit*>(m_editor))
            key == Qt::Key_Home ? line->home(false) : line->end(false);
    } else if (event->modifiers() & Qt::ControlModifier &&
               (key == Qt::Key_Tab || key == Qt::Key_Backtab)) {
        QWidget::focusNextPrevChild(key == Qt::Key_Tab); // out of the table
    } else if (key == Qt::Key_Tab || key == Qt::Key_Backtab) {
        GoTo(moveCursor(key == Qt::Key_Tab ? MoveNext : MovePrevious, {}), false);
    } else if (isPlain && key == Qt::Key_Space && isPressed) {
        PressCell(current);
    } else if (event->modifiers() & Qt::AltModifier && key == Qt::Key_Down) {
        OpenCell(current);
    } else if (key == Qt::Key_Escape && !IsList() && !selectionModel()->selection().isEmpty()) {
        selectionModel()->clearSelection();
    } else {
        QTableView::keyPressEvent(event);
    }
}

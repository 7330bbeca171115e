#include "grid/GridField.h"
#include "grid/GridHeaderView.h"
#include "grid/GridModel.h"
#include "grid/GridWnd.h"

#include <QApplication>
#include <QKeyEvent>
#include <QScrollBar>

// Returns the first cell, from this one on in the given direction, that can be the current cell.
QModelIndex CGridWnd::FindNextEnabledCell(QModelIndex index, int rowStep, int colStep) const
{
    while (index.isValid()) {
        const auto covered = GetCoveredCellsRowCol(index.row() + 1, index.column() + 1);
        const QModelIndex cell = covered ? IndexOf(covered->top, covered->left) : index;
        const bool isHeading = cell.row() < GetHeaderRows() || cell.column() < GetHeaderCols();
        if (!isHeading && !isIndexHidden(index) && m_model->flags(cell) & Qt::ItemIsEnabled)
            return cell;
        index = m_model->index(index.row() + rowStep, index.column() + colStep);
    }
    return {};
}

// Returns a cell at or near this position that can be the current cell.
QModelIndex CGridWnd::FindEnabledCellNear(const CCell& cell) const
{
    const auto findShown = [](const CGridHeaderView& header, int line) {
        return header.FindShownLine(
            std::min(std::max(line, header.GetHeaders() + 1), header.count()));
    };
    const QModelIndex shown =
        IndexOf(findShown(*m_rowHeader, cell.row), findShown(*m_colHeader, cell.col));
    const QModelIndex inRow = FindNextEnabledCell(shown, 0, 1);
    return inRow.isValid() ? inRow : FindNextEnabledCell(shown, 1, 0);
}

// Scrolls by one page and returns the cell that is as many rows away. The last row of a page, which may be cut
// off, is the first of the next one. A current cell that is frozen, or above what is in sight, stays.
QModelIndex CGridWnd::GoPage(int direction)
{
    const QModelIndex current = currentIndex();
    const int top = GetTopRow(), last = m_model->rowCount();
    const int room = viewport()->height() - m_rowHeader->GetFrozenLength();
    int row = top;
    for (int height = GetRowHeight(top); height < room || row == top;) {
        row += direction;
        // It counts on beyond the table, so that the way back is as long.
        height += row < 1 || row > last ? GetDefaultRowHeight() : GetRowHeight(row);
    }
    m_rowHeader->ScrollToLine(row);
    if (current.row() + 1 < top)
        return current;
    const QModelIndex cell =
        current.siblingAtRow(std::clamp(current.row() + row - top, 0, last - 1));
    const QModelIndex found = FindNextEnabledCell(cell, direction, 0);
    return found.isValid() ? found : FindNextEnabledCell(cell, -direction, 0);
}

// Returns where Up or Left leads from a line. From the first one, when it has scrolled out of sight, they lead to
// the line just before those in sight.
static int GetLineBefore(const CGridHeaderView& header, int line)
{
    const int scrolled = header.GetFirstScrolled();
    const bool isFirst = line == header.GetHeaders() + 1 && line > header.GetFrozen();
    return isFirst && line < scrolled ? scrolled - 1 : line - 1;
}

// No key leads into the headings or from one row to the next.
QModelIndex CGridWnd::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers)
{
    const int rows = m_model->rowCount(), cols = m_model->columnCount();
    if (!rows || !cols)
        return {};
    const QModelIndex current = currentIndex();
    if (!current.isValid())
        return FindEnabledCellNear(m_lastCell);
    const auto covered =
        GetCoveredCellsRowCol(current.row() + 1, current.column() + 1)
            .value_or(CGridCellRange::Cell(current.row() + 1, current.column() + 1));
    const bool toEnd = modifiers & Qt::ControlModifier;
    QModelIndex found;
    switch (action) {
    case MoveUp:
        found =
            toEnd ? FindNextEnabledCell(current.siblingAtRow(0), 1, 0)
                  : FindNextEnabledCell(
                        current.siblingAtRow(GetLineBefore(*m_rowHeader, covered.top) - 1), -1, 0);
        break;
    case MoveDown:
        if (!toEnd && covered.bottom == GetFrozenRows()) // go to the first scrolled row in sight
            found = FindNextEnabledCell(current.siblingAtRow(GetTopRow() - 1), 1, 0);
        else
            found = toEnd ? FindNextEnabledCell(current.siblingAtRow(rows - 1), -1, 0)
                          : FindNextEnabledCell(current.siblingAtRow(covered.bottom), 1, 0);
        break;
    case MovePrevious:
    case MoveLeft:
        found = toEnd ? FindNextEnabledCell(current.siblingAtColumn(0), 0, 1)
                      : FindNextEnabledCell(
                            current.siblingAtColumn(GetLineBefore(*m_colHeader, covered.left) - 1),
                            0, -1);
        break;
    case MoveNext:
    case MoveRight:
        if (!toEnd && covered.right == GetFrozenCols())
            found = FindNextEnabledCell(current.siblingAtColumn(GetLeftCol() - 1), 0, 1);
        else
            found = toEnd ? FindNextEnabledCell(current.siblingAtColumn(cols - 1), 0, -1)
                          : FindNextEnabledCell(current.siblingAtColumn(covered.right), 0, 1);
        break;
    case MoveHome: {
        const QModelIndex row = FindNextEnabledCell(current.siblingAtColumn(0), 0, 1);
        found = FindNextEnabledCell(row.siblingAtRow(0), 1, 0);
        break;
    }
    case MoveEnd: {
        const QModelIndex row = FindNextEnabledCell(current.siblingAtColumn(cols - 1), 0, -1);
        found = FindNextEnabledCell(row.siblingAtRow(rows - 1), -1, 0);
        break;
    }
    case MovePageUp:
        found = verticalScrollBar()->value() ? GoPage(-1)
                                             : FindNextEnabledCell(current.siblingAtRow(0), 1, 0);
        break;
    case MovePageDown: found = GoPage(1); break;
    }
    if (!found.isValid() && visualRect(current).isEmpty()) // every key leads out of a hidden cell
        found = FindEnabledCellNear({ covered.top, covered.left });
    return found.isValid() ? found : current;
}

bool CGridWnd::OnMoveRecord(CRecord record)
{
    if (!StoreOpenCells())
        return false;
    const bool toEnd = record == FirstRecord || record == LastRecord;
    const bool up = record == FirstRecord || record == PreviousRecord;
    const QModelIndex before = currentIndex();
    MoveByKey(up ? MoveUp : MoveDown, toEnd ? Qt::ControlModifier : Qt::NoModifier);
    return currentIndex() != before;
}

bool CGridWnd::OnMoveRecord(int number)
{
    m_table.OnTestGridDimension(number + GetHeaderRows(), 0);
    const int row = std::min(number + GetHeaderRows(), GetRowCount());
    return number > 0 && MoveCurrentCell(row, std::min(GetHeaderCols() + 1, GetColCount()));
}

// With Shift, the block grows from the cell where it began.
void CGridWnd::MoveByKey(CursorAction action, Qt::KeyboardModifiers modifiers)
{
    if (!TransferCurrentCell())
        return;
    const auto from = GetCurrentCell();
    const bool toEnd = modifiers & Qt::ControlModifier;
    if (action == MoveDown || action == MovePageDown || action == MoveEnd)
        m_table.OnTestGridDimension(toEnd ? LastOfAll : GetRowCount(),
                                    action == MoveEnd ? LastOfAll : 0);
    else if (action == MoveRight)
        m_table.OnTestGridDimension(0, toEnd ? LastOfAll : GetColCount());
    const bool extend = from && modifiers & Qt::ShiftModifier &&
                        CanSelect(CGridParam::ExtendWithKeys) &&
                        m_table.CanSelectCurrentCell(from->row, from->col, modifiers);
    if (extend && !m_anchor.isValid())
        m_anchor = currentIndex();
    if (GoTo(moveCursor(action, modifiers), extend) && extend)
        SelectTo(currentIndex(), SelectingCells);
}

// Returns false when Enter leads nowhere in this table.
bool CGridWnd::MoveOnAfterEnter()
{
    static constexpr CursorAction Actions[] = { MoveUp, MoveLeft, MoveDown, MoveRight };
    const CGridParam::Direction direction = GetParam().enterDirection;
    if (direction != CGridParam::Nowhere)
        MoveByKey(Actions[direction - CGridParam::Up], {});
    return direction != CGridParam::Nowhere;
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
        MoveByKey(move.action, modifiers);
        return true;
    }
    return false;
}

// Keys that do something to the current cell while it is closed.
bool CGridWnd::HandleCellKey(const QKeyEvent& event)
{
    const auto current = GetCurrentCell();
    const int key = event.key();
    if (event.modifiers() & Qt::AltModifier && key == Qt::Key_Down)
        return OpenCurrentCell();
    if (event.modifiers() & ~Qt::KeypadModifier)
        return false;
    if (!current)
        return (key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_F2) &&
               MoveOnAfterEnter();
    switch (key) {
    case Qt::Key_Return:
    case Qt::Key_Enter: return MoveOnAfterEnter(); // else the dialog's OK gets the key
    case Qt::Key_Delete: DeleteCurrentCell(); return true;
    case Qt::Key_Home:
    case Qt::Key_End:
        OpenCurrentCell();
        if (const CGridField field{ m_editor })
            field.Select({ key == Qt::Key_Home ? 0 : int(field.GetText().size()), 0 });
        return true;
    case Qt::Key_Space: {
        scrollTo(currentIndex());
        const CGridCell cell = MakeCell(current->row, current->col);
        if (CanOpen(cell.style) && !cell.isReadOnly)
            return false; // the space is typed into the cell
        if (!cell.option.rect.isEmpty() && !GetControl(cell.style).GetButtons(cell).empty())
            PressButton(cell.row, cell.col, 0);
        return true;
    }
    default: return false;
    }
}

bool CGridWnd::OfferText(const QString& typed)
{
    return AskCurrentCell([&](CGridControl& type, const CGridCell& cell, std::string& text) {
        return type.OnTypedText(cell, typed.toStdString(), text);
    });
}

bool CGridWnd::OfferKey(const QKeyEvent& event)
{
    const bool isLetter =
        !event.text().isEmpty() && event.text().front().isPrint() &&
        !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
    return AskCurrentCell([&](CGridControl& type, const CGridCell& cell, std::string& text) {
               return type.OnKeyDown(cell, event, text);
           }) ||
           (isLetter && OfferText(event.text()));
}

void CGridWnd::keyPressEvent(QKeyEvent* event)
{
    const int key = event->key();
    const bool isTab = key == Qt::Key_Tab || key == Qt::Key_Backtab;
    const bool dropsSelection =
        !IsList() && !GetParam().spreadsheetSelection && selectionModel()->hasSelection();
    if (key == Qt::Key_Escape && CancelDragging()) {
    } else if (m_dragging != NoDrag || m_sizing) { // no key changes what is dragged
    } else if (OfferKey(*event) || HandleMoveKey(*event)) {
    } else if (m_editor) {
        // The editor had no use for the key, or it holds a refused text and has lost the focus.
        event->ignore();
    } else if (HandleCellKey(*event)) {
    } else if (event->matches(QKeySequence::Copy)) { // the toolkit would copy the closed cell
    } else if (isTab && event->modifiers() & Qt::ControlModifier) {
        QWidget::focusNextPrevChild(key == Qt::Key_Tab); // out of the table
    } else if (isTab) {
        MoveByKey(key == Qt::Key_Tab ? MoveRight : MoveLeft, {});
    } else if (key == Qt::Key_Escape && dropsSelection) {
        selectionModel()->clearSelection();
    } else {
        QTableView::keyPressEvent(event);
    }
}

void CGridWnd::keyReleaseEvent(QKeyEvent* event)
{
    if (!AskCurrentCell([&](CGridControl& type, const CGridCell& cell, std::string& text) {
            return type.OnKeyUp(cell, *event, text);
        }))
        QTableView::keyReleaseEvent(event);
}

// A letter that several keys make. The toolkit would open the cell, but drop a letter without a preview.
void CGridWnd::inputMethodEvent(QInputMethodEvent* event)
{
    const bool isWhole = !event->commitString().isEmpty() && event->preeditString().isEmpty();
    if (isWhole && !m_editor && OfferText(event->commitString()))
        return;
    if (isWhole && !m_editor && edit(currentIndex(), AnyKeyPressed, nullptr))
        QApplication::sendEvent(m_editor, event);
    else
        QTableView::inputMethodEvent(event);
}

void CGridWnd::focusInEvent(QFocusEvent* event)
{
    QTableView::focusInEvent(event);
    const Qt::FocusReason reason = event->reason();
    if (reason != Qt::TabFocusReason && reason != Qt::BacktabFocusReason &&
        reason != Qt::ShortcutFocusReason)
        return;
    if (m_editor)
        m_editor->setFocus();
    else if (!currentIndex().isValid())
        GoTo(moveCursor(MoveDown, {}), false);
    else if (GetParam().activationFlags & CGridParam::OnArrival)
        OpenCurrentCell();
}

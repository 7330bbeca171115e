#include "grid/GridHeaderView.h"
#include "grid/GridModel.h"
#include "grid/GridWnd.h"

#include <QMouseEvent>
#include <QScrollBar>

#include <utility>

static bool IsEdge(const CGridWnd::CHit& hit)
{
    return hit.kind != CGridWnd::CHit::Outside && hit.kind != CGridWnd::CHit::Cell &&
           hit.kind != CGridWnd::CHit::Heading;
}

// Returns the cell that a click is meant for: in a covered block, its top left one.
static std::optional<CGridWnd::CCell> FindCell(const CGridWnd& grid, const CGridWnd::CHit& hit)
{
    if (hit.kind == CGridWnd::CHit::Outside || IsEdge(hit))
        return {};
    const auto block = grid.GetCoveredCellsRowCol(hit.row, hit.col);
    return block ? CGridWnd::CCell{ block->top, block->left } : CGridWnd::CCell{ hit.row, hit.col };
}

// ---- Clicks -------------------------------------------------------------------------------------

bool CGridWnd::OfferMouse(const QMouseEvent& event)
{
    return AskCurrentCell([&](CGridControl& type, const CGridCell& cell, std::string& text) {
        return type.OnMouse(cell, event, text);
    });
}

bool CGridWnd::PressInCell(const std::optional<CCell>& pressed, const QMouseEvent& event)
{
    if (pressed != GetCurrentCell() || !OfferMouse(event))
        return false;
    m_dragging = InsideCell;
    return true;
}

void CGridWnd::mousePressEvent(QMouseEvent* event)
{
    m_pressed.reset();
    if (CancelDragging() || !TransferCurrentCell())
        return;
    const CHit hit = HitTest(event->pos());
    const bool isLeft = event->button() == Qt::LeftButton;
    m_pressed = FindCell(*this, hit);
    m_pointer = event->pos();
    if (IsEdge(hit) && isLeft) {
        StartSizeTracking(hit, event->pos());
    } else if (hit.kind == CHit::Heading && isLeft) {
        PressHeading(hit, event->modifiers());
    } else if (hit.kind == CHit::Cell) {
        const QModelIndex index = IndexOf(m_pressed->row, m_pressed->col);
        if (isLeft)
            StartSelectingCells(index, *event);
        else if (!selectionModel()->isSelected(index)) // keep the selection for a context menu
            GoTo(index, false);
        PressInCell(m_pressed, *event);
    }
}

void CGridWnd::PressHeading(const CHit& hit, Qt::KeyboardModifiers modifiers)
{
    const bool ofRows = hit.row > GetHeaderRows();
    if (!ofRows && hit.col <= GetHeaderCols())
        return; // a corner
    const int line = ofRows ? hit.row : hit.col;
    if (!(modifiers & (Qt::ShiftModifier | Qt::ControlModifier)) && StartMoveDrag(ofRows, line))
        return;
    if (m_table.CanSelectCurrentCell(hit.row, hit.col, modifiers))
        StartSelectingHeading(ofRows, line, modifiers);
}

void CGridWnd::mouseMoveEvent(QMouseEvent* event)
{
    if (m_sizing) {
        MoveSizeTracking(event->pos());
        return;
    }
    if (m_dragging == InsideCell) {
        OfferMouse(*event);
        return;
    }
    const CHit hit = HitTest(event->pos());
    const auto cell = FindCell(*this, hit);
    if (!event->buttons()) {
        std::optional<Qt::CursorShape> shape;
        if (hit.kind == CHit::Cell) {
            const CGridCell over = MakeCell(cell->row, cell->col);
            shape = GetControl(over.style).OnMouseMoveOver(over, *event);
        }
        if (!cell || !m_table.OnMouseMoveOver(cell->row, cell->col, *event))
            SetGridCursor(shape.value_or(ChooseCursor(hit)));
        return;
    }
    if (cell != m_pressed)
        m_pressed.reset();
    if (m_dragging != NoDrag)
        FollowMouse(event->pos());
}

bool CGridWnd::CallClickHook(const CCell& cell, const QMouseEvent& event)
{
    static constexpr struct
    {
        Qt::MouseButton button;
        bool (CGridWnd::*click)(int, int, const QMouseEvent&),
            (CGridWnd::*doubleClick)(int, int, const QMouseEvent&);
    } Hooks[] = {
        { Qt::LeftButton, &CGridWnd::OnLButtonClickedRowCol, &CGridWnd::OnLButtonDblClkRowCol },
        { Qt::MiddleButton, &CGridWnd::OnMButtonClickedRowCol, &CGridWnd::OnMButtonDblClkRowCol },
        { Qt::RightButton, &CGridWnd::OnRButtonClickedRowCol, &CGridWnd::OnRButtonDblClkRowCol },
    };
    for (const auto& hooks : Hooks) {
        const auto hook =
            event.type() == QEvent::MouseButtonDblClick ? hooks.doubleClick : hooks.click;
        if (hooks.button == event.button())
            return (m_table.*hook)(cell.row, cell.col, event);
    }
    return false;
}

void CGridWnd::mouseReleaseEvent(QMouseEvent* event)
{
    if (m_sizing)
        EndSizeTracking();
    const bool isInsideCell = m_dragging == InsideCell;
    if (isInsideCell)
        OfferMouse(*event);
    StopFollowingMouse();
    const auto pressed = std::exchange(m_pressed, {});
    if (!pressed || pressed != FindCell(*this, HitTest(event->pos())) ||
        CallClickHook(*pressed, *event) || isInsideCell)
        return;
    if (event->button() == Qt::LeftButton && pressed == GetCurrentCell() &&
        !(event->modifiers() & (Qt::ShiftModifier | Qt::ControlModifier)))
        ClickCell(*pressed, event->pos());
}

static bool IsOnText(const CGridCell& cell, const QPoint& point)
{
    constexpr int Near = 9; // with the margin that the toolkit leaves
    const QStyleOptionViewItem& option = cell.option;
    const int wrapping = cell.style.wrapText.value_or(false) ? Qt::TextWordWrap : 0;
    const int flags =
        int(QStyle::visualAlignment(option.direction, option.displayAlignment)) | wrapping;
    return !option.text.isEmpty() &&
           option.fontMetrics.boundingRect(cell.GetTextRect(), flags, option.text)
               .adjusted(-Near, -Near, Near, Near)
               .contains(point);
}

void CGridWnd::ClickCell(const CCell& clicked, const QPoint& point)
{
    if (GetParam().keepClickedCell && CanSelect(CGridParam::SelectCells))
        SelectTo(currentIndex(), SelectingCells);
    const CGridCell cell = MakeCell(clicked.row, clicked.col);
    const std::vector<QRect> buttons = GetControl(cell.style).GetButtons(cell);
    const auto button = std::find_if(buttons.begin(), buttons.end(),
                                     [&](const QRect& rect) { return rect.contains(point); });
    const bool isOnButton = button != buttons.end();
    const int activation = GetParam().activationFlags;
    if (isOnButton || activation & (CGridParam::OnClick | CGridParam::OnArrival) ||
        (activation & CGridParam::OnClickInText && IsOnText(cell, point)))
        OpenByClick(point, isOnButton);
    if (isOnButton)
        PressButton(cell.row, cell.col, int(button - buttons.begin()));
}

// After a click beside the text, all of it stays selected.
void CGridWnd::OpenByClick(const QPoint& point, bool onButton)
{
    const QPoint inCell = point - visualRect(currentIndex()).topLeft(); // opening it may scroll
    const CGridCell cell = MakeCell(currentIndex().row() + 1, currentIndex().column() + 1);
    if (OpenCurrentCell() && (onButton || IsOnText(cell, point)))
        m_editorControl->OnOpenedByClick(*m_editor, inCell, onButton);
}

void CGridWnd::mouseDoubleClickEvent(QMouseEvent* event)
{
    m_pressed.reset();
    if (CancelDragging() || !TransferCurrentCell())
        return;
    const CHit hit = HitTest(event->pos());
    const bool isLeft = event->button() == Qt::LeftButton;
    const auto cell = FindCell(*this, hit);
    if (!cell) {
        if (IsEdge(hit) && isLeft)
            ResetSize(hit);
        return;
    }
    if (hit.kind == CHit::Cell && cell != GetCurrentCell() && !event->modifiers())
        MoveCurrentCell(cell->row, cell->col);
    const bool isInsideCell = hit.kind == CHit::Cell && PressInCell(cell, *event);
    if (CallClickHook(*cell, *event) || isInsideCell || (isLeft && SortByHeading(hit)))
        return;
    if (isLeft && GetParam().activationFlags & CGridParam::OnDoubleClick &&
        cell == GetCurrentCell())
        OpenByClick(event->pos(), false);
    if (!m_editor)
        mousePressEvent(event);
}

// ---- The shape of the pointer -------------------------------------------------------------------

Qt::CursorShape CGridWnd::ChooseCursor(const CHit& hit)
{
    if (IsEdge(hit) && !CanResize(hit))
        return Qt::ArrowCursor;
    switch (hit.kind) {
    case CHit::ColEdge: return Qt::SizeHorCursor;
    case CHit::RowEdge: return Qt::SizeVerCursor;
    case CHit::HiddenColEdge: return Qt::SplitHCursor;
    case CHit::HiddenRowEdge: return Qt::SplitVCursor;
    case CHit::Heading: break;
    default: return Qt::ArrowCursor;
    }
    const bool ofRows = hit.row > GetHeaderRows();
    const bool moves = (ofRows ? GetParam().movesRows : GetParam().movesCols) &&
                       FindSelectedLines(ofRows, ofRows ? hit.row : hit.col);
    const bool selects = ofRows ? CanSelect(CGridParam::SelectRows)
                                : hit.col > GetHeaderCols() && CanSelect(CGridParam::SelectCols);
    return selects && !moves ? Qt::PointingHandCursor : Qt::ArrowCursor;
}

void CGridWnd::SetGridCursor(Qt::CursorShape shape)
{
    for (QWidget* shown : { viewport(), m_rowHeader->viewport(), m_colHeader->viewport() })
        shown->setCursor(shape);
}

// ---- Moving rows and columns --------------------------------------------------------------------

bool CGridWnd::StartMoveDrag(bool ofRows, int line)
{
    const auto selected = FindSelectedLines(ofRows, line);
    if (!selected || IsProtected() || !(ofRows ? GetParam().movesRows : GetParam().movesCols))
        return false;
    const auto [first, last] = *selected;
    if (first <= GetHeader(ofRows).GetHeaders() ||
        !(ofRows ? m_table.CanStartMoveRows(first, last) : m_table.CanStartMoveCols(first, last)))
        return false;
    m_dragging = ofRows ? MovingRows : MovingCols;
    m_movedFirst = first;
    m_movedLast = last;
    m_dropBefore = 0;
    return true;
}

void CGridWnd::MoveDragTo(int before)
{
    const bool ofRows = m_dragging == MovingRows;
    before = std::max(before, GetHeader(ofRows).GetHeaders() + 1);
    const bool canDrop = ofRows ? m_table.CanDropRows(m_movedFirst, m_movedLast, before)
                                : m_table.CanDropCols(m_movedFirst, m_movedLast, before);
    m_dropBefore = canDrop ? before : 0;
    SetGridCursor(canDrop ? Qt::ClosedHandCursor : Qt::ForbiddenCursor);
    viewport()->update();
}

void CGridWnd::DropMoveDrag(bool ofRows, int before)
{
    const int first = m_movedFirst, last = m_movedLast, count = last - first + 1;
    if (before >= first && before <= last + 1)
        return; // they stay where they are
    if (!(ofRows ? m_table.ConfirmDropRows(first, last, before)
                 : m_table.ConfirmDropCols(first, last, before)))
        return;
    Move(ofRows, first, last, before > first ? before - count : before);
}

// ---- Dragging -----------------------------------------------------------------------------------

static constexpr int SlowScrollMs = 80, FastScrollMs = 10; // from step to step

// Extends the drag to the cell under the pointer. Outside the viewport, the nearest cell counts.
void CGridWnd::FollowMouse(const QPoint& point)
{
    m_pointer = point;
    const QPoint inside(std::clamp(point.x(), 0, std::max(viewport()->width() - 1, 0)),
                        std::clamp(point.y(), 0, std::max(viewport()->height() - 1, 0)));
    const QModelIndex index =
        IndexOf(std::max(m_rowHeader->FindNearestLine(inside.y()), GetHeaderRows() + 1),
                std::max(m_colHeader->FindNearestLine(inside.x()), GetHeaderCols() + 1));
    if (m_dragging == MovingRows || m_dragging == MovingCols) {
        const CGridHeaderView& header = GetHeader(m_dragging == MovingRows);
        MoveDragTo(header.FindLine(header.Along(inside)));
    } else if (!m_pressed) { // the mouse has left the cell
        if (GetParam().listBoxMode == CGridParam::OneRow)
            MoveCurrentCell(index.row() + 1, index.column() + 1);
        else
            SelectTo(index, m_dragging);
    }
    if (!m_scrolling.isActive())
        m_scrolling.start(SlowScrollMs);
}

// Esc or a second mouse button ends the drag without moving or resizing anything.
bool CGridWnd::CancelDragging()
{
    if (CancelSizeTracking())
        return true;
    if (m_dragging == NoDrag)
        return false;
    m_dropBefore = 0;
    m_pressed.reset();
    selectionModel()->clearSelection();
    SelectCurrentCell();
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
    SetGridCursor(Qt::ArrowCursor);
    viewport()->update();
    if (const int before = std::exchange(m_dropBefore, 0))
        DropMoveDrag(done == MovingRows, before);
}

// Scrolls while the pointer is outside the scrolling cells, at first by one row or column each time. The farther
// away it is, the sooner that goes faster, until it comes nearer again.
void CGridWnd::ScrollWithMouse()
{
    constexpr int RowDivisor = 5, ColDivisor = 10;
    constexpr int SpeedOfOne = 10, Fastest = 80; // rows or columns a step
    const int top = m_rowHeader->GetFrozenLength(), left = m_colHeader->GetFrozenLength();
    const bool vertically = m_dragging != SelectingCols && m_dragging != MovingCols &&
                            (m_dragging != SelectingCells || m_anchor.row() >= GetFrozenRows());
    const bool horizontally =
        m_dragging != SelectingRows && m_dragging != MovingRows &&
        (m_dragging != SelectingCells || m_anchor.column() >= GetFrozenCols());
    const auto getDistance = [](int at, int from, int to) {
        return at < from ? at - from : at >= to ? at - to + 1 : 0;
    };
    const int down = vertically ? getDistance(m_pointer.y(), top, viewport()->height()) : 0;
    const int right = horizontally ? getDistance(m_pointer.x(), left, viewport()->width()) : 0;
    const int lines = std::max(m_scrollSpeed / SpeedOfOne, 1);
    const auto scroll = [lines](QScrollBar& bar, int towards, int size) {
        if (towards)
            bar.setValue(bar.value() + lines * size * (towards > 0 ? 1 : -1));
    };
    const int before = verticalScrollBar()->value() + horizontalScrollBar()->value();
    scroll(*verticalScrollBar(), down, m_rowHeader->defaultSectionSize());
    scroll(*horizontalScrollBar(), right, m_colHeader->defaultSectionSize());
    const bool hasScrolled =
        before != verticalScrollBar()->value() + horizontalScrollBar()->value();
    const int distance = std::max(std::abs(down), std::abs(right));
    int pause = m_scrolling.interval() -
                std::max(std::abs(down) / RowDivisor, std::abs(right) / ColDivisor) / 2;
    if (!hasScrolled || distance < m_scrollDistance) {
        pause = SlowScrollMs;
        m_scrollSpeed = 0;
    } else if (pause < FastScrollMs) {
        pause = FastScrollMs;
        m_scrollSpeed = std::min(m_scrollSpeed + 2, Fastest);
    }
    m_scrollDistance = distance;
    m_scrolling.setInterval(pause);
    if (hasScrolled)
        FollowMouse(m_pointer);
}

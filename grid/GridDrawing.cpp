#include "grid/GridCellDelegate.h"
#include "grid/GridHeader.h"
#include "grid/GridModel.h"
#include "grid/GridWnd.h"

#include <QPaintEvent>
#include <QPainter>
#include <QPlainTextEdit>
#include <QScrollBar>

#include <set>

// ---- Where cells are ----------------------------------------------------------------------------

QModelIndex CGridWnd::indexAt(const QPoint& point) const
{
    const int row = m_rowHeader->FindSection(point.y()), col = m_colHeader->FindSection(point.x());
    if (row < 0 || col < 0)
        return {};
    const auto covered = GetCoveredCells(row + 1, col + 1);
    return covered ? IndexOf(covered->top, covered->left) : m_model->index(row, col);
}

QRect CGridWnd::visualRect(const QModelIndex& index) const
{
    if (!index.isValid())
        return {};
    const auto cells = GetCoveredCells(index.row() + 1, index.column() + 1)
                           .value_or(CGridCellRange::Cell(index.row() + 1, index.column() + 1));
    const auto getLength = [](const QHeaderView& header, int first, int last) {
        return header.sectionPosition(last - 1) + header.sectionSize(last - 1) -
               header.sectionPosition(first - 1);
    };
    return { m_colHeader->GetPosition(cells.left - 1), m_rowHeader->GetPosition(cells.top - 1),
             getLength(*m_colHeader, cells.left, cells.right),
             getLength(*m_rowHeader, cells.top, cells.bottom) };
}

// How far to scroll so that a cell shows between the frozen ones and the edge.
static int GetWayInto(int from, int size, int start, int end)
{
    if (from < start)
        return from - start;
    return std::max(std::min(from + size - end, from - start), 0);
}

void CGridWnd::scrollTo(const QModelIndex& index, ScrollHint hint)
{
    if (!index.isValid())
        return;
    executeDelayedItemsLayout();
    const QRect cell = visualRect(index);
    const int top = m_rowHeader->GetFrozenLength(), left = m_colHeader->GetFrozenLength();
    if (index.row() >= m_frozenRows && hint != EnsureVisible)
        verticalScrollBar()->setValue(verticalScrollBar()->value() + cell.top() - top -
                                      (hint == PositionAtTop ? 0
                                       : hint == PositionAtBottom
                                           ? viewport()->height() - top - cell.height()
                                           : (viewport()->height() - top - cell.height()) / 2));
    else if (index.row() >= m_frozenRows)
        verticalScrollBar()->setValue(
            verticalScrollBar()->value() +
            GetWayInto(cell.top(), cell.height(), top, viewport()->height()));
    if (index.column() >= m_frozenCols)
        horizontalScrollBar()->setValue(
            horizontalScrollBar()->value() +
            GetWayInto(cell.left(), cell.width(), left, viewport()->width()));
}

void CGridWnd::scrollContentsBy(int dx, int dy)
{
    QTableView::scrollContentsBy(dx, dy);
    if (!m_frozenRows && !m_frozenCols)
        return;
    for (QWidget* moved : { viewport(), m_rowHeader->viewport(), m_colHeader->viewport() })
        moved->update();
    updateEditorGeometries();
}

void CGridWnd::updateGeometries()
{
    QTableView::updateGeometries();
    const int top = m_rowHeader->GetFrozenLength(), left = m_colHeader->GetFrozenLength();
    verticalScrollBar()->setSingleStep(m_rowHeader->defaultSectionSize());
    verticalScrollBar()->setPageStep(std::max(viewport()->height() - top, 1));
    horizontalScrollBar()->setPageStep(std::max(viewport()->width() - left, 1));
}

void CGridWnd::updateEditorGeometries()
{
    QTableView::updateEditorGeometries();
    ClipOpenCell();
}

// While it is typed: the row when the text has several lines, else the column.
void CGridWnd::GrowWithText()
{
    constexpr int Margin = 16;
    if (!m_editor)
        return;
    if (auto* text = qobject_cast<QPlainTextEdit*>(m_editor)) {
        const int lines = int(text->document()->size().height()); // broken ones count
        const int needed = lines * text->fontMetrics().lineSpacing() + Margin;
        if (needed > text->height())
            setRowHeight(m_edited.row(), needed);
    } else {
        const int needed =
            m_editor->fontMetrics().horizontalAdvance(CGridCellDelegate::GetText(m_editor)) +
            Margin;
        if (needed > m_editor->width())
            setColumnWidth(m_edited.column(), needed);
    }
}

// The open cell scrolls away behind the frozen ones.
void CGridWnd::ClipOpenCell()
{
    if (!m_editor || !m_edited.isValid())
        return;
    const int top = m_edited.row() < m_frozenRows ? 0 : m_rowHeader->GetFrozenLength();
    const int left = m_edited.column() < m_frozenCols ? 0 : m_colHeader->GetFrozenLength();
    const QRect room = viewport()->rect().adjusted(left, top, 0, 0);
    const QRect shown = room.intersected(m_editor->geometry()).translated(-m_editor->pos());
    if (shown == m_editor->rect())
        m_editor->clearMask();
    else
        m_editor->setMask(shown.isEmpty() ? QRect(-1, -1, 1, 1) : shown);
}

// ---- Drawing ------------------------------------------------------------------------------------

struct CGridWnd::CShownCell
{
    QModelIndex index;
    QRect rect;
    int textRight; // where its text ends at most
    CGridStyle style;
};

CGridWnd::CBand CGridWnd::GetBand(const CGridHeader& header, bool frozen, int from, int to) const
{
    const int edge = header.GetFrozenLength();
    if (frozen)
        to = std::min(to, edge);
    else
        from = std::max(from, edge);
    if (from >= to || header.FindSection(from) < 0)
        return { 0, -1, 0, 0, frozen };
    return { header.FindSection(from), header.FindNearestSection(to - 1), from, to, frozen };
}

// A covered cell can reach from the frozen ones into the others.
QRect CGridWnd::GetShownRect(const QModelIndex& index, const CBand& rows, const CBand& cols) const
{
    QRect rect = visualRect(index);
    if (index.row() < m_frozenRows && !rows.isFrozen)
        rect.translate(0, -m_rowHeader->offset());
    if (index.column() < m_frozenCols && !cols.isFrozen)
        rect.translate(-m_colHeader->offset(), 0);
    return rect;
}

std::vector<CGridWnd::CShownCell> CGridWnd::CollectCells(const CBand& rows, const CBand& cols) const
{
    std::vector<CShownCell> cells;
    std::set<QModelIndex> covering;
    int firstCol = cols.first;
    if (m_floats && !cols.isFrozen) // texts that begin out of sight may reach into it
        firstCol = m_frozenCols;
    for (int row = rows.first; row <= rows.last; ++row) {
        if (m_rowHeader->isSectionHidden(row))
            continue;
        for (int col = firstCol; col <= cols.last; ++col) {
            if (m_colHeader->isSectionHidden(col))
                continue;
            QModelIndex index = m_model->index(row, col);
            if (const auto covered = GetCoveredCells(row + 1, col + 1)) {
                index = IndexOf(covered->top, covered->left);
                if (!covering.insert(index).second)
                    continue;
            }
            const QRect rect = GetShownRect(index, rows, cols);
            cells.push_back({ index, rect, rect.right(),
                              ComposeCellStyle(index.row() + 1, index.column() + 1) });
        }
    }
    return cells;
}

void CGridWnd::LetTextsFloat(std::vector<CShownCell>& cells) const
{
    const auto& delegate = *static_cast<const CGridCellDelegate*>(itemDelegate());
    const auto isCovered = [this](const CShownCell& cell) {
        return GetCoveredCells(cell.index.row() + 1, cell.index.column() + 1).has_value();
    };
    for (std::size_t i = 0; i < cells.size(); ++i) {
        CShownCell& cell = cells[i];
        if (!cell.style.floatCell.value_or(true) || isCovered(cell) ||
            !CGridCellDelegate::IsFloatingText(cell.style))
            continue;
        const int needed = delegate.GetTextWidth(cell.style);
        for (std::size_t next = i + 1; next < cells.size(); ++next) {
            const CShownCell& over = cells[next];
            if (cell.textRight - cell.rect.left() >= needed ||
                over.index.row() != cell.index.row() || isCovered(over) ||
                !over.style.floatOver.value_or(true) || !over.style.value.value_or("").empty() ||
                over.style.control.value_or(CGridControl::Edit) != CGridControl::Edit)
                break;
            cell.textRight = over.rect.right();
        }
    }
}

void CGridWnd::DrawCells(QPainter& painter, const CBand& rows, const CBand& cols) const
{
    if (rows.first > rows.last || cols.first > cols.last)
        return;
    painter.save();
    painter.setClipRect(cols.from, rows.from, cols.to - cols.from, rows.to - rows.from);
    std::vector<CShownCell> cells = CollectCells(rows, cols);
    if (m_floats)
        LetTextsFloat(cells);
    const auto& delegate = *static_cast<const CGridCellDelegate*>(itemDelegate());
    for (const CShownCell& cell : cells)
        delegate.DrawGround(painter, cell.rect, cell.index, cell.style,
                            cell.textRight > cell.rect.right());
    for (const CShownCell& cell : cells) {
        QRect room = cell.rect;
        room.setRight(cell.textRight);
        delegate.DrawContent(painter, room, cell.index, cell.style);
    }
    painter.restore();
}

void CGridWnd::DrawLines(QPainter& painter) const
{
    const QColor frozen =
        m_properties.frozenLines.value_or(palette().color(QPalette::PlaceholderText));
    const int top = m_rowHeader->GetFrozenLength(), left = m_colHeader->GetFrozenLength();
    const int right = std::min(m_colHeader->length(), viewport()->width());
    const int bottom = std::min(m_rowHeader->length(), viewport()->height());
    painter.setPen(frozen);
    if (top)
        painter.drawLine(0, top - 1, right - 1, top - 1);
    if (left)
        painter.drawLine(left - 1, 0, left - 1, bottom - 1);
    if (!m_dropBefore)
        return;
    const bool ofRows = m_dragging == MovingRows;
    const CGridHeader& header = ofRows ? *m_rowHeader : *m_colHeader;
    const int at = m_dropBefore <= header.count() ? header.GetPosition(m_dropBefore - 1)
                                                  : header.GetPosition(header.count() - 1) +
                                                        header.sectionSize(header.count() - 1);
    constexpr int Width = 2;
    const QColor dragging =
        m_properties.draggingLine.value_or(palette().color(QPalette::Highlight));
    const int line = std::max(at - Width / 2, 0);
    painter.fillRect(ofRows ? QRect(0, line, right, Width) : QRect(line, 0, Width, bottom),
                     dragging);
}

void CGridWnd::paintEvent(QPaintEvent* event)
{
    QPainter painter(viewport());
    const QRect dirty = event->rect();
    for (const bool frozenRows : { true, false }) {
        for (const bool frozenCols : { true, false })
            DrawCells(painter, GetBand(*m_rowHeader, frozenRows, dirty.top(), dirty.bottom() + 1),
                      GetBand(*m_colHeader, frozenCols, dirty.left(), dirty.right() + 1));
    }
    DrawLines(painter);
}

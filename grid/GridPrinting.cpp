#include "grid/GridCellDelegate.h"
#include "grid/GridHeaderView.h"
#include "grid/GridWnd.h"

#include <QPainter>
#include <QScopedValueRollback>

// Lists the headings, the frozen lines and the others up to `last`, each with how far it moves from its place
// in the window to its place on the page.
std::vector<std::pair<CGridWnd::CBand, int>> CGridWnd::GetPaperBands(bool ofRows, int first,
                                                                     int last) const
{
    const CGridPrintSettings& print = GetProperties().print;
    const CGridHeaderView& header = GetHeader(ofRows);
    const int frozen = std::min(header.GetFrozen(), header.count());
    const bool hasHeadings = ofRows ? print.colHeaders : print.rowHeaders;
    const std::pair<int, int> bands[] = { { hasHeadings ? 0 : 1, 0 },
                                          { 1, frozen },
                                          { std::max(first, frozen + 1),
                                            std::min(last, header.count()) } };
    std::vector<std::pair<CBand, int>> placed;
    int at = 0;
    for (const auto& [from, to] : bands) {
        if (from > to)
            continue;
        const int start = header.GetStart(from), end = header.GetStart(to) + header.GetSize(to);
        placed.push_back({ { from, to, start, end, to <= frozen }, at - start });
        at += end - start;
    }
    return placed;
}

bool CGridWnd::PrintCells(QPainter& painter, const QRect& page, const CGridCellRange& range)
{
    if (&m_table != this)
        return m_table.PrintCells(painter, page, range);
    if (!StoreOpenCells())
        return false;
    const QScopedValueRollback printing(m_isPrinting, true);
    const CGridPrintSettings& print = GetProperties().print;
    const double xInch = painter.device()->logicalDpiX(), yInch = painter.device()->logicalDpiY();
    const QRectF room =
        QRectF(page).adjusted(print.leftMargin * xInch, print.topMargin * yInch,
                              -print.rightMargin * xInch, -print.bottomMargin * yInch);
    const double zoom = m_fontZoom / 100.0; // has no effect on paper
    painter.save();
    painter.setClipRect(room, Qt::IntersectClip);
    painter.fillRect(room, Qt::white);
    painter.translate(room.topLeft());
    painter.scale(xInch / logicalDpiX() / zoom, yInch / logicalDpiY() / zoom);
    const QColor frozenEdge =
        GetProperties().ColorAt(CGridProperties::FixedLines).value_or(Qt::darkGray);
    const CGridCellRange cells = range.ExpandToCells(GetRowCount(), GetColCount());
    bool isTop = true;
    for (const auto& [rows, down] : GetPaperBands(true, cells.top, cells.bottom)) {
        bool isLeft = true;
        for (const auto& [cols, right] : GetPaperBands(false, cells.left, cells.right)) {
            painter.save();
            painter.translate(right, down);
            DrawCells(painter, rows, cols);
            // Each cell draws only the lines behind and below it.
            const QRect all(cols.from, rows.from, cols.to - cols.from, rows.to - rows.from);
            if (print.horizontalLines && isTop)
                m_delegate->DrawGridLine(painter, all, Qt::TopEdge);
            if (print.verticalLines && isLeft)
                m_delegate->DrawGridLine(painter, all, Qt::LeftEdge);
            if (print.horizontalLines && rows.isFrozen && rows.last)
                m_delegate->DrawGridLine(painter, all, Qt::BottomEdge, frozenEdge);
            if (print.verticalLines && cols.isFrozen && cols.last)
                m_delegate->DrawGridLine(painter, all, Qt::RightEdge, frozenEdge);
            painter.restore();
            isLeft = false;
        }
        isTop = false;
    }
    painter.restore();
    return true;
}

#include "grid/GridCellDelegate.h"
#include "grid/GridField.h"
#include "grid/GridHeaderView.h"
#include "grid/GridModel.h"
#include "grid/GridWnd.h"

#include <QBuffer>
#include <QPaintEvent>
#include <QPainter>
#include <QScrollBar>
#include <QToolTip>

#include <set>

// ---- Where cells are ----------------------------------------------------------------------------

QModelIndex CGridWnd::indexAt(const QPoint& point) const
{
    const int row = m_rowHeader->FindLine(point.y()), col = m_colHeader->FindLine(point.x());
    const auto covered = GetCoveredCellsRowCol(row, col);
    return covered ? IndexOf(covered->top, covered->left) : IndexOf(row, col);
}

// A range that begins among the frozen cells has its whole size, however far the others have scrolled.
QRect CGridWnd::CalcRangeRect(const CGridCellRange& range) const
{
    const CGridCellRange cells = ExpandToCovered(range.ExpandToCells(GetRowCount(), GetColCount()));
    const auto getLength = [](const CGridHeaderView& header, int first, int last) {
        last = std::min(last, header.count());
        const int end = last < 1 ? 0 : header.sectionPosition(last - 1) + header.GetSize(last);
        return first > last
                   ? 0
                   : end - (first ? header.sectionPosition(first - 1) : header.GetStart(0));
    };
    return { m_colHeader->GetStart(cells.left), m_rowHeader->GetStart(cells.top),
             getLength(*m_colHeader, cells.left, cells.right),
             getLength(*m_rowHeader, cells.top, cells.bottom) };
}

QRect CGridWnd::visualRect(const QModelIndex& index) const
{
    return index.isValid()
               ? CalcRangeRect(CGridCellRange::Cell(index.row() + 1, index.column() + 1))
               : QRect();
}

CGridWnd::CHit CGridWnd::HitTest(const QPoint& point) const
{
    const int row = m_rowHeader->FindLine(point.y()), col = m_colHeader->FindLine(point.x());
    if (row < 0 || col < 0 || point.x() >= viewport()->width() || point.y() >= viewport()->height())
        return { CHit::Outside, 0, 0 };
    const bool isInHeaderRow = row <= GetHeaderRows(), isInHeaderCol = col <= GetHeaderCols();
    const auto findEdge = [&point](const CGridHeaderView& header, int flags, bool isInHeader) {
        const bool counts = flags & (CGridParam::OneSizeForAll | CGridParam::EachSize) &&
                            (isInHeader || flags & CGridParam::EdgesInBody);
        const auto edge = counts ? header.FindEdge(header.Along(point)) : std::nullopt;
        const bool isFixed =
            edge && edge->line <= header.GetHeaders() && flags & CGridParam::FixedHeaders;
        return isFixed ? std::nullopt : edge;
    };
    if (const auto edge = findEdge(*m_colHeader, GetParam().colResizeFlags, isInHeaderRow))
        return { edge->isHidden ? CHit::HiddenColEdge : CHit::ColEdge, row, edge->line };
    if (const auto edge = findEdge(*m_rowHeader, GetParam().rowResizeFlags, isInHeaderCol))
        return { edge->isHidden ? CHit::HiddenRowEdge : CHit::RowEdge, edge->line, col };
    if (row > GetRowCount() || col > GetColCount())
        return { CHit::Outside, row, col };
    return { isInHeaderRow || isInHeaderCol ? CHit::Heading : CHit::Cell, row, col };
}

// ---- Scrolling ----------------------------------------------------------------------------------

int CGridWnd::GetTopRow() const { return m_rowHeader->GetFirstScrolled(); }
int CGridWnd::GetLeftCol() const { return m_colHeader->GetFirstScrolled(); }
int CGridWnd::GetLastVisibleRow() const
{
    return m_rowHeader->FindNearestLine(viewport()->height() - 1);
}
int CGridWnd::GetLastVisibleCol() const
{
    return m_colHeader->FindNearestLine(viewport()->width() - 1);
}

// Returns false when a hook kept the view where it was.
static bool ScrollToLine(CGridHeaderView& header, int line)
{
    header.ScrollToLine(line);
    const QScrollBar& bar = header.GetScrollBar();
    const int first = header.GetFirstScrolled();
    return first >= line ? !bar.value() || header.GetStart(line) >= header.GetFrozenLength()
                         : bar.value() == bar.maximum();
}

bool CGridWnd::SetTopRow(int row) { return ScrollToLine(*m_rowHeader, row); }
bool CGridWnd::SetLeftCol(int col) { return ScrollToLine(*m_colHeader, col); }

bool CGridWnd::DoScroll(CGridParam::Direction direction, int count)
{
    CGridHeaderView& header =
        GetHeader(direction == CGridParam::Up || direction == CGridParam::Down);
    const int step = direction == CGridParam::Up || direction == CGridParam::Left ? -1 : 1;
    int line = header.GetFirstScrolled();
    while (direction != CGridParam::Nowhere && count > 0 && line + step >= 1 &&
           line + step <= header.count()) {
        line += step;
        count -= !header.IsHidden(line);
    }
    const int before = header.offset();
    header.ScrollToLine(line);
    return header.offset() != before;
}

// Returns how far to scroll so that a cell shows between the frozen cells and the edge of the viewport, or
// fills this room if it is larger.
static int GetWayInto(int from, int size, int start, int end)
{
    const int tooEarly = start - from, tooLate = from + size - end;
    return tooEarly > 0 ? -std::min(tooEarly, std::max(-tooLate, 0))
                        : std::min(-tooEarly, std::max(tooLate, 0));
}

void CGridWnd::scrollTo(const QModelIndex& index, ScrollHint hint)
{
    if (!index.isValid())
        return;
    executeDelayedItemsLayout();
    const QRect cell = visualRect(index);
    const int top = m_rowHeader->GetFrozenLength(), left = m_colHeader->GetFrozenLength();
    if (index.row() >= GetFrozenRows() && hint != EnsureVisible)
        verticalScrollBar()->setValue(verticalScrollBar()->value() + cell.top() - top -
                                      (hint == PositionAtTop ? 0
                                       : hint == PositionAtBottom
                                           ? viewport()->height() - top - cell.height()
                                           : (viewport()->height() - top - cell.height()) / 2));
    else if (index.row() >= GetFrozenRows())
        verticalScrollBar()->setValue(
            verticalScrollBar()->value() +
            GetWayInto(cell.top(), cell.height(), top, viewport()->height()));
    if (index.column() >= GetFrozenCols())
        horizontalScrollBar()->setValue(
            horizontalScrollBar()->value() +
            GetWayInto(cell.left(), cell.width(), left, viewport()->width()));
}

void CGridWnd::TellScrolled(CGridHeaderView& header, int offsetBefore, int firstBefore)
{
    const int first = header.GetFirstScrolled();
    if (first == firstBefore || m_isScrollingBack)
        return;
    if (!(header.OfRows() ? m_table.OnTopRowChange(first) : m_table.OnLeftColChange(first))) {
        m_isScrollingBack = true;
        header.GetScrollBar().setValue(offsetBefore);
        m_isScrollingBack = false;
        return;
    }
    header.OfRows() ? m_table.OnTopRowChanged() : m_table.OnLeftColChanged();
}

void CGridWnd::scrollContentsBy(int dx, int dy)
{
    const int y = m_rowHeader->offset(), x = m_colHeader->offset();
    const int topRow = GetTopRow(), leftCol = GetLeftCol();
    QTableView::scrollContentsBy(dx, dy);
    if (GetFrozenRows() || GetFrozenCols()) {
        UpdateAll();
        updateEditorGeometries();
    }
    TellScrolled(*m_rowHeader, y, topRow);
    TellScrolled(*m_colHeader, x, leftCol);
}

void CGridWnd::updateGeometries()
{
    QTableView::updateGeometries();
    const int top = m_rowHeader->GetFrozenLength(), left = m_colHeader->GetFrozenLength();
    verticalScrollBar()->setSingleStep(m_rowHeader->defaultSectionSize());
    verticalScrollBar()->setPageStep(std::max(viewport()->height() - top, 1));
    horizontalScrollBar()->setPageStep(std::max(viewport()->width() - left, 1));
}

void CGridWnd::UpdateAll()
{
    for (QWidget* shown : { viewport(), m_rowHeader->viewport(), m_colHeader->viewport() })
        shown->update();
}

// ---- Cells as they are shown --------------------------------------------------------------------

// Headings of the selection and of the current cell are marked, and that of a line that is being resized.
bool CGridWnd::IsHeadingMarked(int row, int col) const
{
    const bool ofRows = row > GetHeaderRows();
    if (m_isPrinting || ofRows == (col > GetHeaderCols()))
        return false; // a corner, or no heading
    const CGridCellRange span = ExpandToCovered(CGridCellRange::Cell(row, col));
    const auto has = [&](int line) { return ofRows ? span.HasRow(line) : span.HasCol(line); };
    if (m_sizing && m_sizing->ofRows == ofRows && has(m_sizing->line) &&
        !(m_sizing->flags & CGridParam::NoHeaderMark))
        return true;
    const auto current = GetCurrentCell();
    const bool marks =
        ofRows ? GetProperties().markCurrentRow && !IsList() : GetProperties().markCurrentCol;
    if (marks && current && has(ofRows ? current->row : current->col))
        return true;
    const CGridRangeList selected = CopySelectedRanges();
    return std::any_of(selected.begin(), selected.end(), [&](const CGridCellRange& range) {
        return ofRows ? range.HasAllCols() && range.HasRow(row)
                      : range.HasAllRows() && range.HasCol(col);
    });
}

CGridCell CGridWnd::MakeCell(int row, int col) const
{
    CGridStyle style = ComposeCellStyle(row, col);
    if (const CGridField field{ m_editor }; field && m_edited == IndexOf(row, col)) {
        // The typed text runs over its neighbours as it will when it is stored.
        style.value = field.GetText().toStdString();
        style.format.reset();
    }
    if (m_isPrinting && GetProperties().print.blackAndWhite)
        style.MakeBlackAndWhite();
    const QModelIndex current = m_isPrinting ? QModelIndex() : currentIndex();
    CGridCell cell{ row, col, style, m_delegate->MakeOption(style) };
    if (row && col)
        cell.option.rect = CalcRangeRect(CGridCellRange::Cell(row, col));
    else // the size of line 0 is computed from its cells, so asking for it here would recurse
        cell.option.rect.setSize({ col ? GetColWidth(col) : QWIDGETSIZE_MAX,
                                   row ? GetRowHeight(row) : QWIDGETSIZE_MAX });
    cell.isReadOnly = IsProtected(style);
    cell.isCurrent =
        row == current.row() + 1 && (col == current.column() + 1 || GetProperties().tintCurrentRow);
    cell.isFlat = GetProperties().flatHeaders || m_isPrinting;
    cell.isOnPaper = m_isPrinting;
    return cell;
}

bool CGridWnd::CanFloat(int row, int col, const CGridStyle& style, bool asSource) const
{
    if (!m_shared->floats || row <= GetHeaderRows() || col <= GetHeaderCols() ||
        GetCoveredCellsRowCol(row, col))
        return false;
    const bool isOpen = m_editor && m_edited == IndexOf(row, col);
    const bool isAllowed =
        asSource ? style.floatCell.value_or(true)
                 : style.floatOver.value_or(true) && col != GetFrozenCols() + 1 && !isOpen;
    return isAllowed && GetControl(style).CanFloatCell(style, asSource);
}

// Returns the last column that the text of the cell takes.
int CGridWnd::FindFloatEnd(const CGridCell& cell) const
{
    int end = cell.col;
    if (!CanFloat(cell.row, cell.col, cell.style, true))
        return end;
    int missing = GetControl(cell.style).CalcSize(cell).width() - GetColWidth(end);
    while (missing > 0 && end < GetColCount() &&
           CanFloat(cell.row, end + 1, ComposeCellStyle(cell.row, end + 1), false))
        missing -= GetColWidth(++end);
    return end;
}

CGridCellRange CGridWnd::GetCellRangeRowCol(int row, int col) const
{
    if (const auto covered = GetCoveredCellsRowCol(row, col))
        return *covered;
    if (!m_shared->floats)
        return CGridCellRange::Cell(row, col);
    int start = col;
    while (start > 1 && CanFloat(row, start, ComposeCellStyle(row, start), false))
        --start;
    const int end = IsColHidden(start) ? start : FindFloatEnd(MakeCell(row, start));
    return end >= col ? CGridCellRange::Cells(row, start, row, end)
                      : CGridCellRange::Cell(row, col);
}

// ---- Tips ---------------------------------------------------------------------------------------

static QString AsRichText(const QString& text)
{
    return "<p style='white-space:pre'>" + text.toHtmlEscaped() + "</p>";
}

static QString AsRichText(const QPixmap& picture)
{
    QBuffer bytes;
    picture.save(&bytes, "PNG");
    return "<img src='data:image/png;base64," + bytes.data().toBase64() + "'>";
}

std::string CGridWnd::GetTip(const QPoint& point) const
{
    const CHit hit = HitTest(point);
    if (hit.kind != CHit::Cell && hit.kind != CHit::Heading)
        return {};
    const CGridCellRange span = GetCellRangeRowCol(hit.row, hit.col);
    const CGridCell cell = MakeCell(span.top, span.left);
    if (GetParam().toolTips && !cell.style.toolTip.value_or("").empty())
        return AsRichText(QString::fromStdString(*cell.style.toolTip)).toStdString();
    if (!GetParam().cellTips || cell.style.wrapText.value_or(false))
        return {};
    const QSize needed = GetControl(cell.style).CalcSize(cell);
    const QRect rect = CalcRangeRect(span);
    const QSize shown = hit.kind == CHit::Cell ? (rect & viewport()->rect()).size() : rect.size();
    // A text is still whole without the padding above and below it.
    const int spare = cell.style.picture ? 0 : 2 * CGridCell::Padding;
    if (needed.width() <= shown.width() && needed.height() - spare <= rect.height())
        return {};
    if (cell.style.picture)
        return AsRichText(cell.style.picture->pixmap(needed)).toStdString();
    return cell.option.text.isEmpty() ? "" : AsRichText(cell.option.text).toStdString();
}

bool CGridWnd::viewportEvent(QEvent* event)
{
    if (event->type() != QEvent::ToolTip)
        return QTableView::viewportEvent(event);
    const auto& help = *static_cast<QHelpEvent*>(event);
    const CHit hit = HitTest(help.pos());
    const QRect cell = CalcRangeRect(CGridCellRange::Cell(hit.row, hit.col)); // where the tip stays
    QToolTip::showText(help.globalPos(), QString::fromStdString(GetTip(help.pos())), this,
                       cell.translated(viewport()->pos()));
    return true;
}

// ---- Drawing ------------------------------------------------------------------------------------

void CGridWnd::DrawItem(QPainter& painter, const CGridCell& cell) const
{
    GetControl(cell.style).Draw(painter, cell);
}

CGridWnd::CBand CGridWnd::GetBand(const CGridHeaderView& header, bool frozen, int from,
                                  int to) const
{
    const int edge = header.GetFrozenLength();
    if (frozen)
        to = std::min(to, edge);
    else
        from = std::max(from, edge);
    if (from >= to || header.FindLine(from) > header.count())
        return { 1, 0, 0, 0, frozen };
    return { header.FindLine(from), header.FindNearestLine(to - 1), from, to, frozen };
}

std::vector<CGridCell> CGridWnd::CollectCells(const CBand& rows, const CBand& cols) const
{
    std::vector<CGridCell> cells;
    std::set<std::pair<int, int>> collected;
    for (int row = rows.first; row <= rows.last; ++row) {
        if (IsRowHidden(row))
            continue;
        // A text that begins out of sight may reach into it.
        for (int col = GetCellRangeRowCol(row, cols.first).left; col <= cols.last; ++col) {
            const CGridCellRange block = ExpandToCovered(CGridCellRange::Cell(row, col));
            if (IsColHidden(col) || !collected.emplace(block.top, block.left).second)
                continue;
            cells.push_back(MakeCell(block.top, block.left));
            if (!block.top || !block.left) // only on paper
                cells.back().option.rect = CalcRangeRect(block);
            cells.back().isMarked = IsHeadingMarked(block.top, block.left);
            // A covered block can reach from the frozen cells into the others.
            cells.back().option.rect.translate(
                block.left <= GetFrozenCols() && !cols.isFrozen ? -m_colHeader->offset() : 0,
                block.top <= GetFrozenRows() && !rows.isFrozen ? -m_rowHeader->offset() : 0);
        }
    }
    return cells;
}

void CGridWnd::DrawCells(QPainter& painter, const CBand& rows, const CBand& cols) const
{
    if (rows.first > rows.last || cols.first > cols.last)
        return;
    painter.save();
    painter.setClipRect(cols.from, rows.from, cols.to - cols.from, rows.to - rows.from,
                        Qt::IntersectClip);
    std::vector<CGridCell> cells = CollectCells(rows, cols);
    std::optional<QRect> current;
    CCell textEnd{ 0, 0 }; // of the last text that floats
    for (CGridCell& cell : cells) {
        const int end = FindFloatEnd(cell);
        if (end > cell.col)
            textEnd = { cell.row, end };
        m_delegate->DrawGround(painter, cell, cell.row == textEnd.row && cell.col < textEnd.col);
        if (GetCurrentCell() == CCell{ cell.row, cell.col })
            current = cell.option.rect;
        for (int col = cell.col + 1; col <= end; ++col)
            cell.option.rect.adjust(0, 0, GetColWidth(col), 0);
    }
    for (const CGridCell& cell : cells) {
        m_delegate->DrawContent(painter, cell);
        m_shared->data->MarkCalcCell(cell.row, cell.col, false);
    }
    if (current)
        m_delegate->DrawCurrentCellFrame(painter, *current);
    painter.restore();
}

// Returns the rectangle of a line across the whole table, just above or left of the position `at`.
static QRect GetLineAcross(const CGridHeaderView& along, const CGridHeaderView& across, int at,
                           int width)
{
    const int length = across.GetStart(across.count() + 1);
    at = std::max(at - width, 0);
    return along.OfRows() ? QRect(0, at, length, width) : QRect(at, 0, width, length);
}

void CGridWnd::DrawLines(QPainter& painter) const
{
    const auto draw = [&](bool ofRows, int at, int width, int color, QPalette::ColorRole usual) {
        painter.fillRect(GetLineAcross(GetHeader(ofRows), GetHeader(!ofRows), at, width),
                         GetProperties().ColorAt(color).value_or(palette().color(usual)));
    };
    for (const bool ofRows : { true, false }) {
        if (const int frozen = GetHeader(ofRows).GetFrozenLength())
            draw(ofRows, frozen, 1, CGridProperties::FixedLines, QPalette::PlaceholderText);
    }
    if (m_dropBefore) {
        const bool ofRows = m_dragging == MovingRows;
        draw(ofRows, GetHeader(ofRows).GetStart(m_dropBefore) + 1, 2, CGridProperties::DraggingLine,
             QPalette::Highlight);
    }
    if (!m_sizing || m_sizing->flags & CGridParam::Live)
        return;
    const CSizeTracking& sizing = *m_sizing;
    if (!(sizing.flags & CGridParam::NoStartLine))
        draw(sizing.ofRows, sizing.start + sizing.sizeBefore, 1, CGridProperties::TrackingLine,
             QPalette::Highlight);
    if (!(sizing.flags & CGridParam::NoMovingLine) && sizing.size != sizing.sizeBefore) {
        painter.setCompositionMode(QPainter::CompositionMode_Difference);
        painter.fillRect(GetLineAcross(GetHeader(sizing.ofRows), GetHeader(!sizing.ofRows),
                                       sizing.start + sizing.size, 1),
                         Qt::white);
    }
}

// Lets the table add what the user reaches with one more page.
void CGridWnd::TestNextPage()
{
    const auto getEnd = [](const CGridHeaderView& header) {
        return header.FindNearestLine(header.GetRoom() - 1) +
               header.GetRoom() / header.defaultSectionSize();
    };
    m_table.OnTestGridDimension(getEnd(*m_rowHeader), getEnd(*m_colHeader));
}

void CGridWnd::paintEvent(QPaintEvent* event)
{
    QTimer::singleShot(0, this, &CGridWnd::TestNextPage); // rows cannot be added during the drawing
    QPainter painter(viewport());
    const QRect dirty = event->rect();
    if (!GetParam().transparentBackground)
        painter.fillRect(dirty, GetProperties()
                                    .ColorAt(CGridProperties::Background)
                                    .value_or(palette().color(QPalette::Window)));
    for (const bool frozenRows : { true, false }) {
        for (const bool frozenCols : { true, false })
            DrawCells(painter, GetBand(*m_rowHeader, frozenRows, dirty.top(), dirty.bottom() + 1),
                      GetBand(*m_colHeader, frozenCols, dirty.left(), dirty.right() + 1));
    }
    DrawLines(painter);
}

#include "grid/GridHeaderView.h"
#include "grid/GridWnd.h"

#include <QScreen>

#include <cmath>
#include <utility>

// ---- Sizes, the same in all views ---------------------------------------------------------------

void CGridWnd::Hide(bool ofRows, int first, int last, bool hide)
{
    if (hide && last > 0 && !StoreOpenCells())
        return;
    for (CGridWnd* view : m_shared->views) {
        CGridHeaderView& header = view->GetHeader(ofRows);
        for (int line = std::max(first, 0); line <= std::min(last, header.count()); ++line)
            header.SetHidden(line, hide);
        view->UpdateAll();
    }
}

void CGridWnd::SetSize(bool ofRows, int first, int last, int size)
{
    for (CGridWnd* view : m_shared->views) {
        CGridHeaderView& header = view->GetHeader(ofRows);
        for (int line = std::max(first, 0); line <= std::min(last, header.count()); ++line)
            header.SetSize(line, size);
        view->UpdateAll();
    }
}

bool CGridWnd::SetDefaultSize(bool ofRows, int size)
{
    if (size < 1)
        return false;
    for (CGridWnd* view : m_shared->views)
        view->GetHeader(ofRows).Rescale(size, 1);
    FollowTable();
    return true;
}

void CGridWnd::HideRows(int first, int last, bool hide) { Hide(true, first, last, hide); }
void CGridWnd::HideCols(int first, int last, bool hide) { Hide(false, first, last, hide); }
bool CGridWnd::IsRowHidden(int row) const { return m_rowHeader->IsHidden(row); }
bool CGridWnd::IsColHidden(int col) const { return m_colHeader->IsHidden(col); }
void CGridWnd::SetRowHeight(int first, int last, int height) { SetSize(true, first, last, height); }
void CGridWnd::SetColWidth(int first, int last, int width) { SetSize(false, first, last, width); }
int CGridWnd::GetRowHeight(int row) const { return m_rowHeader->GetSize(row); }
int CGridWnd::GetColWidth(int col) const { return m_colHeader->GetSize(col); }
bool CGridWnd::SetDefaultRowHeight(int height) { return SetDefaultSize(true, height); }
bool CGridWnd::SetDefaultColWidth(int width) { return SetDefaultSize(false, width); }
int CGridWnd::GetDefaultRowHeight() const { return m_rowHeader->defaultSectionSize(); }
int CGridWnd::GetDefaultColWidth() const { return m_colHeader->defaultSectionSize(); }

void CGridWnd::SetZoom(int percent)
{
    percent = m_shared->properties.zoom = percent < 1 ? m_fontZoom : percent;
    for (CGridWnd* view : m_shared->views) {
        const int before = std::exchange(view->m_fontZoom, percent);
        if (before == percent)
            continue;
        const double factor = double(percent) / before;
        QFont font = view->font();
        font.setPointSizeF(
            (font.pointSizeF() > 0 ? font.pointSizeF() : view->fontInfo().pointSizeF()) * factor);
        view->setFont(font);
        if (view->m_editor)
            view->m_editor->setFont(
                view->MakeCell(view->m_edited.row() + 1, view->m_edited.column() + 1).option.font);
        for (CGridHeaderView* header : { view->m_rowHeader, view->m_colHeader })
            header->Rescale(std::max(int(std::lround(header->defaultSectionSize() * factor)), 1),
                            factor);
    }
    FollowTable();
}

// ---- Fitting ------------------------------------------------------------------------------------

// Returns the height or the width that a cell asks of its row or column.
int CGridWnd::GetNeededSize(bool ofRows, int row, int col, const CGridCellRange& fitted,
                            int flags) const
{
    if (GetHeader(!ofRows).IsHidden(ofRows ? col : row))
        return 0;
    const CGridCellRange span = GetCellRangeRowCol(row, col);
    // The last row or column of a span grows by what the span lacks.
    const bool isLast = ofRows ? row == span.bottom : col == span.right;
    if (!span.IsOneCell() &&
        !(flags & WithSpans && isLast && CGridCellRange::Intersect(span, fitted) == span))
        return 0;
    const CGridCell cell = MakeCell(span.top, span.left);
    if (cell.option.text.isEmpty() && !cell.style.picture &&
        GetControl(cell.style).GetButtons(cell).empty())
        return 0;
    const QSize size = GetControl(cell.style).CalcSize(cell);
    int needed = ofRows ? size.height() : size.width();
    for (int line = ofRows ? span.top : span.left; line < (ofRows ? row : col); ++line)
        needed -= GetHeader(ofRows).GetSize(line);
    return needed;
}

void CGridWnd::Fit(bool ofRows, const CGridCellRange& range, int flags)
{
    const auto cells =
        CGridCellRange::Intersect(range, CGridCellRange::Cells(0, 0, GetRowCount(), GetColCount()));
    if (!cells)
        return;
    const CGridHeaderView& header = GetHeader(ofRows);
    const QSize whole = screen()->availableSize(); // a window that is not shown yet has no size
    const int room = isVisible() ? header.GetRoom() : ofRows ? whole.height() : whole.width();
    const auto rows = std::pair(cells->top, cells->bottom),
               cols = std::pair(cells->left, cells->right);
    const auto [first, last] = ofRows ? rows : cols;
    const auto [from, to] = ofRows ? cols : rows;
    for (int line = first; line <= last; ++line) {
        int needed = 0;
        for (int i = from; i <= to && !header.IsHidden(line); ++i)
            needed = std::max(
                needed, GetNeededSize(ofRows, ofRows ? line : i, ofRows ? i : line, *cells, flags));
        const int taken =
            line > header.GetFrozen() ? header.GetFrozenLength() : header.GetStart(line);
        needed = std::min(needed, room - taken - 1);
        if (needed > (flags & NeverShrink ? header.GetSize(line) : 0))
            SetSize(ofRows, line, line, needed);
    }
}

void CGridWnd::ResizeRowHeightsToFit(const CGridCellRange& range, int flags)
{
    Fit(true, range, flags);
}
void CGridWnd::ResizeColWidthsToFit(const CGridCellRange& range, int flags)
{
    Fit(false, range, flags);
}

// ---- Dragging an edge ---------------------------------------------------------------------------

static bool IsOfRows(const CGridWnd::CHit& edge)
{
    return edge.kind == CGridWnd::CHit::RowEdge || edge.kind == CGridWnd::CHit::HiddenRowEdge;
}

bool CGridWnd::CanResize(const CHit& edge)
{
    return IsOfRows(edge) ? m_table.CanResizeRow(edge.row) : m_table.CanResizeCol(edge.col);
}

bool CGridWnd::StartSizeTracking(const CHit& edge, const QPoint& point)
{
    const bool ofRows = IsOfRows(edge);
    const int line = ofRows ? edge.row : edge.col;
    if (!CanResize(edge) ||
        !(ofRows ? m_table.OnStartRowResize(line) : m_table.OnStartColResize(line)))
        return false;
    CGridHeaderView& header = GetHeader(ofRows);
    const int size = header.GetSize(line);
    m_sizing = { .ofRows = ofRows,
                 .line = line,
                 .flags = ofRows ? GetParam().rowResizeFlags : GetParam().colResizeFlags,
                 .start = header.GetStart(line),
                 .sizeBefore = size,
                 .size = size,
                 .hiddenSize = header.GetSizeWhenShown(line),
                 .pressedAt = header.Along(point) + (line ? 0 : size) };
    UpdateAll();
    return true;
}

void CGridWnd::MoveSizeTracking(const QPoint& point)
{
    const CSizeTracking sizing = *m_sizing;
    const CGridHeaderView& header = GetHeader(sizing.ofRows);
    // The viewport itself moves when line 0 changes its size.
    const int at = header.Along(point) + (sizing.line ? 0 : header.GetSize(0));
    const int least = sizing.ofRows ? GetParam().minRowHeight : GetParam().minColWidth;
    const int size = std::max({ sizing.sizeBefore + at - sizing.pressedAt, least, 0 });
    if (!(sizing.ofRows ? m_table.OnRowResizing(sizing.line, size)
                        : m_table.OnColResizing(sizing.line, size)))
        return;
    m_sizing->size = size;
    if (sizing.flags & CGridParam::Live) {
        Hide(sizing.ofRows, sizing.line, sizing.line, false);
        SetSize(sizing.ofRows, sizing.line, sizing.line, std::max(size, 1));
    }
    UpdateAll();
}

bool CGridWnd::CancelSizeTracking()
{
    const auto sizing = std::exchange(m_sizing, {});
    if (!sizing)
        return false;
    if (sizing->flags & CGridParam::Live) {
        SetSize(sizing->ofRows, sizing->line, sizing->line, sizing->hiddenSize);
        Hide(sizing->ofRows, sizing->line, sizing->line, !sizing->sizeBefore);
    }
    UpdateAll();
    return true;
}

// Resizing a selected row or column resizes all selected ones.
CGridRangeList::CSpans CGridWnd::GetResizedTogether(bool ofRows, int line) const
{
    if (!FindSelectedLines(ofRows, line))
        return { { line, line } };
    const CGridRangeList selected = CopySelectedRanges();
    return ofRows ? selected.GetRowSpans(GetRowCount(), true)
                  : selected.GetColSpans(GetColCount(), true);
}

// A row or column that was dragged to size 0 is hidden. It keeps its former size for when it is shown.
void CGridWnd::EndSizeTracking()
{
    const CSizeTracking sizing = *m_sizing;
    CancelSizeTracking();
    const bool ofRows = sizing.ofRows;
    if (std::abs(sizing.size - sizing.sizeBefore) <= 1 ||
        !(ofRows ? m_table.OnEndRowResize(sizing.line, sizing.size)
                 : m_table.OnEndColResize(sizing.line, sizing.size)))
        return;
    const bool isForAll = sizing.flags & CGridParam::OneSizeForAll ||
                          CopySelectedRanges() == CGridRangeList{ CGridCellRange::Table() };
    if (sizing.line > 0 && sizing.sizeBefore && isForAll) {
        SetDefaultSize(ofRows, sizing.size);
        return;
    }
    for (const auto& [first, last] : GetResizedTogether(ofRows, sizing.line)) {
        if (sizing.size)
            SetSize(ofRows, first, last, sizing.size);
        else
            Hide(ofRows, first, last, true);
    }
    if (sizing.size)
        Hide(ofRows, sizing.line, sizing.line, false);
}

// A double click shows what is hidden at the edge, or else gives back the default size.
void CGridWnd::ResetSize(const CHit& edge)
{
    const bool ofRows = IsOfRows(edge);
    const int line = ofRows ? edge.row : edge.col;
    const int flags = ofRows ? GetParam().rowResizeFlags : GetParam().colResizeFlags;
    if (!CanResize(edge) || (line > 0 && flags & CGridParam::OneSizeForAll))
        return;
    const CGridHeaderView& header = GetHeader(ofRows);
    const int least = flags & CGridParam::FixedHeaders ? header.GetHeaders() + 1 : 0;
    const auto canShow = [&](int other) {
        return other >= least && other <= header.count() && header.IsHidden(other) &&
               CanResize({ edge.kind, other, other });
    };
    if (!canShow(line) && !canShow(line + 1)) {
        for (const auto& [first, last] : GetResizedTogether(ofRows, line))
            SetSize(ofRows, first, last, DefaultSize);
        return;
    }
    int first = line, last = line;
    while (canShow(first) && canShow(first - 1))
        --first;
    while (canShow(last + 1))
        ++last;
    Hide(ofRows, first, last, false);
}

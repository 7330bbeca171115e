#include "grid/GridHeaderView.h"

#include "grid/GridCellDelegate.h"

#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>

#include <cmath>

CGridHeaderView::CGridHeaderView(Qt::Orientation orientation, CGridWnd& grid)
    : QHeaderView(orientation, &grid), m_grid(grid)
{
    setMinimumSectionSize(1);
    setMouseTracking(true);
}

CGridHeaderView& CGridHeaderView::GetOther() const { return m_grid.GetHeader(!OfRows()); }

int CGridHeaderView::GetRoom() const
{
    return OfRows() ? m_grid.viewport()->height() : m_grid.viewport()->width();
}

QScrollBar& CGridHeaderView::GetScrollBar() const
{
    return *(OfRows() ? m_grid.verticalScrollBar() : m_grid.horizontalScrollBar());
}

// ---- Frozen lines -------------------------------------------------------------------------------

void CGridHeaderView::Freeze(int count, int headers)
{
    for (int line = 1; m_isLaterPane && line <= std::max(headers, m_headers); ++line)
        setSectionHidden(line - 1, line <= headers);
    m_frozen = m_isLaterPane ? 0 : count;
    m_headers = headers;
}

void CGridHeaderView::MakeLaterPane()
{
    m_isLaterPane = true;
    SetHidden(0, true);
}

int CGridHeaderView::GetFrozenLength() const
{
    const int last = std::min(m_frozen, count()) - 1;
    return last < 0 ? 0 : sectionPosition(last) + sectionSize(last);
}

// ---- Sizes --------------------------------------------------------------------------------------

int CGridHeaderView::GetSize(int line) const
{
    if (line > 0)
        return sectionSize(line - 1);
    if (IsHidden(0))
        return 0;
    const QSize needed = GetOther().sizeHint();
    return m_sizeOfLine0 >= 0 ? m_sizeOfLine0 : OfRows() ? needed.height() : needed.width();
}

int CGridHeaderView::GetSizeWhenShown(int line)
{
    if (line == 0)
        return m_sizeOfLine0;
    const bool hidden = isSectionHidden(line - 1);
    setSectionHidden(line - 1, false); // the toolkit tells the size in no other way
    const int size = sectionSize(line - 1);
    setSectionHidden(line - 1, hidden);
    return size;
}

void CGridHeaderView::SetSize(int line, int size)
{
    if (line > 0) {
        resizeSection(line - 1, size < 0 ? defaultSectionSize() : size);
        return;
    }
    m_sizeOfLine0 = size;
    const int least = std::max(size, 0), most = size < 0 ? QWIDGETSIZE_MAX : size;
    GetOther().setMinimumSize(OfRows() ? QSize(0, least) : QSize(least, 0));
    GetOther().setMaximumSize(OfRows() ? QSize(QWIDGETSIZE_MAX, most)
                                       : QSize(most, QWIDGETSIZE_MAX));
    m_grid.updateGeometries();
}

bool CGridHeaderView::IsHidden(int line) const
{
    return line == 0 ? GetOther().isHidden() : isSectionHidden(line - 1);
}

void CGridHeaderView::SetHidden(int line, bool hide)
{
    hide = hide || (m_isLaterPane && line <= m_headers);
    if (line > 0) {
        setSectionHidden(line - 1, hide);
    } else if (hide != IsHidden(0)) {
        GetOther().setVisible(!hide);
        m_grid.updateGeometries();
    }
}

int CGridHeaderView::FindShownLine(int line) const
{
    for (const int step : { 1, -1 }) {
        for (int each = line; each > m_headers && each <= count(); each += step) {
            if (!IsHidden(each))
                return each;
        }
    }
    return 0;
}

void CGridHeaderView::Rescale(int defaultSize, double factor)
{
    std::vector<std::pair<int, int>> sizes; // read first, since a new default resets all lines
    for (int line = 0; line <= count(); ++line) {
        const int size = GetSizeWhenShown(line);
        if (line > 0 && size == defaultSectionSize()) {
            if (IsHidden(line))
                sizes.emplace_back(line, defaultSize);
        } else if (size >= 0) {
            sizes.emplace_back(line, std::max(int(std::lround(size * factor)), 1));
        }
    }
    setDefaultSectionSize(defaultSize);
    for (const auto& [line, size] : sizes)
        SetSize(line, size);
}

void CGridHeaderView::CopySizes(CGridHeaderView& other)
{
    setDefaultSectionSize(other.defaultSectionSize());
    for (int line = 0; line <= count(); ++line) {
        SetSize(line, other.GetSizeWhenShown(line));
        SetHidden(line, other.IsHidden(line) && !(other.m_isLaterPane && line <= other.m_headers));
    }
}

// ---- Places -------------------------------------------------------------------------------------

int CGridHeaderView::GetStart(int line) const
{
    if (line == 0)
        return -GetSize(0);
    if (line > count())
        return length() - offset();
    return line <= m_frozen ? sectionPosition(line - 1) : sectionViewportPosition(line - 1);
}

int CGridHeaderView::FindLine(int at) const
{
    if (at < 0)
        return at >= GetStart(0) ? 0 : -1;
    const int section = logicalIndexAt(at < GetFrozenLength() ? at - offset() : at);
    return section < 0 ? count() + 1 : section + 1;
}

int CGridHeaderView::FindNearestLine(int at) const
{
    int line = std::min(FindLine(std::max(at, 0)), count());
    while (line > 1 && IsHidden(line))
        --line;
    return std::max(line, 1);
}

void CGridHeaderView::ScrollToLine(int line)
{
    m_grid.executeDelayedItemsLayout();
    m_grid.updateGeometries();
    if (count())
        GetScrollBar().setValue(sectionPosition(std::clamp(line, 1, count()) - 1) -
                                GetFrozenLength());
}

// An edge can be gripped a few pixels to either side. Where a line is hidden at the edge, the last of
// these pixels grip the hidden line, so that the user can drag it open.
std::optional<CGridHeaderView::CEdge> CGridHeaderView::FindEdge(int at) const
{
    constexpr int Grip = 4;
    const int line = FindLine(at);
    if (line < 0)
        return {};
    if (line <= count() && GetStart(line) + GetSize(line) - at <= Grip)
        return CEdge{ line, false };
    const int start =
        line > m_frozen ? std::max(GetStart(line), GetFrozenLength()) : GetStart(line);
    if (line == 0 || at - start > Grip)
        return {};
    const int before = FindLine(start - 1);
    if (IsHidden(line - 1) && (at - start > Grip / 2 || before < 0))
        return CEdge{ line - 1, true };
    return before < 0 ? std::nullopt : std::optional(CEdge{ before, false });
}

// ---- Headings -----------------------------------------------------------------------------------

QSize CGridHeaderView::sectionSizeFromContents(int section) const
{
    const CGridCell cell =
        OfRows() ? m_grid.MakeCell(section + 1, 0) : m_grid.MakeCell(0, section + 1);
    return m_grid.GetControl(cell.style).CalcSize(cell);
}

// While an edge is dragged, the headings may show the new size before the cells do.
void CGridHeaderView::DrawHeading(QPainter& painter, int line) const
{
    int start = GetStart(line), size = GetSize(line);
    const auto& sizing = m_grid.m_sizing;
    if (sizing && sizing->ofRows == OfRows() && sizing->line > 0 &&
        (sizing->flags & (CGridParam::HeaderPreview | CGridParam::Live)) ==
            CGridParam::HeaderPreview) {
        start += line > sizing->line ? sizing->size - sizing->sizeBefore : 0;
        size = line == sizing->line ? sizing->size : size;
    }
    if (!size)
        return;
    CGridCell cell = OfRows() ? m_grid.MakeCell(line, 0) : m_grid.MakeCell(0, line);
    cell.option.rect = OfRows() ? QRect(0, start, width(), size) : QRect(start, 0, size, height());
    cell.isMarked = m_grid.IsHeadingMarked(cell.row, cell.col);
    m_grid.m_delegate->DrawGround(painter, cell, false);
    m_grid.m_delegate->DrawContent(painter, cell);
}

void CGridHeaderView::paintEvent(QPaintEvent*)
{
    if (!count())
        return;
    QPainter painter(viewport());
    const int last = FindNearestLine(m_grid.m_sizing ? 2 * GetRoom() : GetRoom());
    const int first = FindNearestLine(GetFrozenLength());
    for (int line = std::max(first - 1, m_frozen + 1); line <= std::min(last + 1, count()); ++line)
        DrawHeading(painter, line);
    for (int line = 1; line <= std::min(m_frozen, count()); ++line)
        DrawHeading(painter, line);
}

bool CGridHeaderView::viewportEvent(QEvent* event)
{
    // Only for the mouse: other events also come while the grid is being destroyed.
    const auto getShift = [this] {
        return viewport()->mapTo(&m_grid, QPoint()) - m_grid.viewport()->pos();
    };
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove: {
        const auto& mouse = *static_cast<QMouseEvent*>(event);
        QMouseEvent shifted(mouse.type(), mouse.position() + getShift(), mouse.globalPosition(),
                            mouse.button(), mouse.buttons(), mouse.modifiers());
        m_grid.viewportEvent(&shifted);
        return true;
    }
    case QEvent::ToolTip: {
        const auto& help = *static_cast<QHelpEvent*>(event);
        QHelpEvent shifted(help.type(), help.pos() + getShift(), help.globalPos());
        return m_grid.viewportEvent(&shifted);
    }
    default: return QHeaderView::viewportEvent(event);
    }
}

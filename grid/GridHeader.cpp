#include "grid/GridHeader.h"

#include "grid/GridWnd.h"

#include <QMouseEvent>
#include <QPainter>

CGridHeader::CGridHeader(Qt::Orientation orientation, CGridWnd& grid)
    : QHeaderView(orientation, &grid), m_grid(grid)
{
    constexpr int Least = 2; // a section that is dragged to less is hidden
    setMinimumSectionSize(Least);
    setHighlightSections(false);
    setSectionsClickable(false); // what a click does is told here
    setMouseTracking(true);
}

// ---- Places -------------------------------------------------------------------------------------

int CGridHeader::Along(const QPoint& point) const
{
    return orientation() == Qt::Horizontal ? point.x() : point.y();
}

void CGridHeader::Freeze(int count)
{
    m_frozen = count;
    viewport()->update();
}

int CGridHeader::GetFrozenLength() const
{
    const int last = std::min(m_frozen, count()) - 1;
    return last < 0 ? 0 : sectionPosition(last) + sectionSize(last);
}

int CGridHeader::FindSection(int at) const
{
    return logicalIndexAt(at < GetFrozenLength() ? at - offset() : at);
}

int CGridHeader::FindNearestSection(int at) const
{
    const int section = FindSection(std::max(at, 0));
    if (section >= 0)
        return section;
    int last = count() - 1;
    while (last > 0 && isSectionHidden(last))
        --last;
    return last;
}

int CGridHeader::GetPosition(int section) const
{
    return section < m_frozen ? sectionPosition(section) : sectionViewportPosition(section);
}

std::optional<int> CGridHeader::FindEdge(int at) const
{
    int section = FindSection(at);
    if (section < 0)
        section = FindNearestSection(at);
    if (section < 0)
        return {};
    const int grip = style()->pixelMetric(QStyle::PM_HeaderGripMargin, nullptr, this);
    const int start = GetPosition(section), end = start + sectionSize(section);
    if (at < start + grip) {
        do
            --section;
        while (section >= 0 && isSectionHidden(section));
    } else if (at <= end - grip || at > end + grip) {
        return {};
    }
    return section >= 0 && sectionResizeMode(section) == Interactive ? std::optional(section)
                                                                     : std::nullopt;
}

// ---- Drawing ------------------------------------------------------------------------------------

void CGridHeader::paintEvent(QPaintEvent* event)
{
    QHeaderView::paintEvent(event);
    const int frozen = std::min(m_frozen, count());
    if (!frozen || !offset())
        return;
    QPainter painter(viewport());
    for (int section = 0; section < frozen; ++section) {
        const int at = sectionPosition(section), size = sectionSize(section);
        if (!isSectionHidden(section))
            paintSection(&painter,
                         orientation() == Qt::Horizontal ? QRect(at, 0, size, height())
                                                         : QRect(0, at, width(), size),
                         section);
    }
}

// Headings of the selection, and of the current cell where the table marks it, are pressed in.
void CGridHeader::initStyleOptionForIndex(QStyleOptionHeader* option, int section) const
{
    QHeaderView::initStyleOptionForIndex(option, section);
    const bool ofCols = orientation() == Qt::Horizontal;
    const auto current = m_grid.GetCurrentCell();
    const CGridProperties& properties = m_grid.GetProperties();
    bool isMarked = current && (ofCols ? properties.markCurrentCol && current->col == section + 1
                                       : properties.markCurrentRow && current->row == section + 1);
    for (const QItemSelectionRange& range : m_grid.selectionModel()->selection())
        isMarked = isMarked || (ofCols ? section >= range.left() && section <= range.right()
                                       : section >= range.top() && section <= range.bottom());
    if (isMarked)
        option->state |= QStyle::State_On | QStyle::State_Sunken;
}

// ---- The mouse ----------------------------------------------------------------------------------

QMouseEvent CGridHeader::WhereToolkitHasIt(const QMouseEvent& event) const
{
    const QPointF by = orientation() == Qt::Horizontal ? QPointF(m_shift, 0) : QPointF(0, m_shift);
    return { event.type(),   event.position() + by, event.globalPosition(),
             event.button(), event.buttons(),       event.modifiers() };
}

// The run of whole rows or columns around it that are selected, but for the whole table.
std::optional<std::pair<int, int>> CGridHeader::FindSelectedSections(int section) const
{
    const bool ofCols = orientation() == Qt::Horizontal;
    for (const CGridCellRange& range : m_grid.GetSelectedRanges()) {
        const int first = ofCols ? range.left : range.top,
                  last = ofCols ? range.right : range.bottom;
        if (range.kind == (ofCols ? CGridCellRange::OfCols : CGridCellRange::OfRows) &&
            section + 1 >= first && section + 1 <= last)
            return std::pair(first, last);
    }
    return {};
}

void CGridHeader::mousePressEvent(QMouseEvent* event)
{
    const int at = Along(event->pos());
    if (m_grid.CancelDragging() || event->button() != Qt::LeftButton ||
        !m_grid.TransferCurrentCell())
        return;
    m_shift = at < GetFrozenLength() ? -offset() : 0;
    if (const auto edge = FindEdge(at)) {
        m_doing = Resizing;
        m_resized = *edge;
        m_sizeBefore = sectionSize(*edge);
        QMouseEvent shifted = WhereToolkitHasIt(*event);
        QHeaderView::mousePressEvent(&shifted);
        return;
    }
    const int section = FindSection(at);
    if (section < 0)
        return;
    const auto selected = FindSelectedSections(section);
    if (selected &&
        m_grid.StartMoving(orientation(), selected->first, selected->second, event->modifiers()))
        m_doing = Moving;
    else if (m_grid.StartSelectingHeading(orientation(), section, event->modifiers()))
        m_doing = Selecting;
}

void CGridHeader::mouseMoveEvent(QMouseEvent* event)
{
    if (m_doing == Moving || m_doing == Selecting) {
        m_grid.FollowMouse(m_grid.viewport()->mapFromGlobal(event->globalPosition().toPoint()));
        return;
    }
    if (m_doing == Nothing) // for the shape of the pointer
        m_shift = Along(event->pos()) < GetFrozenLength() ? -offset() : 0;
    QMouseEvent shifted = WhereToolkitHasIt(*event);
    QHeaderView::mouseMoveEvent(&shifted);
}

void CGridHeader::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton)
        return;
    const auto done = std::exchange(m_doing, Nothing);
    if (done == Resizing) {
        QMouseEvent shifted = WhereToolkitHasIt(*event);
        QHeaderView::mouseReleaseEvent(&shifted);
        FinishResizing();
    } else if (done != Nothing) {
        m_grid.StopFollowingMouse();
    }
}

bool CGridHeader::CancelResizing()
{
    if (m_doing != Resizing)
        return false;
    m_doing = Nothing;
    QMouseEvent release(QEvent::MouseButtonRelease, {}, mapToGlobal(QPointF()), Qt::LeftButton, {},
                        {});
    QHeaderView::mouseReleaseEvent(&release); // the toolkit would go on
    resizeSection(m_resized, m_sizeBefore);
    return true;
}

void CGridHeader::Hide(int section, bool hide)
{
    if (orientation() == Qt::Horizontal)
        m_grid.HideCols(section + 1, section + 1, hide);
    else
        m_grid.HideRows(section + 1, section + 1, hide);
}

// The others that are selected follow, and what has no size left is hidden.
void CGridHeader::FinishResizing()
{
    const int size = sectionSize(m_resized);
    if (size == m_sizeBefore)
        return;
    const auto selected =
        FindSelectedSections(m_resized).value_or(std::pair(m_resized + 1, m_resized + 1));
    for (int section = selected.first - 1; section < selected.second; ++section) {
        if (size > minimumSectionSize()) {
            resizeSection(section, size);
            continue;
        }
        if (section == m_resized) // it comes back as it was
            resizeSection(section, m_sizeBefore);
        Hide(section, true);
    }
}

bool CGridHeader::ShowHiddenAround(int section)
{
    int first = section, last = section;
    while (first > 0 && isSectionHidden(first - 1))
        --first;
    while (last + 1 < count() && isSectionHidden(last + 1))
        ++last;
    for (int i = first; i <= last; ++i)
        Hide(i, false);
    return first != last;
}

void CGridHeader::mouseDoubleClickEvent(QMouseEvent* event)
{
    const int at = Along(event->pos());
    if (event->button() != Qt::LeftButton || !m_grid.TransferCurrentCell())
        return;
    if (const auto edge = FindEdge(at)) {
        if (ShowHiddenAround(*edge))
            return;
        const auto fitted = FindSelectedSections(*edge).value_or(std::pair(*edge + 1, *edge + 1));
        for (int section = fitted.first - 1; section < fitted.second; ++section)
            orientation() == Qt::Horizontal ? m_grid.resizeColumnToContents(section)
                                            : m_grid.resizeRowToContents(section);
    } else if (FindSection(at) >= 0) {
        m_grid.SortByHeading(orientation(), FindSection(at) + 1);
    }
}

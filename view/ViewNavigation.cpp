#include "view/BVView.h"

#include "app/BVApp.h"
#include "app/MainFrame.h"
#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/layout/Page.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Conductor.h"
#include "engine/model/Song.h"
#include "engine/model/TrackMeasure.h"
#include "engine/model/TrackMeasureSlice.h"
#include "platform/ui/Dialog.h"
#include "platform/ui/MessageBox.h"

#include <QListWidget>
#include <QMenu>
#include <QMouseEvent>
#include <QScrollBar>
#include <QSpinBox>
#include <QWheelEvent>

#include <algorithm>

static constexpr int SmallestZoom = 12;
static constexpr int LargestZoom = 800;
static constexpr int WheelNotch = 120;
static constexpr int WheelTurnOfPage = 4 * WheelNotch; // at a page's edge

COMMAND_TABLE(CBVView, CView) = {
    { 33049, &CBVView::OnNextPage, &CBVView::OnUpdateNextPage },
    { 33050, &CBVView::OnPreviousPage, &CBVView::OnUpdatePreviousPage },
    { 32833, &CBVView::OnFirstPage, &CBVView::OnUpdateNeedsPages },
    { 34750, &CBVView::OnLastPage, &CBVView::OnUpdateNeedsPages },
    { 35246, &CBVView::OnGoToPageNumber, &CBVView::OnUpdateNeedsPages },
    { 35255, &CBVView::OnGoToMeasureNumber, &CBVView::OnUpdateNeedsPages },
    { 38004, &CBVView::OnGoToRehearsalMark, &CBVView::OnUpdateGoToRehearsalMark },
    { 43720, &CBVView::OnGoToMenu, &CBVView::OnUpdateNeedsPages },
    { 32773, &CBVView::OnPageView, &CBVView::OnUpdatePageView },
    { 32774, &CBVView::OnWindowView, &CBVView::OnUpdateWindowView },
    { 33878, &CBVView::OnTogglePageView, &CBVView::OnUpdatePageView },
    { 32778, &CBVView::OnZoomIn, &CBVView::OnUpdateZoomIn },
    { 32779, &CBVView::OnZoomOut, &CBVView::OnUpdateZoomOut },
    { 33876, &CBVView::OnNoZoom, &CBVView::OnUpdateNeedsPages },
    { 32780, &CBVView::OnZoomPercentage, &CBVView::OnUpdateNeedsPages },
    { 35364, &CBVView::OnViewMeasureRange, &CBVView::OnUpdateViewMeasureRange },
    { 42395, &CBVView::OnMeasureNumbers, &CBVView::OnUpdateNeedsPages },
    { 32816, &CBVView::OnShowObjects, &CBVView::OnUpdateShowObjects },
    { 35047, &CBVView::OnShowObjects, &CBVView::OnUpdateShowObjects },
    { 35362, &CBVView::OnShowObjects, &CBVView::OnUpdateShowObjects },
    { 42745, &CBVView::OnShowObjects, &CBVView::OnUpdateShowObjects },
    { 43049, &CBVView::OnShowObjects, &CBVView::OnUpdateShowObjects },
    { 42021, &CBVView::OnShowInstrumentNames, &CBVView::OnUpdateShowInstrumentNames },
    { 35000, &CBVView::OnHideEmptyStaves, &CBVView::OnUpdateHideEmptyStaves },
    { 35319, &CBVView::OnCollapseRests, &CBVView::OnUpdateCollapseRests },
    { 35365, &CBVView::OnFontSizeAndSpacing, &CBVView::OnUpdateNeedsPages },
    { { 43011, 43012 }, &CBVView::OnChangeFontSize, &CBVView::OnUpdateNeedsPages },
    { { 43018, 43021 }, &CBVView::OnChangeSpacing, &CBVView::OnUpdateNeedsPages },
    { 42831, &CBVView::OnSongTitle, &CBVView::OnUpdateNeedsPages },
    { { 42988, 42989 }, &CBVView::OnRefresh, &CBVView::OnUpdateNeedsPages },
    { { 57605, 57606 }, &CBVView::OnPageSetup, &CBVView::OnUpdateNeedsPages },
    { { 57607, 57608 }, &CBVView::OnPrint, &CBVView::OnUpdateNeedsPages },
    { 43046, &CBVView::OnPrintParts, &CBVView::OnUpdatePrintParts },
};

// -- What the commands look like --------------------------------------------------------------

void CBVView::OnUpdateNeedsPages(CCmdUI& ui) { ui.Enable(m_score && !GetApp()->IsPlaying()); }

void CBVView::OnUpdateNextPage(CCmdUI& ui)
{
    const NE::CPage* page = GetCurrentPage();
    ui.Enable(page && page->GetLastMeasureNumber() < m_score->GetLastMeasureNumber());
}

void CBVView::OnUpdatePreviousPage(CCmdUI& ui)
{
    const NE::CPage* page = GetCurrentPage();
    ui.Enable(page && page->GetIndex() > 0);
}

void CBVView::OnUpdatePageView(CCmdUI& ui)
{
    OnUpdateNeedsPages(ui);
    ui.SetCheck(m_pageView);
}

void CBVView::OnUpdateWindowView(CCmdUI& ui)
{
    OnUpdateNeedsPages(ui);
    ui.SetCheck(!m_pageView);
}

void CBVView::OnUpdateZoomIn(CCmdUI& ui) { ui.Enable(m_score && m_zoomPercent < LargestZoom); }

void CBVView::OnUpdateZoomOut(CCmdUI& ui) { ui.Enable(m_score && m_zoomPercent > SmallestZoom); }

// -- Pages ------------------------------------------------------------------------------------

bool CBVView::GoToPage(int index)
{
    if (!m_score)
        return false;
    // What is not laid out yet is, up to there.
    while (index >= m_score->GetPageCount() && m_score->ContinueLayout(50)) {
    }
    const NE::CPage* page = m_score->GetPage(std::min(index, m_score->GetPageCount() - 1));
    if (!page)
        return false;
    m_currentMeasure = page->GetFirstMeasureNumber();
    UpdateScrollBars();
    verticalScrollBar()->setValue(0);
    InvalidateScore();
    return true;
}

void CBVView::TurnPage(int step, PagePart part)
{
    const NE::CPage* page = GetCurrentPage();
    if (!page || page->GetIndex() + step < 0 ||
        (step > 0 && page->GetLastMeasureNumber() >= m_score->GetLastMeasureNumber()))
        return;
    const int x = horizontalScrollBar()->value();
    if (!GoToPage(page->GetIndex() + step))
        return;
    horizontalScrollBar()->setValue(x);
    if (part == Bottom)
        verticalScrollBar()->setValue(verticalScrollBar()->maximum());
}

// Page Up and Page Down: through the page, then on to the next.
void CBVView::PageScroll(int step)
{
    QScrollBar& bar = *verticalScrollBar();
    const int before = bar.value();
    bar.setValue(before + step * bar.pageStep() * 9 / 10);
    if (bar.value() == before)
        TurnPage(step, step > 0 ? Top : Bottom);
}

void CBVView::OnLastPage()
{
    if (!m_score)
        return;
    CWaitCursor wait;
    m_score->LayOutAll();
    GoToPage(m_score->GetPageCount() - 1);
}

void CBVView::GoToMeasure(int measure)
{
    if (!m_score)
        return;
    measure =
        std::clamp(measure, m_score->GetFirstMeasureNumber(), m_score->GetLastMeasureNumber());
    m_score->LayOutTo(measure);
    m_currentMeasure = measure;
    UpdateScrollBars();
    ScrollToMeasure(measure);
    InvalidateScore();
}

// The measure's system to the top of the window, unless it is the page's first.
void CBVView::ScrollToMeasure(int measure)
{
    const NE::CSystem* system = m_score->FindSystemOfMeasure(measure);
    const NE::CPage* page = GetCurrentPage();
    if (!system || !page)
        return;
    const auto dc = CreateNotateDC(nullptr);
    const bool first = page->GetFirstSystem() == system;
    const int top = page->frame.top + system->GetOffset().y - 2 * 64;
    verticalScrollBar()->setValue(first ? 0 : dc->ToPixelsY(top));
}

static constexpr int PointOutTimer = 104;

void CBVView::PointOut(int measure)
{
    constexpr int Milliseconds = 1500;
    GoToMeasure(measure);
    m_pointedOut = measure;
    SetTimer(PointOutTimer, Milliseconds);
}

void CBVView::OnTimer(int id)
{
    if (id != PointOutTimer)
        return CView::OnTimer(id);
    KillTimer(id);
    m_pointedOut = -1;
    viewport()->update();
}

int CBVView::GetCentreMeasure() const
{
    const NE::CPage* page = GetCurrentPage();
    if (!page)
        return -1;
    const int y = ToPage({ 0, m_laidOutSize.height() / 2 }).y - page->frame.top;
    int measure = page->GetFirstMeasureNumber();
    for (const auto& system : page->GetSystems()) {
        if (system->GetOffset().y <= y)
            measure = system->GetFirstMeasureNumber();
    }
    return measure;
}

void CBVView::OnGoToPageNumber()
{
    const auto [page, count, first] = GetPageAndLayoutState();
    CDialog dialog(2301);
    if (count > 0)
        dialog.Item<QSpinBox>(1)->setRange(first, first + count - 1);
    dialog.SetNumber(1, first + std::max(page, 0));
    if (dialog.DoModal() == IDOK)
        GoToPage(std::max(dialog.GetNumber(1) - first, 0));
}

void CBVView::OnGoToMeasureNumber()
{
    const int first = GetSong()->GetFirstMeasureNumber();
    const auto range = m_score->GetMeasureNumberRange();
    CDialog dialog(2302);
    dialog.Item<QSpinBox>(1)->setRange(range.first, range.last);
    dialog.SetNumber(1, first + m_currentMeasure);
    if (dialog.DoModal() == IDOK)
        PointOut(dialog.GetNumber(1) - first);
}

struct CMarkedMeasure
{
    std::string text;
    int measure;
};

static std::vector<CMarkedMeasure> FindRehearsalMarks(const NE::CSong& song)
{
    std::vector<CMarkedMeasure> marks;
    const NE::CConductor& conductor = *song.GetConductor();
    for (int i = 0; i < conductor.GetMeasureCount(); ++i) {
        const NE::CTrackMeasure* measure = conductor.FindTrackMeasure(i);
        for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
             slice = slice->GetNext()) {
            if (const auto* mark = slice->GetRehearsalMark(nullptr, false))
                marks.push_back({ mark->GetText(), i });
        }
    }
    return marks;
}

void CBVView::OnGoToRehearsalMark()
{
    const auto marks = FindRehearsalMarks(*GetSong());
    CDialog dialog(2308);
    auto* list = dialog.Item<QListWidget>(1);
    for (const CMarkedMeasure& mark : marks) {
        const int number = GetSong()->GetFirstMeasureNumber() + mark.measure;
        list->addItem(
            QString("%1   (measure %2)").arg(QString::fromStdString(mark.text)).arg(number));
    }
    list->setCurrentRow(0);
    QObject::connect(list, &QListWidget::itemActivated, &dialog, &CDialog::OnOK);
    if (dialog.DoModal() == IDOK && list->currentRow() >= 0)
        PointOut(marks[list->currentRow()].measure);
}

void CBVView::OnUpdateGoToRehearsalMark(CCmdUI& ui)
{
    ui.Enable(m_score && !FindRehearsalMarks(*GetSong()).empty());
}

void CBVView::OnGoToMenu()
{
    QMenu* menu = GetApp()->GetMainFrame()->LoadMenu(507);
    QObject::connect(menu, &QMenu::aboutToHide, menu, &QObject::deleteLater);
    menu->popup(mapToGlobal(QPoint(width() / 3, height() / 3)));
}

// -- Kind of view and zoom --------------------------------------------------------------------

void CBVView::SetPageView(bool pageView)
{
    if (m_pageView == pageView)
        return;
    m_pageView = pageView;
    ReLayOutPages();
    GoToMeasure(m_currentMeasure);
}

void CBVView::SetZoom(int percent)
{
    const QSize window = GetViewportSize();
    SetZoom(percent, QPoint(window.width() / 2, window.height() / 2));
}

void CBVView::SetZoom(int percent, QPoint around)
{
    if (!m_score)
        return;
    const int centre = GetCentreMeasure();
    const CPoint kept = ToPage(around);
    // In and out again comes back to full size.
    m_zoomPercent = std::abs(percent - 100) < 2 ? 100 : std::clamp(percent, 10, 1000);
    if (m_pageView) {
        UpdateScrollBars();
        const auto dc = CreateNotateDC(nullptr);
        const QPoint now = GetPageOrigin() + QPoint(dc->ToPixelsX(kept.x), dc->ToPixelsY(kept.y));
        horizontalScrollBar()->setValue(horizontalScrollBar()->value() + now.x() - around.x());
        verticalScrollBar()->setValue(verticalScrollBar()->value() + now.y() - around.y());
    } else {
        ReLayOutPages();
        if (centre >= 0)
            GoToMeasure(centre);
    }
    ShowStatus("Zoom " + std::to_string(m_zoomPercent) + " %");
    InvalidateScore();
    setFocus();
}

void CBVView::OnZoomPercentage()
{
    CDialog dialog(2303);
    dialog.SetNumber(1, m_zoomPercent);
    if (dialog.DoModal() == IDOK)
        SetZoom(dialog.GetNumber(1));
}

// -- Scrolling --------------------------------------------------------------------------------

void CBVView::UpdateScrollBars()
{
    if (!m_score)
        return;
    const QSize page = GetScrolledSize();
    const QSize window = GetViewportSize();
    const auto set = [](QScrollBar& bar, int extent, int visible, int stepsOfPage) {
        bar.setRange(0, std::max(extent - visible, 0));
        bar.setPageStep(visible);
        bar.setSingleStep(std::max(visible / stepsOfPage, 6));
    };
    set(*horizontalScrollBar(), page.width(), window.width(), 10);
    set(*verticalScrollBar(), page.height(), window.height(), 10);
}

void CBVView::scrollContentsBy(int, int) { viewport()->update(); }

// Keys that are pressed while a letter is held down.
static constexpr struct
{
    char letter;
    int key;
    unsigned command;
} LetterKeys[] = {
    { 'Z', VK_DOWN, 32778 }, { 'Z', VK_UP, 32779 },    { 'Z', VK_RETURN, 33876 },
    { 'F', VK_UP, 43012 },   { 'F', VK_DOWN, 43011 },  { 'H', VK_UP, 43018 },
    { 'H', VK_DOWN, 43019 }, { 'H', VK_RIGHT, 43020 }, { 'H', VK_LEFT, 43021 },
};

bool CBVView::OnKeyDown(const CKeyMessage& message)
{
    const auto scroll = [](QScrollBar* bar, QAbstractSlider::SliderAction action) {
        bar->triggerAction(action);
        return true;
    };
    for (const auto& [letter, key, command] : LetterKeys) {
        if (message.key == key && IsKeyDown(letter))
            return SendCommand(command);
    }
    switch (message.key) {
    case VK_NEXT: message.shift ? OnNextPage() : PageScroll(1); return true;
    case VK_PRIOR: message.shift ? OnPreviousPage() : PageScroll(-1); return true;
    case VK_LEFT: return scroll(horizontalScrollBar(), QAbstractSlider::SliderSingleStepSub);
    case VK_RIGHT: return scroll(horizontalScrollBar(), QAbstractSlider::SliderSingleStepAdd);
    case VK_UP: return scroll(verticalScrollBar(), QAbstractSlider::SliderSingleStepSub);
    case VK_DOWN: return scroll(verticalScrollBar(), QAbstractSlider::SliderSingleStepAdd);
    }
    return CView::OnKeyDown(message);
}

// At the edge of a page the wheel turns it, after a little resistance. With Ctrl it zooms.
void CBVView::wheelEvent(QWheelEvent* event)
{
    if (event->modifiers() & Qt::ControlModifier) {
        const QPoint mouse = (event->position() * devicePixelRatioF()).toPoint();
        const int up = event->angleDelta().y();
        if (up)
            SetZoom(up > 0 ? m_zoomPercent * 5 / 4 : m_zoomPercent * 8 / 10, mouse);
        event->accept();
        return;
    }
    const int before = verticalScrollBar()->value();
    QAbstractScrollArea::wheelEvent(event);
    const int delta = event->angleDelta().y();
    if (verticalScrollBar()->value() != before || delta == 0) {
        m_wheel = 0;
        return;
    }
    m_wheel = m_wheel * delta < 0 ? delta : m_wheel + delta;
    if (std::abs(m_wheel) < WheelTurnOfPage)
        return;
    TurnPage(m_wheel < 0 ? 1 : -1, m_wheel < 0 ? Top : Bottom);
    m_wheel = 0;
}

void CBVView::mouseMoveEvent(QMouseEvent* event)
{
    m_mouse = (event->position() * devicePixelRatioF()).toPoint();
}

void CBVView::leaveEvent(QEvent*) { m_mouse = { -1, -1 }; }

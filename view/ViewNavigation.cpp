#include "view/BVView.h"

#include "engine/layout/Page.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/marks/PageText.h"
#include "platform/ui/WinApp.h"
#include "settings/Settings.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/ToolMgr.h"
#include "view/Program.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"
#include "view/player/Player.h"

#include <QMenu>
#include <QMouseEvent>
#include <QScrollBar>
#include <QWheelEvent>

#include <algorithm>
#include <climits>

static constexpr int WheelNotch = 120;
static constexpr int WheelTurnOfPage = 4 * WheelNotch; // at a page's edge

// -- The page that is shown -------------------------------------------------------------------

NE::CPage* CBVView::GetCurrentPage() const
{
    return m_score ? m_score->FindPageOfMeasure(GetCurrentMeasure()) : nullptr;
}

void CBVView::SetCurrentMeasure(int measure)
{
    m_place.Set(*GetSong()->GetConductor(), NE::CLocation(measure));
}

// A third of the system is enough, or of the window if that is lower.
bool CBVView::IsInSight(const NE::CSystem& system) const
{
    const auto [top, bottom] = GetEdgesInWindow(system);
    const int height = GetViewportSize().height();
    return 3 * (std::min(bottom, height) - std::max(top, 0)) >= std::min(bottom - top, height);
}

bool CBVView::IsPlaceInSight() const
{
    const NE::CSystem* system = m_score->FindSystemOfMeasure(GetCurrentMeasure());
    return system && IsInSight(*system);
}

void CBVView::StayWhereScrolled()
{
    const NE::CPage* page = GetCurrentPage();
    if (!page || IsPlaceInSight())
        return;
    for (const auto& system : page->GetSystems())
        if (IsInSight(*system))
            return SetCurrentMeasure(system->GetFirstMeasureNumber());
}

void CBVView::ScrollToPlace()
{
    const NE::CPage* page = GetCurrentPage();
    const bool beginsAnew = page && page->GetFirstMeasureNumber() != m_lastPage.from;
    if (!beginsAnew && IsPlaceInSight())
        return;
    ScrollToMeasure(GetCurrentMeasure());
    ScrollToSelection(); // it may be on a lower staff
}

bool CBVView::IsOnPage(int first, int last) const
{
    const NE::CPage* page = GetCurrentPage();
    return page && first <= page->GetLastMeasureNumber() && last >= page->GetFirstMeasureNumber();
}

void CBVView::ShowMeasures(int first, int last)
{
    if (!IsOnPage(first, last))
        GoToMeasure(first);
}

void CBVView::ShowSelection()
{
    const auto selected = m_score->GetSelection().Collect<NE::CNotation>();
    if (selected.empty() || GetProgram()->IsPlaying())
        return;
    int first = INT_MAX, last = 0;
    for (const NE::CNotation* object : selected) {
        if (object->IsKindOf(NE::CPageText::Class))
            return ScrollToSelection(); // it may stand on all pages
        first = std::min(first, object->GetMeasureNumber());
        last = std::max({ last, object->GetMeasureNumber(), object->GetEndMeasureNumber() });
    }
    ShowMeasures(first, last);
    ScrollToSelection();
}

void CBVView::ScrollToSelection()
{
    const NE::CPage* page = GetCurrentPage();
    if (!page || GetProgram()->IsPlaying())
        return;
    std::optional<QRect> first;
    for (const NE::CNotation* object : m_score->GetSelection().Collect<NE::CNotation>()) {
        if (object->GetPage() != page)
            continue;
        const QRect rect = GetRectInWindow(*object);
        if (rect.intersects(viewport()->rect()))
            return;
        first = first.value_or(rect);
    }
    if (first)
        BringIntoView(*first);
}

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
    SetCurrentMeasure(page->GetFirstMeasureNumber());
    UpdateScrollBars();
    horizontalScrollBar()->setValue(0);
    verticalScrollBar()->setValue(0);
    if (const NE::CSystem* first = page->GetFirstSystem())
        KeepStaffAtHeight(*first, m_anchor);
    InvalidateScore();
    return true;
}

bool CBVView::CanTurnPage(int step) const
{
    const NE::CPage* page = GetCurrentPage();
    return page && (step < 0 ? page->GetIndex() > 0
                             : page->GetLastMeasureNumber() < m_score->GetLastMeasureNumber());
}

void CBVView::TurnPage(int step, PagePart part)
{
    if (!CanTurnPage(step))
        return;
    GetProgram()->GetMainWindow()->GetToolMgr().GetCurrentTool().FinishTyping(); // on its page
    PauseFollowingPlayback();
    const int x = horizontalScrollBar()->value();
    const KeptStaff staff = FindWorkedOnStaff();
    // By its measures, because a preview has the number of the page that was here before the last change.
    const NE::CPage& shown = *GetCurrentPage();
    const int next =
        step > 0 ? shown.GetLastMeasureNumber() + 1 : shown.GetFirstMeasureNumber() - 1;
    m_score->LayOutTo(next);
    const NE::CPage* page = m_score->FindPageOfMeasure(next);
    if (!page || !GoToPage(page->GetIndex()))
        return;
    horizontalScrollBar()->setValue(x);
    const NE::CSystem* first = GetCurrentPage()->GetFirstSystem();
    const bool isAnchored = first && FindShownStaff(*first, m_anchor.track);
    if (part == Bottom && (!isAnchored || GetCurrentPage()->GetSystems().size() > 1))
        verticalScrollBar()->setValue(verticalScrollBar()->maximum());
    else if (part == SameStaff && first && !isAnchored && !FitsWindow(*first))
        KeepStaffAtHeight(*first, staff);
}

// Page Up and Page Down: through the page, then on to the next. Who works on a staff, or keeps one of
// a single system in sight, goes on with the same staff on the next page.
void CBVView::PageScroll(int step)
{
    const NE::CPage* page = GetCurrentPage();
    const NE::CSystem* first = page ? page->GetFirstSystem() : nullptr;
    const bool keepsStaff = first && page->GetSystems().size() == 1 && !FitsWindow(*first) &&
                            FindShownStaff(*first, m_anchor.track);
    if (CanTurnPage(step) && (keepsStaff || FindWorkedOnTrack()))
        return TurnPage(step);
    QScrollBar& bar = *verticalScrollBar();
    const int before = bar.value();
    bar.setValue(before + step * bar.pageStep() * 9 / 10);
    if (bar.value() == before && !IsWithinScrollPause())
        TurnPage(step, step > 0 ? Top : Bottom);
}

// -- The staff that stays in sight ------------------------------------------------------------

const NE::CStaff* CBVView::FindShownStaff(const NE::CSystem& system, const NE::CTrack* track)
{
    const NE::CStaff* staff = track ? system.FindStaff(track) : nullptr;
    return staff && !staff->IsHidden() ? staff : nullptr;
}

std::pair<int, int> CBVView::GetLinesInWindow(const NE::CStaff& staff) const
{
    const auto dc = CreateNotateDC(nullptr);
    const int top = staff.GetParentSystem().GetAbsolutePosition().y + staff.GetTop();
    const int height = staff.GetBottom(*dc) - staff.GetTop();
    const int origin = GetPageOrigin().y();
    return { dc->ToPixelsY(top) + origin, dc->ToPixelsY(top + height) + origin };
}

std::pair<int, int> CBVView::GetEdgesInWindow(const NE::CSystem& system) const
{
    const auto dc = CreateNotateDC(nullptr);
    const CRect rect = system.GetAbsoluteRect(*dc);
    const int origin = GetPageOrigin().y();
    return { dc->ToPixelsY(rect.top) + origin, dc->ToPixelsY(rect.bottom) + origin };
}

bool CBVView::FitsWindow(const NE::CSystem& system) const
{
    const auto [top, bottom] = GetEdgesInWindow(system);
    return bottom - top <= GetViewportSize().height();
}

const NE::CTrack* CBVView::FindWorkedOnTrack() const
{
    for (const NE::CNotation* object : m_score->GetSelection().Collect<NE::CNotation>()) {
        if (object->GetTrack())
            return object->GetTrack();
    }
    return m_region.Get().firstTrack;
}

CBVView::KeptStaff CBVView::FindWorkedOnStaff() const
{
    const NE::CTrack* track = FindWorkedOnTrack();
    const NE::CPage* page = GetCurrentPage();
    const NE::CSystem* first = page ? page->GetFirstSystem() : nullptr;
    const NE::CStaff* staff = first ? FindShownStaff(*first, track) : nullptr;
    return staff ? KeptStaff{ track, GetLinesInWindow(*staff).first } : KeptStaff();
}

bool CBVView::KeepStaffAtHeight(const NE::CSystem& system, const KeptStaff& kept)
{
    const NE::CStaff* staff = FindShownStaff(system, kept.track);
    if (!staff)
        return false;
    const auto [top, bottom] = GetLinesInWindow(*staff);
    const int lowest = std::max(GetViewportSize().height() - (bottom - top), 0);
    verticalScrollBar()->setValue(verticalScrollBar()->value() + top - std::min(kept.top, lowest));
    return true;
}

void CBVView::GoToLastPage()
{
    if (!m_score)
        return;
    CWaitCursor wait;
    m_score->LayOutAll();
    if (!GoToPage(m_score->GetPageCount() - 1))
        return;
    const int last = m_score->GetLastMeasureNumber();
    const NE::CMeterDef& meter = GetSong()->GetConductor()->GetMeter(last);
    PlayFromHere(
        NE::CLocation(last, std::max(meter.GetMeasureLength() - meter.GetBeatUnitLength(), 0)));
}

void CBVView::GoToMeasure(int measure)
{
    if (!m_score)
        return;
    measure =
        std::clamp(measure, m_score->GetFirstMeasureNumber(), m_score->GetLastMeasureNumber());
    if (!m_score->FindPageOfMeasure(measure)) // nor a preview of it
        m_score->LayOutTo(measure);
    SetCurrentMeasure(measure);
    UpdateScrollBars();
    ScrollToMeasure(measure);
    InvalidateScore();
}

// The measure's system, with the notes high above it, to the top of the window, unless it is the page's
// first. Sideways as little as is needed.
void CBVView::ScrollToMeasure(int measure)
{
    const NE::CSystem* system = m_score->FindSystemOfMeasure(measure);
    const NE::CPage* page = GetCurrentPage();
    if (!system || !page)
        return;
    const auto dc = CreateNotateDC(nullptr);
    const bool first = page->GetFirstSystem() == system;
    const int aboveStaff = page->frame.top + system->GetOffset().y - 2 * 64;
    const int top = std::min(aboveStaff, system->GetAbsoluteRect(*dc).top);
    verticalScrollBar()->setValue(first ? 0 : dc->ToPixelsY(top));
    if (first || !FitsWindow(*system))
        KeepStaffAtHeight(*system, m_anchor);
    const auto toPixel = [&](const NE::CLocation& place) {
        const int x = system->GetAbsolutePosition().x + system->LocationToX(*dc, place);
        return GetPageOrigin().x() + dc->ToPixelsX(x);
    };
    const int from = toPixel(NE::CLocation(measure));
    const int to = toPixel(NE::CLocation(measure, NE::SliceMeasureEnd));
    const int width = GetViewportSize().width(), scrolled = horizontalScrollBar()->value();
    if (from < 0 || to > width)
        horizontalScrollBar()->setValue(to + scrolled < width ? 0 : from + scrolled - width / 5);
}

void CBVView::GoToLocation(const NE::CLocation& place)
{
    GoToMeasure(place.measure);
    PlayFromHere(place);
}

// -- Kind of view and zoom --------------------------------------------------------------------

static int Larger(int zoom) { return zoom * 5 / 4; }

// Rounded up, so that it takes Larger back.
static int Smaller(int zoom) { return (zoom * 8 + 9) / 10; }

void CBVView::SetPageView(bool pageView)
{
    if (m_pageView == pageView)
        return;
    StayWhereScrolled();
    m_pageView = pageView;
    ReLayOutView();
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
    const CPoint kept = ToPage(around);
    // In and out again comes back to full size.
    m_zoomPercent = std::abs(percent - 100) < 2 ? 100 : Setting::ZoomPercentage.Clamp(percent);
    if (m_pageView) {
        UpdateScrollBars();
        const auto dc = CreateNotateDC(nullptr);
        const QPoint now = GetPageOrigin() + QPoint(dc->ToPixelsX(kept.x), dc->ToPixelsY(kept.y));
        horizontalScrollBar()->setValue(horizontalScrollBar()->value() + now.x() - around.x());
        verticalScrollBar()->setValue(verticalScrollBar()->value() + now.y() - around.y());
    } else {
        ReLayOutView();
    }
    ShowStatus("Zoom " + std::to_string(m_zoomPercent) + " %");
    InvalidateScore();
    setFocus();
}

void CBVView::SetRulerSpacing(int pixels)
{
    m_rulerSpacing = Setting::MinPixelsPerRulerMark.Clamp(pixels);
    ReLayOutView();
    setFocus();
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
    m_followedSystem = -1; // what is played may have left the window
}

void CBVView::scrollContentsBy(int, int) { viewport()->update(); }

bool CBVView::IsWithinScrollPause() const
{
    constexpr int Milliseconds = 500;
    return m_lastScrollStep.isValid() && !m_lastScrollStep.hasExpired(Milliseconds);
}

// Ctrl and an arrow, or a click on the bar: past the page's edge it leads on to the next page.
void CBVView::OnScrollStep(int action)
{
    using Bar = QAbstractSlider;
    const bool byLine = action == Bar::SliderSingleStepAdd || action == Bar::SliderSingleStepSub;
    if (!byLine && action != Bar::SliderPageStepAdd && action != Bar::SliderPageStepSub)
        return;
    const int step =
        action == Bar::SliderSingleStepAdd || action == Bar::SliderPageStepAdd ? 1 : -1;
    const QScrollBar& bar = *verticalScrollBar();
    const bool isAtEdge = bar.value() == (step > 0 ? bar.maximum() : bar.minimum());
    if (byLine && isAtEdge && IsWithinScrollPause())
        return;
    if (byLine)
        m_lastScrollStep.start();
    if (isAtEdge)
        TurnPage(step, step > 0 ? Top : Bottom);
}

bool CBVView::OnKeyDown(const CKeyMessage& message)
{
    if (CWinApp::Get()->IsBusy()) {
        if (message.key == VK_ESCAPE)
            CancelDrag();
        return true;
    }
    if (GetProgram()->GetMainWindow()->OnViewKeyDown(message))
        return true;
    const auto scroll = [&](QScrollBar* bar, int step) {
        if (message.control)
            bar->triggerAction(step > 0 ? QAbstractSlider::SliderSingleStepAdd
                                        : QAbstractSlider::SliderSingleStepSub);
        else
            bar->setValue(bar->value() + step * bar->singleStep());
        return true;
    };
    switch (message.key) {
    case VK_NEXT:
    case VK_PRIOR: {
        const int step = message.key == VK_NEXT ? 1 : -1;
        if (!IsKeyDown('P'))
            message.shift ? TurnPage(step) : PageScroll(step);
        return true;
    }
    case VK_LEFT: return scroll(horizontalScrollBar(), -1);
    case VK_RIGHT: return scroll(horizontalScrollBar(), 1);
    case VK_UP: return scroll(verticalScrollBar(), -1);
    case VK_DOWN: return scroll(verticalScrollBar(), 1);
    }
    return CView::OnKeyDown(message);
}

bool CBVView::OnChar(const CKeyMessage& message)
{
    return GetProgram()->GetMainWindow()->OnViewChar(message) || CView::OnChar(message);
}

void CBVView::keyReleaseEvent(QKeyEvent* event)
{
    if (!event->isAutoRepeat())
        GetProgram()->GetMainWindow()->OnViewKeyUp();
}

// At the edge of a page the wheel turns it, after a little resistance. With Ctrl it zooms.
void CBVView::wheelEvent(QWheelEvent* event)
{
    if (m_drag.IsActive())
        return;
    if (event->modifiers() & Qt::ControlModifier) {
        const QPoint mouse = (event->position() * devicePixelRatioF()).toPoint();
        const int up = event->angleDelta().y();
        if (up)
            SetZoom(up > 0 ? Larger(m_zoomPercent) : Smaller(m_zoomPercent), mouse);
        event->accept();
        return;
    }
    const int delta = event->angleDelta().y();
    if (std::abs(event->angleDelta().x()) >= std::abs(delta))
        return QAbstractScrollArea::wheelEvent(event);
    QScrollBar& bar = *verticalScrollBar();
    if (bar.value() != (delta < 0 ? bar.maximum() : bar.minimum())) {
        constexpr int FourSpaces = 4 * 64;
        const int notch =
            std::min(CreateNotateDC(nullptr)->ToPixelsY(FourSpaces), bar.pageStep() / 4);
        const int pixels = std::max(std::abs(delta) * notch / WheelNotch, 1); // a touch pad's too
        bar.setValue(bar.value() + (delta < 0 ? pixels : -pixels));
        m_wheel = 0;
        return;
    }
    m_wheel = m_wheel * delta < 0 ? delta : m_wheel + delta;
    if (std::abs(m_wheel) < WheelTurnOfPage)
        return;
    if (!IsWithinScrollPause())
        TurnPage(m_wheel < 0 ? 1 : -1, m_wheel < 0 ? Top : Bottom);
    m_wheel = 0;
}

// -- Commands ---------------------------------------------------------------------------------

static void GoToFirstPage(CBVView& view)
{
    view.GoToPage(0);
    const NE::CLocation start(view.GetScore()->GetFirstMeasureNumber());
    if (GetProgram()->GetPlayerView() == &view)
        GetProgram()->GetPlayer().MoveTo(view, start);
    else
        view.SetPlaybackPosition(start);
}

// The page texts and the layout handles that were worked on belong to the pages that go.
static void SwitchView(CBVView& view, bool pageView)
{
    CPaletteMgr& palettes = GetProgram()->GetMainWindow()->GetPaletteMgr();
    const Palette shown = palettes.GetCurrentPalette();
    if (shown == Palette::PageTexts || shown == Palette::PageLayout) {
        view.DeselectAll();
        GetProgram()->GetMainWindow()->GetMouseModeMgr().SetMode(CMouseModeMgr::Select);
        palettes.SwitchToPalette(Palette::Main);
    }
    view.SetPageView(pageView);
}

static void AskForPage(CBVView& view)
{
    constexpr int Highest = 9999; // a number past the end leads to the last page
    const auto [page, count, first] = view.GetPageAndLayoutState();
    int number = first + std::max(page, 0);
    CForm form("Go to Page");
    form.Number("Page number", number, { double(first), double(first + Highest) });
    if (form.Ask() && view.GoToPage(number - first))
        view.PlayFromHere(NE::CLocation(view.GetCurrentMeasure()));
}

static void AskForMeasure(CBVView& view)
{
    int measure = view.GetCurrentMeasure();
    CSongForm form(*view.GetSong(), "Go to Measure");
    form.Measure("Measure number", measure);
    if (form.Ask())
        view.GoToLocation(NE::CLocation(measure));
}

static void AskForRehearsalMark(CBVView& view)
{
    const auto marks = FindRehearsalMarks(*view.GetSong());
    const int first = view.GetSong()->GetFirstMeasureNumber();
    CForm::Texts texts;
    for (const CMarkPlace& mark : marks)
        texts.push_back(mark.name + "   (measure " + std::to_string(first + mark.place.measure) +
                        ")");
    int chosen = 0;
    CForm form("Go to Rehearsal Mark");
    form.List("", chosen, texts);
    if (form.Ask() && !marks.empty())
        view.GoToLocation(marks[std::size_t(chosen)].place);
}

static void ShowGoToMenu(CBVView& view)
{
    QMenu* menu = GetProgram()->GetMainWindow()->LoadMenu(507);
    QObject::connect(menu, &QMenu::aboutToHide, menu, &QObject::deleteLater);
    menu->popup(view.mapToGlobal(QPoint(view.width() / 3, view.height() / 3)));
}

static void AskForZoom(CBVView& view)
{
    int percent = view.GetZoom();
    CForm form("Zoom");
    const CIntSetting& usual = Setting::ZoomPercentage;
    form.Number("Zoom percentage", percent, { double(usual.least), double(usual.greatest), "%" });
    if (!form.Ask())
        return;
    view.SetZoom(percent);
    usual.Set(percent);
}

template <int Step>
static void StepRulerSpacing(CBVView& view)
{
    view.SetRulerSpacing(Step ? view.GetRulerSpacing() + Step : 0);
    ShowStatus("Stretch set to minimum of " + std::to_string(view.GetRulerSpacing()) +
               " pixels per ruler mark");
}

static void AskForRulerSpacing(CBVView& view)
{
    int pixels = view.GetRulerSpacing();
    CForm form("Specify spacing between ruler marks");
    const CIntSetting& usual = Setting::MinPixelsPerRulerMark;
    form.Number("From one quarter note to the next", pixels,
                { double(usual.least), double(usual.greatest), "pixels at least" });
    form.Note([] { return std::string("The ruler shows together with the piano roll."); });
    if (!form.Ask())
        return;
    view.SetRulerSpacing(pixels);
    usual.Set(pixels);
}

static bool ShowsWindow(CBVView& view) { return !view.IsPageView(); }
static bool HasRulerSpacing(CBVView& view)
{
    return ShowsWindow(view) && view.GetRulerSpacing() > 0;
}

static const CCommands commands = {
    { .name = "NextPage",
      .text = "&Next page",
      .gesture = "Page Down",
      .status = "Turn to the next page",
      .run = AlsoWhilePlaying([](CBVView& view) { view.TurnPage(1); }),
      .enabled = [](CBVView& view) { return view.CanTurnPage(1); } },
    { .name = "PreviousPage",
      .text = "&Previous page",
      .gesture = "Page Up",
      .status = "Turn to the previous page",
      .run = AlsoWhilePlaying([](CBVView& view) { view.TurnPage(-1); }),
      .enabled = [](CBVView& view) { return view.CanTurnPage(-1); } },
    { .name = "FirstPage",
      .text = "&First page",
      .keys = "Ctrl+Home",
      .status = "Turn to the first page",
      .run = AlsoWhilePlaying(GoToFirstPage) },
    { .name = "LastPage",
      .text = "&Last page",
      .keys = "Ctrl+End",
      .status = "Turn to the last page",
      .run = AlsoWhilePlaying(&CBVView::GoToLastPage) },
    { .name = "GoToPageNumber",
      .text = "Go to pa&ge number...",
      .letters = "qgp",
      .status = "Turn to the page of that number",
      .run = AlsoWhilePlaying(AskForPage) },
    { .name = "GoToMeasureNumber",
      .text = "Go to &measure number...",
      .letters = "qgm",
      .status = "Show the measure of that number",
      .run = AlsoWhilePlaying(AskForMeasure) },
    { .name = "GoToRehearsalMark",
      .text = "Go to &rehearsal mark...",
      .letters = "qgr",
      .status = "Show a rehearsal mark",
      .run = AlsoWhilePlaying(AskForRehearsalMark),
      .enabled = [](CBVView& view) { return !FindRehearsalMarks(*view.GetSong()).empty(); } },
    { .name = "ShowGoToMenu",
      .text = "&Go to...",
      .keys = "Ctrl+G",
      .run = AlsoWhilePlaying(ShowGoToMenu) },

    { .name = "PageView",
      .text = "&Page view",
      .letters = "qpv",
      .status = "Show the sheets as they are printed",
      .run = [](CBVView& view) { SwitchView(view, true); },
      .checked = &CBVView::IsPageView },
    { .name = "WindowView",
      .text = "&Window view",
      .letters = "qwv",
      .status = "Fit the music into the window",
      .run = [](CBVView& view) { SwitchView(view, false); },
      .checked = [](CBVView& view) { return !view.IsPageView(); } },
    { .name = "TogglePageView",
      .text = "Page View",
      .run = [](CBVView& view) { SwitchView(view, !view.IsPageView()); },
      .checked = &CBVView::IsPageView },

    { .name = "ZoomIn",
      .text = "Zoom &in",
      .keys = "z+Down",
      .picture = "o14,12,8,2 -20,18,28,26,3 -10,12,18,12,2 -14,8,14,16,2",
      .status = "Show the music larger (also Ctrl and the mouse wheel)",
      .whileTyping = true,
      .run = AlsoWhilePlaying([](CBVView& view) { view.SetZoom(Larger(view.GetZoom())); }),
      .enabled = [](CBVView& view) { return view.GetZoom() < CBVView::LargestZoom; } },
    { .name = "ZoomOut",
      .text = "Zoom &out",
      .keys = "z+Up",
      .picture = "o14,12,8,2 -20,18,28,26,3 -10,12,18,12,2",
      .status = "Show the music smaller (also Ctrl and the mouse wheel)",
      .whileTyping = true,
      .run = AlsoWhilePlaying([](CBVView& view) { view.SetZoom(Smaller(view.GetZoom())); }),
      .enabled = [](CBVView& view) { return view.GetZoom() > CBVView::SmallestZoom; } },
    { .name = "NoZoom",
      .text = "&No zoom",
      .keys = "z+Enter",
      .status = "Show the music as large as it is printed",
      .whileTyping = true,
      .run = AlsoWhilePlaying([](CBVView& view) { view.SetZoom(100); }) },
    { .name = "ZoomPercentage",
      .text = "Zoom &percentage...",
      .letters = "qzp qz%",
      .status = "Choose how large the music shows",
      .whileTyping = true,
      .run = AlsoWhilePlaying(AskForZoom) },

    { .name = "IncreaseRulerSpacing",
      .text = "&Increase spacing between ruler marks",
      .keys = "s+Right",
      .status = "Give short notes more room in the window",
      .run = AlsoWhilePlaying(StepRulerSpacing<1>),
      .enabled = ShowsWindow },
    { .name = "DecreaseRulerSpacing",
      .text = "&Decrease spacing between ruler marks",
      .keys = "s+Left",
      .status = "Give notes less room in the window",
      .run = AlsoWhilePlaying(StepRulerSpacing<-1>),
      .enabled = HasRulerSpacing },
    { .name = "DefaultRulerSpacing",
      .text = "De&fault spacing between ruler marks",
      .keys = "s+Enter",
      .status = "Go back to the usual spacing of notes",
      .run = AlsoWhilePlaying(StepRulerSpacing<0>),
      .enabled = HasRulerSpacing },
    { .name = "SpecifyRulerSpacing",
      .text = "&Specify spacing between ruler marks...",
      .status = "Choose how much room notes have in the window",
      .run = AlsoWhilePlaying(AskForRulerSpacing) },
    { .name = "ZoomIn", .keys = "z+Left" },
    { .name = "ZoomOut", .keys = "z+Right" },
    { .name = "ZoomIn", .keys = "Ctrl+Plus" },
    { .name = "ZoomIn", .keys = "Ctrl+Shift+Plus" }, // where the sign needs it
    { .name = "ZoomIn", .keys = "Ctrl+KeypadPlus" },
    { .name = "ZoomOut", .keys = "Ctrl+Dash" },
    { .name = "ZoomOut", .keys = "Ctrl+KeypadMinus" },
    { .name = "NoZoom", .keys = "Ctrl+0" },
    { .name = "IncreaseRulerSpacing", .keys = "s+Up" },
    { .name = "DecreaseRulerSpacing", .keys = "s+Down" },
};

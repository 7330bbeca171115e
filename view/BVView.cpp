#include "view/BVView.h"

#include "engine/engrave/EngraveSong.h"
#include "engine/layout/FindLocationAtPoint.h"
#include "engine/layout/NewSongPages.h"
#include "engine/layout/Page.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/EditSong.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/Transcribe.h"
#include "platform/ui/Progress.h"
#include "platform/ui/WinApp.h"
#include "settings/Settings.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/ToolMgr.h"
#include "view/Program.h"
#include "view/SongDocument.h"
#include "view/player/Player.h"

#include <QResizeEvent>
#include <QScrollBar>
#include <QTimer>

#include <algorithm>

// How long idle work may keep the window from responding.
static constexpr int IdleMilliseconds = 8;

CBVView::CBVView()
    : CView(this), m_zoomPercent(Setting::ZoomPercentage),
      m_rulerSpacing(Setting::MinPixelsPerRulerMark), m_showsStaffControls(Setting::TrackControls)
{
    setFocusPolicy(Qt::StrongFocus);
    setFrameStyle(QFrame::NoFrame);
    viewport()->setMouseTracking(true);
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    connect(verticalScrollBar(), &QScrollBar::actionTriggered, this, &CBVView::OnScrollStep);
}

CBVView::~CBVView()
{
    if (GetProgram()->GetPlayerView() == this)
        GetProgram()->GetPlayer().Stop();
    if (GetDocument() && GetSongDocument()->GetUndoManager().GetOwner() == &m_undoState)
        GetSongDocument()->GetUndoManager().SetOwner(nullptr);
}

CSongDocument* CBVView::GetSongDocument() const
{
    return static_cast<CSongDocument*>(GetDocument());
}

NE::CSong* CBVView::GetSong() const
{
    return GetDocument() ? GetSongDocument()->GetSong() : nullptr;
}

NE::CStaffArrangement* CBVView::GetStaffArrangement() const
{
    return GetSong() ? GetSong()->GetCurrentStaffArrangement() : nullptr;
}

bool CCommandArgument<CBVView>::IsEnabled(CCmdTarget& target)
{
    return dynamic_cast<CBVView&>(target).GetScore() && NotWhilePlaying();
}

// -- Updates ----------------------------------------------------------------------------------

void CBVView::OnInitialUpdate()
{
    if (!GetSong())
        return;
    CWaitCursor wait;
    ShowStatus("Engraving the score . . .");
    if (auto* frame = dynamic_cast<CMDIChildWnd*>(GetParentFrame());
        frame && GetProgram()->GetMainWindow())
        GetProgram()->GetMainWindow()->MDIMaximize(frame);
    // The view has no score until it is whole: while the progress is shown, windows are painted.
    std::unique_ptr<NE::CScore> score(new NE::CScore(*GetSong(), this));
    CProgress progress("Engraving music . . .");
    EngraveShownRange(*score, [&](int percent) {
        if (progress.IsStoppedAt(percent))
            NE::ThrowNotationWarning(NE::TranscriptionAborted, "Opening was stopped.");
    });
    GetSong()->ClearEngravingMarks();
    m_score = std::move(score);
    LayOutScore();
    RestoreStatusPrompt();
    GetSongDocument()->GetUndoManager().SetOwner(&m_undoState);
    ApplyPlayAlongSound();
    if (GetSongDocument()->isKaraoke)
        PostCommand("OfferSingAlongPart");
    // The first click into a new song selects, whatever was added to the last one.
    if (CMainWindow* frame = GetProgram()->GetMainWindow()) {
        frame->GetPaletteMgr().SwitchToPalette(Palette::Main);
        frame->GetMouseModeMgr().SetMode(CMouseModeMgr::Select);
    }
}

void CBVView::OnUpdate(CView*, long hint, CObject*)
{
    if (!m_score)
        return;
    switch (hint) {
    case HintEngrave:
    case HintTracks:
    case HintTrackSetup:
    case HintUndo:
    case HintRedo:
        LayOutScore();
        if (hint == HintUndo || hint == HintRedo) {
            ScrollToPlace();
            ScrollToSelection();
        }
        GetProgram()->GetMainWindow()->RefreshToolForSelection();
        if (hint == HintRedo)
            ContinueEditSoon(); // it may have been undone before its remainder was done
        break;
    case HintLayout:
    case HintPageTexts: ReLayOutPages(); break;
    default: InvalidateScore();
    }
}

void CBVView::InvalidateScore()
{
    m_pictureValid = false;
    viewport()->update();
}

bool CBVView::Edit(const std::string& name, const std::function<void(CUndoManager*)>& work,
                   std::uintptr_t subject)
{
    GetProgram()->GetMainWindow()->GetToolMgr().GetCurrentTool().FinishTyping();
    return EditWhileTyping(name, work, subject);
}

bool CBVView::EditWhileTyping(const std::string& name,
                              const std::function<void(CUndoManager*)>& work,
                              std::uintptr_t subject)
{
    const CUndoManager& undo = GetSongDocument()->GetUndoManager();
    const CUndoTransaction* last = undo.GetUndoCandidate();
    const std::size_t count = undo.GetCount();
    const auto refusal = [&] {
        CWaitCursor wait;
        return EditSong(*GetSong(), name, work, subject);
    }();
    const bool joined = subject && last && last->GetUserValue() == subject;
    if (refusal)
        ShowRefusal(*refusal);
    else
        RestoreStatusPrompt(); // a former refusal is history
    if (!refusal && !joined && !undo.IsOpen() && undo.GetUndoCandidate() == last &&
        undo.GetCount() == count)
        ShowRefusal("There is nothing to change here.");
    return !refusal;
}

// -- Layout -----------------------------------------------------------------------------------

void CBVView::EngraveShownRange(NE::CScore& score, const std::function<void(int percent)>& progress)
{
    const auto [first, last] = GetSong()->GetViewRange();
    const NE::CEngravingFilter filter(GetStaffArrangement()->GetHiddenTypes());
    EngraveSong(score, score.GetMeasuringDC(), { first, last, filter, progress, !progress });
}

void CBVView::LayOutScore()
{
    NE::CSong& song = *GetSong();
    NotePage(); // it may go
    EngraveShownRange(*m_score);
    m_place.Follow(*song.GetConductor());
    if (m_score->GetMeasureCount() > 0)
        SetCurrentMeasure(std::clamp(GetCurrentMeasure(), m_score->GetFirstMeasureNumber(),
                                     m_score->GetLastMeasureNumber()));
    if (m_region.GetTracks().empty())
        m_region.Clear(); // a staff of it is gone
    m_region.FollowMusic();
    m_playbackPosition.Follow(*song.GetConductor());
    // The marks serve all views of the song.
    if (GetDocument()->GetViews().back() == this)
        song.ClearEngravingMarks();
    ReLayOutPages();
}

void CBVView::NotePage()
{
    if (const NE::CPage* page = GetCurrentPage())
        m_lastPage = { page->GetFirstMeasureNumber(), page->GetIndex(), IsPlaceInSight() };
}

void CBVView::ReLayOutPages()
{
    if (!m_score)
        return;
    NotePage();
    const QSize size = GetSizeToFill();
    if (size.isEmpty()) {
        ShowStatus("Cannot determine window or page size.");
        return;
    }
    m_laidOutSize = size;
    EnlargeSmallMusic();
    StartLayout();
    UpdateScrollBars();
    if (m_lastPage.showsPlace)
        ScrollToPlace();
    InvalidateScore();
}

void CBVView::EnlargeSmallMusic()
{
    const NE::CStaffArrangement* part = GetStaffArrangement();
    if (std::exchange(m_enlargedPart, part) == part)
        return;
    const int size = m_score->GetMusicFontSize();
    const int usual = GetProgram()->GetFontDescription(NE::FontDefault).size;
    m_enlargement = double(NE::GetSizeOnScreen(*GetSong(), size, usual)) / size;
}

void CBVView::ReLayOutView()
{
    ReLayOutPages();
    if (!m_score || m_score->GetMeasureCount() == 0)
        return;
    verticalScrollBar()->setValue(0); // the top of the page, with its title, if that will do
    if (!IsPlaceInSight())
        GoToMeasure(GetCurrentMeasure());
    ScrollToSelection();
}

void CBVView::StartLayout()
{
    NE::CLayoutRequest request;
    request.pageView = m_pageView;
    request.neededMeasure = GetCurrentMeasure();
    request.shownFrom = m_lastPage.from;
    request.shownIndex = m_lastPage.index;
    if (!m_pageView) {
        const auto dc = CreateNotateDC(nullptr);
        const auto margin = [enlargement = GetEnlargement()](int thousandthsOfInch) {
            return static_cast<std::int16_t>(thousandthsOfInch / enlargement);
        };
        // Low notes of the last staff keep clear of the window's edge.
        m_score->pageDefaults = {
            .left = margin(250), .top = margin(150), .right = margin(150), .bottom = margin(100)
        };
        request.windowWidth = dc->ToLogicalX(m_laidOutSize.width());
        request.windowHeight = dc->ToLogicalY(m_laidOutSize.height());
        constexpr int QuartersOfWhole = 4;
        request.rulerSpacing = dc->ToLogicalX(QuartersOfWhole * m_rulerSpacing);
        LeaveRoomForStaffControls(request);
    }
    m_score->StartLayout(request);
    if (GetDocument()->GetViews().back() == this)
        GetSong()->GetConductor()->ClearLayoutDirtyFlags();
    CWinApp::Get()->WakeIdle();
}

bool CBVView::CatchUpOnLayout()
{
    if (!m_score || !m_score->IsLayoutRunning())
        return false;
    NotePage(); // a preview of it may go
    const bool more = m_score->ContinueLayout(IdleMilliseconds);
    if (const NE::CPage* page = GetCurrentPage(); page && page->serial != m_paintedPage) {
        UpdateScrollBars();
        if (m_lastPage.showsPlace)
            ScrollToPlace();
        InvalidateScore();
    }
    if (!more) // the status bar can tell how many pages there are
        GetProgram()->GetMainWindow()->OnIdleUpdateCmdUI();
    return more;
}

void CBVView::ContinueEditSoon()
{
    constexpr int Pause = 30; // milliseconds; the window stays alive in between
    QTimer::singleShot(Pause, this, [this] {
        const bool waits = QApplication::activePopupWidget(); // undo may be chosen there
        if (NE::CSong* song = GetSong(); song && (waits || song->ContinueEdit()))
            ContinueEditSoon();
    });
}

void CBVView::StopRepagination()
{
    if (m_score)
        m_score->DropLayout();
}

void CBVView::resizeEvent(QResizeEvent* event)
{
    QAbstractScrollArea::resizeEvent(event);
    if (m_score)
        FitPagesToWindow();
}

// New pages wait for the end of a drag, which holds objects of the present ones.
void CBVView::FitPagesToWindow()
{
    if (m_pageView || GetSizeToFill() == m_laidOutSize || m_drag.IsActive()) {
        UpdateScrollBars();
        InvalidateScore();
        return;
    }
    ReLayOutView();
}

void CBVView::changeEvent(QEvent* event)
{
    QAbstractScrollArea::changeEvent(event);
    if (event->type() == QEvent::PaletteChange)
        InvalidateScore();
}

// -- What the status bar shows ----------------------------------------------------------------

CBVView::PageState CBVView::GetPageAndLayoutState() const
{
    if (!m_score)
        return { -1, 0, 1 };
    const NE::CPage* page = GetCurrentPage();
    return { page ? page->GetIndex() : -1, m_score->IsLayoutRunning() ? 0 : m_score->GetPageCount(),
             m_pageView ? m_score->GetPageNumberRange().first : 1 };
}

CBVView::PositionTexts CBVView::GetPositionTexts() const
{
    if (GetProgram()->GetPlayerView() == this)
        return { "", GetSong()->GetConductor()->FormatLocation(GetPlaybackPosition(), "%i/%i/%i") };
    NE::CPage* page = GetCurrentPage();
    if (!page || m_mouse.x() < 0)
        return {};
    const auto dc = CreateNotateDC(nullptr);
    NE::CFindLocationAtPoint under(*page, ToPage(m_mouse), *dc);
    if (!under.Find())
        return {};
    return { under.track->GetName(),
             GetSong()->GetConductor()->FormatLocation(under.location, "%i/%i/%i") };
}

bool CBVView::AreLayoutHandlesShown() const
{
    const CMainWindow* window = GetProgram()->GetMainWindow();
    return window && window->GetToolMgr().GetCurrentTool().IsPageLayoutTool();
}

bool CBVView::ShowsKaraokeLineBreaks() const
{
    return GetProgram()->GetMainWindow() &&
           GetProgram()->GetMainWindow()->IsShowingKaraokeLineBreaks();
}

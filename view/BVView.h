#pragma once
#include "engine/model/Song.h"
#include "engine/notation/NotationDrag.h"
#include "engine/notation/Score.h"
#include "platform/ui/View.h"
#include "view/PlaceInMusic.h"
#include "view/RangeSelection.h"
#include "view/ViewUndoState.h"
#include "view/player/PracticeLoop.h"

#include <QAbstractScrollArea>
#include <QElapsedTimer>
#include <QImage>
#include <QRegion>

#include <functional>
#include <optional>
#include <string>

class CSongDocument;

namespace NE {
class CPage;
class CStaff;
class CStaffArrangement;
class CStaffDescription;
}

// The view of one song: its score, one page at a time. In page view that is the sheet as it will be
// printed; in window view the page has the size of the window.
//
// The visible part is kept as a picture, which paint events copy. Scrolling moves it and paints
// only what comes into sight. Sizes and scroll positions are in pixels of the screen, also where
// the system scales its windows.
class CBVView : public QAbstractScrollArea, public CView, private NE::CScoreHost
{
public:
    CBVView();
    ~CBVView() override;

    CSongDocument* GetSongDocument() const;
    NE::CSong* GetSong() const;
    NE::CScore* GetScore() const { return m_score.get(); } // null before the first update
    NE::CStaffArrangement* GetStaffArrangement() const;
    NE::CPage* GetCurrentPage() const; // null while it is being laid out

    void OnInitialUpdate() override;
    void OnUpdate(CView* sender, long hint, CObject* object) override;

    // ---- Moving about (ViewNavigation.cpp) ------------------------------------------------------
    // The staff that the user works on stays at its height in the window, where not all staves fit it.
    enum PagePart { SameStaff, Top, Bottom };
    void TurnPage(int step, PagePart part = SameStaff);
    bool CanTurnPage(int step) const;
    bool GoToPage(int index); // from 0; past the end, the last one
    void GoToLastPage();
    void GoToMeasure(int measure);
    void GoToLocation(const NE::CLocation& place); // the next playing begins there
    // The staff there stays at its height whenever pages turn.
    void KeepStaffAt(CPoint point);
    int GetCurrentMeasure() const { return m_currentMeasure; }
    void SetCurrentMeasure(int measure) { m_currentMeasure = measure; } // before a layout
    bool IsPageView() const { return m_pageView; }
    void SetPageView(bool pageView);
    int GetZoom() const { return m_zoomPercent; }
    void SetZoom(int percent);
    static constexpr int SmallestZoom = 12, LargestZoom = 800;
    // In window view a quarter note takes at least so many pixels: the marks of the ruler that shows with
    // the piano roll are never nearer to each other.
    int GetRulerSpacing() const { return m_rulerSpacing; }
    void SetRulerSpacing(int pixels);

    // ---- While it plays: see CPlayer (ViewPlayback.cpp) -----------------------------------------
    const NE::CLocation& GetPlaybackPosition() const
    {
        return m_playbackPosition.Get();
    } // the cursor's
    void SetPlaybackPosition(const NE::CLocation& place);
    void BeginFollowing(const NE::CLocation& place);
    // Turns and scrolls the page. The next measure is the one that is played after this one.
    void FollowMeasure(const NE::CLocation& place, int nextMeasure);
    // Where the user went: the next playing begins there. One that runs is not disturbed.
    void PlayFromHere(const NE::CLocation& place);
    void PauseFollowingPlayback(); // for some seconds, when the user turned the page
    void Light(NE::CNotation& object, bool on);
    // The user's MIDI keyboard gets the sound of the staff that he plays himself, if there is one.
    void ApplyPlayAlongSound();
    CPracticeLoop practice;

    // ---- The buttons beside each staff (StaffControls.cpp) --------------------------------------
    bool ShowsStaffControls() const { return m_showsStaffControls; }
    void ShowStaffControls(bool show); // from the next layout on, and in new windows
    // False: there is none at that point.
    bool OnStaffControlsClick(QPoint point, bool shift, bool twice);
    void PopUpStaffMenu(const NE::CTrack& track, const QPoint& screen);
    NE::CStaffDescription* GetClickedStaff() const; // for which that menu was opened

    // ---- Selection (ViewMouse.cpp) --------------------------------------------------------------
    // What is selected stands in the score's list. Who changes the list says so here.
    void OnSelectionChanged();
    void DeselectAll();
    // What a click there selects, or with toggle, Shift and a click.
    void SelectAt(CPoint point, bool toggle = false);
    // For tools: an object that this press of the mouse has added. Pulled on, the press moves that
    // handle of it, in the same step of undo.
    void BeginHandleDrag(NE::CNotation& object, int handle);
    // True from the press to the release of a button that moves an object, or draws a region or a
    // rubber band.
    bool IsDragging() const;
    CRangeSelection& GetRegion() { return m_region; }
    // Pages may be made for it, and the object anew: answers what it is now.
    NE::CNotation* BringIntoView(NE::CNotation& object);
    void BringIntoView(const QRect& part); // of the window
    // Scrolls the page if nothing of what is selected on it is in sight.
    void ScrollToSelection();
    // Where the object is drawn, as mouse events have it.
    QRect GetRectInWindow(const NE::CNotation& object) const;
    QPointF ToWindow(CPoint point) const; // the same for a point of the page

    // ---- Changing the song ----------------------------------------------------------------------
    // Runs the work as one edit of that name. False when the song refused it: then nothing has
    // changed, and the user has been told why. For `subject` see EditSong.h. A text that is being typed
    // on the page comes into the song first, as an edit of its own.
    bool Edit(const std::string& name, const std::function<void(CUndoManager*)>& work,
              std::uintptr_t subject = 0);
    // The same for the tool that has it typed.
    bool EditWhileTyping(const std::string& name, const std::function<void(CUndoManager*)>& work,
                         std::uintptr_t subject = 0);

    // ---- What the program around it asks for ----------------------------------------------------
    struct PageState
    {
        int page;  // -1: none
        int count; // 0 while pages are being laid out
        int first; // number of the first page
    };
    PageState GetPageAndLayoutState() const;
    struct PositionTexts
    {
        std::string track, position;
    };
    PositionTexts GetPositionTexts() const;
    bool isPrinting = false;

    void InvalidateScore();
    void OnPaletteChanged(); // two palettes grey the music
    // Idle work: lays out some of what is missing, for a few milliseconds. True while there is
    // more.
    bool CatchUpOnLayout();
    // The remainder of an edit follows when its beginning has been painted: see NE::CSong::LeaveRemainder.
    void ContinueEditSoon();
    void StopRepagination();
    // Called after each edit. It does nothing, as OnUpdate has done all that the edit needs.
    void OnSongChanged(NE::CSong&) {}

protected:
    bool OnKeyDown(const CKeyMessage& message) override;
    bool OnChar(const CKeyMessage& message) override;
    void paintEvent(QPaintEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void wheelEvent(QWheelEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    bool viewportEvent(QEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;

private:
    bool ShowsKaraokeLineBreaks() const override;
    PracticeMark GetPracticeMark(const NE::CRehearsalMark& mark) const override;
    bool AreLayoutHandlesShown() const override;

    // ---- Layout (BVView.cpp) --------------------------------------------------------------------
    void EngraveShownRange(NE::CScore& score,
                           const std::function<void(int percent)>& progress = {});
    void LayOutScore();   // after changes of the song
    void ReLayOutPages(); // after changes of size, zoom or kind of view
    void StartLayout(int neededMeasure);
    void FitPagesToWindow();
    // Returns the first selected measure when all that is selected lies on other pages.
    std::optional<int> FindSelectionElsewhere() const;
    void ShowSelection(bool scrollsToIt);

    // ---- Drawing (ViewDrawing.cpp) --------------------------------------------------------------
    std::unique_ptr<NE::CNotateDC> CreateNotateDC(QPainter* painter) const; // null: only measures
    void UpdatePicture();
    void PaintPart(const QRegion& part);
    void PaintSheet(QPainter& painter) const;
    enum class Greying { None, Music, All };
    Greying GetGreying() const;
    void PaintPageGuides(QPainter& painter) const;
    void PaintCursor(QPainter& painter) const;
    void PaintPlaybackArrow(QPainter& painter) const;
    void PaintStaffMarks(QPainter& painter) const;
    struct StaffControl;
    std::vector<StaffControl> GetStaffControls() const;
    void DrawStaffControls(QPainter& painter) const;
    void LeaveRoomForStaffControls(NE::CLayoutRequest& request) const;
    void LightOne(NE::CNotation& object, unsigned flag, bool on);
    void PaintAnew(const NE::CNotation& object); // where it is now
    void PaintGraph(QPainter& painter) const;
    void PaintRegion(QPainter& painter) const;
    void PaintHandles(QPainter& painter) const;
    void PaintFeedback(QPainter& painter);
    QSize GetViewportSize() const; // pixels
    QSize GetSizeToFill() const;   // by the pages of the window view
    CSize GetPageSize() const;     // logical units
    QSize GetPagePixels() const;
    QSize GetScrolledSize() const; // the page with what surrounds it
    // Where the page begins in the window, and what is there.
    QPoint GetPageOrigin() const;
    CPoint ToPage(QPoint pixel) const;

    // ---- Scrolling (ViewNavigation.cpp) ---------------------------------------------------------
    void PageScroll(int step);
    void OnScrollStep(int action);    // of the vertical bar
    bool IsWithinScrollPause() const; // so that who holds a key down does not run past the page
    void ScrollToMeasure(int measure);
    struct KeptStaff
    {
        const NE::CTrack* track = nullptr; // may have gone since
        int top = 0;                       // of its lines, in the window
    };
    // Null when it is hidden there, or the track is none of this part, or null itself.
    static const NE::CStaff* FindShownStaff(const NE::CSystem& system, const NE::CTrack* track);
    // From the staff's top line to its lowest, in pixels of the window.
    std::pair<int, int> GetLinesInWindow(const NE::CStaff& staff) const;
    const NE::CTrack* FindWorkedOnTrack() const; // of a selected object, or of the region
    KeptStaff FindWorkedOnStaff() const;
    bool FitsWindow(const NE::CSystem& system) const;
    // False: the system does not show it.
    bool KeepStaffAtHeight(const NE::CSystem& system, const KeptStaff& kept);
    void RememberStaff(const NE::CSystem& system);
    void ScrollAfterSystemChange(const NE::CSystem& system);
    int GetCentreMeasure() const; // in sight while sizes change
    void UpdateScrollBars();
    void SetZoom(int percent, QPoint around); // which stays where it is, if it can

    // ---- Selecting with the mouse (ViewMouse.cpp) -----------------------------------------------
    QPoint ToPixel(const QMouseEvent& event) const;
    bool BeginObjectDrag(CPoint point); // when a handle of a selected object is there
    bool BeginLayoutDrag(CPoint point);
    void DrawDragFeedback(CPoint point);
    void EndObjectDrag(CPoint point);
    void CancelDrag();
    bool IsPulled() const; // far enough from where the button went down
    std::vector<NE::CNotation*> GetLayoutObjects() const; // of the page, that have handles
    bool PressSelectedText(CPoint point);
    void DragPressedText();
    bool ToggleAt(CPoint point);
    void SelectObjectsAt(const CRect& rect, CPoint point, bool deselects = false);
    void TrackDragSelection(QPoint pixel);
    void NotePlace();
    void SelectHandlesIn(const CRect& band);

    std::unique_ptr<NE::CScore> m_score;
    NE::CNotationDrag m_drag; // goes before the score
    CRangeSelection m_region{ *this };
    CViewUndoState m_undoState{ *this };
    // What a rubber band does. The object under the press decides; Pressed is not yet a drag.
    enum class Band { None, Pressed, Selects, Deselects } m_band = Band::None;
    bool m_pressDeselected = false;
    bool m_beganOnObject = false;
    QPoint m_press;           // where the button went down, or the last drag ended
    CPoint m_bandStart;       // the same on the page, for the rubber band
    NE::CNotationPtr m_added; // by the press that is still down
    int m_addedHandle = 0;
    NE::CNotationPtr m_pressedText;
    bool m_isTextNew = false; // selected by the same press
    CPoint m_pressInText;     // from the text's handle, while it is dragged by another place
    bool m_pageView = false;
    int m_currentMeasure = 0; // the current page is the one that holds it
    struct PagePlace
    {
        int from = -1, index = 0; // first measure
    } m_lastPlace;                // of the current page, while it was laid out
    int m_paintedPage = 0;        // its serial number
    int m_zoomPercent;
    int m_rulerSpacing;
    bool m_showsStaffControls;
    QSize m_laidOutSize;

    QImage m_picture;
    bool m_pictureValid = false;
    Greying m_greying = Greying::None; // of the picture
    QPoint m_pictureOrigin;            // of the page, when it was painted
    QRegion m_stale;                   // of the page: notes that changed their colour
    CPlaceInMusic m_playbackPosition;
    QElapsedTimer m_followingPause;
    int m_followedSystem = -1; // its first measure
    KeptStaff m_followed;
    KeptStaff m_anchor;                         // chosen by the user
    const NE::CTrack* m_clickedStaff = nullptr; // may have gone since
    const NE::CTrack* m_trackInSetup = nullptr; // while its dialog is open
    int m_wheel = 0;                            // of turns that have not moved anything yet
    QElapsedTimer m_lastScrollStep;
    QPoint m_mouse{ -1, -1 };
};

// The user plays this staff himself, with its sound, or does so no longer.
void TogglePlayAlong(CBVView& view, NE::CStaffDescription& staff,
                     const char* editName = "Change Staff Solo");

#pragma once
#include "engine/layout/InstrumentLabels.h"
#include "engine/layout/LastLines.h"

#include <climits>
#include <memory>
#include <vector>

namespace NE {
class CEngraveBracketList;
class CNotateDC;
class CPage;
class CScore;
class CSystem;

// What a score is laid out for.
struct CLayoutRequest
{
    bool pageView = false; // sheets as the part has them, else strips as wide as the window
    int windowWidth = 0, windowHeight = 0; // in window view, logical units
    int neededMeasure = 0;                 // the pages up to this measure are made at once
    // The first measure and the index of the page that was visible before an edit. If many pages
    // before it must be made again, a preview of this page is shown at once, on the assumption that
    // it still begins with that measure.
    int shownFrom = -1, shownIndex = 0;

    // Room for the view's own controls; all 0 on paper.
    int systemIndent = 0, pageIndent = 0, songIndent = 0;
    int staffDistance = 0;       // the minimum around each staff
    int rulerSpacing = 0;        // width of a whole note that a ruler over the staves needs
    bool allStavesFirst = false; // the first system of a page shows empty staves too
    bool greyed = false, greysPageTexts = true;

    bool operator==(const CLayoutRequest&) const = default;
    // Compares everything but the needed measure, the visible page and the greying.
    bool HasSamePages(const CLayoutRequest& other) const;
};

// A layout in progress: distributes the measures of a score over systems and pages, one system at a
// time. Unchanged pages of the former layout are reused ("taken over"). CScore owns the run; see
// CScore::StartLayout.
class CLayoutRun
{
public:
    // `former` holds the pages that may be reused, in reverse order.
    CLayoutRun(CScore& score, const CLayoutRequest& request,
               std::vector<std::unique_ptr<CPage>> former);
    ~CLayoutRun();

    // Does one step, and returns false when all measures are on pages. The last step may rebuild
    // the last pages.
    bool Step();
    bool MayReusePages() const { return !m_former.empty(); }
    std::vector<std::unique_ptr<CPage>> TakeFormerPages();

    // Makes one page that begins with that measure and has that index. The run cannot be used for
    // anything else.
    std::unique_ptr<CPage> MakePreview(int firstMeasure, int index);

private:
    void MakePages();
    void ShareLastLines();
    void MakeLastPages(int index);
    bool TakeOverPage();
    void StartPage(int index);
    bool AddSystem(); // returns false when the page is full
    bool IsFull(const CSystem& last) const;
    bool IsFullAsBefore(const CSystem& previous);
    void FillSystem(CSystem& system);
    void FinishPage();
    void PlaceOnPage();
    CEngraveBracketList* FindBrackets(int measure);
    bool KeepsPage(const CSystem& system) const;

    CScore& m_score;
    const CLayoutRequest m_request;
    std::vector<std::unique_ptr<CPage>> m_former;
    std::unique_ptr<CPage> m_page;      // being filled
    std::unique_ptr<CSystem> m_carried; // did not fit on the page before
    bool m_tookOver = false;            // the latest page was reused, not built
    bool m_isPreview = false;
    CLinePlan m_plan;             // of the last lines
    bool m_takesLastLine = false; // the last page has room for it
    int m_next;                   // the next measure to place
    CLabelWidths m_labels;
    CEngraveBracketList* m_brackets = nullptr; // in force at the last measure looked at
    int m_bracketsSeen = 0;
};
}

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
    int neededMeasure = 0;                 // the pages up to there are made at once
    // The page that was looked at before an edit: where it began, and its index. Where many pages before it must
    // be made anew, it is shown at once as it will be, if they keep their measures.
    int shownFrom = -1, shownIndex = 0;

    // Room for the view's own controls; all 0 on paper.
    int systemIndent = 0, pageIndent = 0, songIndent = 0;
    int staffDistance = 0;       // the least, around each staff
    int rulerSpacing = 0;        // width of a whole note that a ruler over the staves needs
    bool allStavesFirst = false; // the first system of a page shows empty staves too
    bool greyed = false, greysPageTexts = true;

    bool operator==(const CLayoutRequest&) const = default;
    bool HasSamePages(const CLayoutRequest& other) const; // all but what is needed and greyed
};

// A layout that is going on: deals the measures of a score out to systems and pages, one system at
// a time. Pages that nothing has changed are taken over. CScore owns it; see StartLayout there.
class CLayoutRun
{
public:
    // Pages that may be taken over come with it, the last one first.
    CLayoutRun(CScore& score, const CLayoutRequest& request,
               std::vector<std::unique_ptr<CPage>> former);
    ~CLayoutRun();

    bool Step(); // false when all measures are on pages; the last step may make the last pages anew
    std::vector<std::unique_ptr<CPage>> TakeFormerPages();

    // For a run that does nothing else: a page as if it had this place.
    std::unique_ptr<CPage> MakePreview(int firstMeasure, int index);

private:
    void MakePages();
    void ShareLastLines();
    void GoBackToPage(int index);
    bool TakeOverPage();
    void StartPage(int index);
    bool AddSystem(); // false when the page is full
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
    bool m_tookOver = false;            // the page made last
    bool m_isPreview = false;
    CLinePlan m_plan; // of the last lines
    int m_next;       // measure
    CLabelWidths m_labels;
    CEngraveBracketList* m_brackets = nullptr; // in force at the last measure looked at
    int m_bracketsSeen = 0;
};
}

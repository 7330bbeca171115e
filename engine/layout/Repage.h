#pragma once
#include <climits>
#include <cstddef>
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

    // Room for the view's own controls; all 0 on paper.
    int systemIndent = 0, pageIndent = 0, songIndent = 0;
    int staffDistance = 0; // the least, around each staff
    int rulerSpacing = 0;  // width of a whole note that a ruler over the staves needs
    bool greyed = false, greysPageTexts = true;

    bool HasSamePages(const CLayoutRequest& other) const; // all but what is needed and greyed
};

// A layout that is going on: deals the measures of a score out to systems and pages, one system at a
// time. Pages that nothing has changed are taken over. CScore owns it; see StartLayout there.
class CLayoutRun
{
public:
    // Pages that may be taken over come with it.
    CLayoutRun(CScore& score, const CLayoutRequest& request,
               std::vector<std::unique_ptr<CPage>> former);
    ~CLayoutRun();

    bool Step(); // false when all measures are on pages
    std::vector<std::unique_ptr<CPage>> TakeFormerPages();

private:
    CPage* TakeOverPage();
    void StartPage();
    bool AddSystem(); // false when the page is full
    void FinishPage();

    CScore& m_score;
    const CLayoutRequest m_request;
    std::vector<std::unique_ptr<CPage>> m_former; // from the last one down
    std::unique_ptr<CPage> m_page;                // being filled
    int m_next;                                   // measure
    struct PageState;
    std::unique_ptr<PageState> m_state;
};
}

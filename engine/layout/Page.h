#pragma once
#include "engine/layout/BlockRegion.h"
#include "engine/layout/InstrumentLabels.h"
#include "engine/model/values/Location.h"
#include "engine/notation/Notation.h"

#include <climits>
#include <memory>
#include <vector>

namespace NE {
class CEngravePageText;
class CPageText;

// A page of a score: one sheet, or in window view one wide strip. Its systems hold consecutive
// measures.
class CPage : public CNotation
{
    OBJECT_CLASS(CPage)

public:
    CPage(CScore& score, int index);
    ~CPage() override;

    int GetIndex() const { return m_index; }
    void SetIndex(int index) { m_index = index; }
    int GetPageNumber() const; // as printed
    bool IsLeftPage() const;

    // ---- Systems, from the top ------------------------------------------------------------------
    const std::vector<std::unique_ptr<CSystem>>& GetSystems() const { return m_systems; }
    CSystem& AddSystem(int firstMeasure);
    void TakeSystem(std::unique_ptr<CSystem> system); // from another page
    std::unique_ptr<CSystem> ReleaseLastSystem();
    // Sets or clears the link from each measure to its system. A page that is kept for reuse is not
    // part of the score, so it is disconnected.
    void ConnectMeasures(bool connect);
    void MoveMeasures(int count); // renumbers them, after an insertion or removal
    CSystem* GetFirstSystem() const;
    CSystem* GetLastSystem() const;
    // With `acrossPages`, these also look on the neighbouring page.
    CSystem* GetPreviousSystemOf(const CSystem& system, bool acrossPages) const;
    // No command uses GetNextSystemOf.
    CSystem* GetNextSystemOf(const CSystem& system, bool acrossPages) const;
    int GetFirstMeasureNumber() const; // -1 without systems
    int GetLastMeasureNumber() const;
    // No command uses this.
    CStaff* FindStaff(const CTrack* track) const; // the first that is shown

    // ---- Page texts -----------------------------------------------------------------------------
    CChildList<CPageText>& GetPageTexts() { return m_texts; }
    bool ShowsPageText(const CEngravePageText& text) const;
    CPageText* FindPageText(const CEngravePageText* text) const;

    // ---- Set by layout --------------------------------------------------------------------------
    CRect frame;         // on the score
    CLabelWidths labels; // the widths of the instrument names that its systems are indented for
    int extraHeight = 0; // that systems need below the frame, in window view
    int usedHeight = 0;
    // The height that justification added to each gap between staves, and between systems.
    int staffExtra = 0, systemExtra = 0;
    bool isLast = false; // the last page of the score
    // The last measure that influenced the page's line breaks: usually the one after the system
    // that did not fit. ToTheEnd if the page holds last lines that were rebalanced (LastLines.h).
    static constexpr int ToTheEnd = INT_MAX;
    int decidedUpTo = 0;
    bool SharesLastLines() const { return decidedUpTo == ToTheEnd; }
    // `serial` is unique for each page that layout makes. `madeAfter` is the serial that the page
    // before had at that time. The spacing of the last page depends on the page before, so the last
    // page is reused only while the two numbers match.
    int serial = 0, madeAfter = 0;
    // Only for the last page: its last lines have been rebalanced, or do not need it.
    bool isSettled = false;
    // The system that was too high to fit on this page. As long as its measures are not edited,
    // layout can tell that it still does not fit without building it again.
    struct TooHigh
    {
        int firstMeasure = -1, lastMeasure = -1;
        int left = 0, bottom = 0;
        CBlockRegion top;
    } next;
    // The last line of the piece was too high by no more than the staves can come nearer to each other.
    bool hasRoomForLastLine = false;

    // ---- For the view ---------------------------------------------------------------------------
    void SetGreyed(bool greyed, bool pageTextsToo = true);
    struct RangeSelection
    {
        const CTrack *firstTrack, *lastTrack;
        CLocation from, to;
    };
    // Returns one rectangle for each system that the range crosses, in absolute coordinates.
    std::vector<CRect> GetRangeSelectionRects(CNotateDC& dc, const RangeSelection& range) const;
    // No command uses this.
    CPoint LocationToPagePoint(CNotateDC& dc, const CNotation& object, const CLocation& location,
                               CPoint moved) const;

    std::string GetTypeName() const override { return "Page"; }
    CNotation* GetParent() const override;
    CScore* GetScore() const override { return &m_score; }
    int GetMeasureNumber() const override { return GetFirstMeasureNumber(); }
    int GetEndMeasureNumber() const override { return GetLastMeasureNumber(); }
    CPoint GetOffset() const override { return frame.TopLeft(); }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void AccumulateSide(CAccumulateSide&) const override {}
    bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) override;

private:
    CScore& m_score;
    int m_index;
    bool m_mayBeGreyed = true; // its measures may still be grey from a former page
    std::vector<std::unique_ptr<CSystem>> m_systems;
    CChildList<CPageText> m_texts;
};
}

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

// A page of a score: one sheet, or in window view one wide strip. Its systems hold runs of measures
// that follow each other.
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
    void TakeSystem(std::unique_ptr<CSystem> system); // of another page
    std::unique_ptr<CSystem> ReleaseLastSystem();
    // Its measures know it, or no longer: pages that may be taken over later are not in the score.
    void ConnectMeasures(bool connect);
    void MoveMeasures(int count); // they have got other numbers
    CSystem* GetFirstSystem() const;
    CSystem* GetLastSystem() const;
    // Also on the neighbouring page.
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
    CLabelWidths labels; // that its systems are indented for
    int extraHeight = 0; // that systems need below the frame, in window view
    int usedHeight = 0;
    // What justification added in each gap.
    int staffExtra = 0, systemExtra = 0;
    bool isLast = false; // of the score
    // The last measure that has a say in where its lines end: mostly one of the system that did not fit.
    // Where the last lines share their music, all measures have it.
    static constexpr int ToTheEnd = INT_MAX;
    int decidedUpTo = 0;
    bool SharesLastLines() const { return decidedUpTo == ToTheEnd; }
    // Of pages that a layout makes, and the page before when this one was made. What follows from it, as the
    // height of the last page, holds only after that one.
    int serial = 0, madeAfter = 0;
    bool isSettled = false; // the last one: its lines have been shared out, or need not be
    // The system that was too high to stand on the page as well. While no edit reaches its measures, it need
    // not be made again to see that.
    struct TooHigh
    {
        int firstMeasure = -1, lastMeasure = -1;
        int left = 0, bottom = 0;
        CBlockRegion top;
    } next;

    // ---- For the view ---------------------------------------------------------------------------
    void SetGreyed(bool greyed, bool pageTextsToo = true);
    struct RangeSelection
    {
        const CTrack *firstTrack, *lastTrack;
        CLocation from, to;
    };
    // One band for each system that the range crosses, absolute.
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
    bool m_mayBeGreyed = true; // its measures were perhaps, on a former page
    std::vector<std::unique_ptr<CSystem>> m_systems;
    CChildList<CPageText> m_texts;
};
}

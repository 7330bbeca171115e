#pragma once
#include "engine/layout/BlockRegion.h"
#include "engine/layout/Staff.h"
#include "engine/model/values/Location.h"
#include "engine/notation/Notation.h"

#include <climits>
#include <memory>
#include <vector>

namespace NE {
class CBracket;
class CSpanningObject;
class CVerticalMeasure;

// One line of music: a run of measures on the staves of the part, one staff for each row of the
// score. The measures stay the score's; while they are laid out here, each column knows its system.
class CSystem : public CNotation
{
    OBJECT_CLASS(CSystem)

public:
    CSystem(CPage& page, int firstMeasure);
    ~CSystem() override; // its measures are no longer laid out

    CPage& GetParentPage() const { return *m_page; }
    void SetParentPage(CPage& page) { m_page = &page; }

    // ---- Measures -------------------------------------------------------------------------------
    int GetFirstMeasureNumber() const { return m_firstMeasure; }
    int GetLastMeasureNumber() const { return m_firstMeasure + m_measureCount - 1; }
    int GetMeasureCount() const { return m_measureCount; }
    bool HasMeasure(int number) const
    {
        return number >= m_firstMeasure && number <= GetLastMeasureNumber();
    }
    // The next measure belongs to this system now.
    CVerticalMeasure& AppendMeasure();
    void RemoveLastMeasure();
    void Close() { m_closed = true; } // no more measures come
    // Sets or clears the link from each column to this system. Systems on pages that are only kept
    // for reuse are disconnected.
    void ConnectMeasures(bool connect);
    void MoveMeasures(int count) { m_firstMeasure += count; }          // renumbers them
    CVerticalMeasure* GetVerticalMeasure(int number) const;            // null outside the system
    CMeasure* FindStaffMeasure(const CTrack* track, int number) const; // No command uses this.
    bool IsFirstMeasure(int number) const { return number == m_firstMeasure; }
    // Not before the system is closed.
    bool IsLastMeasure(int number) const { return m_closed && number == GetLastMeasureNumber(); }

    // ---- Staves, from the top; by the index of their rows ---------------------------------------
    const std::vector<std::unique_ptr<CStaff>>& GetStaves() const { return m_staves; }
    CStaff* GetStaff(int rowIndex) const { return m_staves[rowIndex].get(); }
    CStaff* FindStaff(const CTrack* track) const;
    // Shown, and not the conductor's; null when there is none.
    CStaff* GetFirstVisibleStaff() const;
    CStaff* GetNextVisibleStaff(const CStaff& staff) const;
    CStaff* GetLastVisibleStaff() const; // also the conductor's
    int CountVisibleStaves() const;      // without the conductor's

    // ---- Brackets and spans ---------------------------------------------------------------------
    CChildList<CBracket>& GetBrackets() { return m_brackets; }
    CChildList<CSpanningObject>& GetSpanningObjects() { return m_spans; }

    // ---- Set by layout --------------------------------------------------------------------------
    static constexpr int NotPlaced = INT_MAX;
    CRect rect;                 // on the page; its left has the indents
    int referenceY = NotPlaced; // of the first staff, on the page
    int topExtent = 0;          // above it
    int staffSpan = 0;          // from its top line to the last staff's bottom line
    int width = 0;              // of the page, with all indents
    int measuresWidth = 0;
    int announcementWidth = 0; // behind them
    int storedOffset = 0;      // by the user, in page view
    int spareWidth = 0;        // spread over the measures; negative: squeezed
    int totalIndent = 0, bracketIndent = 0, namesIndent = 0;
    enum Names { FullNames, ShortNames, NoNames } names = NoNames;
    // How far the system reaches above its reference, and below it. Kept only while its page is
    // being laid out.
    CBlockRegion topSkyline, bottomSkyline;

    // ---- Positions ------------------------------------------------------------------------------
    struct Extent
    {
        int left, right;
    };
    Extent GetMeasureHorzExtent(int number) const;
    int GetHeight() const { return rect.Height(); }
    int LocationToX(CNotateDC& dc, const CLocation& location) const; // in the system
    // No command uses this.
    int TickToX(CNotateDC& dc, int tick) const; // absolute

    // ---- Moved by the user (in the song, for the current part) ----------------------------------
    int GetStoredStaffSpan() const;
    void SetStoredStaffSpan(CUndoManager* undo, int span);
    int GetStoredOffset() const;
    void SetStoredOffset(CUndoManager* undo, int offset);
    bool HasDefaultLayout() const;
    void ResetStoredLayout(CUndoManager* undo);

    std::string GetTypeName() const override { return "System"; }
    CNotation* GetParent() const override;
    CScore* GetScore() const override;
    int GetMeasureNumber() const override { return m_firstMeasure; }
    int GetEndMeasureNumber() const override { return GetLastMeasureNumber(); }
    CPoint GetOffset() const override;
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void AccumulateSide(CAccumulateSide&) const override {}
    // The rests of blank measures become objects when a walk draws, finds or selects.
    bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) override;
    void MakeImpliedRests();
    bool GetKey(CNotationKey& key) const override;

    // While layout handles are shown: 0 moves it, 1 spreads its staves.
    bool IsMovable() const override;
    void DrawSpanSpring(CNotateDC& dc) const; // above handle 1; over the page, as the handles are
    int GetHandleCount() const override;
    CPoint GetHandlePosition(CNotateDC& dc, int handle) const override;
    void MoveBy(CUndoManager* undo, CNotateDC& dc, CSize distance, int handle) override;

private:
    template <class Function>
    void ForEachConductorMeasure(Function function) const;

    CPage* m_page;
    int m_firstMeasure;
    int m_measureCount = 0;
    bool m_closed = false;
    bool m_restsMade = false;
    std::vector<std::unique_ptr<CStaff>> m_staves;
    CChildList<CBracket> m_brackets;
    CChildList<CSpanningObject> m_spans;
};
}

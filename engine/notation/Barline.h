#pragma once
#include "engine/notation/VerticalObject.h"

#include <functional>
#include <vector>

namespace NE {
class CEngraveBarline;
class CStaff;

// A barline through all staves of a system: at the start of the system, after the signatures where
// a repeat starts there, and at the end of each measure. The measure number stands on it.
class CBarline : public CVerticalObject
{
    OBJECT_CLASS(CBarline)

public:
    // At SliceSystemStart, SliceStartRepeat or SliceMeasureEnd.
    CBarline(CVerticalMeasure& measure, const CSlice& position, CEngraveBarline* engrave = nullptr);

    void LinkToEngrave(CEngrave* engrave) override; // takes its style over
    CEngraveBarline* GetEngraveBarline() const;

    int style = 0;            // as of CEngraveBarline
    bool startRepeat = false; // the next measure starts a repeat
    bool endRepeat = false;   // this one ends it

    // At the end of a system a barline leaves out what belongs to the next measure.
    int GetDisplayedStyle() const;
    void SetBarlineStyle(CUndoManager* undo, int style); // in the song
    bool IsAtMeasureEnd() const { return GetSlicePosition() == SliceMeasureEnd; }
    bool IsAtSystemEnd() const;

    // Lifts the measure number above the outline, which is the upper skyline of the highest staff,
    // and adds the number to that outline.
    void PlaceMeasureNumber(CNotateDC& dc, CBlockRegion& outline);

    std::string GetTypeName() const override { return "Barline"; }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    CRect GetInvalidateRect(CNotateDC& dc) const override; // with its number
    void AccumulateSide(CAccumulateSide& sides) const override;
    void Draw(CNotateDC& dc) override;
    bool GetKey(CNotationKey& key) const override;

    // While layout handles are shown, barlines are moved: their measures are stretched.
    bool IsStretchDefault() const;
    void ResetStretch(CUndoManager* undo);
    bool IsMovable() const override;
    CPoint GetOffset() const override;
    CPoint GetHandlePosition(CNotateDC& dc, int handle) const override;
    void MoveBy(CUndoManager*, CNotateDC&, CSize distance, int) override
    {
        m_pulled += distance.cx;
    }
    void OnEndMove(CUndoManager* undo, CNotateDC& dc, int handle) override;
    void OnCancelMove() override { m_pulled = 0; }

private:
    struct Number
    {
        std::string text; // empty: none
        CPoint baseline;  // where it starts
        CRect rect;
    };
    Number GetMeasureNumberText(CNotateDC& dc) const;
    void DrawLines(CNotateDC& dc) const;
    int m_numberRise = 0;
    int m_pulled = 0; // to the right, by the mouse
};

// The staves that one stroke of a barline connects, from top to bottom.
struct CBarlineGroup
{
    int top, bottom;          // logical, in the system
    int topPx, bottomPx;      // the same on the page, down to the last line's lower edge
    std::vector<int> middles; // of the staves, for repeat dots
};
std::vector<CBarlineGroup> GetBarlineGroups(CNotateDC& dc, const CSystem& system, bool allStaves);
}

#pragma once
#include "engine/model/values/Location.h"
#include "engine/notation/Notation.h"

namespace NE {
class CEngraveAdjustmentBarline;
class CVerticalMeasure;

// A barline that shows where a performance has its barlines, while the user fits it to the score.
// Drawn only while the host shows them. No command makes or moves one.
class CAdjustmentBarline : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(CAdjustmentBarline)

public:
    CAdjustmentBarline(CVerticalMeasure& measure, CEngraveAdjustmentBarline& engrave, int number);
    ~CAdjustmentBarline() override;

    CVerticalMeasure& GetVerticalMeasure() const { return m_measure; }
    CEngraveAdjustmentBarline* GetEngraveBarline() const;
    CLocation GetLocation() const;
    CAdjustmentBarline* GetNextAdjustment(bool acrossMeasures) const;
    CAdjustmentBarline* GetPreviousAdjustment(bool acrossMeasures) const;
    void MoveToLocation(CUndoManager* undo, const CLocation& location);

    int x = 0; // in the measure; set by layout
    const int number;

    std::string GetTypeName() const override { return "Barline"; }
    CNotation* GetParent() const override;
    CPoint GetOffset() const override { return { x, 0 }; }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void Draw(CNotateDC& dc) override;
    bool GetKey(CNotationKey& key) const override;

private:
    CVerticalMeasure& m_measure;
    const CSlice m_position;
};
}

#pragma once
#include "engine/notation/Cell.h"

namespace NE {
class CEngraveDynamicMark;

// A dynamic mark: at a note, in a line above or below the staff, or where the user put it.
class CDynamicMark : public CCell
{
    OBJECT_CLASS(CDynamicMark)

public:
    CDynamicMark(CMeasure& measure, const CSlice& position, CEngraveDynamicMark& engrave);

    CEngraveDynamicMark* GetEngraveDynamicMark() const;
    void SetPlacement(CUndoManager* undo, int placement); // moves to that layer, without offset

    bool IsAttachedToNote() const override;
    std::string GetTypeName() const override { return "Dynamic Mark"; }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void AccumulateSide(CAccumulateSide& sides) const override;
    void Draw(CNotateDC& dc) override;
    bool GetKey(CNotationKey& key) const override;

private:
    CPoint GetAnchor(CNotateDC& dc, bool drawing) const;
};
}

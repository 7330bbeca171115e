#pragma once
#include "engine/notation/marks/SpanningObject.h"

namespace NE {
class CEngraveShape;

// A line: solid, dotted, dashed or wavy, as for a glissando.
class CShape : public CSpanningObject
{
    OBJECT_CLASS(CShape)

public:
    CShape(CSystem& system, CEngraveShape& engrave);

    CEngraveShape* GetEngraveShape() const;

    std::string GetTypeName() const override { return "Shape"; }
    bool IsRectangular() const override { return false; }
    // A line may stand on the level of the dynamic marks instead of at heights of its own.
    int GetLayer() const override;
    void PlaceInLayer(CStaff& staff, CNotateDC& dc) override;
    void Draw(CNotateDC& dc) override;
    void Straighten(CUndoManager* undo) override { AlignEnds(undo, !IsMoreHorizontal()); }

protected:
    Heights GetHeights() const override;

private:
    int m_layerMiddle = 0;
};
}

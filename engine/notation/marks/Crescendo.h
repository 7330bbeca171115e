#pragma once
#include "engine/notation/marks/SpanningObject.h"

namespace NE {
class CEngraveCrescendo;

// A hairpin. After a line break it continues with the opening that it had reached.
class CCrescendo : public CSpanningObject
{
    OBJECT_CLASS(CCrescendo)

public:
    CCrescendo(CSystem& system, CEngraveCrescendo& engrave);

    CEngraveCrescendo* GetEngraveCrescendo() const;
    // The closed end goes to the height of the open one.
    void LevelEnds(CUndoManager* undo);

    std::string GetTypeName() const override { return "Crescendo"; }
    // A level hairpin stands in one line with the dynamic marks on its side of the staff; where the
    // user has moved it further out, they follow. Without any, it only keeps off the notes.
    int GetLayer() const override { return m_layer; }
    void PlaceInLayer(CStaff& staff, CNotateDC& dc) override;
    void Draw(CNotateDC& dc) override;
    // 0: the point; 1 and 2: top and bottom of the open end.
    int GetHandleCount() const override { return 3; }
    // A hairpin that is dropped across a staff is moved above or below it.
    void OnEndMove(CUndoManager* undo, CNotateDC& dc, int handle) override;

protected:
    Heights GetHeights() const override;
    void StoreShownHeights(CUndoManager* undo) override;
    std::optional<Handle> GetHandle(CNotateDC& dc, int handle) const override;
    int OnHandleMoved(CUndoManager* undo, int handle, const Place& place, CPoint point) override;

private:
    struct Lines
    {
        CPoint upperStart, upperEnd, lowerStart, lowerEnd;
    };
    Lines GetHairpinGeometry() const;
    bool CrossesStaff(CNotateDC& dc, int start, int end) const; // heights in the system

    int m_layer;
    int m_lineOfMarks = 0; // in the layer
};
}

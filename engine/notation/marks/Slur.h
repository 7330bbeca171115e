#pragma once
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/notation/marks/SpanningObject.h"

namespace NE {
class CChord;

enum class SlurSide { Above = 1, Below = 2, Automatic = 3 };

// A slur. It hangs on the notes at both ends: when they move up or down, so does it.
class CSlur : public CSpanningObject
{
    OBJECT_CLASS(CSlur)

public:
    CSlur(CSystem& system, CEngraveSlur& engrave);

    CEngraveSlur* GetEngraveSlur() const;
    bool IsAbove() const;
    struct Curve
    {
        CPoint start, control1, control2, end;
    };
    // From this segment's origin. Where the slur goes on in other systems, this is its whole curve,
    // as long as it would be here; `visible` is what the system shows of it.
    Curve GetBezierPoints(Curve* visible = nullptr) const;
    struct Chords
    {
        CChord *start, *end; // the nearest notes; null where those are in another measure
    };
    Chords FindEndChords() const;

    // ---- Edits (SlurFitting.cpp) ----------------------------------------------------------------
    struct Values // heights from the staff's top line
    {
        CLocation start, end;
        int startOffset, startHeight, endOffset, endHeight;
        CEngraveSlur::ControlPoint startControl, endControl;
    };
    Values GetAllValues() const;
    void SetAllValues(CUndoManager* undo, const Values& values);
    void Shift(CUndoManager* undo, CSize distance);
    void Bow(CUndoManager* undo, int outwards); // how much further out; it never turns over
    // Stores these ends with the plain curve between them.
    void ShapeCurve(CUndoManager* undo, Values ends, bool above);
    // From note to note on that side, clear of the notes between.
    void FitToChords(CUndoManager* undo, const CChord& from, const CChord& to, SlurSide side);
    // The ends go to the nearest notes of their measures first.
    void FitToNotes(CUndoManager* undo, SlurSide side);

    bool ExtendByMeasure(CUndoManager* undo, bool end, bool backwards) override;

    std::string GetTypeName() const override { return "Slur"; }
    bool IsRectangular() const override { return false; }
    void Draw(CNotateDC& dc) override;
    // Bows the curve over ornaments and fingerings that were added under it.
    void PlaceInLayer(CStaff& staff, CNotateDC& dc) override;
    // It goes from note to note.
    void OnEndDrawing(CUndoManager* undo) override
    {
        FitToNotes(undo, IsAbove() ? SlurSide::Above : SlurSide::Below);
    }
    void OnEndMove(CUndoManager* undo, CNotateDC& dc, int handle) override;
    // 0 and 3: the ends; 1 and 2: the control points.
    int GetHandleCount() const override { return 4; }

protected:
    Heights GetHeights() const override;
    CRect GetMarkedRect(CNotateDC& dc) const override;
    std::optional<Handle> GetHandle(CNotateDC& dc, int handle) const override;
    int OnHandleMoved(CUndoManager* undo, int handle, const Place& place, CPoint point) override;

private:
    struct References
    {
        CEngraveSlur::Reference start, end;
    };
    // Edits come after layout and see the notes of all systems as they are drawn, so that what they
    // store holds in each segment.
    References GetReferences(bool forEdit) const;
    int GetHorzLength(const Values& values) const;
    void TurnAround(CUndoManager* undo, bool startMoved, const Place& place);
    void ClearWhatIsBetween(const CChord& from, const CChord& to, bool above, Values& values);
    std::vector<const CSlur*> GetSlursWithin(const CLocation& start, const CLocation& end,
                                             bool above) const;
    CEngraveSlur::Heights GetCurveHeights() const;

    int m_bowedOverSigns = 0; // by layout; the song does not keep it
};

CPoint GetPointOf(const CSlur::Curve& curve, double t); // 0 is its start, 1 its end

// Where the control points of a new slur stand, seen from its ends. `rise`: how much higher the end
// is than the start.
struct SlurArms
{
    CPoint start, end;
};
SlurArms ShapeSlur(int length, int rise, bool above);
}

#pragma once
#include "engine/layout/BlockRegion.h"
#include "engine/model/values/Location.h"
#include "engine/notation/Notation.h"

namespace NE {
class CVerticalMeasure;
class CVerticalSlice;

// What stands at one position of a measure, lined up over all staves: a cell of a staff (Cell.h), a
// barline or a spacer.
class CVerticalObject : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(CVerticalObject)

public:
    ~CVerticalObject() override;

    CVerticalMeasure& GetVerticalMeasure() const;
    const CSlice& GetSlicePosition() const;
    CLocation GetLocation() const;
    int GetXInMeasure() const;
    int GetXInSystem() const;
    virtual bool IsCell() const { return false; }

    // ---- Horizontal spacing ---------------------------------------------------------------------
    // How far it reaches to the left and right of its position, at each height of each layer, with
    // the white that belongs to it.
    struct Sides
    {
        CBlockRegion left, right;
    };
    virtual Sides GetSides(CNotateDC& dc) const;
    // Takes no room of its own in time: a dynamic mark at a note.
    virtual bool IsAttachedToNote() const { return false; }

    CNotation* GetParent() const override; // the slice
    CScore* GetScore() const override;
    int GetMeasureNumber() const override;
    CRect GetRect(CNotateDC& dc, bool hit = false) const override; // its outline

protected:
    explicit CVerticalObject(CVerticalSlice& slice);

private:
    friend class CVerticalSlice;
    CVerticalSlice* m_slice;
};
}

#pragma once
#include "engine/notation/Notation.h"

namespace NE {
class CVerticalMeasure;

// The sign of a break that the user set at a measure; drawn while layout handles are shown.
class CVerticalMeasureLayoutObject : public CNotation
{
    OBJECT_CLASS(CVerticalMeasureLayoutObject)

public:
    enum Kind { PageBreak = 1, SystemBreak, KeepMeasureWithPrevious, KeepSystemWithPrevious };

    CVerticalMeasureLayoutObject(CVerticalMeasure& measure, int kind)
        : kind(kind), m_measure(measure)
    {
    }

    const int kind;

    CNotation* GetParent() const override;
    CPoint GetOffset() const override;
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void Draw(CNotateDC& dc) override;
    void DeleteModelObject() override;
    bool GetKey(CNotationKey& key) const override;

private:
    CVerticalMeasure& m_measure;
};
}

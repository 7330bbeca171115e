#pragma once
#include "engine/notation/VerticalObject.h"

namespace NE {

// Room at the start of a measure, before and after the signatures. Draws nothing.
class CSpaceObject : public CVerticalObject
{
    OBJECT_CLASS(CSpaceObject)

public:
    CSpaceObject(CVerticalMeasure& measure, const CSlice& position);

    int GetWidth() const; // at the part's horizontal spacing

    std::string GetTypeName() const override { return "Space"; }
    void AccumulateSide(CAccumulateSide& sides) const override;

private:
    const int m_width; // at 100 percent
};
}

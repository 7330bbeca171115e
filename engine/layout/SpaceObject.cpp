#include "engine/layout/SpaceObject.h"

#include "engine/layout/VerticalSlice.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/VerticalMeasure.h"

namespace NE {

TRANSIENT_CLASS(CSpaceObject, CVerticalObject)

CSpaceObject::CSpaceObject(CVerticalMeasure& measure, const CSlice& position)
    : CVerticalObject(measure.GetSlice(position)),
      m_width(position == SliceSpacerBeforeClef ? 28 : 57)
{
}

int CSpaceObject::GetWidth() const
{
    const CStaffArrangement* part = GetStaffArrangement();
    return part ? m_width * part->GetHorizontalSpacing() / 100 : m_width;
}

void CSpaceObject::AccumulateSide(CAccumulateSide& sides) const
{
    if (sides.sides & CAccumulateSide::Horizontal)
        sides.AddRect({ 0, 0, GetWidth(), 1 });
}
}

#include "engine/notation/VerticalObject.h"

#include "engine/layout/VerticalSlice.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/VerticalMeasure.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CVerticalObject, CNotationLinkedToEngrave)

CVerticalObject::CVerticalObject(CVerticalSlice& slice) : m_slice(&slice)
{
    slice.m_objects.push_back(this);
}

CVerticalObject::~CVerticalObject()
{
    auto& objects = m_slice->m_objects;
    objects.erase(std::next(std::find(objects.rbegin(), objects.rend(), this)).base());
}

CVerticalMeasure& CVerticalObject::GetVerticalMeasure() const
{
    return m_slice->GetVerticalMeasure();
}
const CSlice& CVerticalObject::GetSlicePosition() const { return m_slice->GetPosition(); }
CLocation CVerticalObject::GetLocation() const { return m_slice->GetLocation(); }
int CVerticalObject::GetXInMeasure() const { return m_slice->x; }
int CVerticalObject::GetXInSystem() const { return m_slice->x + GetVerticalMeasure().left; }

CNotation* CVerticalObject::GetParent() const { return m_slice; }
CScore* CVerticalObject::GetScore() const { return GetVerticalMeasure().GetScore(); }
int CVerticalObject::GetMeasureNumber() const { return GetVerticalMeasure().GetNumber(); }
CRect CVerticalObject::GetRect(CNotateDC& dc, bool) const { return GetSubtreeBounds(*this, dc); }

// Barlines and spacers keep clear of everything on all staves.
CVerticalObject::Sides CVerticalObject::GetSides(CNotateDC& dc) const
{
    const CRect rect = GetRect(dc);
    return { { INT_MIN / 2, INT_MAX / 2, std::max(0, -rect.left) },
             { INT_MIN / 2, INT_MAX / 2, rect.right } };
}
}

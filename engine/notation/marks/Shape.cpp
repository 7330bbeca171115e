#include "engine/notation/marks/Shape.h"

#include "engine/engrave/marks/EngraveShape.h"
#include "engine/layout/Staff.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/Score.h"

namespace NE {

TRANSIENT_CLASS(CShape, CSpanningObject)

CShape::CShape(CSystem& system, CEngraveShape& engrave) : CSpanningObject(system, engrave) {}

void CEngraveShape::CreateNotation(CSystem& system) { new CShape(system, *this); }

CEngraveShape* CShape::GetEngraveShape() const { return static_cast<CEngraveShape*>(GetEngrave()); }

int CShape::GetLayer() const
{
    const int layer = GetEngrave() ? GetEngraveShape()->GetVerticalAnchor() : 0;
    return layer > 0 && layer < CCell::Layers ? layer : CCell::StaffBody;
}

void CShape::PlaceInLayer(CStaff& staff, CNotateDC& dc)
{
    const int layer = GetLayer();
    if (layer == CCell::StaffBody) {
        // Slanted and wavy lines lead from note to note.
        if (IsLevel() && GetEngraveShape()->GetShapeKind() < CEngraveShape::Wavy)
            KeepOffNotes(staff, dc);
        return;
    }
    EndAtMarks(staff);
    if (layer == CCell::DynamicsAbove || layer >= CCell::DynamicsBelow) {
        m_layerMiddle = dc.GetDynamicsMiddle(layer < CCell::StaffBody);
        return;
    }
    m_layerMiddle = (staff.outline->layerBottom[layer].GetMaxHeight() -
                     staff.outline->layerTop[layer].GetMaxHeight()) /
                    2;
}

CSpanningObject::Heights CShape::GetHeights() const
{
    return GetLayer() == CCell::StaffBody ? CSpanningObject::GetHeights()
                                          : Heights{ m_layerMiddle, m_layerMiddle };
}

void CShape::Draw(CNotateDC& dc)
{
    if (!GetEngrave())
        return;
    const Ends ends = GetSegmentEnds();
    const int kind = GetEngraveShape()->GetShapeKind(), state = static_cast<int>(GetStateFlags());
    if (kind < CEngraveShape::Wavy)
        dc.DrawThinLine(ends.start, ends.end, state, static_cast<CNotateDC::LineStyle>(kind));
    else
        dc.DrawWavyLine(ends.start.x, ends.start.y, ends.end.x, ends.end.y, state);
    if ((kind == CEngraveShape::Glissando || kind == CEngraveShape::Portamento) &&
        !dc.IsHidden(state) && GetStaffArrangement()) {
        const CSongFontManager& fonts = *GetFontManager();
        const auto& font = fonts.ResolveFont(*GetStaffArrangement(),
                                             GetStaffArrangement()->GetFontIndex(FontDefault));
        dc.DrawAngledText(ends.start.x, ends.start.y, ends.end.x, ends.end.y,
                          kind == CEngraveShape::Glissando ? "Gliss." : "Port.", font, state);
    }
}
}

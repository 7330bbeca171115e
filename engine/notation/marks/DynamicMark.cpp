#include "engine/notation/marks/DynamicMark.h"

#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/layout/Staff.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/TextCell.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CDynamicMark, CCell)

namespace {
enum Placement { Free, AboveNote, BelowNote, AboveStaff, BelowStaff, LowestBelowStaff };

// Files may have other values; they mean above the staff.
int LayerOf(int placement)
{
    switch (placement) {
    case Free: return CCell::FreeDynamics;
    case AboveNote:
    case BelowNote: return CCell::StaffBody;
    case BelowStaff: return CCell::DynamicsBelow;
    case LowestBelowStaff: return CCell::DynamicsLowest;
    default: return CCell::DynamicsAbove;
    }
}
}

CDynamicMark::CDynamicMark(CMeasure& measure, const CSlice& position, CEngraveDynamicMark& engrave)
    : CCell(measure, position, LayerOf(engrave.GetPlacement()))
{
    LinkToEngrave(&engrave);
}

CEngraveDynamicMark* CDynamicMark::GetEngraveDynamicMark() const
{
    return static_cast<CEngraveDynamicMark*>(GetEngrave());
}

void CDynamicMark::SetPlacement(CUndoManager* undo, int placement)
{
    CEngraveDynamicMark* mark = GetEngraveDynamicMark();
    mark->SetPlacement(undo, placement);
    mark->SetOffsets(undo, 0, 0);
    SetLayer(LayerOf(placement));
}

bool CDynamicMark::IsAttachedToNote() const
{
    const CEngraveDynamicMark* mark = GetEngraveDynamicMark();
    return mark && (mark->GetPlacement() == AboveNote || mark->GetPlacement() == BelowNote);
}

CPoint CDynamicMark::GetAnchor(CNotateDC& dc, bool drawing) const
{
    const CEngraveDynamicMark& mark = *GetEngraveDynamicMark();
    CPoint anchor = { mark.GetXOffset(), mark.GetYOffset() };
    if (IsAttachedToNote()) {
        const CChordCell* chords = GetMeasure()->FindChordCell(GetSlicePosition());
        const auto extent = chords
                                ? chords->GetVoicesVerticalExtent(dc, false)
                                : CChordCell::Extent{ dc.StepToLogicalY(4), dc.StepToLogicalY(4) };
        anchor.y += mark.GetPlacement() == AboveNote ? std::min<int>(extent.top, 0)
                                                     : std::max<int>(extent.bottom, dc.StaffHeight);
    } else if (drawing && mark.GetPlacement() == LowestBelowStaff) {
        // It hangs in the middle between two staves, wherever justification put them.
        if (const CStaff* staff = GetStaff())
            anchor.y += staff->betweenStaffOffset;
    }
    return anchor;
}

namespace {
struct Look
{
    int font;
    bool above, anchored;
};
Look LookOf(const CDynamicMark& mark)
{
    const int placement = mark.GetEngraveDynamicMark()->GetPlacement();
    const CStaffArrangement* part = mark.GetStaffArrangement();
    return { part ? mark.GetFontManager()->GetRoleGlobalFontIndex(*part, FontDefault) : 0,
             placement == AboveNote || LayerOf(placement) == CCell::DynamicsAbove,
             placement != Free };
}
}

CRect CDynamicMark::GetRect(CNotateDC& dc, bool hit) const
{
    if (!GetEngrave())
        return {};
    const Look look = LookOf(*this);
    CRect rect = dc.GetDynamicMarkRect(GetEngraveDynamicMark()->GetType(), look.font, look.above,
                                       look.anchored, GetAnchor(dc, hit));
    rect.Inflate(dc.NoteHeadTwoThirds, 0);
    return rect;
}

void CDynamicMark::AccumulateSide(CAccumulateSide& sides) const
{
    if (GetEngrave())
        sides.AddRect(GetRect(sides.dc));
}

void CDynamicMark::Draw(CNotateDC& dc)
{
    if (!GetEngrave())
        return;
    const Look look = LookOf(*this);
    dc.DrawDynamicMark(GetEngraveDynamicMark()->GetType(), look.font, look.above, look.anchored,
                       GetAnchor(dc, true), GetStateFlags());
}

bool CDynamicMark::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.track = GetTrack();
    key.measure = GetMeasureNumber();
    key.slice = GetSlicePosition();
    // In any layer: the user may have moved it.
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        CMeasure* measure = score.FindMeasure(k.track, k.measure);
        for (CCell* cell : measure ? measure->GetCells() : std::span<CCell* const>())
            if (cell->IsKindOf(Class) && cell->GetSlicePosition() == k.slice)
                return cell;
        return nullptr;
    };
    return true;
}

void CEngraveDynamicMark::CreateNotation(CUndoManager*, CScore* score)
{
    if (m_type > 0 && m_type < TypeCount) // newer programs may have others
        ShowMark<CDynamicMark>(*this, *score);
}
}

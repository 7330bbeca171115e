#include "engine/notation/marks/Ending.h"

#include "engine/layout/BlockRegion.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

namespace NE {

TRANSIENT_CLASS(CEnding, CNotation)

CEnding::CEnding(CStaff& staff, int firstMeasure, int passes)
    : firstMeasure(firstMeasure), lastMeasure(firstMeasure), passes(passes), m_staff(staff)
{
    staff.GetEndings().Add(this);
}

CEnding::~CEnding() { m_staff.GetEndings().Remove(this); }

CNotation* CEnding::GetParent() const { return &m_staff; }
CPoint CEnding::GetOffset() const { return { 0, m_staff.layerOffset[CCell::Endings] }; }

CEnding::Ends CEnding::GetEnds() const
{
    const CSystem& system = m_staff.GetParentSystem();
    return { system.GetMeasureHorzExtent(firstMeasure).left,
             system.GetMeasureHorzExtent(lastMeasure).right - 32 };
}

int CEnding::GetFont() const
{
    const CStaffArrangement* part = GetStaffArrangement();
    return part ? GetFontManager()->GetRoleGlobalFontIndex(*part, FontEndingNumbers) : 0;
}

void CEnding::AccumulateSide(CAccumulateSide& sides) const
{
    sides.AddDrawing(*this, { .top = 32, .bottom = 32 });
}

void CEnding::Draw(CNotateDC& dc)
{
    const Ends ends = GetEnds();
    dc.DrawEnding(GetFont(), 0, ends.left, ends.right, passes, endStyle != 0, GetStateFlags());
}

void CEnding::DeleteModelObject()
{
    CNotation::DeleteModelObject();
    GetScore()->GetConductor()->RemoveEnding(firstMeasure);
}

bool CEnding::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.measure = firstMeasure;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        return FindEndingAt(score, k.measure);
    };
    return true;
}

CEnding* FindEndingAt(const CScore& score, int firstMeasure)
{
    const CSystem* system = score.FindSystemOfMeasure(firstMeasure);
    if (!system)
        return nullptr;
    for (auto& staff : system->GetStaves())
        for (CEnding* ending : staff->GetEndings())
            if (ending->firstMeasure == firstMeasure)
                return ending;
    return nullptr;
}

void BuildEndings(CStaff& staff)
{
    staff.GetEndings().DeleteAll();
    CConductor& conductor = *staff.GetScore()->GetConductor();
    const int first = staff.GetFirstMeasureNumber(), last = staff.GetLastMeasureNumber();
    CEnding* open = nullptr;
    int option = 0, plannedLast = 0; // of the open ending
    auto begin = [&](int measure, int start, int passes) {
        const CConductorMeasure* source = conductor.GetConductorMeasure(start);
        open = new CEnding(staff, measure, passes);
        option = source->GetEndingOption();
        plannedLast = start + source->GetEndingMeasureCount() - 1;
    };
    auto close = [&](int measure, int endStyle) {
        open->lastMeasure = measure;
        open->endStyle = endStyle;
        open = nullptr;
    };

    if (const int start = conductor.FindEndingStart(first); start >= 0)
        begin(first, start, 0);
    for (int i = first; i <= last; ++i) {
        const CConductorMeasure* measure = conductor.GetConductorMeasure(i);
        if (measure->GetEndingPasses()) {
            if (open && open->firstMeasure == i)
                delete open;
            else if (open)
                close(i - 1, 0);
            begin(i, i, measure->GetEndingPasses());
        }
        if (open && (measure->IsRepeatEnd() || i >= plannedLast))
            close(i, option);
    }
    if (open)
        close(last, 1);
}
}

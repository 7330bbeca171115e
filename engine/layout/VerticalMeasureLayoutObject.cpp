#include "engine/layout/VerticalMeasureLayoutObject.h"

#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/ConductorMeasure.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/Score.h"

namespace NE {

TRANSIENT_CLASS(CVerticalMeasureLayoutObject, CNotation)

namespace {
constexpr int KeepSystemSign = 201, KeepMeasureSign = 202;

bool IsBreak(int kind) { return kind <= CVerticalMeasureLayoutObject::SystemBreak; }
}

CNotation* CVerticalMeasureLayoutObject::GetParent() const { return &m_measure; }

// A break stands over its whole system, the signs side by side over the start of their measure.
CPoint CVerticalMeasureLayoutObject::GetOffset() const
{
    constexpr int HeadWidth = 76, SignWidth = 128, Height = -128;
    if (IsBreak(kind))
        return { -m_measure.left, 0 };
    return { kind == KeepMeasureWithPrevious ? HeadWidth : 2 * HeadWidth + SignWidth, Height };
}

CRect CVerticalMeasureLayoutObject::GetRect(CNotateDC& dc, bool) const
{
    const CScore* score = GetScore();
    if (!score || !m_measure.system || !score->AreLayoutHandlesShown())
        return {};
    if (!IsBreak(kind))
        return dc.GetGlyphRect(0, 0,
                               kind == KeepMeasureWithPrevious ? KeepMeasureSign : KeepSystemSign);
    const CFont font = dc.GetTextFont(
        GetFontManager()->GetRoleGlobalFontIndex(*GetStaffArrangement(), FontDefault));
    return { 0, -static_cast<int>(font.Ascent() + font.Descent()), m_measure.system->measuresWidth,
             0 };
}

void CVerticalMeasureLayoutObject::Draw(CNotateDC& dc)
{
    const CRect rect = GetRect(dc);
    if (rect.IsEmpty())
        return;
    const int state = GetStateFlags() & ~Greyed;
    CDrawModeGuard guard(dc);
    if (!IsBreak(kind)) {
        dc.DrawGlyph(0, 0, kind == KeepMeasureWithPrevious ? KeepMeasureSign : KeepSystemSign,
                     state);
        return;
    }
    const bool page = kind == PageBreak;
    const char* text = page ? "  page break  " : " system break  ";
    dc.SelectTextFont(
        GetFontManager()->GetRoleGlobalFontIndex(*GetStaffArrangement(), FontDefault));
    dc.DC->SetBkMode(TRANSPARENT);
    dc.DC->SetTextColor(dc.GetStateColor(state));
    const int width = dc.DC->GetTextExtent(text).cx;
    const int from = (rect.right - width) / 2, y = rect.top / 2;
    dc.DC->TextOut(from, rect.top, text);
    dc.DC->SelectObject(CPen{ page ? PS_DASH : PS_DOT, 1, dc.GetStateColor(state) });
    dc.DC->Line({ 0, y }, { from, y });
    dc.DC->Line({ from + width, y }, { rect.right, y });
}

void CVerticalMeasureLayoutObject::DeleteModelObject()
{
    if (CStaffArrangement* part = GetStaffArrangement())
        m_measure.GetConductorMeasure()->SetLayoutMark(
            GetUndoManager(), part, static_cast<CConductorMeasureLayoutItem::Mark>(kind), false);
}

bool CVerticalMeasureLayoutObject::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.measure = m_measure.GetNumber();
    key.value = kind == KeepSystemWithPrevious;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        const CVerticalMeasure* column = score.GetVerticalMeasure(k.measure);
        return column ? column->GetLayoutMark(k.value) : nullptr;
    };
    return true;
}
}

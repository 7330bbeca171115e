#include "engine/notation/Barline.h"

#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/layout/BlockRegion.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/NotationDrag.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace NE {

TRANSIENT_CLASS(CBarline, CVerticalObject)

CBarline::CBarline(CVerticalMeasure& measure, const CSlice& position, CEngraveBarline* engrave)
    : CVerticalObject(measure.GetSlice(position))
{
    CBarline::LinkToEngrave(engrave);
}

void CBarline::LinkToEngrave(CEngrave* engrave)
{
    CVerticalObject::LinkToEngrave(engrave);
    style = engrave ? GetEngraveBarline()->GetBarlineStyle() : CEngraveBarline::Single;
}

CEngraveBarline* CBarline::GetEngraveBarline() const
{
    return static_cast<CEngraveBarline*>(GetEngrave());
}

bool CBarline::IsAtSystemEnd() const
{
    const CSystem* system = GetVerticalMeasure().system;
    return IsAtMeasureEnd() && system && system->IsLastMeasure(GetMeasureNumber());
}

int CBarline::GetDisplayedStyle() const
{
    if (IsAtSystemEnd() && style == CEngraveBarline::Start)
        return CEngraveBarline::Single;
    if (IsAtSystemEnd() && style == CEngraveBarline::EndAndStart)
        return CEngraveBarline::End;
    return style;
}

void CBarline::SetBarlineStyle(CUndoManager* undo, int newStyle)
{
    if (!GetEngrave() && newStyle != CEngraveBarline::Single)
        LinkToEngrave(GetVerticalMeasure().GetConductorMeasure()->GetEngraveBarline(undo, true));
    if (CEngraveBarline* engrave = GetEngraveBarline())
        engrave->SetBarlineStyle(undo, newStyle);
    // The next measure shows the start part when it begins a system, perhaps on the next page.
    if (const CVerticalMeasure* next = GetVerticalMeasure().GetNextVerticalMeasure();
        next && newStyle != style)
        next->GetConductorMeasure()->SetNeedsEngraving(undo);
    style = newStyle;
}

// ---- Drawing ------------------------------------------------------------------------------------

std::vector<CBarlineGroup> GetBarlineGroups(CNotateDC& dc, const CSystem& system, bool allStaves)
{
    const int origin = system.GetAbsolutePosition().y;
    const auto toPixels = [&](int y) { return dc.ToPixelsY(origin + y) - dc.ToPixelsY(origin); };
    std::vector<CBarlineGroup> groups;
    bool open = false;
    for (const auto& staff : system.GetStaves()) {
        if (!staff->IsShown())
            continue;
        if (!open || (staff->startsBarlineGroup && !allStaves))
            groups.push_back({ staff->GetTop(), 0, toPixels(staff->GetTop()), 0, {} });
        CBarlineGroup& group = groups.back();
        const int spaces = std::max(0, staff->GetLineCount() - 1);
        group.bottom = staff->GetTop() + spaces * dc.StaffSpace;
        group.bottomPx = toPixels(staff->GetTop()) + spaces * dc.StaffSpacePx + dc.StaffLinePx;
        group.middles.push_back((staff->GetTop() + group.bottom) / 2);
        open = allStaves || !staff->endsBarlineGroup;
    }
    // On a single line alone a barline would have no length.
    for (CBarlineGroup& group : groups) {
        if (group.top == group.bottom) {
            group.top -= CNotateDC::OneLineBarlineReach;
            group.bottom += CNotateDC::OneLineBarlineReach;
            group.topPx = toPixels(group.top);
            group.bottomPx = toPixels(group.bottom);
        }
    }
    return groups;
}

void CBarline::DrawLines(CNotateDC& dc) const
{
    const CSystem* system = GetVerticalMeasure().system;
    if (!system)
        return;
    for (CBarlineGroup& group : GetBarlineGroups(dc, *system, !IsAtMeasureEnd()))
        dc.DrawBarline({ .type = GetDisplayedStyle(),
                         .top = group.topPx,
                         .bottom = group.bottomPx,
                         .leftDots = endRepeat,
                         .rightDots = startRepeat,
                         .dotYs = std::move(group.middles),
                         .toLeft = IsAtSystemEnd() },
                       GetStateFlags());
}

CRect CBarline::GetRect(CNotateDC& dc, bool) const
{
    return dc.Measure([&](CNotateDC& ink) { DrawLines(ink); });
}

CRect CBarline::GetInvalidateRect(CNotateDC& dc) const
{
    return MeasureDrawing(*this, dc) + GetAbsolutePosition();
}

void CBarline::AccumulateSide(CAccumulateSide& sides) const
{
    CRect rect = GetRect(sides.dc);
    rect.right += GetSlicePosition() == SliceStartRepeat ? 96 : 32; // before the first note
    sides.AddRect(rect);
}

void CBarline::PlaceMeasureNumber(CNotateDC& dc, CBlockRegion& outline)
{
    constexpr int Beside = 16, Over = 20;
    m_numberRise = 0;
    Number number = GetMeasureNumberText(dc);
    if (number.text.empty())
        return;
    const CRect rect = number.rect + CPoint{ GetXInSystem(), 0 };
    const int reach = outline.GetMaxHeightBetween(rect.left - Beside, rect.right + Beside);
    m_numberRise = std::max(0, reach + Over + rect.bottom);
    outline.MergeMax(CBlockRegion(rect.left, rect.right, m_numberRise - rect.top));
}

CBarline::Number CBarline::GetMeasureNumberText(CNotateDC& dc) const
{
    const CSystem* system = GetVerticalMeasure().system;
    const CSong* song = GetSong();
    const CStaffArrangement* part = GetStaffArrangement();
    const CStaff* top = system ? system->GetFirstVisibleStaff() : nullptr;
    if (!top || !song || !part || IsAtSystemEnd())
        return {};

    const bool atStart = !IsAtMeasureEnd();
    const CMultiMeasureRest& rest = GetVerticalMeasure().multiRest;
    const int measure = atStart ? (rest ? rest.first : GetMeasureNumber()) : GetMeasureNumber() + 1;
    if (GetSlicePosition() == SliceSystemStart &&
        GetVerticalMeasure().FindBarline(SliceStartRepeat))
        return {}; // it stands at the start barline
    const int shown = measure + song->GetFirstMeasureNumber();
    const CSong::MeasureNumbering numbering = song->GetMeasureNumbering();
    const bool wanted =
        numbering.mode == 0 ? atStart : numbering.interval > 0 && shown % numbering.interval == 0;
    if (measure == 0 || !wanted)
        return {};

    Number number;
    number.text = std::to_string(shown);
    const CFont font =
        dc.GetTextFont(song->GetFonts().GetRoleGlobalFontIndex(*part, FontMeasureNumbers));
    const int width = static_cast<int>(std::ceil(font.TextWidth(number.text)));
    // At the start of a system it has to clear the clef.
    constexpr int AboveClef = 132, AboveStaff = 40;
    number.baseline = { atStart ? 0 : -width / 2,
                        top->GetTop() - (atStart ? AboveClef : AboveStaff) - m_numberRise };
    number.rect = { number.baseline.x,
                    number.baseline.y - static_cast<int>(std::ceil(font.Ascent())),
                    number.baseline.x + width, number.baseline.y };
    return number;
}

void CBarline::Draw(CNotateDC& dc)
{
    CDrawModeGuard guard(dc);
    const Number number = GetMeasureNumberText(dc);
    if (!number.text.empty()) {
        dc.SelectTextFont(
            GetFontManager()->GetRoleGlobalFontIndex(*GetStaffArrangement(), FontMeasureNumbers));
        dc.DC->SetBkMode(TRANSPARENT);
        dc.DC->SetTextAlign(TA_BASELINE);
        dc.DC->SetTextColor(dc.GetStateColor(GetStateFlags()));
        dc.DC->TextOut(number.baseline.x, number.baseline.y, number.text);
    }
    DrawLines(dc);
}

// ---- Stretched measures -------------------------------------------------------------------------

bool CBarline::IsMovable() const
{
    return GetScore()->AreLayoutHandlesShown() && IsAtMeasureEnd() && GetVerticalMeasure().system;
}

CPoint CBarline::GetOffset() const { return CVerticalObject::GetOffset() + CPoint{ m_pulled, 0 }; }

CPoint CBarline::GetHandlePosition(CNotateDC& dc, int) const
{
    const CSize size = GetHandleSize(dc);
    const CRect rect = GetRect(dc);
    return { (rect.left + rect.right - size.cx) / 2, (rect.top + rect.bottom - size.cy) / 2 };
}

void CBarline::OnEndMove(CUndoManager* undo, CNotateDC&, int)
{
    constexpr int Least = 20, Most = 800;
    const CVerticalMeasure& column = GetVerticalMeasure();
    const int width = std::max(1, column.right - column.left), pulled = std::exchange(m_pulled, 0);
    CConductorMeasure& measure = *column.GetConductorMeasure();
    const std::int64_t percent =
        std::int64_t{ measure.GetStretchPercent(GetStaffArrangement()) } * (width + pulled) / width;
    if (pulled)
        measure.SetStretchPercent(undo, GetStaffArrangement(),
                                  static_cast<int>(std::clamp<std::int64_t>(percent, Least, Most)));
}

bool CBarline::IsStretchDefault() const
{
    return GetVerticalMeasure().GetConductorMeasure()->GetStretchPercent(GetStaffArrangement()) ==
           100;
}

void CBarline::ResetStretch(CUndoManager* undo)
{
    GetVerticalMeasure().GetConductorMeasure()->SetStretchPercent(undo, GetStaffArrangement(), 100);
}

bool CBarline::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.measure = GetMeasureNumber();
    key.slice = GetSlicePosition();
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        const CVerticalMeasure* column = score.GetVerticalMeasure(k.measure);
        return column ? column->FindBarline(k.slice) : nullptr;
    };
    return true;
}
}

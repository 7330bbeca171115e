#include "engine/notation/Barline.h"

#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/layout/drawing/SongFont.h"
#include "engine/model/Conductor.h"
#include "engine/model/Song.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

#include <cmath>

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
    style = newStyle;
}

// ---- Drawing ------------------------------------------------------------------------------------

std::vector<CBarlineGroup> GetBarlineGroups(CNotateDC& dc, const CSystem& system, bool allStaves)
{
    std::vector<CBarlineGroup> groups;
    bool open = false;
    for (const auto& staff : system.GetStaves()) {
        if (!staff->IsShown())
            continue;
        if (!open || (staff->startsBarlineGroup && !allStaves))
            groups.push_back({ staff->GetTop(), 0, {} });
        CBarlineGroup& group = groups.back();
        group.bottom = staff->GetTop() + std::max(0, staff->GetLineCount() - 1) * dc.StaffSpace;
        group.middles.push_back((staff->GetTop() + group.bottom) / 2);
        open = allStaves || !staff->endsBarlineGroup;
    }
    // On a single line alone a barline would have no length.
    for (CBarlineGroup& group : groups) {
        if (group.top == group.bottom) {
            group.top -= CNotateDC::OneLineBarlineReach;
            group.bottom += CNotateDC::OneLineBarlineReach;
        }
    }
    return groups;
}

CRect CBarline::GetRect(CNotateDC& dc, bool) const
{
    const CSystem* system = GetVerticalMeasure().system;
    CNotateDC::Barline line{ .type = GetDisplayedStyle(), .toLeft = IsAtSystemEnd() };
    line.leftDots = endRepeat;
    line.rightDots = startRepeat;
    if (system) {
        const std::vector<CBarlineGroup> groups = GetBarlineGroups(dc, *system, true);
        if (groups.empty())
            return {};
        line.top = groups.front().top;
        line.bottom = groups.back().bottom;
        line.dotYs = groups.front().middles;
    }
    return dc.GetBarlineRect(line);
}

void CBarline::AccumulateSide(CAccumulateSide& sides) const
{
    CRect rect = GetRect(sides.dc);
    rect.right += GetSlicePosition() == SliceStartRepeat ? 96 : 32; // before the first note
    sides.AddRect(rect);
    // The number keeps off what is above it, but notes need not move aside for it.
    if (sides.sides == CAccumulateSide::Vertical) {
        const Number number = GetMeasureNumberText(sides.dc);
        if (!number.text.empty())
            sides.AddRect(number.rect);
    }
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
        GetVerticalMeasure().GetConductorMeasure()->IsRepeatStart())
        return {}; // it stands at the repeat sign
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
                        top->GetTop() - (atStart ? AboveClef : AboveStaff) };
    number.rect = { number.baseline.x,
                    number.baseline.y - static_cast<int>(std::ceil(font.Ascent())),
                    number.baseline.x + width, number.baseline.y };
    return number;
}

void CBarline::Draw(CNotateDC& dc)
{
    const CSystem* system = GetVerticalMeasure().system;
    if (!system)
        return;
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
    for (CBarlineGroup& group : GetBarlineGroups(dc, *system, !IsAtMeasureEnd()))
        dc.DrawBarline({ .type = GetDisplayedStyle(),
                         .top = group.top,
                         .bottom = group.bottom,
                         .leftDots = endRepeat,
                         .rightDots = startRepeat,
                         .dotYs = std::move(group.middles),
                         .toLeft = IsAtSystemEnd() },
                       GetStateFlags());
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

#include "engine/notation/marks/FreeText.h"

#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/layout/FindLocationAtPoint.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/NotationDrag.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/MIText.h"

#include <cstdlib>

namespace NE {

TRANSIENT_CLASS(CFreeText, CNotationLinkedToEngrave)
TRANSIENT_CLASS(CSymbol, CFreeText)

CFreeText::CFreeText(CMeasure& measure, CEngraveFreeText& engrave) : m_measure(measure)
{
    LinkToEngrave(&engrave);
    measure.GetFreeTexts().Add(this);
}

CFreeText::~CFreeText() { m_measure.GetFreeTexts().Remove(this); }
CSymbol::~CSymbol() = default;

CEngraveFreeText* CFreeText::GetEngraveFreeText() const
{
    return static_cast<CEngraveFreeText*>(GetEngrave());
}

int CFreeText::GetFontRole() const { return FontFreeText; }
CNotation* CFreeText::GetParent() const { return &m_measure; }
CScore* CFreeText::GetScore() const { return m_measure.GetScore(); }

CRect CFreeText::GetRectAt(CNotateDC& dc, CPoint anchor) const
{
    const CMIText text(*this);
    const CMIText::Font font = text.GetFont();
    CRect rect = dc.GetMultiLineTextRect(anchor.x, anchor.y, text.GetText(), font.index, font.size);
    const int margin = std::max(0, GetEngraveFreeText()->GetFrameMargin());
    rect.Inflate(margin, margin);
    return rect;
}

int CFreeText::GetXOfPosition() const
{
    const CVerticalMeasure& column = m_measure.GetVerticalMeasure();
    return column.PositionToX(GetEngraveFreeText()->GetPosition()) - column.GetLeftX();
}

// A text that would run over the edge of the sheet, where printers leave it blank, begins further left.
CPoint CFreeText::GetAnchorPoint() const
{
    constexpr int Edge = 128;
    const CEngraveFreeText& text = *GetEngraveFreeText();
    const CPoint at{ GetXOfPosition() + text.GetXOffset(), text.GetYOffset() };
    const CRect rect =
        GetRectAt(GetScore()->GetMeasuringDC(), at) + m_measure.GetAbsolutePosition();
    const int over = std::min(rect.right - (GetScore()->extentX - Edge), rect.left);
    return { at.x - std::max(0, over), at.y };
}

CRect CFreeText::GetRect(CNotateDC& dc, bool) const
{
    return GetEngrave() && GetStaffArrangement() ? GetRectAt(dc, GetAnchorPoint()) : CRect();
}

void CFreeText::Draw(CNotateDC& dc)
{
    const CRect rect = GetRect(dc);
    if (rect.IsEmpty())
        return;
    CDrawModeGuard guard(dc);
    dc.SetDrawMode(CNotateDC::Logical);
    const CEngraveFreeText& engrave = *GetEngraveFreeText();
    if (IsSelected() && dc.MarksSelection()) {
        // Shows what the text belongs to.
        const CPoint anchor = GetAnchorPoint();
        dc.DC->SelectObject(CPen{ PS_DOT, 1, dc.GetFlagColor(Selected) });
        dc.DC->Line({ GetXOfPosition(), 0 }, anchor);
    }
    const int margin = engrave.GetFrameMargin();
    if (margin >= 0) {
        dc.DC->SelectObject(CPen{ PS_SOLID, 1, RGB(0, 0, 0) });
        dc.DC->SelectObject(CBrush{ RGB(255, 255, 255) });
        dc.DC->Rectangle(rect);
    }
    const CMIText text(*this);
    const CMIText::Font font = text.GetFont();
    dc.DrawMultiLineText(rect.left + std::max(0, margin), rect.top + std::max(0, margin),
                         text.GetText(), font.index, font.size, GetStateFlags());
}

void CFreeText::MoveBy(CUndoManager* undo, CNotateDC&, CSize distance, int)
{
    CEngraveFreeText& text = *GetEngraveFreeText();
    const CPoint from = GetAnchorPoint();
    text.SetOffsets(undo, from.x - GetXOfPosition() + distance.cx, from.y + distance.cy);
}

void CFreeText::OnEndMove(CUndoManager* undo, CNotateDC& dc, int)
{
    // Above and below, the layout makes room for it.
    if (const int aside = GetWayOntoSheet(*this, dc).cx)
        MoveBy(undo, dc, { aside, 0 }, 0);
    const CPoint at = GetAnchorPoint() + m_measure.GetAbsolutePosition();
    CFindLocationAtPoint under(*GetPage(), at, dc);
    under.preferredTrack = GetTrack();
    if (!under.Find())
        return;
    CEngraveFreeText& text = *GetEngraveFreeText();
    CTrackMeasure* measure = under.track->GetTrackMeasure(under.location.measure, undo);
    if (measure != text.GetParent()) {
        text.SetParent(undo, measure);
        CNotationKey key;
        GetKey(key);
        key.track = under.track;
        key.measure = under.location.measure;
        GetScore()->GetSelection().Follow(&text, &text, key);
    }
    CSlice position = under.location.slice;
    position.offset = 0;
    text.SetPosition(undo, position);
    const CPoint system = under.system->GetAbsolutePosition();
    text.SetOffsets(undo, at.x - system.x - under.system->LocationToX(dc, under.location),
                    at.y - system.y - under.staff->GetTop());
}

bool CFreeText::GetKey(CNotationKey& key) const
{
    key.notationClass = &GetRuntimeClass();
    key.track = GetTrack();
    key.measure = m_measure.GetNumber();
    key.engrave = GetEngrave();
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        CMeasure* measure = score.FindMeasure(k.track, k.measure);
        return measure ? measure->FindFreeText(static_cast<const CEngrave*>(k.engrave)) : nullptr;
    };
    return GetEngrave() != nullptr;
}

int CSymbol::GetSymbolCode() const
{
    const std::string text = GetEngrave() ? CMIText(*this).GetText() : std::string();
    return text.empty() ? 0 : std::atoi(text.c_str() + 1);
}

void CTrackMeasure::CreateFreeTextNotation(CScore* score)
{
    CStaffRow* row = score->FindRow(GetOwningTrack());
    if (!row)
        return;
    for (CEngraveFreeText* text = m_firstFreeText; text; text = text->GetNext()) {
        CMeasure& measure = *row->GetMeasure(GetMeasureIndex());
        CNotation* shown = FindNotationOf(*text, *score);
        if (shown && shown->GetParent() == &measure)
            continue;
        delete shown; // it came from another measure, which may not have been engraved again yet
        if (text->IsSymbol())
            new CSymbol(measure, *text);
        else
            new CFreeText(measure, *text);
    }
}
}

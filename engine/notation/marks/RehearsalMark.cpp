#include "engine/notation/marks/RehearsalMark.h"

#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/TextCell.h"

namespace NE {

TRANSIENT_CLASS(CRehearsalMark, CCell)

CRehearsalMark::CRehearsalMark(CMeasure& measure, const CSlice& position,
                               CEngraveRehearsalMark& engrave)
    : CCell(measure, position, RehearsalMarks)
{
    LinkToEngrave(&engrave);
}

CRehearsalMark::~CRehearsalMark() = default;

int CRehearsalMark::GetFontRole() const { return FontRehearsalMarks; }

namespace {
constexpr int MarginX = 36, MarginY = 24, FrameWidth = 18;
}

CRect CRehearsalMark::GetBox(const CNotateDC& dc, const std::string& text, int fontIndex,
                             int fontSize)
{
    CRect rect = dc.GetMixedTextRect(text.empty() ? "X" : text, fontIndex, fontSize);
    rect.Inflate(MarginX, MarginY);
    return rect;
}

CRect CRehearsalMark::GetRect(CNotateDC& dc, bool) const
{
    if (!GetEngrave() || !GetStaffArrangement())
        return {};
    const CMIText text(*this);
    const CMIText::Font font = text.GetFont();
    return GetBox(dc, text.GetText(), font.index, font.size);
}

void CRehearsalMark::Draw(CNotateDC& dc)
{
    CRect box = GetRect(dc);
    if (box.IsEmpty())
        return;
    CDrawModeGuard guard(dc);
    dc.SetDrawMode(CNotateDC::Logical);
    CBrush ground = HOLLOW_BRUSH;
    switch (GetScore()->GetHost().GetPracticeMark(*this)) {
    case CScoreHost::PracticeMark::Start: ground = CBrush{ RGB(192, 255, 192) }; break;
    case CScoreHost::PracticeMark::End: ground = CBrush{ RGB(255, 192, 192) }; break;
    case CScoreHost::PracticeMark::None: break;
    }
    const int state = GetStateFlags();
    dc.DC->SelectObject(ground);
    dc.DC->SelectObject(CPen{ PS_SOLID, FrameWidth, dc.GetStateColor(state) });
    box.Inflate(-FrameWidth / 2, -FrameWidth / 2);
    dc.DC->Rectangle(box);

    const CMIText text(*this);
    const CMIText::Font font = text.GetFont();
    if (!text.GetText().empty())
        dc.DrawMixedText(text.GetText(), 0, 0, font.index, font.size, CNotateDC::TextSymbolZoom,
                         state);
}

void CEngraveRehearsalMark::CreateNotation(CUndoManager*, CScore* score)
{
    ShowMark<CRehearsalMark>(*this, *score);
}
}

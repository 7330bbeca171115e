#include "engine/layout/drawing/NotateDC.h"

#include "engine/layout/drawing/PixelScope.h"
#include "engine/model/parts/GlobalFontArray.h"
#include "engine/model/values/Error.h"

#include <atomic>
#include <cmath>
#include <utility>

namespace NE {

// ---- Life ---------------------------------------------------------------------------------------

CNotateDC::CNotateDC(CDC& dc, int musicFontSize, int zoom, CPoint origin)
    : CGlyphMetrics(Find(musicFontSize, zoom, dc)), DC(&dc), MusicFontSize(musicFontSize),
      Zoom(zoom), OriginX(origin.x), OriginY(origin.y), m_savedState(dc.SaveDC())
{
}

CNotateDC::CNotateDC(std::unique_ptr<CDC> dc, int musicFontSize, int zoom, CPoint origin)
    : CNotateDC(*dc, musicFontSize, zoom, origin)
{
    m_ownedDC = std::move(dc);
}

CNotateDC::CNotateDC(CNotateDC& other, int musicFontSize, int zoom)
    : CNotateDC(*other.DC, musicFontSize, zoom, { other.OriginX, other.OriginY })
{
}

CNotateDC::~CNotateDC() { DC->RestoreDC(m_savedState); }

// ---- Modes --------------------------------------------------------------------------------------

int CNotateDC::SetDrawMode(int mode)
{
    ENGINE_ASSERT(mode >= NoMode && mode <= LogicalWithTextFont, "notatedc");
    ENGINE_ASSERT(mode != LogicalWithTextFont || m_textFontIndex >= 0, "notatedc");
    const int previous = std::exchange(m_drawMode, mode);
    if (mode == NoMode)
        return previous;
    if (mode == PixelsWithMusicFont || mode == Pixels) {
        DC->SetMapMode(MM_TEXT);
    } else {
        DC->SetMapMode(MM_ANISOTROPIC);
        DC->SetWindowExt({ WindowExtX, WindowExtY });
        DC->SetViewportExt({ ViewportExtX, ViewportExtY });
    }
    if (mode == PixelsWithMusicFont || mode == LogicalWithMusicFont)
        DC->SelectObject(m_smallFont ? CueMusicFont : MusicFont);
    else if (mode == LogicalWithTextFont)
        DC->SelectObject(m_textFont);
    return previous;
}

int CNotateDC::SelectTextFont(int globalFontIndex)
{
    m_textFont = GetTextFont(globalFontIndex);
    m_textFontIndex = globalFontIndex;
    return SetDrawMode(LogicalWithTextFont);
}

CFont CNotateDC::GetTextFont(int globalFontIndex) const
{
    return CGlobalFontArray::GetFont(globalFontIndex, MusicFontSize);
}

void CNotateDC::BeginSmallFont()
{
    if (m_smallFont)
        return;
    m_smallFont = true;
    StemWidthPx = CueStemWidthPx;
    StemWidth = 64 * StemWidthPx / StaffSpaceXPx;
    BeamThicknessPx = std::max(1, BeamThicknessPx * CuePercent / 100);
    BeamThickness = 64 * BeamThicknessPx / StaffSpaceXPx;
    if (m_drawMode == PixelsWithMusicFont || m_drawMode == LogicalWithMusicFont)
        DC->SelectObject(CueMusicFont);
}

void CNotateDC::EndSmallFont()
{
    if (!m_smallFont)
        return;
    m_smallFont = false;
    const CGlyphMetrics& normal = Find(MusicFontSize, Zoom, *DC);
    StemWidthPx = normal.StemWidthPx;
    StemWidth = normal.StemWidth;
    BeamThicknessPx = normal.BeamThicknessPx;
    BeamThickness = normal.BeamThickness;
    if (m_drawMode == PixelsWithMusicFont || m_drawMode == LogicalWithMusicFont)
        DC->SelectObject(MusicFont);
}

// ---- Units --------------------------------------------------------------------------------------

CRect CNotateDC::DeviceToLogicalRect(const CRect& px) const
{
    CRect r = { ToLogicalX(px.left), ToLogicalY(px.top), ToLogicalX(px.right),
                ToLogicalY(px.bottom) };
    if (r.right <= r.left)
        r.right = r.left + 1;
    if (r.bottom <= r.top)
        r.bottom = r.top + 1;
    return r;
}

CRect CNotateDC::LogicalToDeviceRect(const CRect& r) const
{
    return { ToPixelsX(r.left), ToPixelsY(r.top), ToPixelsX(r.right), ToPixelsY(r.bottom) };
}

// Half a pixel goes down, on both sides of the top line: a head on a line then has the line in its
// middle when a staff space is an odd number of pixels.
int CNotateDC::StepToDeviceY(int step) const
{
    const int doubled = (step + 1) * StaffSpacePx + 1;
    return (doubled - (doubled < 0)) / 2;
}

int CNotateDC::LengthToLogical(int thousandths, bool horizontal) const
{
    const int dpi = DC->GetDeviceCaps(horizontal ? LOGPIXELSX : LOGPIXELSY);
    return static_cast<int>(std::int64_t{ thousandths } * dpi / 1000 * WindowExtX / ViewportExtX);
}

// ---- Colours ------------------------------------------------------------------------------------

namespace {

// The colours that a program may choose, in order of precedence.
struct ChoosableColor
{
    int flag;
    std::atomic<COLORREF> color;
};
ChoosableColor choosableColors[] = {
    { CNotateDC::PlayedNote, RGB(255, 0, 255) }, { CNotateDC::PlayedLyric, RGB(255, 0, 0) },
    { CNotateDC::Selected, RGB(0, 0, 255) },     { CNotateDC::MarkedRed, RGB(255, 0, 128) },
    { CNotateDC::MarkedGreen, RGB(0, 255, 0) },
};

}

COLORREF CNotateDC::GetStateColor(int state) const
{
    if (!state)
        return RGB(0, 0, 0);
    const bool dimmed = state & HiddenRest;
    for (const ChoosableColor& c : choosableColors)
        if (state & c.flag)
            return c.flag == Selected && dimmed ? RGB(64, 64, 255) : c.color.load();
    if (dimmed)
        return RGB(128, 128, 128);
    if (state & Greyed)
        return RGB(192, 192, 192);
    if (state & WrittenOutOrnament)
        return RGB(192, 128, 192);
    if (state & Knockout)
        return RGB(255, 255, 255);
    return state & CurrentColor ? DC->GetTextColor() : RGB(0, 0, 0);
}

COLORREF CNotateDC::GetFlagColor(int flag) const
{
    for (const ChoosableColor& c : choosableColors)
        if (flag == c.flag)
            return c.color;
    return flag == Greyed || flag == CurrentColor ? GetStateColor(flag) : RGB(0, 0, 0);
}

void CNotateDC::SetStateColor(int flag, COLORREF color)
{
    for (ChoosableColor& c : choosableColors)
        if (c.flag == flag) {
            c.color = color;
            return;
        }
    ENGINE_FAIL("notatedc");
}

// ---- Glyphs -------------------------------------------------------------------------------------

CRect CNotateDC::MovedGlyph(int code, bool cue, int x, int baseline) const
{
    const CRect& ink = (cue ? CueGlyphRects : GlyphRects)[code & 0xFF];
    return ink + CPoint{ x, baseline - (cue ? CueMusicAscent : MusicAscent) };
}

void CNotateDC::PutGlyph(int xPx, int baselinePx, int code) const
{
    if (CInk* ink = DC->GetInk()) {
        const GlyphTable& signs = DC->GetFont() == CueMusicFont ? CueInkPx : InkPx;
        ink->Add(signs[code & 0xFF] + CPoint{ xPx, baselinePx } + DC->GetViewportOrg());
        return;
    }
    DC->DrawGlyph(xPx, baselinePx, static_cast<char32_t>(code));
}

// A line in pixels that is `width` thick: downwards when it lies, to the right when it stands.
void CNotateDC::Stroke(CPoint from, CPoint to, int width, COLORREF color) const
{
    const bool lies = std::abs(to.x - from.x) >= std::abs(to.y - from.y);
    const CPoint thick = lies ? CPoint{ 0, width } : CPoint{ width, 0 };
    const CPoint corners[] = { from, to, to + thick, from + thick };
    DC->FillPolygon(corners, color);
}

void CNotateDC::DrawGlyph(int x, int y, int code, int state)
{
    if (IsHidden(state))
        return;
    CPixelScope pixels(*this, GetStateColor(state));
    PutGlyph(ToPixelsX(x), ToPixelsY(y), code);
}

CRect CNotateDC::GetGlyphRect(int x, int y, int code) const
{
    return MovedGlyph(code, m_smallFont, x, y);
}

void CNotateDC::DrawGlyphOnStep(int xPx, int step, int code, int state, int dyPx)
{
    if (IsHidden(state))
        return;
    CPixelScope pixels(*this, GetStateColor(state));
    PutGlyph(xPx, StepToDeviceY(step) + dyPx, code);
}

CRect CNotateDC::GetGlyphRectOnStaff(int code, bool cue, int x, int step) const
{
    return MovedGlyph(code, cue, x, StepToLogicalY(step));
}

void CNotateDC::DrawMusicText(int xPx, int baselinePx, std::string_view text, int state)
{
    if (IsHidden(state))
        return;
    CPixelScope pixels(*this, GetStateColor(state));
    if (!DC->GetInk()) {
        DC->TextOut(xPx, baselinePx, text);
        return;
    }
    for (std::size_t i = 0; i < text.size(); i++) { // its cells are much higher than its signs
        const int before = i ? DC->GetTextExtent(text.substr(0, i)).cx : 0;
        PutGlyph(xPx + before, baselinePx, static_cast<unsigned char>(text[i]));
    }
}

CSize CNotateDC::GetMusicTextExtent(std::string_view text) const
{
    const CFont& font = m_smallFont ? CueMusicFont : MusicFont;
    int height = 0;
    for (char c : text)
        height =
            std::max(height, MovedGlyph(static_cast<unsigned char>(c), m_smallFont, 0, 0).Height());
    const double spaces = font.TextWidth(text) / StaffSpaceXPx;
    return { static_cast<int>(std::lround(spaces * 64)), height };
}

void CNotateDC::DrawTextAtStep(int x, int step, std::string_view text, int state)
{
    const CPoint baseline =
        GetTextAtStepRect(x, step, text).TopLeft() - GetMusicStringRect(text).TopLeft();
    DrawMusicText(ToPixelsX(baseline.x), ToPixelsY(baseline.y), text, state);
}

CRect CNotateDC::GetTextAtStepRect(int x, int step, std::string_view text) const
{
    const CRect ink = GetMusicStringRect(text);
    return ink - ink.Center() + CPoint{ x, step * 32 };
}

}

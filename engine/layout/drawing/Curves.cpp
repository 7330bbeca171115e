// Ties, slurs, wave lines, braces, staff brackets and endings: what no single sign of the music
// font can hold.
#include "engine/layout/drawing/NotateDC.h"

#include <cmath>
#include <span>

namespace NE {

namespace {

constexpr int TrillSign = 179;
constexpr int BracketTopTip = 204, BracketBottomTip = 205;

struct Point
{
    double x, y;
};

// ---- Wave lines ---------------------------------------------------------------------------------
// A wave is one closed outline. It goes out along one edge, turns, and comes back along the other:
// lead-in, a period that is repeated, the turn, the other edge's period, tail. `x` runs along the
// line. Template units are finer than logical ones.

constexpr double TrillUnit = 0.13;

constexpr Point TrillWave[31] = {
    { 0, 0 },      { -16, -20 },  { 92, -116 }, // lead-in
    { 168, -116 }, { 228, -116 }, { 280, -20 }, { 348, -20 }, { 440, -20 }, { 428, -116 },
    { 504, -116 }, { 564, -116 }, { 616, -20 }, { 684, -20 }, { 748, -20 }, { 776, -72 }, // turn
    { 800, -52 },  { 824, -32 },  { 668, 72 },  { 576, 72 },  { 520, 72 },  { 528, -52 },
    { 452, -52 },  { 428, -52 },  { 332, 72 },  { 240, 72 },  { 136, 72 },  { 192, -20 }, // back
    { 116, -20 },  { 92, -20 },   { 20, 20 },   { 0, 0 },                                 // tail
};

constexpr double ArpeggioUnit = 0.25;

// Stands upright: here x is the second coordinate of the outline.
constexpr Point ArpeggioWave[31] = {
    { -798, 370 }, { -816, 391 }, { -724, 465 }, { -661, 464 }, { -619, 465 }, { -607, 382 },
    { -554, 380 }, { -536, 382 }, { -490, 465 }, { -426, 464 }, { -386, 462 }, { -371, 372 },
    { -319, 370 }, { -300, 372 }, { -250, 444 }, { -238, 422 }, { -224, 403 }, { -320, 306 },
    { -355, 306 }, { -399, 308 }, { -432, 394 }, { -482, 392 }, { -547, 391 }, { -559, 308 },
    { -590, 306 }, { -633, 305 }, { -669, 401 }, { -717, 402 }, { -748, 404 }, { -781, 351 },
    { -798, 370 },
};

// Takes the place of the turn.
constexpr Point ArpeggioArrow[27] = {
    { -426, 464 }, { -387, 464 }, { -370, 371 }, { -319, 370 }, { -303, 372 }, { -232, 421 },
    { -241, 435 }, { -252, 452 }, { -268, 499 }, { -245, 499 }, { -213, 498 }, { -116, 429 },
    { -115, 381 }, { -116, 367 }, { -176, 270 }, { -254, 266 }, { -233, 295 }, { -244, 310 },
    { -235, 323 }, { -227, 336 }, { -234, 349 }, { -270, 353 }, { -326, 372 }, { -355, 306 },
    { -397, 306 }, { -433, 306 }, { -482, 392 },
};
constexpr int ArrowTip = 12, TurnTip = 15;

// The outline of a wave as long as asked, from x 0: whole periods, stretched a little to fit.
std::vector<Point> BuildWave(std::span<const Point> wave, double length,
                             std::span<const Point> turn, int tip)
{
    const double start = wave[0].x, period = wave[9].x - wave[3].x;
    const double shortest = turn[tip].x - start;
    const int periods = std::max(0, static_cast<int>((length - shortest) / period + 0.5));

    std::vector<Point> points;
    auto add = [&](std::span<const Point> part, int movedBy) {
        for (Point p : part)
            points.push_back({ p.x - start + movedBy * period, p.y });
    };
    add(wave.subspan(0, 3), 0);
    for (int i = 0; i <= periods; i++)
        add(wave.subspan(3, 6), i);
    add(turn, periods);
    for (int i = periods; i >= 0; i--)
        add(wave.subspan(21, 6), i);
    add(wave.subspan(27, 4), 0);

    const double stretch = length / (shortest + periods * period);
    for (Point& p : points)
        p.x *= stretch;
    return points;
}

// Fills an outline in the state's colour, in units finer than the logical ones. A pen, in logical
// units, adds half its width all around and so keeps thin ends visible.
void FillOutline(CNotateDC& dc, std::span<const Point> points, double unit, int state,
                 int penWidth = 0)
{
    const int extent = static_cast<int>(64 / unit);
    std::vector<CPoint> rounded;
    rounded.reserve(points.size());
    for (Point p : points)
        rounded.push_back(
            { static_cast<int>(std::lround(p.x)), static_cast<int>(std::lround(p.y)) });

    CDrawModeGuard mode(dc);
    dc.SetDrawMode(CNotateDC::Logical);
    dc.DC->SetWindowExt({ extent, extent });
    const COLORREF color = dc.GetStateColor(state);
    dc.DC->SelectObject(
        CPen{ penWidth ? PS_SOLID : PS_NULL, static_cast<int>(penWidth / unit), color });
    dc.DC->SelectObject(CBrush{ color });
    dc.DC->FillBezier(rounded);
}

// The outline's thickness in the middle is 12 x 3/4; its pen adds this, also at the ends.
constexpr int CurveEnd = 4;
constexpr int SlurThickness = 12;

std::array<CPoint, 7> SlurOutline(CPoint start, CPoint control1, CPoint control2, CPoint end)
{
    const CPoint down = { 0, SlurThickness };
    return { start, control1 + down, control2 + down, end, control2, control1, start };
}

void FillCurve(CNotateDC& dc, std::span<const CPoint> points, int state)
{
    std::vector<Point> exact;
    for (CPoint p : points)
        exact.push_back({ double(p.x), double(p.y) });
    FillOutline(dc, exact, 1, state, CurveEnd);
}

std::string EndingText(int mask)
{
    std::string text;
    for (int i = 0; i < 16; i++)
        if (mask & 1 << i)
            text += (text.empty() ? "" : ", ") + std::to_string(i + 1);
    return text;
}

} // namespace

// ---- Ties and slurs -----------------------------------------------------------------------------

const CNotateDC::TieProfile CNotateDC::DefaultTieProfile = { 8, 2,  30, 2,  5, 1, 4,
                                                             2, 30, 3,  10, 5, 16 };

void CNotateDC::DrawTie(int x1, int x2, int step, int height, int dy, int state,
                        const TieProfile& profile)
{
    if (IsHidden(state))
        return;
    const int y = StepToLogicalY(step) + dy;
    const int length = x2 - x1, half = length / 2;
    const int thickness = profile[0];
    auto part = [&](int value, int fraction) {
        return value * profile[2 * fraction + 1] / profile[2 * fraction + 2];
    };
    // Out along the far edge, back along the near one.
    const int far = y + height;
    const int near = y + (height < 1 ? height + thickness : height - thickness);
    const CPoint points[13] = {
        { x1, y },
        { x1 + part(length, 0), y + part(height, 1) },
        { x1 + half - part(length, 2), far },
        { x1 + half, far },
        { x2 - half + part(length, 2), far },
        { x2 - part(length, 0), y + part(height, 1) },
        { x2, y },
        { x2 - part(length, 3), y + part(height, 4) },
        { x2 - half + part(length, 5), near },
        { x2 - half, near },
        { x1 + half - part(length, 5), near },
        { x1 + part(length, 3), y + part(height, 4) },
        { x1, y },
    };
    FillCurve(*this, points, state);
}

void CNotateDC::DrawSlur(CPoint start, CPoint control1, CPoint control2, CPoint end, int state)
{
    if (!IsHidden(state))
        FillCurve(*this, SlurOutline(start, control1, control2, end), state);
}

// ---- Thin lines ---------------------------------------------------------------------------------

void CNotateDC::DrawThinLine(CPoint from, CPoint to, int state, LineStyle style)
{
    if (IsHidden(state))
        return;
    CDrawModeGuard guard(*this);
    SetDrawMode(Logical);
    static constexpr int Styles[] = { PS_SOLID, PS_DOT, PS_DASH };
    DC->SelectObject(CPen{ Styles[style], StaffLine, GetStateColor(state) });
    DC->Line(from, to);
}

// ---- Trills -------------------------------------------------------------------------------------
// The sign stands on y. Its wavy line follows it at half its height, after an accidental if there
// is one; without a line the accidental stands above the sign.

namespace {

struct TrillLayout
{
    CRect sign;
    bool hasAccidental = false;
    CPoint accidental; // of its baseline, at cue size
    CRect accidentalRect;
    int lineStart = 0;
    int lineY = 0; // middle of the wave
};

// Cue glyph `code` with its baseline at the point.
CRect CueGlyphRect(const CNotateDC& dc, int code, CPoint at)
{
    return dc.CueGlyphRects[code] + CPoint{ at.x, at.y - dc.CueMusicAscent };
}

TrillLayout LayOutTrill(const CNotateDC& dc, int x, int y, AccidentalCode accidental, bool withLine,
                        bool withoutSign)
{
    TrillLayout trill;
    trill.sign = dc.GetGlyphRect(x, y, TrillSign);
    trill.lineY = y - trill.sign.Height() / 2;
    trill.lineStart = withoutSign ? x : trill.sign.right + dc.NoteHeadThird;
    trill.hasAccidental = IsAccidentalCode(accidental) && !withoutSign;
    if (!trill.hasAccidental)
        return trill;

    const int code = static_cast<unsigned char>(GetAccidentalGlyph(accidental));
    const CRect ink = CueGlyphRect(dc, code, {});
    trill.accidental = withLine ? CPoint{ trill.lineStart - ink.left, trill.lineY - ink.Center().y }
                                : CPoint{ trill.sign.Center().x - ink.Center().x,
                                          trill.sign.top - dc.MinLine - ink.bottom };
    trill.accidentalRect = ink + trill.accidental;
    if (withLine)
        trill.lineStart = trill.accidentalRect.right + dc.NoteHeadThird;
    return trill;
}

}

void CNotateDC::DrawTrill(int x, int y, AccidentalCode accidental, int length, bool withLine,
                          bool withoutSign, int state)
{
    if (IsHidden(state))
        return;
    const TrillLayout trill = LayOutTrill(*this, x, y, accidental, withLine, withoutSign);
    if (!withoutSign)
        DrawGlyph(x, y, TrillSign, state);
    if (trill.hasAccidental) {
        BeginSmallFont();
        DrawGlyph(trill.accidental.x, trill.accidental.y, GetAccidentalGlyph(accidental), state);
        EndSmallFont();
    }
    const int lineLength = x + length - trill.lineStart;
    if (!withLine || lineLength <= 0)
        return;
    std::vector<Point> wave = BuildWave(TrillWave, lineLength / TrillUnit,
                                        std::span(TrillWave).subspan(9, 12), TurnTip - 9);
    for (Point& p : wave) {
        p.x += trill.lineStart / TrillUnit;
        p.y += trill.lineY / TrillUnit;
    }
    FillOutline(*this, wave, TrillUnit, state);
}

// ---- Other waves --------------------------------------------------------------------------------

void CNotateDC::DrawWavyLine(int x1, int y1, int x2, int y2, int state)
{
    const double dx = x2 - x1, dy = y2 - y1, length = std::hypot(dx, dy);
    if (IsHidden(state) || length == 0)
        return;
    std::vector<Point> wave =
        BuildWave(TrillWave, length / TrillUnit, std::span(TrillWave).subspan(9, 12), TurnTip - 9);
    const double cosine = dx / length, sine = dy / length;
    for (Point& p : wave)
        p = { x1 / TrillUnit + p.x * cosine - p.y * sine,
              y1 / TrillUnit + p.x * sine + p.y * cosine };
    FillOutline(*this, wave, TrillUnit, state);
}

void CNotateDC::DrawArpeggio(int x, int y, int length, bool arrow, int state)
{
    if (IsHidden(state) || length <= 0)
        return;
    std::vector<Point> wave =
        arrow ? BuildWave(ArpeggioWave, length / ArpeggioUnit, ArpeggioArrow, ArrowTip)
              : BuildWave(ArpeggioWave, length / ArpeggioUnit,
                          std::span(ArpeggioWave).subspan(9, 12), TurnTip - 9);
    const double left = ArpeggioWave[24].y;
    for (Point& p : wave)
        p = { x / ArpeggioUnit + p.y - left, y / ArpeggioUnit + p.x };
    FillOutline(*this, wave, ArpeggioUnit, state);
}

// ---- Braces and brackets ------------------------------------------------------------------------

void CNotateDC::DrawBrace(int top, int bottom, int state)
{
    if (IsHidden(state))
        return;
    // Half a brace from its middle to the tip and back; its sweep follows the height.
    constexpr int tip = 9;
    constexpr Point outline[16] = {
        { 0, 0 },        { 0, 24 },      { 0, 24 },      { 51, 0 },
        { 866, -598 },   { 628, -1270 }, { 456, -1678 }, { 273, -2133 },
        { -162, -2906 }, { 594, -4062 }, { -4, -3468 },  { -214, -2766 },
        { 124, -1817 },  { 349, -1185 }, { 677, -612 },  { 0, 0 },
    };
    const double middle = (top + bottom) / 2.0, half = std::abs(bottom - top) / 2.0;
    for (int side : { -1, 1 }) {
        std::vector<Point> points;
        for (Point p : outline)
            points.push_back(
                { p.x * BraceWidth / outline[tip].x, middle + side * half * p.y / outline[tip].y });
        // Slender at the middle and at the tips, however high the brace is.
        for (int i : { 4, 14 })
            points[i].y = middle + side * half * outline[i].y / outline[tip].y / 8;
        for (int i : { 8, 10 })
            points[i].y = middle + side * half * (1 + outline[i].y / outline[tip].y) / 2;
        FillOutline(*this, points, 1, state);
    }
}

void CNotateDC::DrawBracket(int top, int bottom, int state)
{
    if (IsHidden(state))
        return;
    DrawGlyph(0, top, BracketTopTip, state);
    DrawGlyph(0, bottom, BracketBottomTip, state);
    CDrawModeGuard mode(*this);
    SetDrawMode(Pixels);
    DC->FillRect({ 0, ToPixelsY(top), std::max(1, ToPixelsX(BracketWidth)), ToPixelsY(bottom) },
                 GetStateColor(state));
}

// ---- Endings ------------------------------------------------------------------------------------

void CNotateDC::DrawEnding(int globalFontIndex, int top, int left, int right, int mask, bool open,
                           int state)
{
    if (IsHidden(state))
        return;
    CDrawModeGuard mode(*this);
    SelectTextFont(globalFontIndex);
    const COLORREF color = GetStateColor(state);
    const int textHeight = ToPixelsY(DC->GetTextMetrics().tmHeight);
    if (mask) {
        DC->SetBkMode(TRANSPARENT);
        DC->SetTextColor(color);
        DC->TextOut(left + 48, top + 16, EndingText(mask));
    }

    SetDrawMode(Pixels);
    const int x1 = ToPixelsX(left), x2 = ToPixelsX(right), y = ToPixelsY(top);
    const int hookEnd = y + textHeight + StaffSpacePx / 2;
    DC->FillRect({ x1, y, x2, y + StemWidthPx }, color);
    if (mask)
        DC->FillRect({ x1, y, x1 + StemWidthPx, hookEnd }, color);
    if (!open)
        DC->FillRect({ x2 - StemWidthPx, y, x2, hookEnd }, color);
}

} // namespace NE

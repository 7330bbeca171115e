// The symbols that stand on a staff: part of CNotateDC.

#include "engine/layout/drawing/NotateDC.h"

#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/layout/drawing/PixelScope.h"
#include "engine/model/EngineHost.h"
#include "engine/model/values/Error.h"
#include "res/font/Tessivo.h"

#include <cmath>
#include <limits>

namespace NE {

namespace {

enum Glyph {
    DotGlyph = 46,
    RepeatDotsGlyph = 47,
    TupletDigits = 58, // 0 to 9
    BreveHead = 68,
    WholeHead = 69,
    HalfHead = 70,
    BlackHead = 71,
    UpFlagAtHead = 72,
    UpFlag = 73,
    DownFlagAtHead = 74,
    DownFlag = 75,
    SharpGlyph = 76,
    NaturalGlyph = 78,
    FlatGlyph = 79,
    QuarterRest = 90, // the shorter ones follow, the breve's stands three before
    CutTime = 116,
    CommonTime = 117,
    WholeRest = 88,
    HalfRest = 89,
    WholeRestOutside = 120, // with a line of their own
    HalfRestOutside = 121,
    LetterGlyphs = 188, // A to G, for the inside of a large head
    LargeOpenHead = 229,
    LargeFilledHead = 230,
};

constexpr int Percent(int value, int percent) { return value * percent / 100; }

std::string DotsOf(int count) { return std::string(count, DotGlyph); }

std::string TupletDigitsOf(int number)
{
    std::string digits = std::to_string(number);
    for (char& digit : digits)
        digit = static_cast<char>(digit - '0' + TupletDigits);
    return digits;
}

}

// ---- Heads and stems ----------------------------------------------------------------------------

int CNotateDC::GetNoteStemX(bool up, bool cue, int xPx) const
{
    if (up)
        return xPx - NoteHeadRightHalfPx + (cue ? CueUpStemPoint : UpStemPoint).x;
    return xPx - NoteHeadLeftHalfPx;
}

int CNotateDC::GetNoteHeadX(bool up, bool cue, bool leftOfStem, int xPx) const
{
    const int stem = GetNoteStemX(up, cue, xPx);
    if (!leftOfStem)
        return stem;
    return cue ? stem + CueStemWidthPx - CueNoteHeadWidthPx : stem + TupletLinePx - NoteHeadWidthPx;
}

int CNotateDC::GetNoteStemLogicalX(bool up, bool cue, int x) const
{
    return x + ToLogicalX(GetNoteStemX(up, cue, 0));
}

int CNotateDC::GetNoteHeadLogicalX(bool up, bool cue, bool leftOfStem, int x) const
{
    return x + ToLogicalX(GetNoteHeadX(up, cue, leftOfStem, 0));
}

int CNotateDC::GetHeadRightX(bool up, bool cue, bool leftOfStem, int x) const
{
    const int width = cue ? CueNoteHeadWidthPx : NoteHeadWidthPx;
    return GetNoteHeadLogicalX(up, cue, leftOfStem, x) + ToLogicalX(width);
}

void CNotateDC::DrawNoteHead(int code, bool cue, int step, int xPx, bool up, bool leftOfStem,
                             char letter, int state)
{
    if (IsHidden(state))
        return;
    const int x = GetNoteHeadX(up, cue, leftOfStem, xPx);
    const int baseline = StepToDeviceY(step) + (cue ? CueUpStemShiftPx.y : 0);
    CPixelScope pixels(*this, GetStateColor(state));
    if (cue) {
        DC->SelectObject(CueMusicFont);
        PutGlyph(x, baseline, code);
        return;
    }
    const COLORREF ink = DC->GetTextColor(), paper = GetStateColor(Knockout);
    if (code == LargeOpenHead) {
        // Covers the staff lines, so that a letter can be read.
        DC->SetTextColor(paper);
        PutGlyph(x, baseline, LargeFilledHead);
        DC->SetTextColor(ink);
    }
    PutGlyph(x, baseline, code);
    if ((code == LargeOpenHead || code == LargeFilledHead) && letter >= 'A' && letter <= 'G') {
        const int glyph = letter - 'A' + LetterGlyphs;
        const CRect head = MovedGlyph(code, false, 0, 0), sign = MovedGlyph(glyph, false, 0, 0);
        DC->SetTextColor(code == LargeOpenHead ? ink : paper);
        PutGlyph(x + ToPixelsX(head.Center().x - sign.Center().x), baseline, glyph);
    }
}

CRect CNotateDC::GetNoteHeadRect(int code, bool cue, int step, int x, bool up,
                                 bool leftOfStem) const
{
    return Measure(
        [&](CNotateDC& dc) { dc.DrawNoteHead(code, cue, step, dc.ToPixelsX(x), up, leftOfStem); });
}

// Where a stem ends at its head: a little above the middle for an up stem, below for a down stem.
int CNotateDC::StemNearY(bool up, bool cue, int step) const
{
    const int fromMiddle = (up ? UpStemPoint : DownStemPoint).y - StaffSpacePx / 2;
    return StepToDeviceY(step) - StaffSpacePx / 2 -
           (cue ? Percent(fromMiddle, CuePercent) : fromMiddle);
}

void CNotateDC::DrawStem(bool up, bool cue, bool slash, int beams, int xPx, int step, int endY,
                         int state)
{
    if (IsHidden(state))
        return;
    const COLORREF color = GetStateColor(state);
    CPixelScope pixels(*this, color);
    const int width = cue ? CueStemWidthPx : StemWidthPx;
    const int x = GetNoteStemX(up, cue, xPx), end = ToPixelsY(endY);
    CRect stem = { x, end, x + width, StemNearY(up, cue, step) };
    stem.Normalize();
    DC->FillRect(stem, color);
    if (!slash)
        return;

    // Percentages of the head's width, to both sides of the stem, and of a staff space, from the
    // stem's end; beams push the stroke towards the head.
    static constexpr struct
    {
        int left, right, low, high;
    } strokes[2][2] = { { { 75, 75, 115, 15 }, { 60, 75, 85, 10 } },    // down: bare, with beams
                        { { 75, 75, 125, 25 }, { 75, 50, 90, -10 } } }; // up
    const auto& s = strokes[up][beams > 0];
    const int middle = x + width, beyond = beams * StaffSpacePx / 2;
    const int left = middle - Percent(NoteHeadWidthPx, s.left);
    const int right = middle + Percent(NoteHeadWidthPx, s.right);
    const int low = Percent(StaffSpacePx, s.low), high = Percent(StaffSpacePx, s.high);
    if (up)
        Stroke({ left, end + beyond + low }, { right, end + beyond + high }, width, color);
    else
        Stroke({ left, end - beyond - low }, { right, end - beyond - high }, width, color);
}

namespace {

// The glyph of flag k of `count`, and how far it stands from the stem's end. The last one, nearest
// to the head, is the one with the full curve.
struct Flag
{
    int glyph, offset;
};
Flag FlagAt(int k, int count, bool up, bool cue)
{
    const bool atHead = k == count - 1;
    const int distance = Percent(64 * k, cue ? CGlyphMetrics::CuePercent : 100);
    return up ? Flag{ atHead ? UpFlagAtHead : UpFlag, distance }
              : Flag{ atHead ? DownFlagAtHead : DownFlag, -distance };
}

}

void CNotateDC::DrawFlags(int count, bool up, bool cue, int xPx, int y, int state)
{
    if (IsHidden(state))
        return;
    CPixelScope pixels(*this, GetStateColor(state));
    if (cue)
        DC->SelectObject(CueMusicFont);
    const int x = GetNoteStemX(up, cue, xPx);
    for (int k = 0; k < count; k++) {
        const Flag flag = FlagAt(k, count, up, cue);
        PutGlyph(x, ToPixelsY(y + flag.offset), flag.glyph);
    }
}

namespace {

// How far a ledger line reaches from the stem's x.
struct Reach
{
    int left, right;
};
Reach LedgerReach(bool cue, bool up, bool otherSide)
{
    static constexpr Reach reaches[2][2][2] = {
        // normal side, other side
        { { { -30, 98 }, { -95, 88 } }, { { -100, 40 }, { -40, 100 } } }, // normal size: down, up
        { { { -35, 76 }, { -84, 76 } }, { { -64, 42 }, { -28, 84 } } },   // cue size
    };
    return reaches[cue][up][otherSide];
}

}

void CNotateDC::DrawLedgerLine(int step, bool cue, int xPx, bool up, bool otherSide, int state)
{
    if (IsHidden(state))
        return;
    const COLORREF color = GetStateColor(state);
    CPixelScope pixels(*this, color);
    const Reach reach = LedgerReach(cue, up, otherSide);
    const int stem = GetNoteStemX(up, cue, xPx), y = step * StaffSpacePx / 2;
    DC->FillRect(
        { stem + ToPixelsX(reach.left), y, stem + ToPixelsX(reach.right), y + StaffLinePx }, color);
}

void CNotateDC::DrawDots(int count, int step, int x, int dy, int state)
{
    ENGINE_ASSERT(count <= 4, "notatedc");
    if (count > 0)
        DrawMusicText(ToPixelsX(x), ToPixelsY(StepToLogicalY(step) + dy), DotsOf(count), state);
}

CRect CNotateDC::GetDotRect(int step, int x, int dy) const
{
    return Measure([&](CNotateDC& dc) { dc.DrawDots(1, step, x, dy); });
}

// ---- Rests --------------------------------------------------------------------------------------

namespace {

struct RestSign
{
    int glyph, step;
    int dotGap;
};
// A whole rest hangs from the line over its step, a half rest lies on the line below: outside the
// staff they bring a line of their own.
RestSign RestSignOf(int durationClass, int step)
{
    const int line = durationClass == -2 ? step - 1 : step + 1;
    const bool inside = line >= 0 && line <= 8;
    if (durationClass == -2)
        return { inside ? WholeRest : WholeRestOutside, step - 2, 18 };
    if (durationClass == -1)
        return { inside ? HalfRest : HalfRestOutside, step, 0 };
    return { QuarterRest + durationClass, step, durationClass == 0 ? 10 : 18 };
}

}

void CNotateDC::DrawRest(int durationClass, int step, int dots, int xPx, int state)
{
    ENGINE_ASSERT(dots <= 4, "notatedc");
    if (IsHidden(state))
        return;
    const RestSign rest = RestSignOf(durationClass, step);
    const int x = xPx - NoteHeadLeftHalfPx; // where heads begin
    DrawGlyphOnStep(x, rest.step, rest.glyph, state);
    if (dots > 0) {
        const int right = MovedGlyph(rest.glyph, m_smallFont, 0, 0).Width() + rest.dotGap;
        DrawMusicText(x + ToPixelsX(right), StepToDeviceY(step), DotsOf(dots), state);
    }
}

CRect CNotateDC::GetRestRect(int durationClass, int step, int dots) const
{
    return Measure([&](CNotateDC& dc) { dc.DrawRest(durationClass, step, dots); });
}

int CNotateDC::GetRestExtent(int step, bool up, int durationClass, int margin) const
{
    const CRect rect = GetRestRect(durationClass, step, 0);
    return up ? rect.top - 64 * (durationClass - 1) - margin
              : rect.bottom + 64 * (durationClass - 1) + margin;
}

// ---- Accidentals and marks ----------------------------------------------------------------------

void CNotateDC::DrawAccidental(AccidentalCode code, bool small, int step, bool up, int x, int state)
{
    if (code != AccidentalNone)
        DrawGlyphOnStep(ToPixelsX(x), step, GetAccidentalGlyph(code), state,
                        small ? (up ? CueUpStemShiftPx : CueDownStemShiftPx).y : 0);
}

CRect CNotateDC::GetAccidentalRect(AccidentalCode code, bool small, int step, int x) const
{
    return Measure([&](CNotateDC& dc) {
        const bool selected = dc.IsSmallFontActive();
        if (small)
            dc.BeginSmallFont();
        dc.DrawAccidental(code, small, step, true, x);
        if (!selected)
            dc.EndSmallFont();
    });
}

int CNotateDC::GetArticulationGlyph(int kind, bool above)
{
    static constexpr struct
    {
        std::uint8_t above, below;
    } glyphs[] = {
        { 163, 163 }, // staccato
        { 170, 171 }, // light accent
        { 164, 164 }, // tenuto
        { 169, 169 }, // accent
        { 167, 168 }, // strong accent
        { 172, 172 }, // harmonic
        { 174, 174 }, // snap pizzicato
        { 175, 175 }, // down bow
        { 176, 176 }, // up bow
        { 165, 166 }, // fermata
        { 177, 178 }, // square fermata
    };
    static_assert(std::size(glyphs) == CEngraveArticulation::KindCount);
    if (kind == NoArticulation)
        return 0;
    ENGINE_ASSERT(CEngraveArticulation::IsKnown(kind), "notatedc");
    return above ? glyphs[kind].above : glyphs[kind].below;
}

// The first mark stands farther from the note: on top above it, undermost below it.
void CNotateDC::DrawArticulation(int kind1, int kind2, bool above, int x, int y, int state)
{
    if (IsHidden(state) || kind1 == NoArticulation)
        return;
    // What stands under a fermata keeps clear of its own dot.
    const int gap = CEngraveArticulation::IsFermata(kind1) ? StaffSpace : GetArticulationGap();
    CPixelScope pixels(*this, GetStateColor(state));
    for (int kind : { above ? kind1 : kind2, above ? kind2 : kind1 }) {
        const int glyph = GetArticulationGlyph(kind, above);
        if (!glyph)
            continue;
        const CRect ink = MovedGlyph(glyph, m_smallFont, 0, 0);
        PutGlyph(ToPixelsX(x - ink.Center().x), ToPixelsY(y - ink.top), glyph);
        y += ink.Height() + gap;
    }
}

CRect CNotateDC::GetArticulationRect(int kind1, int kind2, bool above, int x, int y) const
{
    if (kind1 == NoArticulation)
        return { x, y, x, y };
    return Measure([&](CNotateDC& dc) { dc.DrawArticulation(kind1, kind2, above, x, y); });
}

int CNotateDC::SnapToSpaceMiddle(int y, bool up) const
{
    const int line = (y > 0 ? y + StaffSpace - 1 : y) / StaffSpace * StaffSpace;
    return up ? line - HalfStaffSpace : line + HalfStaffSpace;
}

namespace {

enum OrnamentKind { Turn = 4, DelayedTurn = 5, UpperMordent = 6, LowerMordent = 7 };

int OrnamentGlyph(int kind)
{
    switch (kind) {
    case Turn:
    case DelayedTurn: return 180;
    case UpperMordent: return 181;
    case LowerMordent: return 182;
    }
    return 0;
}

constexpr int OrnamentAccidentalGap = 16;

}

// The sign stands on y. An accidental for its lower note takes that place and lifts the sign.
void CNotateDC::DrawOrnamentSign(int x, int y, int kind, AccidentalCode above, AccidentalCode below,
                                 int state)
{
    const int glyph = OrnamentGlyph(kind);
    if (!glyph || IsHidden(state))
        return;
    CPixelScope pixels(*this, GetStateColor(state));
    const CRect sign = GetGlyphRect(0, 0, glyph);
    const int left = x - sign.Width() / 3, middle = left + sign.Width() / 2;
    auto drawAccidental = [&](AccidentalCode code, int bottom) {
        const CRect ink = MovedGlyph(GetAccidentalGlyph(code), true, 0, 0);
        DC->SelectObject(CueMusicFont);
        PutGlyph(ToPixelsX(middle - ink.Center().x), ToPixelsY(bottom - ink.bottom),
                 GetAccidentalGlyph(code));
        DC->SelectObject(m_smallFont ? CueMusicFont : MusicFont);
        return ink.Height() + OrnamentAccidentalGap;
    };
    if (below != AccidentalNone)
        y -= drawAccidental(below, y);
    PutGlyph(ToPixelsX(left), ToPixelsY(y - sign.bottom), glyph);
    if (above != AccidentalNone)
        drawAccidental(above, y - sign.Height() - OrnamentAccidentalGap);
}

// ---- Signatures ---------------------------------------------------------------------------------

namespace {

int MiddleStep(int lines) { return lines - 1; }

int ClefGlyph(ClefCode clef, bool cue)
{
    return GetClefGlyph(clef) + (cue && clef != ClefPercussion ? SmallClefGlyphOffset : 0);
}

}

int CNotateDC::GetClefGlyphStepOnStaff(ClefCode clef, int lines) const
{
    if (clef == ClefPercussion)
        return MiddleStep(lines) - 1;
    const int step = NE::GetClefGlyphStep(clef);
    if (lines == 1)
        return clef == ClefBass ? step - 2 : clef == ClefTreble ? step - 3 : step;
    return step;
}

void CNotateDC::DrawClef(ClefCode clef, int lines, bool cue, int state)
{
    if (clef != ClefNone)
        DrawGlyphOnStep(0, GetClefGlyphStepOnStaff(clef, lines), ClefGlyph(clef, cue), state);
}

CRect CNotateDC::GetClefRect(ClefCode clef, int lines, bool cue) const
{
    return Measure([&](CNotateDC& dc) { dc.DrawClef(clef, lines, cue); });
}

namespace {

// The staff steps of the accidentals of a signature, in their order.
struct KeySteps
{
    std::int8_t sharps[7], flats[7];
};
const KeySteps& KeyStepsOf(ClefCode clef)
{
    static constexpr KeySteps treble = { { 0, 3, -1, 2, 5, 1, 4 }, { 4, 1, 5, 2, 6, 3, 7 } };
    static constexpr KeySteps bass = { { 2, 5, 1, 4, 7, 3, 6 }, { 6, 3, 7, 4, 8, 5, 9 } };
    static constexpr KeySteps tenor = { { 6, 2, 5, 1, 4, 0, 3 }, { 3, 0, 4, 1, 5, 2, 6 } };
    static constexpr KeySteps alto = { { 1, 4, 0, 3, 6, 2, 5 }, { 5, 2, 6, 3, 7, 4, 8 } };
    static constexpr KeySteps none = {};
    switch (clef) {
    case ClefTreble:
    case ClefTreble8Up:
    case ClefTreble8Down: return treble;
    case ClefBass: return bass;
    case ClefTenor: return tenor;
    case ClefAlto: return alto;
    case ClefNone:
    case ClefPercussion: return none;
    }
    ENGINE_FAIL("notatedc");
}

// Calls place(glyph, step, x) for every accidental that a change of key shows. The distances are the
// font's own, not those of whole pixels: layout has made room for them, whatever they are shown on.
template <class Place>
void ForEachKeyAccidental(const CKeyDef& key, const CKeyDef& old, ClefCode clef, Place place)
{
    auto advance = [](int glyph) {
        const TessivoGlyph& sign = tessivoGlyphs[glyph];
        constexpr int space = 64;
        return (sign.right - sign.left) * space / tessivoShape.space + space / 4;
    };
    const KeySteps& steps = KeyStepsOf(clef);
    auto stepsOf = [&](const CKeyDef& k) {
        return k.accidentalKind == AccidentalSharp ? steps.sharps : steps.flats;
    };
    const int count = std::clamp(key.accidentalCount, 0, 7);
    const int oldCount = std::clamp(old.accidentalCount, 0, 7);
    int x = 0;
    const int kept = key.accidentalKind == old.accidentalKind ? count : 0;
    for (int i = kept; i < oldCount; i++) {
        place(NaturalGlyph, stepsOf(old)[i], x);
        x += advance(NaturalGlyph);
    }
    if (kept < oldCount && count > 0)
        x += advance(NaturalGlyph) / 2;
    const int glyph = key.accidentalKind == AccidentalSharp ? SharpGlyph : FlatGlyph;
    for (int i = 0; i < count; i++) {
        place(glyph, stepsOf(key)[i], x);
        x += advance(glyph);
    }
}

}

void CNotateDC::DrawKeySignature(const CKeyDef& key, const CKeyDef& old, ClefCode clef, int state)
{
    if (IsHidden(state))
        return;
    CPixelScope pixels(*this, GetStateColor(state));
    ForEachKeyAccidental(key, old, clef, [&](int glyph, int step, int x) {
        PutGlyph(ToPixelsX(x), StepToDeviceY(step), glyph);
    });
}

CRect CNotateDC::GetKeySignatureRect(const CKeyDef& key, const CKeyDef& old, ClefCode clef) const
{
    return Measure([&](CNotateDC& dc) { dc.DrawKeySignature(key, old, clef); });
}

namespace {

// The sign for a meter that is written as one, else 0.
int MeterGlyph(const CMeterDef& meter)
{
    if (!meter.style || !meter.HasSinglePart())
        return 0;
    if (meter.numeratorParts[0] == 4 && meter.denominator == 4)
        return CommonTime;
    return meter.numeratorParts[0] == 2 && meter.denominator == 2 ? CutTime : 0;
}

}

void CNotateDC::DrawMeter(const CMeterDef& meter, int lines, int state)
{
    const int middle = MiddleStep(lines) - 1; // the step whose baseline is the staff's middle
    if (const int glyph = MeterGlyph(meter)) {
        DrawGlyphOnStep(0, middle, glyph, state);
        return;
    }
    const std::string above = meter.FormatNumerator(), below = std::to_string(meter.denominator);
    const int aboveWidth = GetMusicTextExtent(above).cx, belowWidth = GetMusicTextExtent(below).cx;
    const int width = std::max(aboveWidth, belowWidth);
    DrawMusicText(ToPixelsX((width - aboveWidth) / 2), StepToDeviceY(middle - 2), above, state);
    DrawMusicText(ToPixelsX((width - belowWidth) / 2), StepToDeviceY(middle + 2), below, state);
}

// ---- Lines --------------------------------------------------------------------------------------

namespace {

// The lines of a barline from left to right: 'i' thin, 'I' thick.
const char* BarlineStrokes(int type)
{
    static constexpr const char* strokes[] = { "i", "ii", "iI", "Ii", "iIi", "i", "i", "", "i" };
    ENGINE_ASSERT(type >= 0 && type < static_cast<int>(std::size(strokes)), "notatedc");
    return strokes[type];
}

// Its pieces from left to right, in pixels from its left edge.
struct BarlineLayout
{
    int leftDots = 0, lines = 0, rightDots = 0, width = 0;
};
BarlineLayout LayOutBarline(const CGlyphMetrics& m, const CNotateDC::Barline& barline)
{
    BarlineLayout layout;
    layout.lines = barline.leftDots ? m.RepeatDotWidthPx + m.RepeatDotGapPx : 0;
    layout.width = layout.lines;
    for (const char* stroke = BarlineStrokes(barline.type); *stroke; stroke++)
        layout.width +=
            (*stroke == 'I' ? m.ThickLinePx : m.ThinLinePx) + (stroke[1] ? m.BarlineGapPx : 0);
    layout.rightDots = layout.width + m.RepeatDotGapPx;
    if (barline.rightDots)
        layout.width = layout.rightDots + m.RepeatDotWidthPx;
    return layout;
}

}

void CNotateDC::DrawBarline(const Barline& barline, int state)
{
    if (barline.type == NoBarline || IsHidden(state))
        return;
    const bool adjusting = !IsPrinting() && GetEngineHost().ShowsAdjustmentBarlines();
    const bool adjustment = barline.type == AdjustmentBarline;
    if (adjustment && !adjusting)
        return;
    const COLORREF color = state        ? GetStateColor(state)
                           : adjustment ? RGB(255, 0, 0)
                           : adjusting  ? GetFlagColor(Greyed)
                                        : RGB(0, 0, 0);
    CPixelScope pixels(*this, color);
    const BarlineLayout layout = LayOutBarline(*this, barline);
    const int left = barline.toLeft ? barline.x - layout.width : barline.x;
    const int top = barline.top, bottom = barline.bottom;

    int x = left + layout.lines;
    for (const char* stroke = BarlineStrokes(barline.type); *stroke; stroke++) {
        const int width = *stroke == 'I' ? ThickLinePx : ThinLinePx;
        if (barline.type == DottedBarline || barline.type == DashedBarline) {
            const int style = barline.type == DottedBarline ? PS_DOT : PS_DASH;
            const int dash = barline.type == DottedBarline ? 3 * 2 * width : StaffSpacePx * 3 / 4;
            DC->SelectObject(CPen{ style, width, color, std::max(dash, 2) });
            DC->Line({ x + (width - 1) / 2, top }, { x + (width - 1) / 2, bottom });
        } else {
            DC->FillRect({ x, top, x + width, bottom }, color);
        }
        x += width + BarlineGapPx;
    }
    for (int y : barline.dotYs) {
        if (barline.leftDots)
            PutGlyph(left + layout.leftDots, ToPixelsY(y), RepeatDotsGlyph);
        if (barline.rightDots)
            PutGlyph(left + layout.rightDots, ToPixelsY(y), RepeatDotsGlyph);
    }
}

CRect CNotateDC::GetBarlineRect(const Barline& barline) const
{
    return Measure([&](CNotateDC& dc) { dc.DrawBarline(barline); });
}

void CNotateDC::DrawStaffLines(int x1, int x2, int count, int dx1, int dx2, int state)
{
    if (IsHidden(state))
        return;
    const COLORREF color = GetStateColor(state);
    CPixelScope pixels(*this, color);
    const int left = ToPixelsX(x1) + dx1, right = ToPixelsX(x2) + dx2;
    for (int i = 0; i < count; i++)
        DC->FillRect({ left, i * StaffSpacePx, right, i * StaffSpacePx + StaffLinePx }, color);
}

// ---- Beams --------------------------------------------------------------------------------------

void CNotateDC::DrawBeam(const Beam& beam, int state)
{
    if (IsHidden(state) || beam.from.x >= beam.to.x)
        return;
    const int thickness = beam.cue ? std::max(1, Percent(std::max(StaffSpacePx / 2, 1), CuePercent))
                                   : std::max(StaffSpacePx / 2, 1);
    int left = beam.xa, right = beam.xb;
    if (beam.shorten) {
        const int quarter = (right - left) / 4;
        left += std::min(NoteHeadWidthPx, quarter);
        right -= std::min(NoteHeadWidthPx * 3 / 5, quarter);
    }
    if (left >= right)
        return;
    // White stays between them at any size.
    const int distance = std::max((StaffSpacePx * 3 + 2) / 4, thickness + 1);
    const int space = beam.half ? std::max(distance / 2, 1) : distance;
    const int inwards = (beam.level - 1) * space;
    const int shift = beam.up ? inwards : -inwards - thickness;

    // All pieces of one beam lie on its line exactly, wherever they are cut.
    auto yAt = [&](int x) {
        const double slope =
            static_cast<double>(beam.to.y - beam.from.y) / (beam.to.x - beam.from.x);
        return beam.from.y + static_cast<int>(std::lround(slope * (x - beam.from.x))) + shift;
    };
    const COLORREF color = GetStateColor(state);
    CPixelScope pixels(*this, color);
    const int ya = yAt(left), yb = yAt(right);
    const CPoint corners[] = {
        { left, ya }, { right, yb }, { right, yb + thickness }, { left, ya + thickness }
    };
    DC->FillPolygon(corners, color);
}

namespace {

constexpr int StrokeReach = 64; // half the length of a tremolo stroke, and how far it rises

}

void CNotateDC::DrawTremoloStrokes(int count, bool up, bool cue, int x, int centreY, int state)
{
    const int stem = GetNoteStemLogicalX(up, cue, x);
    int y = centreY - (count * 64 - 64) / 2 - 32;
    for (int i = 0; i < count; i++, y += 64) {
        const CPoint from = { ToPixelsX(stem - StrokeReach), ToPixelsY(y + StrokeReach) };
        const CPoint to = { ToPixelsX(stem + StrokeReach), ToPixelsY(y) };
        DrawBeam({ .up = up, .cue = cue, .from = from, .to = to, .xa = from.x, .xb = to.x }, state);
    }
}

// ---- Tuplets ------------------------------------------------------------------------------------

CRect CNotateDC::GetMusicNumberRect(int number) const
{
    const CSize size = GetMusicTextExtent(TupletDigitsOf(number));
    return { 0, 0, size.cx, size.cy };
}

void CNotateDC::DrawTupletNumber(const Tuplet& tuplet, int state)
{
    if (IsHidden(state))
        return;
    const CRect number = GetMusicNumberRect(tuplet.number);
    const CPoint middle = { (tuplet.from.x + tuplet.to.x) / 2, (tuplet.from.y + tuplet.to.y) / 2 };
    DrawMusicText(ToPixelsX(middle.x - number.right / 2), ToPixelsY(middle.y + number.bottom / 2),
                  TupletDigitsOf(tuplet.number), state);
    if (!tuplet.bracket)
        return;

    const CPoint from = { ToPixelsX(tuplet.from.x), ToPixelsY(tuplet.from.y) };
    const CPoint to = { ToPixelsX(tuplet.to.x), ToPixelsY(tuplet.to.y) };
    const int length = to.x - from.x, line = TupletLinePx;
    const int arm = (length - ToPixelsX(number.right)) / 2 - NoteHeadQuarterPx;
    if (arm < 2 * line)
        return;
    const COLORREF color = GetStateColor(state);
    CPixelScope pixels(*this, color);
    auto yAt = [&](int x) { return from.y + (to.y - from.y) * x / length; };
    Stroke(from, { from.x + arm, yAt(arm) }, line, color);
    Stroke({ to.x - arm, yAt(length - arm) }, to, line, color);
    const int hook = std::max(1, ToPixelsY(std::abs(tuplet.hook)));
    auto drawHook = [&](int x, int y) {
        DC->FillRect(tuplet.hookDown ? CRect{ x, y, x + line, y + line + hook }
                                     : CRect{ x, y - hook, x + line, y + line },
                     color);
    };
    drawHook(from.x, from.y);
    drawHook(to.x - line, to.y);
}

// ---- A single note ------------------------------------------------------------------------------

namespace {

int HeadGlyph(int durationClass)
{
    return durationClass >= 0 ? BlackHead : std::max(BlackHead + durationClass, +BreveHead);
}

// Stem length of a single note, upwards, in logical units; 0 without one.
int StemHeight(int durationClass)
{
    return durationClass < -1 ? 0 : 64 * (durationClass >= 1 ? durationClass + 2 : 3);
}

constexpr int SymbolStep = -1; // its baseline is y 0

// Beside the head, or beside the flag.
int SymbolDotX(int headWidth, int durationClass)
{
    return durationClass >= 1 ? headWidth * 5 / 4 : headWidth * 7 / 8;
}

CNotateDC::Tuplet TupletOver(int headWidth, int headHeight, int durationClass, int number)
{
    const int stem = StemHeight(durationClass), y = -(stem ? stem : headHeight) - 64;
    return { { 0, y }, { headWidth * 5 / 2, y }, number, true, 64, true };
}

}

void CNotateDC::DrawNoteValueSymbol(int durationClass, int dots, int tuplet, int state)
{
    const int stem = StemHeight(durationClass);
    DrawNoteHead(HeadGlyph(durationClass), false, SymbolStep, 0, true, true, 0, state);
    if (stem)
        DrawStem(true, false, false, 0, 0, SymbolStep, -stem, state);
    DrawFlags(durationClass, true, false, 0, -stem, state);
    DrawDots(dots, SymbolStep, SymbolDotX(NoteHeadWidth, durationClass), 0, state);
    if (tuplet)
        DrawTupletNumber(
            TupletOver(NoteHeadWidth, GlyphRects[BlackHead].Height(), durationClass, tuplet),
            state);
}

// ---- Previews -----------------------------------------------------------------------------------

namespace {

constexpr ClefCode ClefOfGlyph(int glyph)
{
    for (ClefCode clef :
         { ClefPercussion, ClefBass, ClefTenor, ClefTreble, ClefTreble8Up, ClefTreble8Down })
        if (GetClefGlyph(clef) == glyph)
            return clef;
    return ClefNone;
}

// A staff over three quarters of the box and half its height; then draw(dc) puts signs on it.
template <class Draw>
void DrawStaffInRect(CDC& dc, int lines, int fontSize, const CRect& rect, Draw draw)
{
    const int atFullSize = CNotateDC(dc, fontSize, 64).StaffHeightPx;
    const int zoom = std::max(1, 32 * rect.Height() / atFullSize);
    CNotateDC preview(dc, fontSize, zoom);
    const CPoint origin = { rect.left + rect.Width() / 8,
                            rect.top + rect.Height() / 4 +
                                (lines == 1 ? 2 * preview.StaffSpacePx : 0) };
    dc.SetViewportOrg(origin);
    preview.DrawStaffLines(0, 0, lines, 0, rect.Width() * 3 / 4);
    draw(preview, origin);
}

}

void DrawGlyphOnStaffInRect(CDC& dc, int code, int fontSize, const CRect& rect)
{
    const ClefCode clef = ClefOfGlyph(code);
    const int lines = clef == ClefPercussion ? 1 : 5;
    DrawStaffInRect(dc, lines, fontSize, rect, [&](CNotateDC& preview, CPoint origin) {
        dc.SetViewportOrg({ origin.x + rect.Width() / 10, origin.y });
        if (clef != ClefNone)
            preview.DrawClef(clef, lines, false);
        else
            preview.DrawGlyphOnStep(0, 3, code);
    });
}

void DrawClefInRect(CDC& dc, ClefCode clef, int fontSize, const CRect& rect)
{
    DrawStaffInRect(dc, 5, fontSize, rect, [&](CNotateDC& preview, CPoint origin) {
        dc.SetViewportOrg({ origin.x + rect.Width() / 10, origin.y });
        preview.DrawClef(clef, 5, false);
    });
}

void DrawMeterInRect(CDC& dc, const CMeterDef& meter, int fontSize, const CRect& rect)
{
    DrawStaffInRect(dc, 5, fontSize, rect, [&](CNotateDC& preview, CPoint origin) {
        dc.SetViewportOrg({ origin.x + rect.Width() / 10, origin.y });
        preview.DrawMeter(meter, 5);
    });
}

void DrawKeySignatureInRect(CDC& dc, const CKeyDef& key, ClefCode clef, int fontSize,
                            const CRect& rect)
{
    DrawStaffInRect(dc, 5, fontSize, rect, [&](CNotateDC& preview, CPoint origin) {
        int x = origin.x + rect.Width() / 20;
        dc.SetViewportOrg({ x, origin.y });
        preview.DrawClef(clef, 5, false);
        x += preview.ToPixelsX(preview.GetClefRect(ClefTreble, 5, false).right) + rect.Width() / 20;
        dc.SetViewportOrg({ x, origin.y });
        preview.DrawKeySignature(key, {}, clef);
    });
}

}

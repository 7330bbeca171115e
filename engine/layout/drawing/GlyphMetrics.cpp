#include "engine/layout/drawing/GlyphMetrics.h"

#include "res/font/Tessivo.h"

#include <cmath>
#include <map>
#include <memory>
#include <mutex>

namespace NE {

namespace {

constexpr double CueSize = CGlyphMetrics::CuePercent / 100.0;

enum ReferenceGlyph {
    SpaceGlyph = 42, // its height is a staff space
    LineGlyph = 45,  // its height is a staff line
    RepeatDotsGlyph = 47,
    BreveHead = 68,
    BlackHead = 71,
    ThinLineGlyph = 123,
    StemGlyph = 124,
    ThickLineGlyph = 125,
    BracketGlyph = 203,
};

int Nearest(double value) { return static_cast<int>(std::floor(value + 0.5)); }

// Lines and heads are measured to the nearest pixel, since everything else is placed by them. The
// boxes of other signs hold all their ink.
bool IsReference(int code)
{
    return code == SpaceGlyph || code == LineGlyph || (code >= BreveHead && code <= BlackHead) ||
           (code >= ThinLineGlyph && code <= ThickLineGlyph) || code == BracketGlyph;
}

double InSpaces(int fontUnits) { return fontUnits / static_cast<double>(tessivoShape.space); }

GlyphShape ShapeInEms(char32_t code)
{
    // Texts that name the face may use either range.
    if (code >= 0xF000 && code <= 0xF0FF)
        code -= 0xF000;
    GlyphShape shape;
    if (code > 0xFF || !tessivoGlyphs[code].name) {
        shape.advance = code == ' ' ? 0.5 : 0;
        return shape;
    }
    const TessivoGlyph& glyph = tessivoGlyphs[code];
    const double em = tessivoShape.em;
    for (const TessivoStep* step = glyph.steps; step != glyph.steps + glyph.stepCount; ++step) {
        shape.verbs += step->op;
        for (int i = 0; i < (step->op == 'C' ? 6 : 2); i += 2) {
            shape.points.push_back(static_cast<float>(step->points[i] / em));
            shape.points.push_back(static_cast<float>(-step->points[i + 1] / em));
        }
    }
    shape.advance = glyph.advance / em;
    shape.left = glyph.left / em;
    shape.top = -glyph.top / em;
    shape.right = glyph.right / em;
    shape.bottom = -glyph.bottom / em;
    return shape;
}

CFont MusicFontOfSpace(double spacePx)
{
    static std::once_flag added;
    std::call_once(added, [] {
        const double em = tessivoShape.em;
        AddFace("Tessivo", tessivoShape.ascent / em, tessivoShape.descent / em, ShapeInEms,
                { tessivoFile, tessivoFileSize });
    });
    LOGFONT description;
    description.height = -spacePx * tessivoShape.em / tessivoShape.space;
    description.face = "Tessivo";
    return CFont(description);
}

// The boxes of all signs in pixels, from the top of their cells.
CGlyphMetrics::GlyphTable MeasureGlyphs(double spacePx, int ascentPx)
{
    CGlyphMetrics::GlyphTable rects{};
    for (int code = 0; code < 256; ++code) {
        const TessivoGlyph& glyph = tessivoGlyphs[code];
        double left = InSpaces(glyph.left) * spacePx, right = InSpaces(glyph.right) * spacePx;
        double top = InSpaces(glyph.top) * spacePx, bottom = InSpaces(glyph.bottom) * spacePx;
        CRect& rect = rects[code];
        if (IsReference(code)) {
            rect.left = Nearest(left);
            rect.right = rect.left + std::max(1, Nearest(right - left));
            rect.bottom = ascentPx - Nearest(bottom);
            rect.top = rect.bottom - std::max(1, Nearest(top - bottom));
        } else {
            // Font units round the outline: a hair over a pixel's edge is not ink.
            constexpr double hair = 0.01;
            rect = { static_cast<int>(std::floor(left + hair)),
                     ascentPx - static_cast<int>(std::ceil(top - hair)),
                     static_cast<int>(std::ceil(right - hair)),
                     ascentPx - static_cast<int>(std::floor(bottom + hair)) };
        }
    }
    return rects;
}

void ToLogical(CGlyphMetrics::GlyphTable& rects, const CGlyphMetrics& m)
{
    for (CRect& rect : rects) {
        rect = { rect.left * 64 / m.StaffSpaceXPx, rect.top * 64 / m.StaffSpacePx,
                 rect.right * 64 / m.StaffSpaceXPx, rect.bottom * 64 / m.StaffSpacePx };
        rect.right = std::max(rect.right, rect.left + 1);
        rect.bottom = std::max(rect.bottom, rect.top + 1);
    }
}

void MeasureLines(CGlyphMetrics& m)
{
    auto logicalX = [&](int px) { return 64 * px / m.StaffSpaceXPx; };
    auto logicalY = [&](int px) { return 64 * px / m.StaffSpacePx; };

    m.StaffLinePx = m.GlyphRects[LineGlyph].Height();
    m.StaffLine = logicalY(m.StaffLinePx);
    m.StaffHeightPx = m.StaffLinePx + 4 * m.StaffSpacePx;
    m.StaffHeight = logicalY(m.StaffHeightPx);
    m.MinLine = std::max(m.StaffLine * 3 / 2, (128 + m.StaffSpacePx - 1) / m.StaffSpacePx);

    m.StemWidthPx = m.GlyphRects[StemGlyph].Width();
    m.StemWidth = logicalX(m.StemWidthPx);
    m.CueStemWidthPx = std::max(1, Nearest(m.StemWidthPx * CueSize));
    m.TupletLinePx = m.StemWidthPx;
    m.ThinLinePx = m.GlyphRects[ThinLineGlyph].Width();
    m.ThinLine = logicalX(m.ThinLinePx);
    m.ThickLinePx = std::max(2, m.GlyphRects[ThickLineGlyph].Width());
    m.ThickLine = logicalX(m.ThickLinePx);
    m.BarlineGapPx = (m.ThinLinePx + m.ThickLinePx) / 2;
    m.BarlineGap = logicalX(m.BarlineGapPx);
    m.BeamThicknessPx = std::max(m.StaffSpacePx / 2, 1);
    m.BeamThickness = 32;
}

void MeasureHeads(CGlyphMetrics& m)
{
    auto logicalX = [&](int px) { return 64 * px / m.StaffSpaceXPx; };

    const int width = m.GlyphRects[BlackHead].Width();
    m.NoteHeadWidthPx = width;
    m.NoteHeadHeightPx = m.GlyphRects[BlackHead].Height();
    m.NoteHeadWidth = logicalX(width);
    m.NoteHeadLeftHalfPx = width / 2;
    m.NoteHeadRightHalfPx = width - width / 2;
    m.NoteHeadRightHalf = logicalX(m.NoteHeadRightHalfPx);
    m.NoteHeadThreeQuarters = m.NoteHeadWidth * 3 / 4;
    m.NoteHeadThird = m.NoteHeadWidth / 3;
    m.NoteHeadQuarterPx = width / 4;
    m.NoteHeadTwoThirdsPx = 2 * width / 3;
    m.NoteHeadTwoThirds = logicalX(m.NoteHeadTwoThirdsPx);
}

// An up stem ends with the last pixel column of its head, whatever the rounding.
void MeasureStemPoints(CGlyphMetrics& m)
{
    const double space = m.StaffSpacePx, cueSpace = space * CueSize;
    m.UpStemPoint = { m.NoteHeadWidthPx - m.StemWidthPx,
                      Nearest(InSpaces(tessivoShape.upStemY) * space) };
    m.DownStemPoint = { Nearest(InSpaces(tessivoShape.downStemX) * space),
                        Nearest(InSpaces(tessivoShape.downStemY) * space) };

    // Both shifts bring a small head, which stands lower over its baseline, back to its step.
    const TessivoGlyph& head = tessivoGlyphs[BlackHead];
    const int lower = Nearest(InSpaces(head.bottom + head.top) / 2 * (space - cueSpace));
    m.CueNoteHeadWidthPx =
        std::max(1, Nearest(InSpaces(head.right) * cueSpace * m.StaffSpaceXPx / m.StaffSpacePx));
    m.CueUpStemPoint = { m.CueNoteHeadWidthPx - m.CueStemWidthPx, m.UpStemPoint.y - lower };
    m.CueDownStemPoint = { m.DownStemPoint.x, m.DownStemPoint.y - lower };

    m.CueUpStemShiftPx = m.CueUpStemPoint - m.UpStemPoint;
    m.CueDownStemShiftPx = m.CueDownStemPoint - m.DownStemPoint;
    auto logical = [&](CPoint px) {
        return CPoint{ 64 * px.x / m.StaffSpaceXPx, 64 * px.y / m.StaffSpacePx };
    };
    m.CueUpStemShift = logical(m.CueUpStemShiftPx);
    m.CueDownStemShift = logical(m.CueDownStemShiftPx);
    m.CueTieShift = -m.CueUpStemShift.x;
}

void MeasureGaps(CGlyphMetrics& m)
{
    m.RepeatDotWidthPx =
        std::max(1, Nearest(InSpaces(tessivoGlyphs[RepeatDotsGlyph].advance) * m.StaffSpaceXPx));
    m.RepeatDotGapPx = m.RepeatDotWidthPx;
    m.AccidentalGap = std::max(128 / m.StaffSpacePx + 1, m.NoteHeadWidth / 6);
    m.BracketWidth = m.GlyphRects[BracketGlyph].Width();
    m.BraceWidth = m.NoteHeadWidth * 7 / 10;
    m.BracketOffset = -m.BracketWidth - m.NoteHeadWidth * 5 / 10;
    m.BraceOffset = -m.BraceWidth - m.NoteHeadWidth * 5 / 10;
}

struct MetricsKey
{
    int musicFontSize, zoom, dpiY, aspectX, aspectY;

    auto operator<=>(const MetricsKey&) const = default;
};

CGlyphMetrics BuildMetrics(const MetricsKey& key)
{
    CGlyphMetrics m;
    // The em in whole pixels, as for any text of this size; a staff space is half of it.
    const int em =
        static_cast<int>(std::int64_t{ key.zoom } * key.musicFontSize * key.dpiY / 46080);
    m.StaffSpacePx = std::max(1, (em + 1) / 2);
    m.StaffSpaceXPx = std::max(1, key.aspectX * m.StaffSpacePx / std::max(1, key.aspectY));
    m.ViewportExtX = m.StaffSpaceXPx;
    m.ViewportExtY = m.StaffSpacePx;

    const double cueSpace = m.StaffSpacePx * CueSize;
    m.MusicFont = MusicFontOfSpace(m.StaffSpacePx);
    m.CueMusicFont = MusicFontOfSpace(cueSpace);
    m.MusicAscentPx = Nearest(InSpaces(tessivoShape.ascent) * m.StaffSpacePx);
    m.CueMusicAscentPx = Nearest(InSpaces(tessivoShape.ascent) * cueSpace);
    m.MusicAscent = 64 * m.MusicAscentPx / m.StaffSpacePx;
    m.CueMusicAscent = 64 * m.CueMusicAscentPx / m.StaffSpacePx;

    m.GlyphRects = MeasureGlyphs(m.StaffSpacePx, m.MusicAscentPx);
    m.CueGlyphRects = MeasureGlyphs(cueSpace, m.CueMusicAscentPx);
    m.InkPx = MeasureGlyphs(m.StaffSpacePx, 0);
    m.CueInkPx = MeasureGlyphs(cueSpace, 0);
    MeasureLines(m);
    MeasureHeads(m);
    MeasureStemPoints(m);
    ToLogical(m.GlyphRects, m);
    ToLogical(m.CueGlyphRects, m);
    MeasureGaps(m);
    return m;
}

std::mutex cacheLock;
std::map<MetricsKey, std::unique_ptr<const CGlyphMetrics>> cache;

} // namespace

const CGlyphMetrics& CGlyphMetrics::Find(int musicFontSize, int zoom, const CDC& device)
{
    const MetricsKey key = { musicFontSize, zoom, device.GetDeviceCaps(LOGPIXELSY),
                             device.GetDeviceCaps(ASPECTX), device.GetDeviceCaps(ASPECTY) };
    std::lock_guard lock(cacheLock);
    auto& entry = cache[key];
    if (!entry)
        entry = std::make_unique<const CGlyphMetrics>(BuildMetrics(key));
    return *entry;
}

} // namespace NE

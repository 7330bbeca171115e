#include "engine/layout/drawing/NotateDC.h"

#include "engine/layout/drawing/FontDescription.h"
#include "engine/layout/drawing/GlobalFontArray.h"
#include "engine/model/Error.h"
#include "platform/graphics/Picture.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <thread>

using namespace NE;

namespace {

// The pixels that are not white, relative to the middle of the picture.
CRect Ink(const CPicture& picture)
{
    CRect ink;
    const int cx = picture.Width() / 2, cy = picture.Height() / 2;
    for (int y = 0; y < picture.Height(); y++)
        for (int x = 0; x < picture.Width(); x++)
            if ((picture.Pixel(x, y) >> 8 & 255) < 230)
                ink = ink.Union({ x - cx, y - cy, x - cx + 1, y - cy + 1 });
    return ink;
}

int TextFont()
{
    CFontDescription font;
    font.face = "Times New Roman";
    font.size = 90;
    font.weight = 400;
    return CGlobalFontArray::FindOrAdd(font);
}

enum Fit {
    Tight, // the rectangle ends with the ink on all sides
    Loose, // and holds some room beside it
};

struct Primitive
{
    const char* name;
    Fit fit;
    std::function<void(CNotateDC&)> draw;
    std::function<CRect(const CNotateDC&)> rect;
};

using D = CNotateDC;

const std::vector<Primitive> primitives = {
    { "glyph", Tight, [](D& d) { d.DrawGlyph(-20, 70, 97); },
      [](const D& d) { return d.GetGlyphRect(-20, 70, 97); } },
    { "head", Tight, [](D& d) { d.DrawNoteHead(71, false, 3, 0, true, true); },
      [](const D& d) { return d.GetNoteHeadRect(71, false, 3, 0, true, true); } },
    { "cue head", Tight, [](D& d) { d.DrawNoteHead(71, true, 4, 0, false, false); },
      [](const D& d) { return d.GetNoteHeadRect(71, true, 4, 0, false, false); } },
    { "up stem", Tight, [](D& d) { d.DrawStem(true, false, false, 0, 0, 6, -30); },
      [](const D& d) { return d.GetStemRect(true, false, 0, 6, -30); } },
    { "cue down stem", Tight, [](D& d) { d.DrawStem(false, true, false, 0, 0, 2, 200); },
      [](const D& d) { return d.GetStemRect(false, true, 0, 2, 200); } },
    { "up flags", Tight, [](D& d) { d.DrawFlags(3, true, false, 0, -64); },
      [](const D& d) { return d.GetFlagsRect(3, true, false, 0, -64); } },
    { "cue down flags", Tight, [](D& d) { d.DrawFlags(2, false, true, 0, 100); },
      [](const D& d) { return d.GetFlagsRect(2, false, true, 0, 100); } },
    { "ledger line", Tight, [](D& d) { d.DrawLedgerLine(-2, false, 0, true, false); },
      [](const D& d) { return d.GetLedgerLineRect(-2, false, 0, true, false); } },
    { "dot", Tight, [](D& d) { d.DrawDots(1, 3, 40, 32); },
      [](const D& d) { return d.GetDotRect(3, 40, 32); } },
    { "whole rest", Loose, [](D& d) { d.DrawRest(-2, 3, 1); },
      [](const D& d) { return d.GetRestRect(-2, 3, 1); } },
    { "half rest", Loose, [](D& d) { d.DrawRest(-1, -3, 0); },
      [](const D& d) { return d.GetRestRect(-1, -3, 0); } },
    { "eighth rest", Loose, [](D& d) { d.DrawRest(1, 3, 2); },
      [](const D& d) { return d.GetRestRect(1, 3, 2); } },
    { "accidental", Tight, [](D& d) { d.DrawAccidental(AccidentalFlat, false, 2, true, 8); },
      [](const D& d) { return d.GetAccidentalRect(AccidentalFlat, false, 2, 8); } },
    { "marks above", Tight, [](D& d) { d.DrawArticulation(3, 0, true, 0, -50); },
      [](const D& d) { return d.GetArticulationRect(3, 0, true, 0, -50); } },
    { "mark below", Tight, [](D& d) { d.DrawArticulation(9, 99, false, 0, 30); },
      [](const D& d) { return d.GetArticulationRect(9, 99, false, 0, 30); } },
    { "turn", Loose, [](D& d) { d.DrawOrnamentSign(0, -50, 4, AccidentalSharp, AccidentalFlat); },
      [](const D& d) {
          return d.GetOrnamentSignRect(0, -50, 4, AccidentalSharp, AccidentalFlat);
      } },
    { "clef", Tight, [](D& d) { d.DrawClef(ClefBass, 5, false); },
      [](const D& d) { return d.GetClefRect(ClefBass, 5, false); } },
    { "small clef", Tight, [](D& d) { d.DrawClef(ClefTreble, 1, true); },
      [](const D& d) { return d.GetClefRect(ClefTreble, 1, true); } },
    { "key", Tight,
      [](D& d) {
          d.DrawKeySignature({ 3, AccidentalFlat }, { 2, AccidentalSharp }, ClefBass);
      },
      [](const D& d) {
          return d.GetKeySignatureRect({ 3, AccidentalFlat }, { 2, AccidentalSharp }, ClefBass);
      } },
    { "meter", Loose,
      [](D& d) {
          d.DrawMeter({ 12, 8 }, 5);
      },
      [](const D& d) {
          return d.GetMeterRect({ 12, 8 }, 5);
      } },
    { "repeat", Tight,
      [](D& d) {
          d.DrawBarline(
              { .type = 4, .bottom = 256, .leftDots = true, .rightDots = true, .dotYs = { 128 } });
      },
      [](const D& d) {
          return d.GetBarlineRect(
              { .type = 4, .bottom = 256, .leftDots = true, .rightDots = true });
      } },
    { "end of a system", Tight,
      [](D& d) { d.DrawBarline({ .type = 2, .x = 10, .bottom = 256, .toLeft = true }); },
      [](const D& d) {
          return d.GetBarlineRect({ .type = 2, .x = 10, .bottom = 256, .toLeft = true });
      } },
    { "tremolo", Loose, [](D& d) { d.DrawTremoloStrokes(3, false, false, 0, 0); },
      [](const D& d) { return d.GetTremoloStrokesRect(3, false, false, 0, 0); } },
    { "tuplet", Tight,
      [](D& d) {
          d.DrawTupletNumber({ { -200, 20 }, { 200, -60 }, 3 });
      },
      [](const D& d) {
          return d.GetTupletRect({ { -200, 20 }, { 200, -60 }, 3 });
      } },
    { "note sign", Loose, [](D& d) { d.DrawNoteValueSymbol(2, 1, 3, 0); },
      [](const D& d) { return d.GetNoteValueSymbolRect(2, 1, 3); } },
    { "rest count", Loose, [](D& d) { d.DrawTextAtStep(0, -3, "12"); },
      [](const D& d) { return d.GetTextAtStepRect(0, -3, "12"); } },
    { "mixed text", Loose, [](D& d) { d.DrawMixedText("C\\076 or B\\079", 0, 0, TextFont(), 90); },
      [](const D& d) { return d.GetMixedTextRect("C\\076 or B\\079", TextFont(), 90); } },
    { "lines", Loose,
      [](D& d) { d.DrawMultiLineText(-80, -100, "one\r\ntwo\nthree", TextFont(), 90); },
      [](const D& d) {
          const CRect rect = d.GetMultiLineTextRect(0, 0, "one\r\ntwo\nthree", TextFont(), 90);
          return rect - rect.TopLeft() + CPoint{ -80, -100 };
      } },
    { "forte", Loose,
      [](D& d) {
          d.DrawDynamicMark(13, TextFont(), true, true, { 0, -20 });
      },
      [](const D& d) {
          return d.GetDynamicMarkRect(13, TextFont(), true, true, { 0, -20 });
      } },
    { "cresc", Loose,
      [](D& d) {
          d.DrawDynamicMark(16, TextFont(), false, false, { 0, 20 });
      },
      [](const D& d) {
          return d.GetDynamicMarkRect(16, TextFont(), false, false, { 0, 20 });
      } },
    { "fingering", Loose,
      [](D& d) {
          d.DrawFingering(TextFont(), { { 1, 3 }, { 0, 2 } }, true, 0);
      },
      [](const D& d) {
          return d.GetFingeringRect(TextFont(), { { 1, 3 }, { 0, 2 } }, true, 0);
      } },
    { "sound change", Tight,
      [](D& d) {
          d.DrawSoundChangeSign({ 10, -90 });
      },
      [](const D& d) {
          return d.GetSoundChangeSignRect({ 10, -90 });
      } },
};

}

// Layout keeps free what a twin says, and a click hits it: it must be what is drawn.
TEST(NotateDC, EachPrimitiveCoversTheRectangleOfItsTwin)
{
    for (int zoom : { 64, 256 })
        for (const Primitive& p : primitives) {
            SCOPED_TRACE(testing::Message() << p.name << " at zoom " << zoom);
            CPicture picture(2 * zoom, 2 * zoom);
            picture.DC().SetViewportOrg({ zoom, zoom });
            CNotateDC dc(picture.DC(), 90, zoom);
            p.draw(dc);
            const CRect ink = Ink(picture), rect = p.rect(dc);
            ASSERT_FALSE(ink.IsEmpty());
            // By how many pixels the rectangle reaches farther than the ink.
            const double scale = dc.StaffSpacePx / 64.0;
            const double over[] = { ink.left - rect.left * scale, ink.top - rect.top * scale,
                                    rect.right * scale - ink.right,
                                    rect.bottom * scale - ink.bottom };
            for (double pixels : over) {
                EXPECT_GE(pixels, -1.5); // rounding
                EXPECT_LE(pixels, p.fit == Tight ? 2 : 2 * dc.StaffSpacePx);
            }
        }
}

// The layout works in the background while the page is painted: both share fonts and metrics.
TEST(NotateDC, EightThreadsDrawAsOne)
{
    auto draw = [](CPicture& picture) {
        for (int zoom : { 40, 64, 90 })
            for (const Primitive& p : primitives) {
                CNotateDC dc(picture.DC(), 90, zoom);
                picture.DC().SetViewportOrg({ 150, 150 });
                const CRect rect = dc.LogicalToDeviceRect(p.rect(dc));
                picture.DC().Rectangle(rect);
                p.draw(dc);
            }
    };
    std::vector<std::unique_ptr<CPicture>> pictures;
    for (int i = 0; i <= 8; i++)
        pictures.push_back(std::make_unique<CPicture>(300, 300));
    {
        std::vector<std::jthread> workers;
        for (int i = 0; i < 8; i++)
            workers.emplace_back([&, i] { draw(*pictures[i]); });
    }
    draw(*pictures[8]);
    for (int i = 0; i < 8; i++)
        EXPECT_TRUE(*pictures[i] == *pictures[8]) << i;
}

TEST(NotateDC, HiddenObjectsAreMeasuredNotDrawn)
{
    CPicture picture(100, 100);
    CNotateDC dc(picture.DC(), 90, 64);
    dc.DrawNoteHead(71, false, 4, 50, true, true, 0, CNotateDC::HiddenByLayout);
    dc.DrawRest(0, 4, 2, 50, CNotateDC::Hidden);
    dc.DrawBarline({ .x = 50, .bottom = 256 }, CNotateDC::Hidden);
    EXPECT_TRUE(Ink(picture).IsEmpty());
}

TEST(NotateDC, StateDecidesTheColour)
{
    CPicture picture(10, 10);
    CNotateDC dc(picture.DC(), 90, 64);
    picture.DC().SetTextColor(RGB(1, 2, 3));
    struct
    {
        int state;
        COLORREF color;
    } cases[] = {
        { 0, RGB(0, 0, 0) },
        { CNotateDC::Selected, RGB(0, 0, 255) },
        { CNotateDC::Selected | 0x10, RGB(64, 64, 255) },
        { CNotateDC::Selected | CNotateDC::PlayedNote, RGB(255, 0, 255) }, // what sounds wins
        { CNotateDC::Greyed, RGB(192, 192, 192) },
        { CNotateDC::Greyed | 0x10, RGB(128, 128, 128) },
        { CNotateDC::CurrentColor, RGB(1, 2, 3) },
    };
    for (auto& c : cases)
        EXPECT_EQ(dc.GetStateColor(c.state), c.color) << c.state;
}

TEST(NotateDC, LeavesTheDeviceContextAsItWas)
{
    CPicture picture(100, 100);
    CDC& device = picture.DC();
    const CFont font = device.GetFont();
    {
        CNotateDC dc(device, 90, 64);
        EXPECT_THROW(dc.SetDrawMode(CNotateDC::LogicalWithTextFont), CNotationException);
        EXPECT_EQ(dc.SetDrawMode(CNotateDC::LogicalWithMusicFont), CNotateDC::NoMode);
        dc.BeginSmallFont();
        EXPECT_EQ(device.GetFont(), dc.CueMusicFont);
        dc.DrawMixedText("a\\097", 0, 50, TextFont(), 90);
        EXPECT_EQ(device.GetMapMode(), MM_ANISOTROPIC);
        EXPECT_EQ(device.GetFont(), dc.CueMusicFont);
        dc.EndSmallFont();
        EXPECT_EQ(device.GetFont(), dc.MusicFont);
    }
    EXPECT_EQ(device.GetMapMode(), MM_TEXT);
    EXPECT_EQ(device.GetFont(), font);
}

// What a user types or a file holds reaches this unchecked.
TEST(NotateDC, TakesOnlyWholeCodesForSymbols)
{
    CNotateDC dc(CDC::Measuring(600, { 1000, 1000 }), 90, 64);
    auto width = [&](std::string_view text) {
        return dc.GetMixedTextRect(text, TextFont(), 90).right;
    };
    EXPECT_EQ(width("A\\07"), width("A"));     // still being typed
    EXPECT_GT(width("A\\999"), width("A999")); // no such code: text
    EXPECT_GT(width("\\tempo"), width("tempo"));
    EXPECT_GT(width("A\\076"), width("A"));
    EXPECT_EQ(width(""), width("|"));
}

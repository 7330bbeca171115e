#include "engine/layout/BlockRegion.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/GlobalFontArray.h"
#include "platform/graphics/Picture.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>

namespace {

using NE::CBlock;
using NE::CNotateDC;

constexpr int Size = 800;
constexpr CPoint Origin = { 200, 300 };

// Draws at the origin in the middle of a white picture.
template <class Draw>
std::unique_ptr<CPicture> Drawn(Draw draw)
{
    auto picture = std::make_unique<CPicture>(Size, Size, 384);
    picture->DC().SetViewportOrg(Origin);
    CNotateDC dc(picture->DC(), 100, 64);
    draw(dc);
    return picture;
}

int Darkness(const CPicture& picture, int x, int y)
{
    return 255 - static_cast<int>(picture.Pixel(x, y) & 0xFF);
}

// The box of the ink in pixels from the origin.
CRect Ink(const CPicture& picture)
{
    CRect ink;
    for (int y = 0; y < Size; ++y)
        for (int x = 0; x < Size; ++x)
            if (Darkness(picture, x, y) > 100)
                ink = ink.Union({ x, y, x + 1, y + 1 });
    return ink - Origin;
}

TEST(Curves, StayWithinWhatIsMeasured)
{
    struct
    {
        const char* name;
        std::function<void(CNotateDC&)> draw;
    } cases[] = {
        { "tie above", [](auto& dc) { dc.DrawTie(0, 400, 4, -40, -76); } },
        { "tie below", [](auto& dc) { dc.DrawTie(0, 400, 4, 40, 12); } },
        { "trill", [](auto& dc) { dc.DrawTrill(0, 0, NE::AccidentalSharp, 0, false, false); } },
        { "long trill",
          [](auto& dc) { dc.DrawTrill(0, 0, NE::AccidentalFlat, 700, true, false); } },
        { "arpeggio", [](auto& dc) { dc.DrawArpeggio(0, 0, 300, false); } },
        { "brace", [](auto& dc) { dc.DrawBrace(0, 600); } },
        { "bracket", [](auto& dc) { dc.DrawBracket(0, 600); } },
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        CRect measured, ink = Ink(*Drawn([&](CNotateDC&dc) {
                            c.draw(dc);
                            measured = dc.LogicalToDeviceRect(dc.Measure(c.draw));
                        }));
        ASSERT_FALSE(ink.IsEmpty());
        measured.Inflate(2, 2);
        EXPECT_EQ(ink.Union(measured), measured)
            << ink.left << ' ' << ink.top << ' ' << ink.right << ' ' << ink.bottom;
        // and what is measured is not much more than what is drawn
        EXPECT_GE(ink.Width(), measured.Width() * 3 / 4);
        EXPECT_GE(ink.Height(), measured.Height() * 3 / 4);
    }
}

// Thick in the middle, thin at the ends, whichever way they bow.
TEST(Curves, TaperTowardsTheirEnds)
{
    auto thickness = [](const CPicture& picture, int x) {
        int sum = 0;
        for (int y = 0; y < Size; ++y)
            sum += Darkness(picture, x + Origin.x, y);
        return sum / 255.0;
    };
    for (int height : { -60, 60 }) {
        auto tie = Drawn([&](CNotateDC& dc) { dc.DrawTie(0, 640, 0, height, 0); });
        auto slur = Drawn([&](CNotateDC& dc) {
            dc.DrawSlur({ 0, 0 }, { 160, 2 * height }, { 480, 2 * height }, { 640, 0 });
        });
        const CRect ink = Ink(*tie);
        for (const CPicture* curve : { tie.get(), slur.get() }) {
            const double middle = thickness(*curve, ink.Center().x);
            EXPECT_GT(middle, 3);
            EXPECT_LT(thickness(*curve, ink.left + 4), middle * 0.75);
            EXPECT_LT(thickness(*curve, ink.right - 4), middle * 0.75);
        }
    }
}

// The pieces of a curve's ink follow it: nothing stands out inside the bow.
TEST(Curves, TheInkOfASlurFollowsItsLine)
{
    CPicture picture(10, 10);
    CNotateDC dc(picture.DC(), 100, 256);
    std::vector<CRect> pieces;
    const CRect all = dc.Measure(
        [](CNotateDC& ink) {
            ink.DrawSlur({ 0, 0 }, { 200, -200 }, { 600, -200 }, { 800, 0 });
        },
        &pieces);
    const auto covers = [&](CPoint point) {
        return std::any_of(pieces.begin(), pieces.end(),
                           [&](const CRect& piece) { return piece.Contains(point); });
    };
    EXPECT_TRUE(covers({ 400, -148 }));
    EXPECT_TRUE(covers({ 2, 0 }));
    EXPECT_FALSE(covers({ 400, -60 }));
    EXPECT_TRUE(all.Contains({ 400, -60 }));
    EXPECT_FALSE(all.Contains({ 400, -220 }));
}

// Waves shorter than their sign or than a period, and of no length, draw what fits.
TEST(Curves, WavesOfAnyLength)
{
    for (int length : { 0, 1, 50, 104, 2000 }) {
        SCOPED_TRACE(length);
        Drawn([&](CNotateDC& dc) {
            dc.DrawTrill(0, 0, NE::AccidentalFlat, length, true, false);
            dc.DrawTrill(0, 0, NE::AccidentalNone, length, true, true);
            dc.DrawArpeggio(0, 0, length, true);
            dc.DrawWavyLine(0, 0, length, -length);
        });
        CRect ink = Ink(*Drawn([&](CNotateDC& dc) { dc.DrawArpeggio(0, 0, length, false); }));
        if (length >= 50 && length < 1000) {
            EXPECT_NEAR(ink.bottom, length * 26 / 64, 4);
        }
    }
}

TEST(Curves, EndingsMakeRoomForTheirNumbersAndHooks)
{
    CPicture picture(10, 10);
    CNotateDC dc(picture.DC(), 100, 64);
    const int font =
        NE::CGlobalFontArray::FindOrAdd({ .face = "Arial", .size = 100, .weight = 400 });
    const auto depthAt = [&](int x, bool open) {
        std::vector<CRect> pieces;
        dc.Measure([&](CNotateDC& ink) { ink.DrawEnding(font, 0, 0, 1000, 0b101, open); }, &pieces);
        int depth = 0;
        for (const CRect& piece : pieces)
            if (piece.left <= x && x < piece.right)
                depth = std::max(depth, piece.bottom);
        return depth;
    };
    EXPECT_GT(depthAt(60, true), 100);
    EXPECT_LT(depthAt(990, true), 20);
    EXPECT_GT(depthAt(995, false), 60);
}

}

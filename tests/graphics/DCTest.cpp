#include "platform/graphics/Picture.h"
#include "tests/TemporaryPath.h"

#include <gtest/gtest.h>

#include <QImage>

#include <cstdlib>
#include <filesystem>
#include <thread>

namespace {

// Some of everything that a page has, at any size.
void DrawPage(CDC& dc, int scale)
{
    AddFace("Test Signs", 0.8, 0.2, [](char32_t) {
        GlyphShape triangle;
        triangle.verbs = "MLL";
        triangle.points = { 0, 0, 0.5, -0.7f, 1, 0 };
        triangle.advance = 1.1;
        return triangle;
    });
    dc.SetMapMode(MM_ANISOTROPIC);
    dc.SetWindowExt({ 1, 1 });
    dc.SetViewportExt({ scale, scale });
    dc.SetBkMode(TRANSPARENT);
    dc.SelectObject(CFont({ .height = -14, .face = "Times New Roman" }));
    dc.TextOut(10, 5, "officium Größe");
    dc.SelectObject(CFont({ .height = -14, .face = "Arial", .weight = 700, .escapement = 200 }));
    dc.TextOut(10, 60, "gliss.");
    dc.SelectObject(CFont({ .height = -20, .face = "Test Signs" }));
    dc.DrawGlyph(70, 60, 33);
    dc.SelectObject(CPen{ PS_DASH, 2, RGB(0, 0, 0), 6 });
    dc.Line({ 10, 70 }, { 110, 70 });
    const CPoint curve[] = { { 10, 90 }, { 40, 75 }, { 80, 75 }, { 110, 90 },
                             { 80, 79 }, { 40, 79 }, { 10, 90 } };
    dc.SelectObject(CPen{ PS_NULL });
    dc.SelectObject(CBrush{ RGB(0, 0, 0) });
    dc.FillBezier(curve);
}

int InkIn(const CPicture& picture, CRect r)
{
    int count = 0;
    for (int y = r.top; y < r.bottom; y++)
        for (int x = r.left; x < r.right; x++)
            count += picture.Pixel(x, y) != RGB(255, 255, 255);
    return count;
}

}

TEST(DeviceContext, LinesLeaveOutTheirEnd)
{
    struct
    {
        CPoint from, to;
        int width;
        CRect covered;
    } cases[] = {
        { { 2, 5 }, { 8, 5 }, 1, { 2, 5, 8, 6 } }, // right
        { { 8, 5 }, { 2, 5 }, 1, { 3, 5, 9, 6 } }, // left
        { { 4, 1 }, { 4, 9 }, 0, { 4, 1, 5, 9 } }, // down
        { { 2, 5 }, { 8, 5 }, 3, { 2, 4, 8, 7 } }, // thick
    };
    for (auto& c : cases) {
        CPicture picture(12, 12);
        picture.DC().SelectObject(CPen{ PS_SOLID, c.width });
        picture.DC().Line(c.from, c.to);
        EXPECT_EQ(InkIn(picture, c.covered), c.covered.Width() * c.covered.Height());
        EXPECT_EQ(InkIn(picture, { 0, 0, 12, 12 }), c.covered.Width() * c.covered.Height());
    }
}

TEST(DeviceContext, ThickRectanglesHaveWholeCorners)
{
    for (int width : { 1, 2, 3, 4 }) {
        CPicture picture(30, 30);
        picture.DC().SelectObject(CPen{ PS_SOLID, width });
        picture.DC().SelectObject(HOLLOW_BRUSH);
        picture.DC().Rectangle({ 5, 5, 20, 20 });
        const int outside = 14 + width, inside = 14 - width;
        EXPECT_EQ(InkIn(picture, { 0, 0, 30, 30 }), outside * outside - inside * inside) << width;
    }
}

TEST(DeviceContext, RestoresNestedStatesWithTheirClip)
{
    CPicture picture(20, 20);
    CDC& dc = picture.DC();
    const int outer = dc.SaveDC();
    dc.SetClipRect({ 0, 0, 5, 5 });
    dc.SetMapMode(MM_ANISOTROPIC);
    dc.SetWindowExt({ 64, 64 });
    dc.SetViewportExt({ 6, 6 });
    dc.SetViewportOrg({ 3, 3 });
    EXPECT_EQ(dc.LPtoDP(CPoint{ 64, -64 }), (CPoint{ 9, -3 }));
    dc.SaveDC();
    dc.SetViewportOrg({ 9, 9 });
    dc.RestoreDC();
    EXPECT_EQ(dc.GetViewportOrg(), (CPoint{ 3, 3 }));
    dc.SaveDC();
    dc.RestoreDC(outer); // past the inner one
    dc.FillRect({ 0, 0, 20, 20 }, 0);
    EXPECT_EQ(InkIn(picture, { 0, 0, 20, 20 }), 400);
}

// A text must not take another number of lines on paper than on the screen.
TEST(DeviceContext, TextIsEquallyWideEverywhere)
{
    const CFont font({ .height = -2048, .face = "Times New Roman" });
    EXPECT_NEAR(font.TextWidth("AV"), 1479 * 2, 1); // the widths that the face is known for
    EXPECT_NEAR(CFont({ .height = -2048, .face = "Arial" }).TextWidth("fi"), 569 + 455, 1);

    auto extent = [](CDC& dc, int pixels) {
        dc.SetMapMode(MM_ANISOTROPIC);
        dc.SetWindowExt({ 64, 64 });
        dc.SetViewportExt({ pixels, pixels });
        dc.SelectObject(CFont({ .height = -128, .face = "Times New Roman" }));
        return dc.GetTextExtent("Allegro ma non troppo");
    };
    CPicture picture(10, 10);
    const CSize expected = extent(picture.DC(), 6);
    EXPECT_EQ(extent(picture.DC(), 1), expected);
    EXPECT_EQ(extent(*CDC::VirtualPrinter(), 41), expected);
    EXPECT_EQ(extent(*CDC::Measuring(96, { 1, 1 }), 7), expected);
}

TEST(DeviceContext, PictureAndPdfShowTheSamePage)
{
    if (std::system("pdftoppm -v 2> /dev/null") != 0)
        GTEST_SKIP() << "pdftoppm is missing";
    constexpr int scale = 4, width = 120 * scale, height = 100 * scale, dpi = 254;
    CPicture picture(width, height);
    DrawPage(picture.DC(), scale);

    const std::string file = TemporaryPath("page.pdf"), out = TemporaryPath("page");
    CPdf pdf(file, { width, height }, "Page", dpi); // a pixel is a tenth of a millimetre
    pdf.DC().FillRect({ 0, 0, 5, 5 }, 0);
    pdf.NewPage();
    DrawPage(pdf.DC(), scale);
    ASSERT_TRUE(pdf.Close());

    const std::string command = "pdftoppm -r 254 -f 2 -singlefile -png " + file + " " + out;
    ASSERT_EQ(std::system(command.c_str()), 0);
    QImage printed(QString::fromStdString(out + ".png"));
    ASSERT_NEAR(printed.width(), width, 1);
    auto isDark = [&](int x, int y) {
        return printed.rect().contains(x, y) && qGray(printed.pixel(x, y)) < 200;
    };
    int missing = 0; // ink of the picture that the page lacks there and beside it
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++)
            missing += (picture.Pixel(x, y) & 255) < 60 && !isDark(x, y) && !isDark(x - 1, y) &&
                       !isDark(x + 1, y) && !isDark(x, y - 1) && !isDark(x, y + 1);
    EXPECT_EQ(missing, 0);
    int dark = 0;
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++)
            dark += isDark(x, y);
    EXPECT_NEAR(dark, InkIn(picture, { 0, 0, width, height }), dark / 10);
    std::filesystem::remove(file);
    std::filesystem::remove(out + ".png");
}

TEST(DeviceContext, LettersLookTheSameWhereverTheyStand)
{
    const CFont font({ .height = -14, .face = "Times New Roman" });
    const CFont larger({ .height = -28, .face = "Times New Roman" });
    const auto draw = [](CPicture& picture, CPoint at, const CFont& in, COLORREF color) {
        picture.DC().SelectObject(in);
        picture.DC().SetTextColor(color);
        picture.DC().TextOut(at.x, at.y, "gliss.");
    };
    CPicture first(200, 100), second(200, 100);
    draw(first, { 10, 10 }, font, RGB(0, 0, 0));
    draw(second, { 10, 10 }, larger, RGB(255, 0, 0));
    draw(second, { 90, 57 }, font, RGB(0, 0, 0));
    for (int y = 0; y < 30; ++y)
        for (int x = 0; x < 60; ++x)
            ASSERT_EQ(first.Pixel(10 + x, 10 + y), second.Pixel(90 + x, 57 + y)) << x << ' ' << y;
    const CRect red = { 10, 10, 85, 45 };
    EXPECT_GT(InkIn(second, red), 2 * InkIn(first, red));
    for (int y = red.top; y < red.bottom; ++y)
        for (int x = red.left; x < red.right; ++x)
            ASSERT_EQ(second.Pixel(x, y) & 0xFF, 0xFF);
}

TEST(DeviceContext, PdfThatCannotBeWrittenIsReported)
{
    CPdf pdf("/nowhere/at/all.pdf", { 2100, 2970 });
    DrawPage(pdf.DC(), 1);
    EXPECT_FALSE(pdf.Close());
}

// The layout measures on its own thread while the window paints.
TEST(DeviceContext, EightThreadsDrawAsOne)
{
    constexpr int threads = 8;
    std::vector<std::unique_ptr<CPicture>> pictures;
    for (int i = 0; i <= threads; i++)
        pictures.push_back(std::make_unique<CPicture>(480, 400));
    {
        std::vector<std::jthread> workers;
        for (int i = 0; i < threads; i++)
            workers.emplace_back([&picture = *pictures[i]] {
                for (int scale : { 1, 3, 2, 4 })
                    DrawPage(picture.DC(), scale);
            });
    }
    for (int scale : { 1, 3, 2, 4 })
        DrawPage(pictures[threads]->DC(), scale);
    for (int i = 0; i < threads; i++)
        EXPECT_TRUE(*pictures[i] == *pictures[threads]) << i;
}

TEST(Bezier, RectanglesCoverTheAreaAndLittleElse)
{
    struct
    {
        const char* name;
        CPoint points[7];
    } cases[] = {
        { "flat",
          { { 0, 100 },
            { 300, 0 },
            { 700, 0 },
            { 1000, 100 },
            { 700, 24 },
            { 300, 24 },
            { 0, 100 } } },
        { "steep",
          { { 0, 0 }, { 50, 300 }, { 50, 700 }, { 0, 1000 }, { 74, 700 }, { 74, 300 }, { 0, 0 } } },
    };
    for (auto& c : cases) {
        CPicture picture(1100, 1100);
        picture.DC().SelectObject(CPen{ PS_NULL });
        picture.DC().SelectObject(CBrush{ 0 });
        picture.DC().FillBezier(c.points);
        const int ink = InkIn(picture, { 0, 0, 1100, 1100 });
        const std::vector<CRect> rects = BezierRects(c.points);
        EXPECT_LE(rects.size(), 32u) << c.name;
        int covered = 0;
        for (const CRect& r : rects) {
            covered += r.Width() * r.Height();
            picture.DC().FillRect({ r.left, r.top, r.right + 1, r.bottom + 1 }, RGB(255, 255, 255));
        }
        EXPECT_EQ(InkIn(picture, { 0, 0, 1100, 1100 }), 0) << c.name;
        EXPECT_LT(covered, 2 * ink) << c.name;
    }
}

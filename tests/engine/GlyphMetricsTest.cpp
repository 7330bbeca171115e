#include "engine/layout/drawing/GlyphMetrics.h"

#include <gtest/gtest.h>

namespace {

const NE::CGlyphMetrics& MetricsAt(int dpi, int size = 100, int zoom = 64)
{
    return NE::CGlyphMetrics::Find(size, zoom, *CDC::Measuring(dpi, { 4960, 7016 }));
}

// A head fills its space, lines keep their weight, and nothing vanishes at the smallest sizes.
TEST(GlyphMetrics, HoldTogetherAtEverySize)
{
    for (int dpi : { 72, 96, 600, 1200 })
        for (int zoom : { 1, 16, 64, 256 }) {
            SCOPED_TRACE(testing::Message() << dpi << " dpi, zoom " << zoom);
            const NE::CGlyphMetrics& m = MetricsAt(dpi, 90, zoom);
            EXPECT_GE(m.StaffSpacePx, 1);
            EXPECT_EQ(m.NoteHeadHeightPx, m.StaffSpacePx);
            EXPECT_EQ(m.GlyphRects[42].Height(), 64);
            EXPECT_GE(m.StaffLinePx, 1);
            EXPECT_GE(m.StemWidthPx, 1);
            EXPECT_GE(m.CueStemWidthPx, 1);
            EXPECT_GE(m.BeamThicknessPx, 1);
            EXPECT_GE(m.MinLine * m.StaffSpacePx, 128);
            EXPECT_EQ(m.UpStemPoint.x + m.StemWidthPx, m.NoteHeadWidthPx);
            for (const CRect& rect : m.GlyphRects)
                EXPECT_FALSE(rect.IsEmpty());
        }
}

TEST(GlyphMetrics, GiveTheProportionsThatEngravingCountsOn)
{
    const NE::CGlyphMetrics& m = MetricsAt(1200);
    EXPECT_NEAR(m.NoteHeadWidth, 76, 2);
    EXPECT_NEAR(m.StaffLine, 8, 1);
    EXPECT_NEAR(m.StemWidth, 8, 1);
    EXPECT_NEAR(m.ThickLine, 32, 1);
    EXPECT_NEAR(m.BracketWidth, 32, 1);
    // Small heads stand on their step although they hang lower over their own baseline.
    constexpr int BlackHead = 71;
    const int middle = m.GlyphRects[BlackHead].Center().y - m.MusicAscent;
    const int cueMiddle = m.CueGlyphRects[BlackHead].Center().y - m.CueMusicAscent;
    EXPECT_NEAR(cueMiddle + m.CueUpStemShift.y, middle, 2);
    EXPECT_NEAR(cueMiddle + m.CueDownStemShift.y, middle, 2);
}

TEST(GlyphMetrics, AreBuiltOncePerSizeZoomAndResolution)
{
    EXPECT_EQ(&MetricsAt(96), &MetricsAt(96));
    EXPECT_NE(&MetricsAt(96), &MetricsAt(96, 100, 65));
    EXPECT_NE(&MetricsAt(96), &MetricsAt(600));
}

}

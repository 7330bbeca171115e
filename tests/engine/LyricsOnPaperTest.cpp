#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/layout/Page.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/marks/Lyric.h"
#include "tests/engine/Music.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

// The narrow notes are too near each other for their words: these make room, and hyphens stand
// midway.
TEST(LyricsOnPaper, DoNotTouchAndHaveHyphensBetweenTheirSyllables)
{
    Music music("16c 16d 16e 16f 4g 2g");
    ImportLyricsText(*music.track, nullptr, "Schlaft, himm- li- scher strengths in- deed", {},
                     CLocation(1));
    music.Engrave();
    music.score.StartLayout({ .pageView = true });
    music.score.LayOutAll();

    CNotateDC& dc = music.score.GetMeasuringDC();
    struct Syllable
    {
        CRect text, hyphen;
    };
    std::vector<Syllable> syllables;
    for (CCell* cell : music.score.FindMeasure(music.track, 0)->GetCells(CCell::Lyrics)) {
        std::vector<CRect> pieces;
        MeasureDrawing(*cell, dc, &pieces);
        const bool hyphen = As<CLyric>(cell)->GetEngraveText()->GetText().back() == '-';
        const CPoint place{ cell->GetXInSystem(), 0 };
        Syllable syllable;
        if (hyphen) {
            syllable.hyphen = pieces.back() + place;
            pieces.pop_back();
        }
        for (const CRect& piece : pieces)
            syllable.text = syllable.text.Union(piece + place);
        syllables.push_back(syllable);
    }
    ASSERT_EQ(syllables.size(), 6u);
    for (std::size_t i = 0; i + 1 < syllables.size(); ++i) {
        const auto& [text, hyphen] = syllables[i];
        const int next = syllables[i + 1].text.left;
        EXPECT_GT(next, text.right + 16) << i;
        if (!hyphen.IsEmpty()) {
            EXPECT_GT(hyphen.left, text.right) << i;
            EXPECT_NEAR(hyphen.left - text.right, next - hyphen.right, 12) << i;
        }
    }
}

}

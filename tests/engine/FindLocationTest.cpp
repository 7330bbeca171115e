#include "engine/layout/FindLocationAtPoint.h"
#include "engine/layout/Page.h"
#include "engine/layout/System.h"
#include "engine/notation/NoteHead.h"
#include "tests/engine/Music.h"

#include <gtest/gtest.h>

using namespace NE;
using Finder = CFindLocationAtPoint;

namespace {

class FindLocation : public testing::Test
{
protected:
    FindLocation()
    {
        music.Engrave();
        music.score.StartLayout({ .pageView = true, .neededMeasure = 1000 });
    }
    CStaff& Staff() { return *music.score.FindSystemOfMeasure(1)->FindStaff(music.track); }
    // At that tick of the second measure, so many half spaces below the top line.
    Finder At(int tick, int step = 4)
    {
        const CPoint point = { music.score.GetVerticalMeasure(1)->PositionToX(CSlice(tick)),
                               Staff().GetAbsolutePosition().y + 32 * step };
        return { *music.score.GetPages()[0], point, music.dc };
    }

    Music music{ "1c' | 2.f#' 4g' | 1c'" };
};

TEST_F(FindLocation, EachModeHasItsOwnPosition)
{
    const struct
    {
        Finder::Mode mode;
        int grid, tick, found;
    } cases[] = {
        { Finder::NearestSlice, 0, 600, 0 },
        { Finder::NearestSlice, 0, 1200, 1440 },
        { Finder::SliceAtOrLeft, 0, 1200, 0 },
        { Finder::SliceAtOrLeft, 0, 1500, 1440 },
        { Finder::OnGrid, 480, 220, 0 },
        { Finder::OnGrid, 480, 260, 480 },
        { Finder::OnGrid, 480, 1880, 1440 },
        { Finder::OnGrid, 960, 1380, 1440 }, // the note is nearer
        { Finder::OnGrid, 0, 600, 600 },
    };
    for (const auto& c : cases) {
        Finder under = At(c.tick);
        under.mode = c.mode;
        under.grid = c.grid;
        ASSERT_TRUE(under.Find());
        EXPECT_EQ(under.location.measure, 1);
        EXPECT_NEAR(under.location.slice.ToUnits(), c.found, c.found == 600 ? 8 : 0)
            << c.mode << ' ' << c.grid << ' ' << c.tick;
    }
}

TEST_F(FindLocation, TellsPitchAndVoiceAndTheNoteHead)
{
    const CNoteHead* head = music.score.FindChord(music.track, 1, CSlice(), 0)->GetFirstNoteHead();
    Finder later = At(1440, head->step); // the sharp still holds
    ASSERT_TRUE(later.Find());
    EXPECT_EQ(later.GetPitch(), head->GetPitch());
    EXPECT_EQ(later.GetVoice(), 0);

    Finder between = At(480, head->step);
    between.mode = Finder::OnGrid;
    ASSERT_TRUE(between.Find());
    EXPECT_EQ(between.GetVoice(), AnyVoice);
    between.findsNote = true;
    EXPECT_FALSE(between.Find());

    const CRect rect = head->GetAbsoluteRect(music.dc, true);
    Finder on(*music.score.GetPages()[0], { rect.right - 20, (rect.top + rect.bottom) / 2 },
              music.dc);
    on.findsNote = true;
    ASSERT_TRUE(on.Find());
    EXPECT_EQ(on.noteHead, head);
}

TEST_F(FindLocation, AGivenStaffHoldsFarAwayAndBarlinesCanCount)
{
    Finder far = At(1915, 200);
    far.givenStaff = &Staff();
    far.realPositionsOnly = false;
    ASSERT_TRUE(far.Find());
    EXPECT_EQ(far.staff, &Staff());
    EXPECT_EQ(far.step, 200);
    EXPECT_FALSE(far.location.slice.IsRealPosition());
}

}

#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/layout/System.h"
#include "engine/notation/marks/DynamicMark.h"
#include "tests/ui/SongInWindow.h"
#include "tools/frame/PaletteMgr.h"

namespace {

using DynamicMarks = SongInWindow;

TEST_F(DynamicMarks, LettersLeadThroughPalettesToTheMark)
{
    // What is typed, one after the other, and what the mark is then: its type and its place.
    constexpr int AboveChord = 1, BelowChord = 2, AboveStaff = 3, BelowStaff = 4;
    struct
    {
        const char* letters;
        int type, place;
    } steps[] = {
        { "", 7, BelowStaff },    // f, unless one chooses
        { "p2", 3, BelowStaff },  // pp
        { "f2", 8, BelowStaff },  // ff: the same digit
        { "p", 15, BelowChord },  // fp, which concerns one chord
        { "p1", 4, BelowStaff },  // typed again, p leads to its own palette
        { "as", 4, AboveStaff },  //
        { "mf", 6, AboveStaff },  //
        { "sz", 13, AboveChord }, // sfz
    };
    Type("D");
    for (const auto& step : steps) {
        Type(step.letters);
        Click(*Chords()[1]);
        ASSERT_EQ(Shown<NE::CDynamicMark>().size(), 1u);
        const auto& mark = *Shown<NE::CDynamicMark>()[0]->GetEngraveDynamicMark();
        EXPECT_EQ(mark.GetType(), step.type) << step.letters;
        EXPECT_EQ(mark.GetPlacement(), step.place) << step.letters;
    }

    // A selected mark shows its palette, and changes.
    QTest::keyClick(&view(), Qt::Key_Escape);
    EXPECT_EQ(frame().GetPaletteMgr().GetCurrentPalette(), Palette::Main);
    Click(*Shown<NE::CDynamicMark>()[0]);
    EXPECT_EQ(frame().GetPaletteMgr().GetCurrentPalette(), Palette::DynamicsS);
    Type("p");
    EXPECT_EQ(Shown<NE::CDynamicMark>()[0]->GetEngraveDynamicMark()->GetType(), 11);
    EXPECT_EQ(LastEdit(), "Set Dynamic");
    QTest::keyClick(&view(), Qt::Key_Delete);
    EXPECT_TRUE(Shown<NE::CDynamicMark>().empty());
}

TEST_F(DynamicMarks, AButtonChoosesItsMarkAndALetterTypedAgainLeadsOn)
{
    // The palette, what is typed in it, the mark that a click adds, and the palette shown then.
    struct
    {
        const char *palette, *letters;
        int type;
        Palette shown;
    } cases[] = {
        { "DynamicsP", "", 4, Palette::DynamicsP },  // the mark that the button shows
        { "DynamicsS", "", 12, Palette::DynamicsS }, //
        { "DynamicsM", "p", 5, Palette::DynamicsM }, // mp, typed in full
        // Only a repeated letter leads on, and keeps the mark.
        { "DynamicsM", "pp", 5, Palette::DynamicsP },
        { "DynamicsS", "f", 12, Palette::DynamicsS },
    };
    for (const auto& c : cases) {
        Take("DynamicMarks");
        Take(c.palette);
        Type(c.letters);
        Click(*Chords()[1]);
        ASSERT_EQ(Shown<NE::CDynamicMark>().size(), 1u);
        EXPECT_EQ(Shown<NE::CDynamicMark>()[0]->GetEngraveDynamicMark()->GetType(), c.type)
            << c.palette << c.letters;
        EXPECT_EQ(frame().GetPaletteMgr().GetCurrentPalette(), c.shown) << c.palette << c.letters;
    }
}

// In piano music it stands between the hands, where one clicks for it.
TEST_F(DynamicMarks, AClickBetweenTwoStavesMeansTheUpperOne)
{
    Play({ "72@0-480 74@480-960", "48@0-480 50@480-960" });
    const NE::CSystem& system = *view().GetCurrentPage()->GetSystems()[0];
    const NE::CTrack* upper = system.GetFirstVisibleStaff()->GetTrack();
    const NE::CStaff& lower = *system.GetNextVisibleStaff(*system.GetFirstVisibleStaff());
    const QPoint justAboveLower(Where(*Chords()[0]).x(), view().GetRectInWindow(lower).top() - 8);
    Take("DynamicMarks");
    for (const char* place : { "bs", "bts" }) {
        Type(place);
        QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, justAboveLower);
        ASSERT_EQ(Shown<NE::CDynamicMark>().size(), 1u) << place;
        EXPECT_EQ(Shown<NE::CDynamicMark>()[0]->GetTrack(), upper) << place;
    }
}

}

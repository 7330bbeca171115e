#include "engine/model/tracks/Track.h"
#include "grid/GridWnd.h"
#include "tests/ui/Answers.h"
#include "tests/ui/SongInWindow.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QLineEdit>

namespace {

class StaffSetup : public SongInWindow
{
protected:
    NE::CTrack& Staff()
    {
        const NE::CStaffArrangement& part = *view().GetStaffArrangement();
        // The first staff after the conductor's.
        return *part.GetNextStaff(part.GetFirstStaff(true), true)->GetTrack();
    }
};

TEST_F(StaffSetup, TableChangesTheSongAtOnceAndCancelGivesItBack)
{
    const std::string before = Staff().GetName();
    for (const bool accept : { false, true }) {
        WhenAsked([&](QDialog& dialog) {
            auto& grid = dynamic_cast<CGridWnd&>(*dialog.findChild<QTableView*>());
            EXPECT_EQ(grid.GetCellValue(1, 1), before);
            QTest::keyClick(&grid, 'O'); // replaces the first name
            QTest::keyClicks(grid.findChild<QLineEdit*>(), "boe");
            QTest::keyClick(grid.findChild<QLineEdit*>(), Qt::Key_Tab);
            EXPECT_EQ(grid.GetCurrentCell(), (CGridWnd::CCell{ 1, 2 }));
            grid.MoveCurrentCell(1, 8);
            QTest::keyClick(&grid, Qt::Key_Space); // drums
            HandleAllEvents();
            EXPECT_EQ(Staff().GetName(), "Oboe");
            EXPECT_TRUE(Staff().IsPercussion());
            EXPECT_EQ(grid.GetCellValue(1, 6), "10") << "the channel of drums";
            accept ? dialog.accept() : dialog.reject();
        });
        Type("qssu");
        HandleAllEvents();
        EXPECT_EQ(Staff().GetName(), accept ? "Oboe" : before);
        EXPECT_EQ(Staff().IsPercussion(), accept);
    }
    EXPECT_EQ(LastEdit(), "Staff Setup");
}

TEST_F(StaffSetup, AStaffThatStopsBeingDrumsGetsItsHeadsBackAndTakesNoOthersChannel)
{
    const int plainHead = Chords().front()->headKind;
    for (const bool drums : { true, false }) {
        WhenAsked([&](QDialog& dialog) {
            auto& grid = dynamic_cast<CGridWnd&>(*dialog.findChild<QTableView*>());
            grid.MoveCurrentCell(1, 8);
            QTest::keyClick(&grid, Qt::Key_Space);
            EXPECT_EQ(grid.GetCellValue(1, 6) == "Automatic", !drums);
            dialog.accept();
        });
        Type("qssu");
        HandleAllEvents();
        EXPECT_EQ(Chords().front()->headKind == plainHead, !drums);
    }
}

TEST_F(StaffSetup, TheLongestSoundNameIsWholeInTheListAndInTheClosedCell)
{
    WhenAsked([&](QDialog& dialog) {
        constexpr int Patch = 5;
        auto& grid = dynamic_cast<CGridWnd&>(*dialog.findChild<QTableView*>());
        grid.GetParam().cellTips = true; // only a text that is cut has a tip
        const int width = grid.GetColWidth(Patch);
        grid.SetColWidth(Patch, Patch, width / 2); // the list must be wider than its cell
        grid.MoveCurrentCell(1, Patch);
        QTest::keyClick(&grid, 'm');
        QAbstractItemView& list = *static_cast<QComboBox*>(grid.GetEditor())->view();
        QTest::keyClicks(&list, "uted)");
        EXPECT_LE(list.sizeHintForIndex(list.currentIndex()).width(),
                  list.visualRect(list.currentIndex()).width());
        EXPECT_LE(list.visualRect(list.currentIndex()).right(), list.viewport()->rect().right());
        QTest::keyClick(&list, Qt::Key_Tab);
        grid.SetColWidth(Patch, Patch, width);
        EXPECT_EQ(grid.GetCellValue(1, Patch), "29  Electric Guitar (muted)");
        EXPECT_EQ(grid.GetTip(grid.CalcRangeRect(CGridCellRange::Cell(1, Patch)).center()), "");
        dialog.reject();
    });
    Type("qssu");
}

}

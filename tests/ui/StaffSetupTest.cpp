#include "engine/model/tracks/Track.h"
#include "grid/GridWnd.h"
#include "tests/ui/Answers.h"
#include "tests/ui/SongInWindow.h"

#include <QLineEdit>

namespace {

class StaffSetup : public SongInWindow
{
protected:
    NE::CTrack& Staff()
    {
        const NE::CStaffArrangement& part = *view().GetStaffArrangement();
        return *part.GetNextStaff(part.GetFirstStaff(true), true)
                    ->GetTrack(); // after the conductor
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

}

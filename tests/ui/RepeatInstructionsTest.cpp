#include "engine/model/conductor/Conductor.h"
#include "grid/GridWnd.h"
#include "tests/ui/Answers.h"
#include "tests/ui/SongInWindow.h"

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

namespace {

class RepeatInstructions : public SongInWindow
{
protected:
    RepeatInstructions()
    {
        NE::CConductor& conductor = *view().GetSong()->GetConductor();
        conductor.AppendMeasures(nullptr, 10 - conductor.GetMeasureCount());
    }

    // Keys go to the open cell, else to the table; a blank stands for Tab.
    static void Fill(CGridWnd& grid, int row, const char* texts)
    {
        grid.MoveCurrentCell(row, 1);
        for (const char* letter = texts; *letter; ++letter) {
            QWidget* editor = grid.findChild<QLineEdit*>();
            if (editor && editor->focusProxy()) // of a field with a list
                editor = editor->focusProxy();
            QWidget* target = editor ? editor : &grid;
            *letter == ' ' ? QTest::keyClick(target, Qt::Key_Tab)
                           : QTest::keyClick(target, *letter);
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
        HandleAllEvents();
    }
};

TEST_F(RepeatInstructions, PlayAPassageThreeTimesWithAnotherEnding)
{
    WhenAsked([&](QDialog& dialog) {
        auto& grid = dynamic_cast<CGridWnd&>(*dialog.findChild<QTableView*>());
        const auto order = [&] { return Field<QLabel>(dialog, "Played").text().toStdString(); };
        EXPECT_EQ(order(), "1–10");
        Fill(grid, 1, "8  1 ");
        Field<QPushButton>(dialog, "As the signs say").click();
        HandleAllEvents();
        EXPECT_EQ(order(), "1–10") << "as the song was";
        Fill(grid, 1, "8  1 ");
        Fill(grid, 2, "8  1 ");
        EXPECT_EQ(order(), "1–8, 1–8, 1–10");
        Fill(grid, 1, "08 "); // as before
        EXPECT_EQ(order(), "1–8, 1–8, 1–10");
        Fill(grid, 3, "6 3 9 "); // the third time
        EXPECT_EQ(order(), "1–8, 1–8, 1–6, 9–10");
        Fill(grid, 4, "9 1 End ");
        EXPECT_EQ(order(), "1–8, 1–8, 1–6, 9");
        Field<QPushButton>(dialog, "Remove").click();
        Fill(grid, 4, "11 ");
        EXPECT_EQ(messages, "There is no such measure. The song has measures 1 to 10.\n");
        messages.clear();
        dialog.accept();
        EXPECT_TRUE(dialog.isVisible());
        EXPECT_EQ(std::count(messages.begin(), messages.end(), '\n'), 1) << messages;
        grid.TransferCurrentCell(false);
        grid.MoveCurrentCell(1, 1);
        Field<QPushButton>(dialog, "Remove").click();
        HandleAllEvents();
        EXPECT_EQ(order(), "1–8, 1–10");
        dialog.accept();
    });
    Type("qrin");
    EXPECT_EQ(LastEdit(), "Repeat Instructions");

    WhenAsked([&](QDialog& dialog) {
        Field<QPushButton>(dialog, "As the signs say").click();
        HandleAllEvents();
        EXPECT_EQ(Field<QLabel>(dialog, "Played").text(), "1–10");
    });
    Type("qrin");
    NE::CConductor& conductor = *view().GetSong()->GetConductor();
    EXPECT_EQ(conductor.ListPlayOrder(NE::BranchList::InEffect).jumps.size(), 1u) << "cancelled";
}

}

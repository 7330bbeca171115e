#include "grid/GridWnd.h"
#include "platform/ui/MessageBox.h"

#include "tests/ui/GridSample.h"
#include "tests/ui/RandomInput.h"

#include <gtest/gtest.h>

#include <QClipboard>
#include <QScrollBar>
#include <QTest>

namespace {

class CTestGrid : public CGridWnd
{
public:
    using CGridWnd::moveCursor;
    std::optional<std::string> OnValidateCell(int, int, const std::string& text) override
    {
        return text == "bad" ? std::optional<std::string>("Not that.") : std::nullopt;
    }
    void OnCellEditFinished(int row, int col) override
    {
        edits +=
            std::to_string(row) + ',' + std::to_string(col) + '=' + GetCellValue(row, col) + ' ';
    }
    std::string edits;
};

class Grid : public testing::Test
{
protected:
    Grid()
    {
        g_messageBoxAnswer = [this](const std::string& text, int) {
            messages += text + '\n';
            return int(IDOK);
        };
        grid.SetRowCount(4);
        grid.SetColCount(3);
        for (int row = 1; row <= 4; ++row) {
            for (int col = 1; col <= 3; ++col)
                Put(row, col, std::string(1, char('a' + row - 1)) + std::to_string(col));
        }
        grid.resize(600, 300);
        grid.show();
        grid.activateWindow();
        grid.setFocus();
        QTest::qWait(1);
        grid.MoveCurrentCell(1, 1);
    }
    ~Grid() override { g_messageBoxAnswer = nullptr; }

    void Put(int row, int col, const std::string& text)
    {
        grid.SetValueForRange(CGridCellRange::Cell(row, col), text);
    }
    // To the open cell, else to the table.
    void Type(const std::string& text)
    {
        for (const char letter : text) {
            QWidget* editor = grid.findChild<QLineEdit*>();
            QTest::keyClick(editor ? editor : &grid, letter);
        }
    }
    void Press(Qt::Key key, Qt::KeyboardModifiers modifiers = Qt::NoModifier)
    {
        QWidget* editor = grid.findChild<QLineEdit*>();
        QTest::keyClick(editor ? editor : &grid, key, modifiers);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    QPoint Middle(int row, int col)
    {
        return grid.visualRect(grid.model()->index(row - 1, col - 1)).center();
    }
    void Click(int row, int col)
    {
        QTest::mouseClick(grid.viewport(), Qt::LeftButton, {}, Middle(row, col));
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    std::string Column(int col)
    {
        std::string texts;
        for (int row = 1; row <= grid.GetRowCount(); ++row)
            texts += grid.GetCellValue(row, col) + ' ';
        return texts;
    }
    std::string Current()
    {
        const auto cell = grid.GetCurrentCell();
        return cell ? grid.GetCellValue(cell->row, cell->col) : "none";
    }

    CTestGrid grid;
    std::string messages;
};

TEST_F(Grid, TypingReplacesAndKeysStoreAndGoOn)
{
    Type("new");
    Press(Qt::Key_Tab);
    EXPECT_EQ(Current(), "a2");
    Press(Qt::Key_F2);
    Type("lost");
    Press(Qt::Key_Escape);
    EXPECT_EQ(Current(), "a2");
    Press(Qt::Key_End);
    Type("b");
    Press(Qt::Key_Down);
    EXPECT_EQ(Current(), "b2");
    Type("c");
    Press(Qt::Key_Return);
    EXPECT_EQ(Current(), "c");
    Press(Qt::Key_Delete);
    EXPECT_EQ(grid.edits, "1,1=new 1,2=a2b 2,2=c 2,2= ");
}

TEST_F(Grid, KeysStayInTheTable)
{
    struct
    {
        int row, col;
        Qt::Key key;
        Qt::KeyboardModifiers modifiers;
        const char* reached;
    } cases[] = {
        { 1, 3, Qt::Key_Tab, {}, "a3" },
        { 2, 1, Qt::Key_Backtab, Qt::ShiftModifier, "b1" },
        { 2, 2, Qt::Key_Backtab, Qt::ShiftModifier, "b1" },
        { 2, 2, Qt::Key_Down, Qt::ControlModifier, "d2" },
        { 2, 2, Qt::Key_Left, Qt::ControlModifier, "b1" },
        { 2, 2, Qt::Key_End, Qt::ControlModifier, "d3" },
        { 1, 2, Qt::Key_Up, {}, "a2" },
    };
    for (const auto& c : cases) {
        grid.MoveCurrentCell(c.row, c.col);
        Press(c.key, c.modifiers);
        EXPECT_EQ(Current(), c.reached) << c.row << ' ' << c.col << ' ' << c.key;
    }
}

TEST_F(Grid, RefusedTextStaysOpen)
{
    grid.ApplyStyleToRange(CGridCellRange::Cols(2, 2), { .validMin = 1, .validMax = 16 });
    Type("bad");
    Click(3, 3);
    EXPECT_EQ(messages, "Not that.\n");
    EXPECT_EQ(Current(), "a1");
    ASSERT_TRUE(grid.findChild<QLineEdit*>());
    EXPECT_FALSE(grid.SetRowCount(1));
    Press(Qt::Key_Escape);
    messages.clear();

    grid.MoveCurrentCell(1, 2);
    Type("17");
    Press(Qt::Key_Tab);
    EXPECT_EQ(messages, "Enter a number from 1 to 16.\n");
    Press(Qt::Key_Backspace);
    Press(Qt::Key_Tab);
    EXPECT_EQ(grid.GetCellValue(1, 2), "1");
    EXPECT_EQ(Current(), "a3");
}

TEST_F(Grid, AClickOpensACellAndDraggingSelects)
{
    Click(2, 2);
    ASSERT_TRUE(grid.findChild<QLineEdit*>());
    Type("x");
    Click(3, 1);
    EXPECT_EQ(grid.GetCellValue(2, 2).size(), 3u) << "typed where the click was";
    EXPECT_TRUE(grid.GetSelectedRanges().empty());
    Press(Qt::Key_Escape);

    QTest::mousePress(grid.viewport(), Qt::LeftButton, {}, Middle(2, 1));
    QTest::mouseMove(grid.viewport(), Middle(3, 2));
    QTest::mouseRelease(grid.viewport(), Qt::LeftButton, {}, Middle(3, 2));
    EXPECT_EQ(grid.GetSelectedRanges(), std::vector{ CGridCellRange::Cells(2, 1, 3, 2) });
    grid.MoveCurrentCell(1, 1);
    EXPECT_TRUE(grid.GetSelectedRanges().empty());
}

TEST_F(Grid, CheckBoxesAndChoices)
{
    grid.ApplyStyleToRange(CGridCellRange::Cols(1, 1), { .control = CGridControl::CheckBox });
    grid.ApplyStyleToRange(CGridCellRange::Cols(2, 2),
                           { .control = CGridControl::ComboBox, .choiceList = [] {
                                return std::vector<std::string>{ "Flute", "Horn" };
                            } });
    Press(Qt::Key_Space);
    EXPECT_EQ(Current(), "1");
    Press(Qt::Key_Space);
    EXPECT_EQ(Current(), "0");
    Click(2, 2);
    auto* choices = grid.findChild<QComboBox*>();
    ASSERT_TRUE(choices);
    choices->setCurrentIndex(1);
    emit choices->activated(1);
    EXPECT_EQ(grid.edits, "1,1=1 1,1=0 2,2=Horn ");

    grid.MoveCurrentCell(4, 2);
    QTest::keyClick(&grid, 'h');
    EXPECT_EQ(grid.GetCellValue(4, 2), "d2") << "there may be more to type";
    choices = grid.findChildren<QComboBox*>().back();
    QTest::keyClick(choices->view(), Qt::Key_Return);
    QTest::qWait(1);
    EXPECT_EQ(grid.GetCellValue(4, 2), "Horn");
    Put(4, 2, "d2");

    QApplication::clipboard()->setText("fl\nTuba");
    grid.MoveCurrentCell(3, 2);
    grid.Paste();
    EXPECT_EQ(Column(2), "a2 Horn Flute d2 ");
    EXPECT_EQ(messages, "The list of this cell has no \"Tuba\".\n");
    Press(Qt::Key_F2); // what is none of the choices stays
    ASSERT_TRUE(grid.findChild<QComboBox*>());
    grid.TransferCurrentCell();
    EXPECT_EQ(grid.GetCellValue(4, 2), "d2");
}

TEST_F(Grid, NothingChangesWhatIsReadOnly)
{
    grid.SetReadOnly(true);
    Type("x");
    Press(Qt::Key_Delete);
    Press(Qt::Key_X, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->text(), "a1");
    QApplication::clipboard()->setText("y");
    grid.Paste();
    Click(2, 2);
    EXPECT_FALSE(grid.findChild<QLineEdit*>());
    EXPECT_EQ(grid.edits, "");
}

TEST_F(Grid, KeysPassCellsThatAreHiddenOrDisabled)
{
    grid.ApplyStyleToRange(CGridCellRange::Cell(2, 1), { .enabled = false });
    Type("typed");
    grid.HideRows(1, 1);
    EXPECT_EQ(grid.edits, "1,1=typed ") << "before it was out of sight";
    Press(Qt::Key_Down);
    EXPECT_EQ(Current(), "c1");
    grid.ApplyStyleToRange(CGridCellRange::Cell(4, 1), { .enabled = false });
    Press(Qt::Key_Down);
    Press(Qt::Key_Up);
    EXPECT_EQ(Current(), "c1");
    grid.SetFrozenRows(9); // more than there are
    Press(Qt::Key_End, Qt::ControlModifier);
    EXPECT_EQ(Current(), "d3");
}

TEST_F(Grid, AnotherButtonEndsDragging)
{
    QTest::mousePress(grid.viewport(), Qt::LeftButton, {}, Middle(1, 1));
    QMouseEvent move(QEvent::MouseMove, Middle(3, 2), grid.viewport()->mapToGlobal(Middle(3, 2)),
                     Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(grid.viewport(), &move);
    EXPECT_FALSE(grid.GetSelectedRanges().empty());
    QTest::mousePress(grid.viewport(), Qt::RightButton, {}, Middle(3, 2));
    EXPECT_TRUE(grid.GetSelectedRanges().empty());
    QApplication::sendEvent(grid.viewport(), &move);
    EXPECT_TRUE(grid.GetSelectedRanges().empty());
    QTest::mouseRelease(grid.viewport(), Qt::RightButton, {}, Middle(3, 2));
    QTest::mouseRelease(grid.viewport(), Qt::LeftButton, {}, Middle(3, 2));
}

TEST_F(Grid, AListSelectsRows)
{
    using Ranges = std::vector<CGridCellRange>;
    grid.SetSelectionFlags(CGridWnd::OneRow);
    Press(Qt::Key_Down);
    EXPECT_EQ(grid.GetSelectedRanges(), Ranges{ CGridCellRange::Rows(2, 2) });
    Press(Qt::Key_Down, Qt::ShiftModifier);
    EXPECT_EQ(grid.GetSelectedRanges(), Ranges{ CGridCellRange::Rows(3, 3) });

    grid.SetSelectionFlags(CGridWnd::SeveralRows);
    Press(Qt::Key_Down, Qt::ShiftModifier);
    EXPECT_EQ(grid.GetSelectedRanges(), Ranges{ CGridCellRange::Rows(3, 4) });
    Click(1, 2);
    QTest::mouseClick(grid.viewport(), Qt::LeftButton, Qt::ControlModifier, Middle(3, 1));
    EXPECT_EQ(grid.GetSelectedRanges(),
              (Ranges{ CGridCellRange::Rows(1, 1), CGridCellRange::Rows(3, 3) }));
}

TEST_F(Grid, ACellGrowsWithItsText)
{
    grid.ApplyStyleToRange(CGridCellRange::Cols(1, 1), { .autoSize = true });
    const int before = grid.columnWidth(0);
    Type("A text that is much longer than its column");
    EXPECT_GT(grid.columnWidth(0), before);
}

TEST_F(Grid, StylesComeFromCellThenRowThenColumnThenTable)
{
    const auto value = [](const char* text) { return CGridStyle{ .toolTip = text }; };
    grid.ApplyStyleToRange(CGridCellRange::Table(), value("table"));
    grid.ApplyStyleToRange(CGridCellRange::Cols(2, 2), value("column"));
    grid.ApplyStyleToRange(CGridCellRange::Rows(2, 2), value("row"));
    grid.ApplyStyleToRange(CGridCellRange::Cell(2, 3), value("cell"));
    const auto tip = [&](int row, int col) {
        return grid.ComposeCellStyle(row, col).toolTip.value_or("");
    };
    EXPECT_EQ(tip(1, 1), "table");
    EXPECT_EQ(tip(1, 2), "column");
    EXPECT_EQ(tip(2, 2), "row");
    EXPECT_EQ(tip(2, 3), "cell");
    EXPECT_EQ(tip(0, 2), "") << "a heading";
    Put(0, 2, "Name");
    EXPECT_EQ(grid.GetCellValue(0, 2) + grid.GetCellValue(0, 3), "NameC");
    EXPECT_EQ(grid.GetCellValue(2, 2), "b2");
    grid.ApplyStyleToRange(CGridCellRange::Cell(2, 3), value(""), CGridStyle::Exclude);
    EXPECT_EQ(tip(2, 3), "row");
}

TEST_F(Grid, RowsTakeWhatBelongsToThemAlong)
{
    grid.HideRows(3, 3);
    grid.ApplyStyleToRange(CGridCellRange::Rows(3, 3), { .toolTip = "c" });
    const auto place = [&] {
        for (int row = 1; row <= grid.GetRowCount(); ++row) {
            if (grid.isRowHidden(row - 1) && grid.ComposeCellStyle(row, 1).toolTip == "c")
                return row;
        }
        return 0;
    };
    grid.InsertRows(2, 2);
    EXPECT_EQ(Column(1), "a1   b1 c1 d1 ");
    EXPECT_EQ(place(), 5);
    grid.RemoveRows(2, 3);
    EXPECT_EQ(place(), 3);
    grid.MoveRows(1, 2, 3);
    EXPECT_EQ(Column(1), "c1 d1 a1 b1 ");
    EXPECT_EQ(place(), 1);
    EXPECT_EQ(Current(), "a1");
    grid.MoveRows(3, 4, 1);
    EXPECT_EQ(Column(1), "a1 b1 c1 d1 ");
    grid.SortRows(1, true);
    EXPECT_EQ(Column(1), "d1 c1 b1 a1 ");
    EXPECT_EQ(place(), 2);
    EXPECT_EQ(Current(), "a1");
}

TEST_F(Grid, SortsNumbersAsNumbersAndKeepsEqualRowsInOrder)
{
    struct
    {
        const char *texts[4], *sorted;
    } cases[] = {
        { { "10", "9", "", "-1" }, "-1  9 10 " },
        { { "10", "9", "-", "x" }, "- 10 9 x " },
        { { "b", "B", "a", "b" }, "a b B b " },
    };
    for (const auto& c : cases) {
        for (int row = 1; row <= 4; ++row)
            Put(row, 1, c.texts[row - 1]);
        grid.SortRows(1);
        EXPECT_EQ(Column(1), c.sorted);
    }
}

TEST_F(Grid, ACoveringCellBelongsToOneBlock)
{
    EXPECT_TRUE(grid.SetCoveredCells(CGridCellRange::Cells(2, 2, 3, 3)));
    EXPECT_FALSE(grid.SetCoveredCells(CGridCellRange::Cells(1, 1, 2, 2)));
    EXPECT_FALSE(grid.SetCoveredCells(CGridCellRange::Cells(3, 1, 3, 2)));
    EXPECT_TRUE(grid.SetCoveredCells(CGridCellRange::Cells(2, 2, 2, 2))) << "as it was";
    EXPECT_TRUE(grid.SetCoveredCells(CGridCellRange::Cells(3, 1, 3, 2)));
    EXPECT_EQ(grid.GetCoveredCells(3, 2), CGridCellRange::Cells(3, 1, 3, 2));
    grid.MoveCurrentCell(3, 2);
    EXPECT_EQ(Current(), "c1");
    grid.InsertRows(3, 1);
    EXPECT_EQ(grid.GetCoveredCells(4, 2), CGridCellRange::Cells(4, 1, 4, 2));
    grid.MoveRows(4, 4, 1);
    EXPECT_EQ(grid.GetCoveredCells(1, 2), CGridCellRange::Cells(1, 1, 1, 2));
    grid.RemoveCols(2, 2);
    EXPECT_FALSE(grid.GetCoveredCells(1, 1));
}

TEST_F(Grid, FrozenCellsStayWhileTheOthersScroll)
{
    grid.SetRowCount(100);
    grid.SetFrozenRows(2);
    grid.SetFrozenCols(1);
    const QPoint frozen = Middle(2, 1);
    grid.MoveCurrentCell(60, 2);
    EXPECT_EQ(Middle(2, 1), frozen);
    EXPECT_EQ(grid.indexAt(frozen), grid.model()->index(1, 0));
    const QModelIndex current = grid.currentIndex();
    EXPECT_EQ(grid.indexAt(grid.visualRect(current).center()), current);
    EXPECT_GE(grid.visualRect(current).top(), grid.visualRect(current.siblingAtRow(1)).bottom());

    Click(2, 2);
    Press(Qt::Key_Escape);
    Press(Qt::Key_Down); // to what is below it on the screen
    const int first = grid.GetCurrentCell()->row;
    EXPECT_GT(first, 40);
    Press(Qt::Key_Up); // and not back among the frozen ones
    EXPECT_EQ(grid.GetCurrentCell()->row, first - 1);
}

TEST_F(Grid, BlocksAreCopiedAndPasted)
{
    Put(1, 2, "two\nlines \"x\"");
    Press(Qt::Key_Right, Qt::ShiftModifier);
    Press(Qt::Key_Down, Qt::ShiftModifier);
    Press(Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->text().toStdString(),
              "a1\t\"two\nlines \"\"x\"\"\"\nb1\tb2");
    grid.HideRows(3, 3);
    grid.MoveCurrentCell(2, 2);
    Press(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(Column(2), "two\nlines \"x\" a1 c2 b1 ");
    EXPECT_EQ(Column(3), "a3 two\nlines \"x\" c3 b2 ");
    EXPECT_EQ(messages, "");

    QApplication::clipboard()->setText("1\nbad\n3");
    grid.MoveCurrentCell(1, 1);
    Press(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(messages, "Not that.\n");
    EXPECT_EQ(Column(1), "1 b1 c1 d1 ");
    EXPECT_EQ(Current(), "b1") << "where it was refused";

    QApplication::clipboard()->setText("same");
    grid.SelectRange(CGridCellRange::Cols(1, 1));
    Press(Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(Column(1), "same same c1 same ");
    Press(Qt::Key_Delete);
    EXPECT_EQ(Column(1), "  c1  ");
}

// At the middle of a heading; column or row 0 is none.
static QPoint OnHeading(CGridWnd& grid, int row, int col)
{
    const QRect cell =
        grid.visualRect(grid.model()->index(std::max(row, 1) - 1, std::max(col, 1) - 1));
    return row ? QPoint(5, cell.center().y()) : QPoint(cell.center().x(), 5);
}

TEST_F(Grid, HeadingsSelectMoveAndSort)
{
    grid.EnableMoving(true, true);
    grid.EnableSortingByHeader(true, true);
    QWidget* rows = grid.verticalHeader()->viewport();
    QWidget* cols = grid.horizontalHeader()->viewport();
    const auto drag = [&](QWidget* header, QPoint from, QPoint to) {
        QTest::mousePress(header, Qt::LeftButton, {}, from);
        QMouseEvent move(QEvent::MouseMove, to, header->mapToGlobal(to), Qt::NoButton,
                         Qt::LeftButton, {});
        QApplication::sendEvent(header, &move);
        QTest::mouseRelease(header, Qt::LeftButton, {}, to);
    };
    drag(rows, OnHeading(grid, 1, 0), OnHeading(grid, 2, 0));
    EXPECT_EQ(grid.GetSelectedRanges(), std::vector{ CGridCellRange::Rows(1, 2) });
    drag(rows, OnHeading(grid, 2, 0), OnHeading(grid, 4, 0));
    EXPECT_EQ(Column(1), "c1 a1 b1 d1 ");
    EXPECT_EQ(grid.GetSelectedRanges(), std::vector{ CGridCellRange::Rows(2, 3) });
    drag(rows, OnHeading(grid, 2, 0), OnHeading(grid, 3, 0));
    EXPECT_EQ(Column(1), "c1 a1 b1 d1 ") << "within itself";

    QTest::mouseClick(cols, Qt::LeftButton, {}, OnHeading(grid, 0, 3));
    drag(cols, OnHeading(grid, 0, 3), OnHeading(grid, 0, 1));
    EXPECT_EQ(Column(1), "c3 a3 b3 d3 ");
    QTest::mouseDClick(rows, Qt::LeftButton, {}, OnHeading(grid, 2, 0));
    EXPECT_EQ(Column(1), "c1 a1 b1 d1 ") << "the columns by a1, a2, a3";
    QTest::mouseDClick(cols, Qt::LeftButton, {}, OnHeading(grid, 0, 1));
    QTest::mouseDClick(cols, Qt::LeftButton, {}, OnHeading(grid, 0, 1));
    EXPECT_EQ(Column(1), "d1 c1 b1 a1 ");
}

TEST_F(Grid, EscGivesBackWhatIsDragged)
{
    QWidget* cols = grid.horizontalHeader()->viewport();
    const int width = grid.columnWidth(0);
    QTest::mousePress(cols, Qt::LeftButton, {}, { width - 1, 5 });
    QMouseEvent move(QEvent::MouseMove, QPoint(width + 50, 5), cols->mapToGlobal(QPoint()),
                     Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(cols, &move);
    EXPECT_EQ(grid.columnWidth(0), width + 51);
    Press(Qt::Key_Escape);
    QApplication::sendEvent(cols, &move);
    QTest::mouseRelease(cols, Qt::LeftButton, {}, { width + 50, 5 });
    EXPECT_EQ(grid.columnWidth(0), width);
}

TEST_F(Grid, TwoViewsShowTheSameCells)
{
    CGridWnd other(grid);
    Type("new");
    other.InsertRows(1, 1); // takes in what is being typed
    EXPECT_EQ(other.GetCellValue(2, 1), "new");
    other.HideCols(2, 2);
    EXPECT_TRUE(grid.isColumnHidden(1));

    grid.SetRowCount(100);
    other.resize(grid.size());
    other.show();
    other.ShareScrolling(grid, Qt::Vertical);
    grid.MoveCurrentCell(100, 1);
    EXPECT_EQ(other.indexAt({ 5, 5 }), grid.indexAt({ 5, 5 }));
    other.verticalScrollBar()->setValue(0);
    EXPECT_EQ(grid.indexAt({ 5, 5 }).row(), 0);

    CGridWnd copy;
    copy.CopyFrom(grid);
    copy.SetValueForRange(CGridCellRange::Cell(2, 1), "mine");
    EXPECT_EQ(grid.GetCellValue(2, 1) + copy.GetCellValue(2, 3), "newa3");
    EXPECT_TRUE(copy.isColumnHidden(1));
}

TEST(GridSample, SurvivesSomebodyWhoDoesNotLook)
{
    constexpr int Steps = 300;
    CGridSample grid(60);
    grid.resize(900, 400);
    grid.show();
    CRandomInput input(grid, 3);
    for (int i = 0; i < Steps; ++i)
        ASSERT_EQ(input.Step(), "") << "step " << i;
}

}

#include "grid/GridFormulaSheet.h"
#include "grid/GridWnd.h"
#include "platform/core/Archive.h"
#include "platform/ui/MessageBox.h"

#include "tests/ui/GridSample.h"
#include "tests/ui/RandomInput.h"

#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QElapsedTimer>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScreen>
#include <QScrollBar>
#include <QTest>
#include <QTextDocument>

namespace {

class CTestGrid : public CGridWnd
{
public:
    using CGridWnd::moveCursor;
    std::optional<std::string> OnValidateCell(int, int, const std::string& text) override
    {
        return text == "bad" ? std::optional<std::string>("Not that.") : std::nullopt;
    }
    bool OnCellEditFinished(int row, int col) override
    {
        edits +=
            std::to_string(row) + ',' + std::to_string(col) + '=' + GetCellValue(row, col) + ' ';
        return Allows("finish");
    }
    void OnModifyCell(int, int) override { hooks += "modify "; }
    bool OnCancelEditing(int, int) override { return allows; }
    bool OnLeftCell(int, int, int, int) override { return allows; }
    bool OnTopRowChange(int) override { return allows; }
    bool OnStartSelection(const CGridCellRange&) override { return allows; }
    bool OnEndColResize(int, int) override { return allows; }
    bool StoreMoveRows(int first, int last, int to) override
    {
        return allows && CGridWnd::StoreMoveRows(first, last, to);
    }
    bool StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode) override
    {
        if (style.value == "throw")
            throw std::runtime_error("The store fails.");
        return Allows("store") && CGridWnd::StoreCellStyle(row, col, style, mode);
    }
    bool OnStartEditing(int, int) override { return Allows("start editing"); }
    bool OnDeleteCell(int, int) override { return Allows("delete"); }
    bool CanChangeCurrentCell(bool entering, int, int, int, int) override
    {
        return Allows(entering ? "enter" : "leave");
    }
    bool OnLeftColChange(int) override { return Allows("scroll sideways"); }
    bool CanSelectCurrentCell(int, int, Qt::KeyboardModifiers) override { return Allows("select"); }
    bool CanStartMoveRows(int, int) override { return Allows("lift rows"); }
    bool CanStartMoveCols(int, int) override { return Allows("lift columns"); }
    bool CanDropRows(int, int, int) override { return Allows("drag rows"); }
    bool CanDropCols(int, int, int) override { return Allows("drag columns"); }
    bool ConfirmDropRows(int, int, int) override { return Allows("drop rows"); }
    bool ConfirmDropCols(int, int, int) override { return Allows("drop columns"); }
    bool CanResizeRow(int) override { return Allows("resize a row"); }
    bool CanResizeCol(int) override { return Allows("resize a column"); }
    bool OnStartRowResize(int) override { return Allows("grip a row"); }
    bool OnStartColResize(int) override { return Allows("grip a column"); }
    bool OnRowResizing(int, int) override { return Allows("pull a row"); }
    bool OnColResizing(int, int) override { return Allows("pull a column"); }
    bool OnEndRowResize(int, int) override { return Allows("release a row"); }

    using Mouse = const QMouseEvent&;
    bool OnLButtonClickedRowCol(int row, int col, Mouse) override { return Note("L", row, col); }
    bool OnMButtonClickedRowCol(int row, int col, Mouse) override { return Note("M", row, col); }
    bool OnRButtonClickedRowCol(int row, int col, Mouse) override { return Note("R", row, col); }
    bool OnLButtonDblClkRowCol(int row, int col, Mouse) override { return Note("LL", row, col); }
    bool OnMButtonDblClkRowCol(int row, int col, Mouse) override { return Note("MM", row, col); }
    bool OnRButtonDblClkRowCol(int row, int col, Mouse) override { return Note("RR", row, col); }
    bool OnMouseMoveOver(int row, int col, Mouse) override { return Note("over", row, col); }

    std::string edits, hooks, clicks;
    std::string refused; // the name of one hook that refuses
    bool allows = true, handlesClicks = false;

private:
    bool Allows(const char* hook) const { return refused != hook; }
    bool Note(const char* click, int row, int col)
    {
        clicks += click + std::to_string(row) + std::to_string(col) + ' ';
        return handlesClicks;
    }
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
        grid.GetParam().activationFlags = CGridParam::OnClick;
        grid.GetParam().enterDirection = CGridParam::Nowhere;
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
    void Click(int row, int col, int fromMiddle = 0)
    {
        QTest::mouseClick(grid.viewport(), Qt::LeftButton, {},
                          Middle(row, col) + QPoint(fromMiddle, 0));
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    // The points are those of the viewport, so headings lie below zero.
    void Send(QEvent::Type type, QPoint at, Qt::MouseButton button, Qt::MouseButtons held)
    {
        QMouseEvent event(type, at, grid.viewport()->mapToGlobal(at), button, held, {});
        QApplication::sendEvent(grid.viewport(), &event);
    }
    void Drag(QPoint from, QPoint to)
    {
        Send(QEvent::MouseButtonPress, from, Qt::LeftButton, Qt::LeftButton);
        Send(QEvent::MouseMove, to, Qt::NoButton, Qt::LeftButton);
        Send(QEvent::MouseButtonRelease, to, Qt::LeftButton, {});
    }
    std::string Widths()
    {
        return std::to_string(grid.GetColWidth(1)) + ' ' + std::to_string(grid.GetColWidth(2)) +
               ' ' + std::to_string(grid.GetColWidth(3));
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
    Press(Qt::Key_Return);
    EXPECT_EQ(grid.edits, "1,1=new 1,2=a2b 2,2=c 2,2= ");
}

TEST_F(Grid, NothingChangesOutOfSight)
{
    grid.SetRowCount(100);
    grid.ApplyStyleToRange(CGridCellRange::Cols(2, 2), { .control = CGridControlId::CheckBox });
    for (const auto& [col, key] : { std::pair(1, Qt::Key_F2), std::pair(1, Qt::Key_X),
                                    std::pair(1, Qt::Key_Delete), std::pair(2, Qt::Key_Space) }) {
        grid.MoveCurrentCell(1, col);
        grid.SetTopRow(50);
        QTest::keyClick(&grid, key);
        EXPECT_EQ(grid.GetTopRow(), 1) << key;
        grid.SetTopRow(50);
        if (grid.GetEditor())
            QTest::keyClick(grid.GetEditor(), Qt::Key_Y);
        EXPECT_EQ(grid.GetTopRow(), grid.GetEditor() ? 1 : 50) << key;
        grid.TransferCurrentCell(false);
    }
}

TEST_F(Grid, ALetterThatSeveralKeysMakeOpensTheCell)
{
    QInputMethodEvent letter;
    letter.setCommitString("é");
    QApplication::sendEvent(&grid, &letter);
    Type("lan");
    Press(Qt::Key_Return);
    EXPECT_EQ(grid.GetCellValue(1, 1), "élan");
    grid.ApplyStyleToRange(CGridCellRange::Cell(1, 1),
                           { .control = CGridControlId::ComboBox, .choiceList = [] {
                                return std::vector<std::string>{ "Flute", "Épinette" };
                            } });
    QApplication::sendEvent(&grid, &letter);
    auto* choices = qobject_cast<QComboBox*>(grid.GetEditor());
    ASSERT_TRUE(choices);
    EXPECT_EQ(choices->view()->currentIndex().row(), 1);
    grid.TransferCurrentCell(false);
}

TEST_F(Grid, PagesComeBack)
{
    grid.SetRowCount(60);
    for (const int height : { 300, 317, 331 }) {
        grid.resize(600, height);
        std::vector<int> down, up;
        for (auto* rows : { &down, &up }) {
            for (int page = 0; page < 4; ++page) {
                rows->insert(rows == &up ? rows->begin() : rows->end(), grid.GetCurrentCell()->row);
                if (page < 3)
                    Press(rows == &down ? Qt::Key_PageDown : Qt::Key_PageUp);
            }
        }
        EXPECT_EQ(up, down) << height;
        EXPECT_GT(down[1], 5);
    }
    Press(Qt::Key_PageUp);
    EXPECT_EQ(Current(), "a1");
    grid.SetTopRow(30);
    Press(Qt::Key_Up);
    EXPECT_EQ(grid.GetCurrentCell()->row, 29) << "from the first row, out of sight";
    grid.SetTopRow(1);
    Press(Qt::Key_PageUp);
    EXPECT_EQ(Current(), "a1");
}

TEST_F(Grid, TheWheelScrollsOverAnOpenList)
{
    grid.SetRowCount(100);
    grid.ApplyStyleToRange(CGridCellRange::Cell(1, 1),
                           { .control = CGridControlId::ComboEdit, .choiceList = [] {
                                return std::vector<std::string>{ "a1", "a2", "a3" };
                            } });
    grid.OpenCurrentCell();
    const QPoint at(5, 5);
    QWheelEvent down(at, grid.GetEditor()->mapToGlobal(at), {}, { 0, -120 }, Qt::NoButton, {},
                     Qt::NoScrollPhase, false);
    QApplication::sendEvent(grid.GetEditor(), &down);
    EXPECT_FALSE(down.isAccepted()) << "it is left to the table";
    grid.TransferCurrentCell();
    EXPECT_EQ(Current(), "a1");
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

TEST_F(Grid, TheStoreAndTheTableCanRefuseAText)
{
    for (const char* hook : { "store", "finish" }) {
        grid.refused = hook;
        Type("new");
        Press(Qt::Key_Tab);
        ASSERT_TRUE(grid.GetEditor()) << hook;
        EXPECT_EQ(CGridEditControl::GetSelectedText(grid), "new");
        EXPECT_EQ(grid.GetCurrentCell(), (CGridWnd::CCell{ 1, 1 }));
        EXPECT_EQ(Column(1), hook == std::string("store") ? "a1 b1 c1 d1 " : "new b1 c1 d1 ");
        grid.refused = "";
        Press(Qt::Key_Tab);
        EXPECT_EQ(Column(1), "new b1 c1 d1 ");
        EXPECT_EQ(Current(), "a2");
        Put(1, 1, "a1");
        grid.MoveCurrentCell(1, 1);
    }
    grid.refused = "store";
    EXPECT_FALSE(grid.SetControlTextRowCol(1, 1, "set"));
    EXPECT_EQ(CGridEditControl::GetSelectedText(grid), "Error!");
    grid.TransferCurrentCell(false);
}

TEST_F(Grid, AClickOpensACellAndDraggingSelects)
{
    Click(2, 2);
    ASSERT_TRUE(grid.findChild<QLineEdit*>());
    Type("x");
    Click(2, 3, -40);
    EXPECT_EQ(grid.GetCellValue(2, 2), "x") << "beside the text";
    Type("x");
    Click(3, 1);
    EXPECT_EQ(grid.GetCellValue(2, 3).size(), 3u) << "typed where the click was";
    EXPECT_TRUE(grid.CopySelectedRanges().empty());
    Press(Qt::Key_Escape);

    QTest::mousePress(grid.viewport(), Qt::LeftButton, {}, Middle(2, 1));
    QTest::mouseMove(grid.viewport(), Middle(3, 2));
    QTest::mouseRelease(grid.viewport(), Qt::LeftButton, {}, Middle(3, 2));
    EXPECT_EQ(grid.CopySelectedRanges(), std::vector{ CGridCellRange::Cells(2, 1, 3, 2) });
    grid.MoveCurrentCell(1, 1);
    EXPECT_TRUE(grid.CopySelectedRanges().empty());
}

TEST_F(Grid, CheckBoxesAndChoices)
{
    grid.ApplyStyleToRange(CGridCellRange::Cols(1, 1), { .control = CGridControlId::CheckBox });
    grid.ApplyStyleToRange(CGridCellRange::Cols(2, 2),
                           { .control = CGridControlId::ComboBox, .choiceList = [] {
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

    EXPECT_TRUE(grid.SetControlTextRowCol(3, 2, "fl"));
    EXPECT_FALSE(grid.SetControlTextRowCol(4, 2, "Tuba"));
    EXPECT_EQ(Column(2), "a2 Horn Flute d2 ");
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
    EXPECT_FALSE(grid.InsertRows(1, 1) || grid.RemoveRows(1, 1) || grid.MoveRows(1, 1, 2) ||
                 grid.SortRows(1, true) || grid.SetValueForRange(CGridCellRange::Cell(1, 1), "y") ||
                 grid.SetCoveredCellsRowCol(CGridCellRange::Cells(1, 1, 2, 2)) ||
                 grid.SetFrozenRows(1));
    EXPECT_EQ(Column(1), "a1 b1 c1 d1 ");
    EXPECT_FALSE(grid.GetEditor());
    EXPECT_EQ(grid.edits, "");
    Click(2, 2);
    ASSERT_TRUE(grid.GetEditor()) << "its text can be copied";
    Type("x");
    CGridEditControl::ReplaceSel(grid, "y");
    EXPECT_EQ(CGridEditControl::GetSelectedText(grid), "b2");
    grid.GetParam().readOnlyProtection = false;
    EXPECT_TRUE(grid.InsertRows(1, 1));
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

TEST_F(Grid, AHiddenCurrentCellTakesNoEntryAndAnyArrowLeavesIt)
{
    grid.ApplyStyleToRange(CGridCellRange::Cell(2, 2), { .control = CGridControlId::CheckBox });
    grid.HideRows(1, 1);
    Type("unseen");
    Press(Qt::Key_Right);
    EXPECT_EQ(Current(), "b1");
    Press(Qt::Key_Right);
    grid.HideRows(2, 4);
    grid.HideRows(1, 1, false);
    grid.HideCols(2, 2);
    Press(Qt::Key_Space);
    EXPECT_EQ(grid.edits, "");
    Press(Qt::Key_Down);
    EXPECT_EQ(Current(), "a3");
}

TEST_F(Grid, AnotherButtonEndsDragging)
{
    QTest::mousePress(grid.viewport(), Qt::LeftButton, {}, Middle(1, 1));
    QMouseEvent move(QEvent::MouseMove, Middle(3, 2), grid.viewport()->mapToGlobal(Middle(3, 2)),
                     Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(grid.viewport(), &move);
    EXPECT_FALSE(grid.CopySelectedRanges().empty());
    QTest::mousePress(grid.viewport(), Qt::RightButton, {}, Middle(3, 2));
    EXPECT_TRUE(grid.CopySelectedRanges().empty());
    QApplication::sendEvent(grid.viewport(), &move);
    EXPECT_TRUE(grid.CopySelectedRanges().empty());
    QTest::mouseRelease(grid.viewport(), Qt::RightButton, {}, Middle(3, 2));
    QTest::mouseRelease(grid.viewport(), Qt::LeftButton, {}, Middle(3, 2));
}

TEST_F(Grid, AListSelectsRows)
{
    using Ranges = std::vector<CGridCellRange>;
    grid.GetParam().listBoxMode = CGridParam::OneRow;
    Press(Qt::Key_Down);
    EXPECT_EQ(grid.CopySelectedRanges(), Ranges{ CGridCellRange::Rows(2, 2) });
    Press(Qt::Key_Down, Qt::ShiftModifier);
    EXPECT_EQ(grid.CopySelectedRanges(), Ranges{ CGridCellRange::Rows(3, 3) });

    grid.GetParam().listBoxMode = CGridParam::SeveralRows;
    Press(Qt::Key_Down, Qt::ShiftModifier);
    EXPECT_EQ(grid.CopySelectedRanges(), Ranges{ CGridCellRange::Rows(3, 4) });
    Click(1, 2);
    QTest::mouseClick(grid.viewport(), Qt::LeftButton, Qt::ControlModifier, Middle(3, 1));
    EXPECT_EQ(grid.CopySelectedRanges(),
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
    grid.ApplyStyleToRange(CGridCellRange::Cols(0, 0), value("numbers"));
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
    EXPECT_TRUE(grid.IsRowHidden(3)) << "sorting moves no hidden mark";
    EXPECT_EQ(Current(), "d1");
    grid.RemoveRows(1, 1);
    EXPECT_EQ(Current(), "none");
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
    EXPECT_TRUE(grid.SetCoveredCellsRowCol(CGridCellRange::Cells(2, 2, 3, 3)));
    EXPECT_FALSE(grid.SetCoveredCellsRowCol(CGridCellRange::Cells(1, 1, 2, 2)));
    EXPECT_FALSE(grid.SetCoveredCellsRowCol(CGridCellRange::Cells(3, 1, 3, 2)));
    EXPECT_TRUE(grid.SetCoveredCellsRowCol(CGridCellRange::Cells(2, 2, 2, 2))) << "as it was";
    EXPECT_TRUE(grid.SetCoveredCellsRowCol(CGridCellRange::Cells(3, 1, 3, 2)));
    EXPECT_EQ(grid.GetCoveredCellsRowCol(3, 2), CGridCellRange::Cells(3, 1, 3, 2));
    grid.MoveCurrentCell(3, 2);
    EXPECT_EQ(Current(), "c1");
    grid.InsertRows(3, 1);
    EXPECT_EQ(grid.GetCoveredCellsRowCol(4, 2), CGridCellRange::Cells(4, 1, 4, 2));
    grid.MoveRows(4, 4, 1);
    EXPECT_EQ(grid.GetCoveredCellsRowCol(1, 2), CGridCellRange::Cells(1, 1, 1, 2));
    grid.RemoveCols(2, 2);
    EXPECT_FALSE(grid.GetCoveredCellsRowCol(1, 1));
}

TEST_F(Grid, AnOpenCellWhoseBlockTheScrollingTearsIsStored)
{
    grid.SetFrozenCols(1);
    grid.SetCoveredCellsRowCol(CGridCellRange::Cells(1, 1, 1, 2));
    for (const int row : { 2, 1 }) {
        Click(row, 1);
        Type("typed");
        grid.verticalScrollBar()->triggerAction(QAbstractSlider::SliderSingleStepAdd);
        EXPECT_EQ(grid.GetEditor() != nullptr, row == 2);
        EXPECT_EQ(grid.GetCellValue(row, 1), row == 2 ? "b1" : "typed");
    }
}

TEST_F(Grid, ASelectionThatIsDraggedJustPastTheEdgeGrowsSlowly)
{
    grid.SetRowCount(200);
    QElapsedTimer time;
    time.start();
    const QPoint start = Middle(1, 1), below(start.x(), grid.viewport()->height() + 8);
    const int shown = grid.GetLastVisibleRow();
    Send(QEvent::MouseButtonPress, start, Qt::LeftButton, Qt::LeftButton);
    Send(QEvent::MouseMove, below, Qt::NoButton, Qt::LeftButton);
    QTest::qWait(1200);
    const int rows = grid.GetLastVisibleRow() - shown;
    EXPECT_GT(rows, 0);
    EXPECT_LE(rows, time.elapsed() / 80 + 1);
    Send(QEvent::MouseButtonRelease, below, Qt::LeftButton, {});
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

// At the middle of a heading; column or row 0 is none.
static QPoint OnHeading(CGridWnd& grid, int row, int col)
{
    const QRect cell =
        grid.visualRect(grid.model()->index(std::max(row, 1) - 1, std::max(col, 1) - 1));
    return row ? QPoint(5, cell.center().y()) : QPoint(cell.center().x(), 5);
}

TEST_F(Grid, HeadingsSelectMoveAndSort)
{
    grid.GetParam().sortsRows = grid.GetParam().sortsCols = true;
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
    EXPECT_EQ(grid.CopySelectedRanges(), std::vector{ CGridCellRange::Rows(1, 2) });
    drag(rows, OnHeading(grid, 2, 0), OnHeading(grid, 4, 0));
    EXPECT_EQ(Column(1), "c1 a1 b1 d1 ");
    EXPECT_EQ(grid.CopySelectedRanges(), std::vector{ CGridCellRange::Rows(2, 3) });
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
    grid.GetParam().colResizeFlags |= CGridParam::Live;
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
    grid.ShareScrolling(other, Qt::Vertical);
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

TEST_F(Grid, ASecondViewFollowsWhateverItsSize)
{
    grid.SetColWidth(1, 1, 40);
    grid.SetColWidth(2, 2, 200);
    CGridWnd other(grid);
    other.resize(600, 480);
    other.show();
    other.resize(700, 480);
    other.SetZoom(200);
    EXPECT_EQ(Widths(), "80 400 200");
    grid.SetZoom(100);
    EXPECT_EQ(Widths(), "40 200 100");
    EXPECT_EQ(other.GetColWidth(2), 200);
    grid.SetFrozenRows(1, 1);
    EXPECT_EQ(other.GetFrozenRows(), 1);
    grid.ShareScrolling(other, Qt::Horizontal);
    EXPECT_TRUE(!other.GetFrozenRows() && other.IsRowHidden(1) && !grid.IsRowHidden(1));
    grid.GetParam().keepCurrentCell = true;
    grid.MoveCurrentCell(3, 2);
    EXPECT_EQ(other.GetCurrentCell(), grid.GetCurrentCell());
    grid.SelectRange(CGridCellRange::Rows(2, 3));
    EXPECT_EQ(other.GetSelectedRowList(), (std::vector{ 2, 3 }));
    other.SetReadOnly(true);
    EXPECT_FALSE(grid.SetControlTextRowCol(3, 2, "x") || other.SetControlTextRowCol(3, 2, "x"));
}

TEST_F(Grid, OverlappingBlocksStayWholeInAllViews)
{
    CGridWnd other(grid);
    const CGridRangeList blocks{ CGridCellRange::Rows(1, 3), CGridCellRange::Cell(2, 2) };
    for (const CGridCellRange& block : blocks)
        grid.SelectRange(block);
    EXPECT_EQ(grid.CopySelectedRanges(), blocks);
    EXPECT_EQ(other.CopySelectedRanges(), blocks);
    grid.SelectRange(CGridCellRange::Rows(2, 2), false);
    EXPECT_EQ(other.GetSelectedRowList(), (std::vector{ 1, 3 }));
}

TEST_F(Grid, EdgesResizeHideAndShow)
{
    grid.HideCols(0, 0);
    Drag({ 99, -5 }, { -50, -5 });
    EXPECT_EQ(Widths(), "0 100 100");
    Drag({ 3, -5 }, { 63, -5 });
    EXPECT_EQ(Widths(), "60 100 100") << "dragged open";
    grid.SelectRange(CGridCellRange::Cols(1, 1));
    grid.SelectRange(CGridCellRange::Cols(3, 3));
    Drag({ 259, -5 }, { 239, -5 });
    EXPECT_EQ(Widths(), "80 100 80") << "all that are selected";
    QTest::mouseDClick(grid.horizontalHeader()->viewport(), Qt::LeftButton, {}, { 79, 5 });
    EXPECT_EQ(Widths(), "100 100 100");
    grid.GetParam().colResizeFlags = CGridParam::OneSizeForAll | CGridParam::EdgesInBody;
    grid.GetParam().minColWidth = 30;
    Drag({ 99, 50 }, { 0, 50 });
    EXPECT_EQ(Widths(), "30 30 30");
}

TEST_F(Grid, FurtherHeadingsSelectResizeAndMove)
{
    grid.HideRows(0, 0);
    grid.SetFrozenRows(1, 1);
    Click(1, 3);
    EXPECT_EQ(grid.CopySelectedRanges(), std::vector{ CGridCellRange::Cols(3, 3) });
    Drag(Middle(1, 3), Middle(1, 1));
    EXPECT_EQ(Column(1), "a3 b3 c3 d3 ");
    Drag({ 299, 10 }, { 319, 10 });
    EXPECT_EQ(Widths(), "100 100 120");
}

TEST_F(Grid, RangesBeyondTheTable)
{
    EXPECT_TRUE(grid.SortRows(CGridCellRange::Rows(1, 12), { { .place = 1, .descending = true } }));
    EXPECT_EQ(Column(1), "d1 c1 b1 a1 ");
    EXPECT_FALSE(grid.SetCoveredCellsRowCol(CGridCellRange::Rows(2, 3)));
    grid.SetCoveredCellsRowCol(CGridCellRange::Cells(1, 1, 3, 2));
    grid.MoveRows(1, 1, 4);
    EXPECT_EQ(grid.GetCoveredCellsRowCol(4, 1), CGridCellRange::Cells(4, 1, 4, 2));
    Put(3000, 3, "A long text far down in the table, wider than its column");
    EXPECT_EQ(grid.model()->rowCount(), 3000);
    grid.ResizeColWidthsToFit(CGridCellRange::Cols(2, 3), CGridWnd::NeverShrink);
    EXPECT_EQ(grid.GetColWidth(2), 100);
    EXPECT_GT(grid.GetColWidth(3), 200);
}

TEST_F(Grid, HooksRefuse)
{
    grid.SetRowCount(100);
    Type("xy");
    EXPECT_EQ(grid.hooks, "modify ");
    grid.allows = false;
    Press(Qt::Key_Escape);
    EXPECT_TRUE(grid.GetEditor());
    Press(Qt::Key_Down);
    EXPECT_EQ(Current(), "xy");
    EXPECT_FALSE(grid.SetTopRow(20) || grid.MoveRows(1, 1, 2));
    Drag(Middle(1, 1), Middle(2, 2));
    Drag({ 99, -5 }, { 50, -5 });
    EXPECT_TRUE(grid.CopySelectedRanges().empty());
    EXPECT_EQ(Widths(), "100 100 100");
    grid.allows = true;
    EXPECT_TRUE(grid.SetTopRow(20) && grid.DoScroll(CGridParam::Up, 5));
    EXPECT_EQ(grid.GetTopRow(), 15);
}

TEST_F(Grid, EachHookStopsItsOwnAction)
{
    grid.SetColCount(20);
    // Each action returns whether it had its effect.
    const auto type = [&] { return Type("x"), bool(grid.GetEditor()); };
    const auto erase = [&] { return Press(Qt::Key_Delete), bool(grid.GetEditor()); };
    const auto goDown = [&] { return Press(Qt::Key_Down), grid.GetCurrentCell()->row == 2; };
    const auto scroll = [&] { return grid.SetLeftCol(5); };
    const auto select = [&] {
        Drag(Middle(1, 1), Middle(2, 2));
        return !grid.CopySelectedRanges().empty();
    };
    const auto move = [&](const CGridCellRange& lines, QPoint heading, QPoint to) {
        const std::string before = grid.GetCellValue(1, 1);
        grid.SelectRange(lines);
        Drag(heading, to);
        return grid.GetCellValue(1, 1) != before;
    };
    const auto moveRow = [&] { return move(CGridCellRange::Rows(1, 1), { -9, 9 }, Middle(3, 1)); };
    const auto moveCol = [&] { return move(CGridCellRange::Cols(1, 1), { 9, -9 }, Middle(1, 3)); };
    const auto resizeRow = [&] {
        const int before = grid.GetRowHeight(1);
        Drag({ -9, before - 1 }, { -9, before + 4 });
        return grid.GetRowHeight(1) == before + 5;
    };
    const auto resizeCol = [&] {
        const int before = grid.GetColWidth(1);
        Drag({ before - 1, -9 }, { before + 4, -9 });
        return grid.GetColWidth(1) == before + 5;
    };
    const std::pair<const char*, std::function<bool()>> cases[] = {
        { "start editing", type },
        { "delete", erase },
        { "leave", goDown },
        { "enter", goDown },
        { "scroll sideways", scroll },
        { "select", select },
        { "lift rows", moveRow },
        { "lift columns", moveCol },
        { "drag rows", moveRow },
        { "drag columns", moveCol },
        { "drop rows", moveRow },
        { "drop columns", moveCol },
        { "resize a row", resizeRow },
        { "resize a column", resizeCol },
        { "grip a row", resizeRow },
        { "grip a column", resizeCol },
        { "pull a row", resizeRow },
        { "pull a column", resizeCol },
        { "release a row", resizeRow },
    };
    for (const auto& [hook, act] : cases) {
        for (const bool refuses : { true, false }) {
            grid.refused = refuses ? hook : "";
            EXPECT_EQ(act(), !refuses) << hook;
            grid.refused = "";
            Press(Qt::Key_Escape);
            grid.MoveCurrentCell(1, 1);
            grid.SetLeftCol(1);
            grid.clearSelection();
        }
    }
}

TEST_F(Grid, ClickHooksNameTheCellAndCanKeepItClosed)
{
    grid.handlesClicks = true;
    grid.GetParam().activationFlags |= CGridParam::OnDoubleClick;
    grid.SetCoveredCellsRowCol(CGridCellRange::Cells(3, 2, 4, 3));
    const struct
    {
        Qt::MouseButton button;
        QPoint point;
        const char* clicks;
    } cases[] = {
        { Qt::LeftButton, Middle(2, 1), "over21 L21 LL21 " },
        { Qt::MiddleButton, Middle(4, 3), "over32 M32 MM32 " },
        { Qt::RightButton, { 150, -9 }, "over02 R02 RR02 " },
        { Qt::RightButton, { 400, 9 }, "" },
    };
    for (const auto& c : cases) {
        grid.clicks = "";
        Send(QEvent::MouseMove, c.point, Qt::NoButton, {});
        for (const auto press : { QEvent::MouseButtonPress, QEvent::MouseButtonDblClick }) {
            Send(press, c.point, c.button, c.button);
            Send(QEvent::MouseButtonRelease, c.point, c.button, {});
        }
        EXPECT_EQ(grid.clicks, c.clicks);
        EXPECT_FALSE(grid.GetEditor()) << c.clicks;
    }
}

TEST_F(Grid, ThePointerShowsWhatAPressWouldDo)
{
    grid.HideCols(2, 2);
    grid.refused = "resize a row";
    const std::pair<QPoint, Qt::CursorShape> cases[] = {
        { { 99, -9 }, Qt::SizeHorCursor },
        { { 104, -9 }, Qt::SplitHCursor },
        { { -9, grid.GetRowHeight(1) - 1 }, Qt::ArrowCursor },
        { { 50, -9 }, Qt::PointingHandCursor },
        { { 99, 9 }, Qt::ArrowCursor },
    };
    for (const auto& [point, shape] : cases) {
        Send(QEvent::MouseMove, point, Qt::NoButton, {});
        EXPECT_EQ(grid.horizontalHeader()->viewport()->cursor().shape(), shape) << point.x();
    }
}

// Its letters live in a text, and it gets another row whenever the user reaches the last one.
class CLetterGrid : public CGridWnd
{
public:
    std::string letters = "cab";

private:
    CGridStyle ReadCellStyle(int row, int col) const override
    {
        return row && col ? CGridStyle{ .value = letters.substr(std::size_t(row - 1), 1) }
                          : CGridStyle();
    }
    bool StoreRowOrder(int first, const std::vector<int>& order) override
    {
        const std::string before = letters.substr(std::size_t(first - 1));
        for (std::size_t i = 0; i < order.size(); ++i)
            letters[std::size_t(first - 1) + i] = before[std::size_t(order[i])];
        return CGridWnd::StoreRowOrder(first, order);
    }
    void OnTestGridDimension(int row, int) override
    {
        if (row != GetRowCount())
            return;
        letters += 'z';
        SetRowCount(row + 1);
    }
};

TEST(GridWithOwnStore, SortsGrowsAndOpensOnArrival)
{
    CLetterGrid grid;
    grid.SetRowCount(3);
    grid.SetColCount(1);
    EXPECT_TRUE(grid.SortRows(1));
    EXPECT_EQ(grid.letters, "abc");
    grid.GetParam().activationFlags = CGridParam::OnArrival;
    grid.MoveCurrentCell(3, 1);
    EXPECT_EQ(grid.model()->rowCount(), 4);
    EXPECT_TRUE(grid.GetEditor());
}

// Its first row holds the sums of the columns.
class CSumStore : public CGridData
{
public:
    bool IsCalcCell(int row, int) const override { return row == 1; }
    void MarkCalcCell(int row, int col, bool mark) override { drawn += row == 1 && !mark; }
    void RecalcRange(const CGridCellRange&) override { Recalc(); }
    bool Recalc() override
    {
        error.reset();
        for (int col = 1; col <= ColCount(); ++col) {
            int sum = 0;
            for (int row = 2; row <= RowCount(); ++row) {
                const std::string text = FetchStyle(row, col).value.value_or("0");
                if (text.find_first_not_of("0123456789") == std::string::npos)
                    sum += std::stoi(text);
                else
                    error = text + " is no number.";
            }
            PutStyle(1, col, { .value = std::to_string(sum) }, CGridStyle::Copy);
        }
        return true;
    }
    std::optional<std::string> GetCalcErrorText() const override { return error; }

    std::optional<std::string> error;
    int drawn = 0;
};

TEST_F(Grid, AStoreCanCalculate)
{
    auto store = std::make_unique<CSumStore>();
    CSumStore& sums = *store;
    EXPECT_FALSE(grid.Recalc()) << "the usual store does not";
    grid.SetData(std::move(store));
    grid.SetRowCount(4);
    grid.SetColCount(2);
    Put(2, 1, "20");
    grid.MoveCurrentCell(3, 1);
    Type("3");
    Press(Qt::Key_Down);
    Type("x");
    EXPECT_EQ(messages, "");
    Press(Qt::Key_Up);
    EXPECT_EQ(messages, "x is no number.\n");
    EXPECT_EQ(Column(1), "23 20 3 x ");
    grid.RemoveRows(2, 2);
    EXPECT_EQ(grid.GetCellValue(1, 1), "3");
    QTest::qWait(1);
    sums.drawn = 0;
    sums.PutStyle(2, 2, { .value = "5" }, CGridStyle::Copy);
    std::string error;
    EXPECT_FALSE(grid.Recalc(&error));
    EXPECT_EQ(error, "x is no number.");
    QTest::qWait(1);
    EXPECT_EQ(grid.GetCellValue(1, 2), "5");
    EXPECT_EQ(sums.drawn, 2);
}

// A slider from 0 to 100, which also counts with "+".
class CSliderControl : public CGridControl
{
public:
    bool OnKeyDown(const CGridCell&, const QKeyEvent& event, std::string& text) override
    {
        if (event.key() == Qt::Key_Home)
            text = "0";
        return event.key() == Qt::Key_Home;
    }
    bool OnKeyUp(const CGridCell&, const QKeyEvent& event, std::string& text) override
    {
        if (event.key() == Qt::Key_M)
            text = "50";
        return event.key() == Qt::Key_M;
    }
    bool OnTypedText(const CGridCell&, const std::string& typed, std::string& text) override
    {
        if (typed == "+")
            text = std::to_string(std::stoi(text) + 1);
        return typed == "+";
    }
    bool OnMouse(const CGridCell& cell, const QMouseEvent& event, std::string& text) override
    {
        const QRect& rect = cell.option.rect;
        const int place = (event.pos().x() - rect.left()) * 100 / rect.width();
        text = std::to_string(std::clamp(place, 0, 100));
        return true;
    }
    std::optional<Qt::CursorShape> OnMouseMoveOver(const CGridCell&, const QMouseEvent&) override
    {
        return Qt::SplitHCursor;
    }
};

TEST_F(Grid, ACellTypeGetsKeysAndTheMouse)
{
    grid.RegisterControl(CGridControlId::FirstOwn, std::make_shared<CSliderControl>());
    grid.ApplyStyleToRange(CGridCellRange::Cols(2, 2),
                           { .control = CGridControlId::FirstOwn, .validMax = 60 });
    const QPoint left = grid.visualRect(grid.model()->index(1, 1)).topLeft() + QPoint(0, 9);
    Drag(left + QPoint(10, 0), left + QPoint(45, 200));
    EXPECT_EQ(grid.GetCellValue(2, 2), "45");
    EXPECT_TRUE(grid.CopySelectedRanges().empty()) << "the drag was inside the cell";
    Type("+");
    EXPECT_EQ(Current(), "46");
    Send(QEvent::MouseButtonDblClick, left + QPoint(90, 0), Qt::LeftButton, Qt::LeftButton);
    Send(QEvent::MouseButtonRelease, left + QPoint(60, 0), Qt::LeftButton, {});
    EXPECT_EQ(messages, "Enter a number that is at most 60.\n");
    EXPECT_EQ(Current(), "60");
    QTest::keyRelease(&grid, Qt::Key_M);
    EXPECT_EQ(Current(), "50");
    Press(Qt::Key_Home);
    EXPECT_EQ(Current(), "0");
    grid.SetReadOnly(true);
    Type("+");
    EXPECT_EQ(Current(), "0");
    Send(QEvent::MouseMove, Middle(3, 2), Qt::NoButton, {});
    EXPECT_EQ(grid.viewport()->cursor().shape(), Qt::SplitHCursor);
}

class CEndlessGrid : public CGridWnd
{
    void OnTestGridDimension(int row, int) override
    {
        if (row > GetRowCount())
            SetRowCount(row);
    }
};

TEST(GridWithOwnStore, FillsItsWindowBeforeAKeyIsPressed)
{
    CEndlessGrid grid;
    grid.SetColCount(1);
    grid.resize(200, 300);
    grid.show();
    QScrollBar& bar = *grid.verticalScrollBar();
    EXPECT_TRUE(QTest::qWaitFor([&] { return bar.isVisible(); }));
    bar.setValue(bar.maximum());
    EXPECT_TRUE(QTest::qWaitFor([&] { return bar.maximum() > bar.value(); }));
    EXPECT_LT(grid.GetRowCount(), 60);
}

TEST_F(Grid, AnOpenCellSurvivesItsSurroundings)
{
    Type("throw");
    EXPECT_THROW(grid.TransferCurrentCell(), std::runtime_error);
    Press(Qt::Key_F2);
    Put(1, 1, "stored");
    Press(Qt::Key_Down);
    EXPECT_EQ(grid.GetCellValue(1, 1), "stored");
    QPushButton cancel(&grid);
    Type("bad");
    QWidget elsewhere;
    grid.setParent(&elsewhere);
    cancel.setParent(&elsewhere);
    elsewhere.show();
    elsewhere.activateWindow();
    grid.GetEditor()->setFocus();
    QTest::qWait(1);
    cancel.setFocus(Qt::MouseFocusReason);
    QTest::qWait(1);
    EXPECT_EQ(messages, "") << "a message would swallow the click";
    EXPECT_FALSE(grid.TransferCurrentCell());
    grid.setParent(nullptr);
    cancel.setParent(nullptr);
}

TEST_F(Grid, TypingIsFilteredAndCut)
{
    grid.RegisterControl(CGridControlId::FirstOwn, std::make_shared<CDigitsControl>());
    grid.ApplyStyleToRange(CGridCellRange::Cell(1, 1), { .control = CGridControlId::FirstOwn });
    grid.GetParam().enterDirection = CGridParam::Down;
    Type("x1y2");
    Press(Qt::Key_Return);
    for (const bool wraps : { false, true }) {
        grid.ApplyStyleToRange(CGridCellRange::Cols(1, 1), { .wrapText = wraps, .maxLength = 2 });
        grid.OpenCurrentCell();
        CGridEditControl::ReplaceSel(grid, "a𝄞b");
        QTest::keyClick(grid.GetEditor(), 'z');
        EXPECT_EQ(CGridEditControl::GetSelectedText(grid), "a𝄞");
        QTest::keyClick(grid.GetEditor(), Qt::Key_Return);
    }
    EXPECT_EQ(Column(1), "12 a𝄞 a𝄞 d1 ");
    Put(1, 2, "La la land");
    EXPECT_TRUE(CGridEditControl::FindText(grid, { "LAND" }, 1, 2, true, true));
    EXPECT_EQ(CGridEditControl::GetSelectedText(grid), "land");
    grid.TransferCurrentCell();
    EXPECT_TRUE(CGridEditControl::ReplaceAll(grid, { "la", "ba", true }, 1, 2));
    EXPECT_EQ(Current(), "La ba band");
}

TEST_F(Grid, AListIsWideFindsNamesAndIsLeftByTab)
{
    const auto names = [] {
        return std::vector<std::string>{ "1  Acoustic Grand Piano, the large one", "41  Violin",
                                         "42  Viola" };
    };
    grid.ApplyStyleToRange(CGridCellRange::Cell(1, 1),
                           { .control = CGridControlId::ComboBox, .choiceList = names });
    grid.ApplyStyleToRange(
        CGridCellRange::Cell(1, 2),
        { .control = CGridControlId::CheckList, .choiceList = names, .readOnly = true });
    QTest::keyClick(&grid, 'v');
    QAbstractItemView* list = static_cast<QComboBox*>(grid.GetEditor())->view();
    EXPECT_GT(list->width(), 200);
    QTest::keyClicks(list, "iola");
    QTest::keyClick(list, Qt::Key_Tab);
    EXPECT_EQ(grid.GetCellValue(1, 1), "42  Viola");
    EXPECT_EQ(Current(), "a2");
    ASSERT_TRUE(grid.OpenCurrentCell()) << "read-only ticks can be seen";
    grid.TransferCurrentCell();
    EXPECT_EQ(Current(), "a2");
}

TEST_F(Grid, HeadingsAndFloatingTextsAreDrawnByTheirStyles)
{
    grid.ChangeBaseStyle(CGridStylesMap::ColumnHeader, { .interior = Qt::yellow });
    EXPECT_EQ(grid.horizontalHeader()->grab().toImage().pixelColor(110, 3), Qt::yellow);
    grid.SetFloatingCells(true);
    grid.GetParam().cellTips = true;
    Put(2, 1, std::string(80, 'm'));
    Put(2, 2, "");
    Put(2, 3, "");
    EXPECT_EQ(grid.GetCellRangeRowCol(2, 3), CGridCellRange::Cells(2, 1, 2, 3));
    const QImage shown = grid.viewport()->grab().toImage();
    const int y = grid.GetRowHeight(1) + 2;
    EXPECT_EQ(shown.pixel(199, y), shown.pixel(190, y)) << "no line runs through the text";
    EXPECT_NE(grid.GetTip(Middle(2, 3)).find("mmm"), std::string::npos);
    EXPECT_EQ(grid.GetTip(Middle(3, 3)), "");
}

TEST_F(Grid, TextsKeepClearOfBordersAndStandAsTheirStylesSayTogether)
{
    const auto draw = [&](const CGridStyle& style) {
        grid.ApplyStyleToRange(CGridCellRange::Cell(2, 2), style);
        return grid.viewport()->grab(grid.visualRect(grid.model()->index(1, 1))).toImage();
    };
    grid.SetRowHeight(2, 2, 90);
    const QImage left = draw({ .value = "a few words that take three lines",
                               .alignment = Qt::AlignTop,
                               .textColor = Qt::red,
                               .wrapText = true });
    EXPECT_EQ(draw({ .ellipsis = CGridEllipsis::Pounds }), left) << "they have room";
    grid.ApplyStyleToRange(CGridCellRange::Cols(2, 2), { .alignment = Qt::AlignRight });
    EXPECT_NE(draw({}), left) << "the direction that the cell leaves open";

    CGridBorders borders;
    borders.left = QPen(Qt::blue, 20);
    const QImage bordered = draw({ .value = "i", .alignment = Qt::AlignLeft, .borders = borders });
    const auto isRed = [](QRgb pixel) { return qRed(pixel) > 2 * qBlue(pixel); };
    const auto* pixels = reinterpret_cast<const QRgb*>(bordered.constBits());
    EXPECT_TRUE(std::any_of(pixels, pixels + bordered.sizeInBytes() / 4, isRed));
}

TEST_F(Grid, TheCurrentCellHasTheChosenFrame)
{
    grid.GetParam().frameCurrentCell = CGridParam::Always;
    grid.ApplyStyleToRange(CGridCellRange::Cell(1, 1), { .interior = Qt::yellow });
    const QColor ground = Qt::yellow, inverse = Qt::blue, mark = grid.palette().highlight().color();
    const struct
    {
        CGridProperties::Frame frame;
        QColor outerPixel, innerPixel;
    } cases[] = {
        { CGridProperties::InvertThin, inverse, ground },
        { CGridProperties::InvertThick, inverse, inverse },
        { CGridProperties::ThinBorder, mark, ground },
        { CGridProperties::ThickBorder, mark, mark },
        { CGridProperties::NoBorder, ground, ground },
    };
    for (const auto& c : cases) {
        CGridProperties properties;
        properties.SetCurrentCellFrame(c.frame);
        grid.ChangeProperties(properties);
        const QImage shown = grid.viewport()->grab().toImage();
        EXPECT_EQ(shown.pixel(50, 0), c.outerPixel.rgb()) << c.frame;
        EXPECT_EQ(shown.pixel(50, 1), c.innerPixel.rgb()) << c.frame;
    }
}

TEST_F(Grid, TheCurrentCellKeepsItsColoursSelectedOrOpen)
{
    grid.GetParam().frameCurrentCell = CGridParam::Always;
    const CGridStyle colours{ .textColor = Qt::red, .interior = Qt::yellow };
    grid.ApplyStyleToRange(CGridCellRange::Rows(1, 1), colours);
    grid.SelectRange(CGridCellRange::Rows(1, 1));
    const QImage shown = grid.viewport()->grab().toImage();
    EXPECT_EQ(shown.pixelColor(50, 3), Qt::yellow);
    EXPECT_NE(shown.pixelColor(150, 3), Qt::yellow) << "selected";
    ASSERT_TRUE(grid.OpenCurrentCell());
    EXPECT_EQ(grid.GetEditor()->grab().toImage().pixelColor(50, 5), Qt::yellow);
    EXPECT_EQ(grid.GetEditor()->palette().color(QPalette::Text), Qt::red);
}

TEST_F(Grid, RaisedCellsAndHeadingsAreLitFromAbove)
{
    CGridProperties properties;
    properties.flatHeaders = false;
    grid.ChangeProperties(properties);
    grid.ApplyStyleToRange(CGridCellRange::Cell(1, 2), { .frame = CGridFrame::Raised });
    grid.ApplyStyleToRange(CGridCellRange::Cell(1, 3), { .frame = CGridFrame::Inset });
    const auto isRaised = [&](int row, int col) {
        const QRect rect =
            grid.CalcRangeRect(CGridCellRange::Cell(row, col)).translated(grid.viewport()->pos());
        const QImage shown = grid.grab(rect).toImage();
        return qGray(shown.pixel(20, 0)) > qGray(shown.pixel(20, shown.height() - 1));
    };
    EXPECT_TRUE(isRaised(1, 2) && isRaised(0, 2) && isRaised(2, 0));
    EXPECT_FALSE(isRaised(1, 3));
    EXPECT_FALSE(isRaised(0, 1)) << "the heading of the current cell is pressed";
}

// A sheet of 4 by 4 inches with margins of 1 inch.
TEST_F(Grid, CellsAreDrawnOnPaperAsThePrintSettingsSay)
{
    const int Inch = 2 * grid.logicalDpiX();
    const auto print = [&](const CGridCellRange& range) {
        QImage sheet(4 * Inch, 4 * Inch, QImage::Format_RGB32);
        sheet.setDotsPerMeterX(qRound(Inch / 0.0254));
        sheet.setDotsPerMeterY(qRound(Inch / 0.0254));
        sheet.fill(Qt::white);
        QPainter painter(&sheet);
        EXPECT_TRUE(grid.PrintCells(painter, sheet.rect(), range));
        return sheet;
    };
    const auto hasColour = [](const QImage& sheet) {
        return sheet != sheet.convertToFormat(QImage::Format_Grayscale8)
                            .convertToFormat(QImage::Format_RGB32);
    };
    CGridProperties properties;
    properties.print.topMargin = properties.print.bottomMargin = 1;
    grid.ChangeProperties(properties);
    grid.ApplyStyleToRange(CGridCellRange::Cell(3, 1),
                           { .textColor = Qt::red, .interior = Qt::yellow });
    const QImage plain = print(CGridCellRange::Table());
    EXPECT_FALSE(hasColour(plain));
    EXPECT_EQ(plain.pixelColor(Inch, Inch), Qt::black);
    for (const QPoint outside : { QPoint(Inch - 1, 2 * Inch), QPoint(2 * Inch, 3 * Inch) })
        EXPECT_EQ(plain.pixelColor(outside), Qt::white);

    grid.SelectRange(CGridCellRange::Rows(1, 2));
    grid.resize(300, 100);
    grid.SetTopRow(4);
    EXPECT_EQ(print(CGridCellRange::Table()), plain)
        << "the selection and the place in the window do not count";

    properties.print.blackAndWhite = properties.print.rowHeaders = properties.print.colHeaders =
        false;
    grid.ChangeProperties(properties);
    EXPECT_FALSE(hasColour(print(CGridCellRange::Rows(1, 2))));
    EXPECT_EQ(print(CGridCellRange::Rows(3, 3)).pixelColor(Inch + 80, Inch + 12), Qt::yellow);
    grid.SetFrozenRows(1);
    EXPECT_EQ(print(CGridCellRange::Rows(3, 3)).pixelColor(Inch + 80, Inch + 12), Qt::white)
        << "the frozen row comes first";
    const auto printPart = [&] {
        return print(CGridCellRange::Table()).copy(Inch + 80, Inch, 80, 2 * Inch);
    };
    const QImage unzoomed = printPart();
    grid.SetZoom(200);
    EXPECT_EQ(printPart(), unzoomed);
}

TEST_F(Grid, RightToLeftTextsStartAtTheRight)
{
    const struct
    {
        const char* text;
        std::optional<bool> rightToLeft;
        bool startsRight;
    } cases[] = {
        { "ab", {}, false }, { "ab", true, true }, { "אב", {}, true }, { "אב", false, false }
    };
    for (const auto& c : cases) {
        grid.ApplyStyleToRange(CGridCellRange::Cell(2, 1),
                               { .value = c.text, .rightToLeft = c.rightToLeft }, CGridStyle::Copy);
        const auto grabHalf = [&](int left) {
            return grid.viewport()->grab({ left, Middle(2, 1).y() - 8, 45, 16 }).toImage();
        };
        const auto isBlank = [](const QImage& half) {
            QImage blank = half;
            blank.fill(half.pixel(0, 0));
            return half == blank;
        };
        EXPECT_EQ(isBlank(grabHalf(2)), c.startsRight) << c.text;
        EXPECT_NE(isBlank(grabHalf(52)), c.startsRight) << c.text;
    }
}

TEST_F(Grid, ShowsValuesByTheirFormatOrPlain)
{
    const struct
    {
        CGridFormat format;
        const char *value, *shown;
    } cases[] = {
        { CGridFormat::General, "1234.5678", "1234.5678" },
        { CGridFormat::DottedDate, "45000", "15.03.2023" },
        { CGridFormat::Hidden, "7", "" },
    };
    for (const auto& c : cases) {
        grid.ApplyStyleToRange(CGridCellRange::Cell(1, 1),
                               { .value = c.value, .format = c.format });
        grid.GetParam().plainStoredValues = false;
        EXPECT_EQ(grid.GetCellText(1, 1), c.shown);
        grid.GetParam().plainStoredValues = true;
        EXPECT_EQ(grid.GetCellText(1, 1), c.value);
        grid.OpenCurrentCell();
        EXPECT_EQ(CGridEditControl::GetSelectedText(grid), c.value);
        Press(Qt::Key_Return);
    }
}

TEST_F(Grid, WhatDoesNotFitHasATipOrAScrollBar)
{
    grid.GetParam().cellTips = true;
    QPixmap picture(20, 90);
    picture.fill(Qt::red);
    grid.ApplyStyleToRange(CGridCellRange::Cell(2, 1), { .picture = QIcon(picture) });
    QTextDocument tip;
    tip.setHtml(QString::fromStdString(grid.GetTip(Middle(2, 1))));
    EXPECT_GE(tip.size().height(), 90);
    grid.SetRowHeight(2, 2, 90);
    EXPECT_EQ(grid.GetTip(Middle(2, 1)), "");
    for (const bool hasBar : { false, true }) {
        grid.ApplyStyleToRange(
            CGridCellRange::Cell(1, 1),
            { .value = "1\n2\n3\n4\n5\n6", .allowEnter = true, .scrollBar = hasBar });
        grid.OpenCurrentCell();
        QTest::qWait(1);
        EXPECT_EQ(static_cast<QPlainTextEdit*>(grid.GetEditor())->verticalScrollBar()->isVisible(),
                  hasBar);
        grid.TransferCurrentCell();
    }
}

TEST_F(Grid, LockedViewsShowTheirChangesWhenUnlocked)
{
    const auto getShownColour = [&] {
        QTest::qWait(1);
        return grid.screen()
            ->grabWindow(grid.winId())
            .toImage()
            .pixelColor(grid.viewport()->pos() + Middle(2, 2));
    };
    const QColor before = getShownColour();
    EXPECT_FALSE(grid.LockUpdate(true));
    grid.ApplyStyleToRange(CGridCellRange::Cell(2, 2), { .interior = Qt::yellow });
    EXPECT_EQ(getShownColour(), before);
    EXPECT_TRUE(grid.LockUpdate(false));
    EXPECT_EQ(getShownColour(), Qt::yellow);
}

TEST_F(Grid, RegistriesKeepTheFirstNameAndAreCopiedWithTheTable)
{
    CGridStylesMap styles;
    styles.AddControlName(CGridControlId::Edit, "Mine");
    styles.AddDefaultControls();
    styles.AddDefaultUserAttributes();
    CGridProperties properties;
    const int own = properties.RegisterColorName("Own", Qt::green);
    EXPECT_EQ(properties.RegisterColorName("Own", Qt::red), own);
    properties.ReplaceColorAt(properties.RegisterColorName("Background", {}), Qt::cyan);
    properties.ChangeUserProperty(CGridProperties::CurrentCell, { .value = "No Border." });
    const int token = properties.print.RegisterPageToken("$X");
    grid.ChangeStylesMap(styles);
    grid.ChangeProperties(properties);
    EXPECT_EQ(grid.viewport()->grab().toImage().pixelColor(400, 9), Qt::cyan);

    CGridWnd copy;
    copy.CopyFrom(grid);
    EXPECT_EQ(copy.GetStylesMap().GetControlNames().at(CGridControlId::Edit), "Mine");
    EXPECT_EQ(copy.GetStylesMap().GetControlNames().at(CGridControlId::Button), "Pushbutton");
    EXPECT_FALSE(copy.GetStylesMap().GetUserAttributeInfos().empty());
    EXPECT_EQ(copy.GetProperties().ColorAt(own), QColor(Qt::green));
    EXPECT_EQ(copy.GetProperties().GetCurrentCellFrame(), CGridProperties::NoBorder);
    EXPECT_EQ(copy.GetProperties().print.pageTokens.at(std::size_t(token)), "$X");
    EXPECT_EQ(copy.GetProperties().print.pageTables[0].FetchStyle(1, 3).value, "$P/$N");
}

TEST_F(Grid, NamesStayWithTheirCellsAndAreCopied)
{
    EXPECT_FALSE(grid.SetRangeName("Theme", CGridCellRange::Rows(10, 20)));
    grid.SetData(std::make_unique<CGridFormulaSheet>());
    grid.SetRowCount(40);
    grid.SetRangeName("Theme", CGridCellRange::Rows(10, 20));
    grid.InsertRows(15, 5);
    grid.RemoveRows(12, 30);
    grid.GetParam().selectionFlags = 9;
    CGridWnd copy;
    copy.CopyFrom(grid);
    EXPECT_EQ(copy.GetRangeName("Theme"), CGridCellRange::Rows(10, 11));
    EXPECT_EQ(copy.GetParam().selectionFlags, 9);
    grid.RemoveRows(10, 11);
    EXPECT_FALSE(grid.GetRangeName("Theme"));
}

TEST(GridRanges, MeetJoinAndAreArchived)
{
    using R = CGridCellRange;
    EXPECT_EQ(R::Intersect(R::Rows(2, 5), R::Cells(4, 1, 9, 3)), R::Cells(4, 1, 5, 3));
    EXPECT_FALSE(R::Intersect(R::Rows(2, 3), R::Rows(5, 6)));
    EXPECT_EQ(R::UnionOf(R::Rows(2, 3), R::Cols(1, 1)), R::Table());
    CGridRangeList list{ R::Rows(7, 8), R::Cells(2, 1, 3, 1), R::Rows(4, 5) }, read;
    EXPECT_EQ(list.GetRowSpans(9), (CGridRangeList::CSpans{ { 2, 5 }, { 7, 8 } }));
    CGridUserAttributeMap attributes{
        { 1, "0.1" }, { 2, "0.10" }, { 3, -5 }, { 4, "more than eight" }
    },
        readAttributes;
    CArchive out;
    list.Serialize(out);
    attributes.Serialize(out);
    const auto bytes = out.Take();
    CArchive in(bytes.data(), bytes.size());
    read.Serialize(in);
    EXPECT_EQ(in.Position(), 6u + 3 * 18);
    readAttributes.Serialize(in);
    EXPECT_EQ(read, list);
    EXPECT_TRUE(readAttributes == attributes);
    EXPECT_EQ(readAttributes[3].ValueText(), "-5");
}

TEST(GridStyles, KeepWhatIsNotNamed)
{
    QFont bold, both;
    bold.setBold(true);
    both.setBold(true);
    both.setItalic(true);
    CGridStyle style{ .value = "1234.5678", .font = both, .format = CGridFormat::General };
    style.ChangeStyle({ .font = bold }, CGridStyle::Exclude);
    const QFont left = style.font.value().resolve(QFont());
    EXPECT_TRUE(left.italic() && !left.bold());
    EXPECT_EQ(GetControlText(style), "1234.5678");
    EXPECT_FALSE(CGridStylesMap().DeleteBaseStyle("Standard"));

    const QLocale before;
    QLocale::setDefault(QLocale::German);
    UseLocaleSeparators();
    EXPECT_EQ(CGridNumberFormatService::FormatValue("1234.5", CGridFormat::Comma, 2), "1.234,50 ");
    EXPECT_EQ(GetEditedText(style), "1234,5678");
    EXPECT_EQ(GetKeptText(style, "1,5"), "1.5");
    UseLocaleSeparators(false);
    QLocale::setDefault(before);
}

TEST(GridSample, SurvivesSomebodyWhoDoesNotLook)
{
    constexpr int Steps = 600;
    CGridSampleWindow window(40);
    window.resize(900, 400);
    window.show();
    CRandomInput input(window, 3);
    for (int i = 0; i < Steps; ++i)
        ASSERT_EQ(input.Step(), "") << "step " << i;
}

}

#include "grid/GridWnd.h"
#include "tests/ui/Answers.h"
#include "tests/ui/Shell.h"
#include "tools/TextDialogs.h"

#include <QComboBox>
#include <QTest>

namespace {

using SymbolForm = Shell;

TEST_F(SymbolForm, ASignIsChosenByKeysOrByADoubleClick)
{
    const auto cellOf = [](CGridWnd& grid, int row, int col) {
        return grid.visualRect(grid.model()->index(row - 1, col - 1)).center();
    };
    std::string name;
    WhenAsked([&](QDialog& dialog) {
        auto& grid = Field<CGridWnd>(dialog, "Symbol");
        Field<QComboBox>(dialog, "Symbol category").setCurrentText("Clefs");
        HandleAllEvents();
        name = grid.GetCellValue(1, 2);
        QTest::keyClick(&grid, Qt::Key_Home, Qt::ControlModifier);
        QTest::keyClick(&grid, Qt::Key_Right);
        dialog.accept();
    });
    const auto byKeys = AskForSymbol(37);
    ASSERT_TRUE(byKeys);
    WhenAsked([&](QDialog& dialog) { // it opens where the present sign is
        auto& grid = Field<CGridWnd>(dialog, "Symbol");
        const auto cell = grid.GetCurrentCell();
        EXPECT_EQ(grid.GetCellValue(cell->row, cell->col), name);
        QTest::mouseDClick(grid.viewport(), Qt::LeftButton, {}, cellOf(grid, 1, 1));
    });
    const auto byMouse = AskForSymbol(*byKeys);
    ASSERT_TRUE(byMouse);
    EXPECT_NE(byMouse, byKeys);
}

}

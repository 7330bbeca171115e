#include "platform/ui/Command.h"
#include "platform/ui/Keys.h"
#include "platform/ui/Resources.h"
#include "tests/ui/Shell.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/ToolMgr.h"

#include <QFile>
#include <QRegularExpression>

namespace {

// Every name in a menu is a command's.
TEST_F(Shell, MenusNameCommands)
{
    QFile file(":/res/menus.txt");
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QStringList lines = QString(file.readAll()).split('\n');
    const QRegularExpression name("^ *([A-Z][A-Za-z0-9]+)$");
    for (const QString& line : lines) {
        const auto found = name.match(line);
        EXPECT_TRUE(!found.hasMatch() || FindCommand(found.captured(1).toStdString()))
            << line.toStdString();
    }
}

// What can be reached at the same time. Quick letters that others begin with would end before those are
// typed; a tool's can go on.
static void ExpectOwnWays(const std::vector<const CCommandRow*>& rows)
{
    for (const CCommandRow* a : rows) {
        for (const CCommandRow* b : rows) {
            if (a->id == b->id)
                continue;
            EXPECT_FALSE(*a->keys && std::string(a->keys) == b->keys) << a->name << ' ' << b->name;
            for (const std::string& letters : a->GetLetters()) {
                const bool isQuick = letters[0] == 'q';
                for (const std::string& others : b->GetLetters())
                    EXPECT_FALSE(isQuick ? others.starts_with(letters) : others == letters)
                        << a->name << ' ' << b->name;
            }
        }
    }
}

TEST_F(Shell, KeysAndLettersAreNotGivenTwice)
{
    app->OnFileNew();
    const auto select = [](auto isReached) {
        std::vector<const CCommandRow*> rows;
        std::copy_if(GetCommandRows().begin(), GetCommandRows().end(), std::back_inserter(rows),
                     [&](const CCommandRow* row) { return isReached(*row); });
        return rows;
    };
    ExpectOwnWays(select([&](const CCommandRow& row) {
        return app->GetMainFrame()->OnCmdMsg({ row.id, CCommand::Find });
    }));
    for (const auto& tool : app->GetMainFrame()->GetToolMgr().GetTools())
        ExpectOwnWays(select([&](const CCommandRow& row) {
            return row.run.Fits(*tool) && tool->TakesLettersOf(row);
        }));
}

// As IsKey reads them: "Ctrl+d" or "Control+D" would be other keys, or none.
TEST_F(Shell, KeysBearTheNamesOfTheKeyboard)
{
    const QRegularExpression form(
        "^(([a-z]|F[0-9])\\+)?((Ctrl|Shift|Alt)\\+)*([A-Z0-9]|[A-Z][A-Za-z0-9]+)$");
    for (const CCommandRow* row : GetCommandRows()) {
        const QString keys = row->keys;
        if (keys.isEmpty())
            continue;
        const std::string key = keys.section('+', -1).toStdString();
        bool exists = false;
        for (int code = 1; code < 256; ++code)
            exists |= IsKey({ .key = code }, key);
        EXPECT_TRUE(exists && form.match(keys).hasMatch()) << row->name << ": " << row->keys;
    }
}

// Menus and palettes of the tools name commands too, and the palette table names the tools' own.
TEST_F(Shell, ToolsNameCommands)
{
    app->OnFileNew();
    const CToolMgr& tools = app->GetMainFrame()->GetToolMgr();
    for (const auto& tool : tools.GetTools()) {
        const CToolDescription& description = tool->GetDescription();
        EXPECT_EQ(&tools.FindToolByCommand(description.command), tool.get()) << description.name;
        EXPECT_TRUE(app->GetMainFrame()->GetPaletteMgr().SwitchTo(description.command))
            << description.name << " needs a way, in the table of PaletteMgr.cpp.";
        for (const std::string name : description.menu)
            EXPECT_TRUE(name == "-" || name == "<" || name[0] == '>' || FindCommand(name)) << name;
    }
    for (int palette = int(Palette::Main); palette < int(Palette::Count); ++palette) {
        const auto& names = CPalette::GetCommands(Palette(palette));
        EXPECT_FALSE(names.empty()) << "palette " << palette;
        for (const std::string name : names)
            EXPECT_TRUE(name == "-" || FindCommand(name)) << name;
    }
}

// A row that was copied and kept its name would answer another command.
TEST_F(Shell, OnlyOneRowOfANameHasTheText)
{
    for (const CCommandRow* row : GetCommandRows())
        EXPECT_TRUE(!*row->text || FindCommand(std::string(row->name)) == row) << row->name;
}

}

#include "platform/ui/Command.h"
#include "platform/ui/Resources.h"
#include "tests/ui/Shell.h"

#include <QFile>
#include <QRegularExpression>

namespace {

// Every name in a menu is a command's, or is marked as one to come.
TEST_F(Shell, MenusNameCommands)
{
    QFile file(":/res/menus.txt");
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QStringList lines = QString(file.readAll()).split('\n');
    const QRegularExpression name("^ *(# )?([A-Z][A-Za-z0-9]+)$");
    for (const QString& line : lines) {
        const auto found = name.match(line);
        if (!found.hasMatch())
            continue;
        const bool exists = FindCommand(found.captured(2).toStdString());
        const bool isToCome = !found.captured(1).isEmpty();
        EXPECT_NE(exists, isToCome) << line.toStdString() << (exists ? ": take the # away" : "");
    }
}

// Letters that others begin with would run their command before those are typed.
TEST_F(Shell, KeysAndLettersAreNotGivenTwice)
{
    app->OnFileNew();
    std::vector<const CCommandRow*> rows;
    for (const CCommandRow* row : GetCommandRows()) {
        if (app->GetMainFrame()->OnCmdMsg({ row->id, CCommand::Find }))
            rows.push_back(row);
    }
    EXPECT_GT(rows.size(), 40u);
    for (const CCommandRow* a : rows) {
        for (const CCommandRow* b : rows) {
            if (a->id == b->id)
                continue;
            EXPECT_FALSE(*a->keys && std::string(a->keys) == b->keys) << a->name << ' ' << b->name;
            for (const std::string& letters : a->GetLetters()) {
                for (const std::string& others : b->GetLetters())
                    EXPECT_FALSE(others.starts_with(letters)) << a->name << ' ' << b->name;
            }
        }
    }
}

}

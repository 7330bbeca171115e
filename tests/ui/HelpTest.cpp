#include "app/Help.h"
#include "platform/ui/Command.h"
#include "platform/ui/Form.h"
#include "tests/ui/Answers.h"
#include "tests/ui/Shell.h"

#include <QAbstractButton>
#include <QTextBrowser>

#include <regex>

namespace {

class Help : public Shell
{
protected:
    // Text of the page that is open, from where it has been scrolled to.
    static QString Shown()
    {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (auto* text = window->findChild<QTextBrowser*>(); text && window->isVisible())
                return text->toPlainText();
        }
        return {};
    }
};

TEST_F(Help, PagesNameCommandsAsTheyAre)
{
    for (const char* page : { "index", "tutorial", "files", "web", "view", "play", "correct",
                              "staves", "print", "keys", "menus", "tools" }) {
        const std::string text = GetHelpPage(page);
        EXPECT_FALSE(text.empty()) << page;
        std::smatch unknown; // a "{" alone may be what one types
        EXPECT_FALSE(std::regex_search(text, unknown, std::regex("\\{\\w+\\}")))
            << page << " names a command that does not exist: " << unknown.str();
    }
    EXPECT_NE(GetHelpPage("files").find("<b>File &gt; Save</b> (Ctrl+S)"), std::string::npos);
}

TEST_F(Help, DialogsOpenThePageOfTheirCommand)
{
    WhenAsked([](QDialog& dialog) {
        for (QAbstractButton* button : dialog.findChildren<QAbstractButton*>()) {
            if (button->text().remove('&') == "Help")
                button->click();
        }
        EXPECT_TRUE(Shown().startsWith("Opening and saving")) << Shown().left(40).toStdString();
    });
    app->GetMainFrame()->SendCommand("AutoSaveFrequency");
    EXPECT_TRUE(Shown().startsWith("Opening and saving")) << "it stays when the dialog ends";
}

TEST_F(Help, ACommandOfTheTutorialOpensThePageThatExplainsIt)
{
    app->ShowHelpTopic(*FindCommand(std::string("PracticeSetup")));
    EXPECT_TRUE(Shown().startsWith("Playing and practising")) << Shown().left(40).toStdString();
}

}

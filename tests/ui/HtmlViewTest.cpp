#include "settings/Settings.h"
#include "tests/ui/Answers.h"
#include "tests/ui/Shell.h"

#include <QMdiArea>
#include <QMdiSubWindow>
#include <QPushButton>

namespace {

class HtmlPages : public Shell
{
protected:
    void Click(const QString& text)
    {
        QPushButton* found = nullptr;
        for (auto* button : app->GetMainFrame()->GetClient()->findChildren<QPushButton*>()) {
            if (button->text() == text && button->isVisibleTo(app->GetMainFrame()))
                found = button;
        }
        ASSERT_TRUE(found) << text.toStdString();
        found->click();
        HandleAllEvents();
    }
    QList<QMdiSubWindow*> Windows() { return app->GetMainFrame()->GetClient()->subWindowList(); }
};

TEST_F(HtmlPages, StandInOneWindowAndGiveTheSongBack)
{
    CBVDoc* song = Open(WriteMidi("song.mid"));
    app->GetMainFrame()->SendCommand("FindMidiFiles");
    ASSERT_EQ(Windows().size(), 2);
    EXPECT_FALSE(app->GetActiveScoreView());
    Click("Choose Internet Browser");
    Click("Use Your System's Default Internet Browser");
    EXPECT_FALSE(Setting::UseInternalBrowser);
    Click("Use Brevanto's Built-In Internet Browser");
    EXPECT_TRUE(Setting::UseInternalBrowser);
    EXPECT_EQ(Windows().size(), 2);
    Click("Return");
    EXPECT_EQ(Windows().size(), 1);
    EXPECT_EQ(app->GetMainFrame()->GetActiveSongDocument(), song);
}

}

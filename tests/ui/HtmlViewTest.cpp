#include "app/ErrorReport.h"
#include "settings/PictureColours.h"
#include "settings/Settings.h"
#include "tests/ui/Answers.h"
#include "tests/ui/Shell.h"

#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenuBar>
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
    QStringList menus;
    for (const QAction* menu : app->GetMainFrame()->menuBar()->actions())
        menus += menu->text();
    EXPECT_EQ(menus.join(' '), "&File &Window &Help");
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

TEST_F(HtmlPages, ACrashIsReportedOnce)
{
    WriteFile(DataFolder() + "/CrashReport.txt", "Signal 11", 9);
    OfferErrorReport();
    EXPECT_TRUE(GetFileStamp(GetErrorReportPath()));
    ASSERT_EQ(Windows().size(), 1);
    Click("Return");
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    OfferErrorReport();
    EXPECT_EQ(Windows().size(), 0);
}

TEST(PictureColours, ChangeOnlyWhatIsSeen)
{
    const auto colour = [](QImage (*filter)(const QImage&), QRgb before) {
        QImage dot(1, 1, QImage::Format_ARGB32);
        dot.setPixel(0, 0, before);
        return filter(dot).pixel(0, 0);
    };
    const auto lighter = [](const QImage& picture) { return MakeLighter(picture, 0.2F); };
    EXPECT_EQ(colour(MakeGrey, 0xFFFF0000), 0xFF4C4C4C);
    EXPECT_EQ(colour(MakeGrey, 0x80FFFFFF), 0x80FFFFFF);
    EXPECT_EQ(colour(lighter, 0xFF00FF00), 0xFF66FF66);
    EXPECT_EQ(colour(lighter, 0xFFFFFFFF), 0xFFFFFFFF);
    EXPECT_EQ(qAlpha(colour(lighter, 0)), 0);
}

}

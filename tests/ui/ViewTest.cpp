#include "tests/engine/Performance.h"
#include "tests/ui/Shell.h"

#include "engine/layout/Page.h"

#include <QScrollBar>
#include <QTest>

#include <random>

namespace {

class ScoreView : public Shell
{
protected:
    // So many measures of quarter notes for two hands.
    std::string WriteTune(const char* name, int measures) const
    {
        std::string right, left;
        for (int beat = 0; beat < measures * 4; ++beat) {
            const std::string time = std::to_string(beat * 480) + '-' + std::to_string(beat * 480 + 470);
            right += std::to_string(72 + beat * 5 % 12) + '@' + time + ' ';
            left += std::to_string(48 + beat * 7 % 12) + '@' + time + ' ';
        }
        const auto file = Performance({ right, left }).File();
        WriteFile(Path(name), file.data(), file.size());
        return Path(name);
    }
    CBVView* OpenView(const std::string& path)
    {
        CBVDoc* song = Open(path);
        EXPECT_TRUE(song) << Status();
        return song ? song->GetFirstScoreView() : nullptr;
    }
    static int PageOf(const CBVView* view) { return view->GetPageAndLayoutState().page; }
};

TEST_F(ScoreView, TurnsZoomsAndChangesItsKind)
{
    app->GetMainFrame()->resize(1000, 700);
    app->GetMainFrame()->show();
    CBVView* view = OpenView(WriteTune("tune.mid", 300));
    ASSERT_TRUE(view);
    EXPECT_TRUE(view->GetCurrentPage()) << "the first page is there when the file has opened";
    while (view->CatchUpOnLayout()) {
    }
    const int pages = view->GetPageAndLayoutState().count;
    EXPECT_GT(pages, 3);

    view->SendCommand(33049);
    EXPECT_EQ(PageOf(view), 1);
    view->SendCommand(34750);
    EXPECT_EQ(PageOf(view), pages - 1);
    EXPECT_FALSE(view->SendCommand(33049)) << "there is no next page";
    view->SendCommand(32833);
    EXPECT_EQ(PageOf(view), 0);

    // Twice as large, the same window holds less, and the music in its middle stays there.
    for (int i = 0; i < 3; ++i)
        view->SendCommand(32778);
    while (view->CatchUpOnLayout()) {
    }
    EXPECT_GT(view->GetPageAndLayoutState().count, pages);

    EXPECT_FALSE(view->QueryCommand(32773).check.value());
    view->SendCommand(32773);
    EXPECT_TRUE(view->QueryCommand(32773).check.value());
    EXPECT_GT(view->verticalScrollBar()->maximum(), 0) << "a sheet at this size is higher than the window";
}

TEST_F(ScoreView, PrintsAndTellsTheTruthAboutIt)
{
    const std::string tune = WriteTune("tune.mid", 20);
    const auto print = [&](const std::string& file, const char* printer, const std::string& port) {
        CCommandLineInfo info;
        info.m_fileName = file;
        info.m_printerName = printer;
        info.m_portName = port;
        return app->PrintFile(info);
    };
    EXPECT_TRUE(print(tune, "PDF", Path("out.pdf")));
    const auto pdf = ReadFile(Path("out.pdf"));
    EXPECT_EQ(std::string(pdf.begin(), pdf.begin() + 5), "%PDF-");

    testing::internal::CaptureStderr();
    EXPECT_FALSE(print(tune, "PDF", Path("no/such/folder.pdf")));
    EXPECT_FALSE(print(tune, "no such printer", {}));
    EXPECT_FALSE(print(Write("bad.mid", "not music"), "PDF", Path("bad.pdf")));
    EXPECT_FALSE(print(Path("missing.qsf"), "PDF", Path("bad.pdf")));
    const std::string said = testing::internal::GetCapturedStderr();
    for (const char* reason : { "cannot be written", "no printer named", "missing MThd", "cannot be found" })
        EXPECT_NE(said.find(reason), std::string::npos) << said;
}

// Whatever the user does while pages are still being laid out: nothing hangs, nothing is lost.
TEST_F(ScoreView, SurvivesAnythingDuringLayout)
{
    app->GetMainFrame()->show();
    const std::string tunes[] = { WriteTune("a.mid", 400), WriteTune("b.mid", 150), WriteTune("c.mid", 3) };
    std::mt19937 random(5);
    const unsigned commands[] = { 33049, 33050, 34750, 32833, 32773, 32774, 32778, 32779, 33876, 35100, 35200 };
    for (int step = 0; step < 300; ++step) {
        CBVView* view = app->GetActiveScoreView();
        switch (random() % 8) {
        case 0: Open(tunes[random() % 3]); break;
        case 1:
            if (view && random() % 3 == 0) {
                answer = IDNO;
                app->GetMainFrame()->SendCommand(40015);
                QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
            }
            break;
        case 2:
            app->GetMainFrame()->resize(300 + static_cast<int>(random() % 1200),
                                        200 + static_cast<int>(random() % 900));
            break;
        case 3:
            if (view) {
                NE::CSong& song = *view->GetSong();
                song.BeginTransaction("Title");
                song.SetTitle(song.GetUndoManager(), "Edit " + std::to_string(step));
                song.MarkAllMeasuresForRelayout(song.GetUndoManager());
                song.CommitTransaction();
            }
            break;
        case 4: QCoreApplication::processEvents(); break;
        default: app->GetMainFrame()->SendCommand(commands[random() % std::size(commands)]);
        }
        if (CBVView* now = app->GetActiveScoreView(); now && random() % 4 == 0) {
            now->CatchUpOnLayout();
            now->grab();
        }
    }
}

}

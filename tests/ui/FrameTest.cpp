#include "platform/ui/Frame.h"
#include "platform/core/Archive.h"
#include "platform/ui/Command.h"
#include "platform/ui/Document.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Resources.h"
#include "platform/ui/StatusBar.h"
#include "platform/ui/View.h"
#include "platform/ui/WinApp.h"
#include "tests/ui/Answers.h"

#include <gtest/gtest.h>

#include <QDialog>
#include <QMdiArea>
#include <QMenu>
#include <QMenuBar>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolBar>

#include <set>

namespace {

const char resources[] = R"(
[menu 900]
&Test
    TellView
    TellNobody
    Disabled
[menu 901]
&File
    Save
[texts]
900    Test
901    \nPaper\nPaper\nPaper\n.paper
57345  Ready
)";

std::string heard;

class CPaper : public CDocument
{
public:
    void Serialize(CArchive& archive) override
    {
        archive.Text(text);
        if (text == "broken")
            throw std::runtime_error("no good");
    }
    std::string text;
};

class CPaperView : public QWidget, public CView
{
public:
    CPaperView() : CView(this) { setFocusPolicy(Qt::StrongFocus); }
    void OnUpdate(CView*, long hint, CObject*) override
    {
        heard += "update " + std::to_string(hint) + ' ';
    }
    bool OnKeyDown(const CKeyMessage& message) override
    {
        if (message.key != VK_CONTROL)
            heard += "key " + std::to_string(message.key) + ' ';
        return message.key == 'A';
    }
    bool OnChar(const CKeyMessage& message) override
    {
        heard += std::string("char ") + char(message.character) + ' ';
        return true;
    }
    void OnTimer(int id) override
    {
        heard += "timer " + std::to_string(id) + ' ';
        KillTimer(id);
    }
    std::intptr_t OnMessage(unsigned message, std::intptr_t, std::intptr_t) override
    {
        heard += "message " + std::to_string(message) + ' ';
        return 0;
    }
};

class CTestFrame : public CMDIFrameWnd
{
public:
    bool OnCreate() override
    {
        auto* bar = new CStatusBar;
        bar->AddPane("Pane", 10);
        SetStatusBar(bar);
        auto* buttons = new QToolBar;
        buttons->setObjectName("test");
        for (const char* command : { "TellView", "Disabled" })
            buttons->addAction(NewAction(command, buttons));
        addToolBar(buttons);
        return true;
    }
};

class CTestApp : public CWinApp
{
public:
    bool OnIdle(int count) override
    {
        ++idle;
        return CWinApp::OnIdle(count);
    }
    bool OnIdleInside() override
    {
        ++idleInside;
        return false;
    }
    void ProcessWndProcException(const std::exception* exception, Occasion) override
    {
        heard += std::string("caught ") + exception->what() + ' ';
    }
    int idle = 0, idleInside = 0;
};

// Each of the first four is answered by one class less, from the view outwards.
const CCommands commands = {
    { .name = "TellView",
      .text = "&View",
      .keys = "Ctrl+K",
      .run = [](CPaperView&) { heard += 'V'; } },
    { .name = "Marked", .run = [](CTestFrame&) { heard += 'F'; }, .checked = [] { return true; } },
    { .name = "TellView", .run = [](CPaper&) { heard += 'D'; } },
    { .name = "TellView", .run = [](CTestApp&) { heard += 'A'; } },
    { .name = "TellView", .run = [](CTestFrame&) { heard += 'F'; } },
    { .name = "TellDocument", .run = [](CPaper&) { heard += 'D'; } },
    { .name = "TellDocument", .run = [](CTestApp&) { heard += 'A'; } },
    { .name = "TellDocument", .run = [](CTestFrame&) { heard += 'F'; } },
    { .name = "TellApplication", .run = [](CTestApp&) { heard += 'A'; } },
    { .name = "TellApplication", .run = [](CTestFrame&) { heard += 'F'; } },
    { .name = "TellFrame", .run = [](CTestFrame&) { heard += 'F'; } },
    { .name = "TellNobody", .text = "&Nobody" },
    { .name = "Fail",
      .keys = "Ctrl+E",
      .run = [](CPaperView&) { throw std::runtime_error("failed"); } },
    { .name = "Disabled",
      .text = "&Disabled",
      .keys = "Ctrl+D",
      .run = [](CPaperView&) { heard += 'V'; },
      .enabled = [] { return false; } },
    { .name = "Pane", .label = [] { return "pane"; } },
};

class Frames : public testing::Test
{
protected:
    Frames()
    {
        AddResources(resources);
        app.AddDocTemplate(CDocTemplate::Of<CPaper, CMDIChildWnd, CPaperView>(901));
        app.SetMainWnd(&frame);
        frame.LoadFrame(900);
        frame.resize(600, 400);
        frame.show();
        app.OnFileNew();
        app.OnFileNew();
        HandleAllEvents();
        heard.clear();
    }
    ~Frames() override { g_messageBoxAnswer = nullptr; }

    std::vector<CDocument*> Documents()
    {
        return app.GetDocManager()->GetTemplates()[0]->GetDocuments();
    }
    CPaperView* View() { return dynamic_cast<CPaperView*>(frame.MDIGetActive()->GetActiveView()); }
    std::string Heard()
    {
        HandleAllEvents();
        return std::exchange(heard, {});
    }
    void OpenMenu()
    {
        frame.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&frame));
        View()->setFocus();
        const QMenuBar& bar = *frame.menuBar();
        QTest::mouseClick(frame.menuBar(), Qt::LeftButton, {},
                          bar.actionGeometry(bar.actions()[0]).center());
        ASSERT_TRUE(QApplication::activePopupWidget());
    }
    // As it comes from the keyboard: the window finds out whom it is for.
    std::string Press(Qt::Key key, Qt::KeyboardModifiers with = {})
    {
        QTest::keyClick(frame.windowHandle(), key, with);
        return Heard();
    }

    CTestApp app;
    CTestFrame frame;
};

TEST_F(Frames, CommandsGoFromTheViewOutwards)
{
    const std::pair<const char*, const char*> cases[] = { { "TellView", "V" },
                                                          { "TellDocument", "D" },
                                                          { "TellApplication", "A" },
                                                          { "TellFrame", "F" },
                                                          { "TellNobody", "" } };
    for (auto& [id, first] : cases) {
        frame.SendCommand(id);
        EXPECT_EQ(Heard(), first) << id;
    }
    EXPECT_TRUE(frame.QueryCommand("Marked").enabled) << "whoever could say whether it is on";
    View()->SendCommand("TellFrame"); // a command to the view stays in view and document
    EXPECT_EQ(Heard(), "");
}

TEST_F(Frames, DisabledCommandsDoNothingFromAnyWayIn)
{
    QMenu* menu = frame.LoadMenu(900)->findChild<QMenu*>();
    menu->popup({ 0, 0 });
    HandleAllEvents();
    heard.clear();
    EXPECT_TRUE(menu->actions()[0]->isEnabled());
    EXPECT_FALSE(menu->actions()[1]->isEnabled()) << "nobody answers";
    EXPECT_FALSE(menu->actions()[2]->isEnabled());
    menu->actions()[0]->trigger();
    menu->hide();
    EXPECT_EQ(Heard(), "V");

    auto buttons = frame.findChild<QToolBar*>("test")->actions();
    EXPECT_FALSE(buttons[1]->isEnabled());
    buttons[1]->setEnabled(true); // as if pressed before the update
    buttons[1]->trigger();
    frame.PostCommand("Disabled");
    QTest::keyClick(View(), Qt::Key_D, Qt::ControlModifier);
    EXPECT_EQ(Heard(), "");
    QTest::keyClick(View(), Qt::Key_K, Qt::ControlModifier);
    EXPECT_EQ(Heard(), "V");
}

TEST_F(Frames, ExceptionsEndAtTheirEvent)
{
    QTest::keyClick(View(), Qt::Key_E, Qt::ControlModifier);
    EXPECT_EQ(Heard(), "caught failed ");
    frame.PostCommand("Fail");
    frame.PostCommand("TellView");
    EXPECT_EQ(Heard(), "caught failed V");
}

TEST_F(Frames, KeysComeInTwoSteps)
{
    QTest::keyClick(View(), Qt::Key_A, Qt::NoModifier);
    QTest::keyClick(View(), Qt::Key_Escape);
    QTest::keyClick(View(), Qt::Key_Left);
    EXPECT_EQ(Heard(), "key 65 char a key 27 char \x1b key 37 ");
    QTest::keyPress(View(), Qt::Key_A);
    EXPECT_TRUE(IsKeyDown('A'));
    QTest::keyRelease(View(), Qt::Key_A);
    EXPECT_FALSE(IsKeyDown('A'));

    QTest::keyPress(View(), Qt::Key_A);
    QDialog dialog(&frame);
    dialog.setModal(true);
    dialog.show(); // gets to hear of the release in its place
    EXPECT_FALSE(IsKeyDown('A'));

    // The letter chose something from a menu, which is gone when it is let go.
    QMenu menu;
    menu.addAction("&Add");
    menu.popup({});
    QTest::keyPress(&menu, Qt::Key_A);
    EXPECT_FALSE(menu.isVisible());
    EXPECT_FALSE(IsKeyDown('A'));
}

TEST_F(Frames, KeysOfAMenuStayThereAndComeBackWithEsc)
{
    OpenMenu();
    EXPECT_EQ(Press(Qt::Key_K, Qt::ControlModifier), "");
    EXPECT_EQ(Press(Qt::Key_Escape), "");
    EXPECT_EQ(Press(Qt::Key_A), "key 65 char a ");
}

TEST_F(Frames, ASecondEscIsForTheMenuBarToo)
{
    OpenMenu();
    EXPECT_EQ(Press(Qt::Key_Escape), "");
    EXPECT_EQ(Press(Qt::Key_Escape), "");
    EXPECT_EQ(Press(Qt::Key_Escape), "key 27 char \x1b ");
}

TEST_F(Frames, KeysOfOtherWindowsStayThere)
{
    QMainWindow setup(&frame, Qt::Dialog), toolbar(&frame, Qt::Tool);
    QTest::keyClick(&setup, Qt::Key_K, Qt::ControlModifier);
    EXPECT_EQ(Heard(), "");
    QTest::keyClick(&toolbar, Qt::Key_K, Qt::ControlModifier);
    EXPECT_EQ(Heard(), "V");
}

TEST_F(Frames, MessagesToClosedWindowsAreLost)
{
    View()->PostMessage(1024);
    View()->SetTimer(3, 1);
    std::string heard;
    EXPECT_TRUE(QTest::qWaitFor([&] { return (heard += Heard()) == "message 1024 timer 3 "; }))
        << heard;
    View()->PostMessage(1024);
    View()->SetTimer(3, 1);
    frame.MDIGetActive()->DestroyWindow();
    EXPECT_EQ(Documents().size(), 2u) << "a window may close itself from a handler of its own";
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_EQ(Documents().size(), 1u);
    bool later = false;
    QTimer::singleShot(2, [&] { later = true; });
    EXPECT_TRUE(QTest::qWaitFor([&] { return later; }));
    EXPECT_EQ(Heard(), "");
}

TEST_F(Frames, AClosedWindowGivesWayToTheOneThatWasInFrontBefore)
{
    app.OnFileNew();
    HandleAllEvents();
    std::set<CMDIChildWnd*> seen;
    for (int i = 0; i < 3; ++i) {
        CMDIChildWnd* before = frame.MDIGetActive();
        seen.insert(before);
        app.OnFileNew();
        HandleAllEvents();
        frame.MDIGetActive()->DestroyWindow();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        HandleAllEvents();
        EXPECT_EQ(frame.MDIGetActive(), before) << i;
        frame.MDINext();
    }
    EXPECT_EQ(seen.size(), 3u) << "Next window reaches each of them";
}

TEST_F(Frames, IdleWorkRestsWhenNothingHappens)
{
    int before = app.idle;
    HandleAllEvents(); // it would never end if idle work went on
    EXPECT_EQ(app.idle, before);

    View()->PostMessage(1024);
    HandleAllEvents();
    EXPECT_EQ(app.idle, before + 2) << "once for the windows, once for the rest";
    EXPECT_EQ(frame.GetStatusBar()->GetPaneText("Pane"), "pane");

    QDialog dialog(&frame);
    dialog.setModal(true);
    dialog.show();
    HandleAllEvents();
    before = app.idle;
    View()->PostMessage(1024);
    HandleAllEvents();
    EXPECT_EQ(app.idle, before);
    EXPECT_GT(app.idleInside, 0);
}

TEST_F(Frames, DocumentsAreSavedAndOpenedAgain)
{
    QTemporaryDir folder;
    std::string path = folder.filePath("one.paper").toStdString();
    auto* paper = static_cast<CPaper*>(Documents()[1]);
    EXPECT_EQ(paper->GetTitle(), "Paper2");
    paper->text = "written";
    ASSERT_TRUE(paper->DoSave(path));
    EXPECT_EQ(paper->GetTitle(), "one.paper");
    EXPECT_EQ(app.OpenDocumentFile(path), paper) << "already open";
    EXPECT_EQ(app.GetRecentFiles(), std::vector{ path });
    paper->OnCloseDocument();
    Heard();
    auto* again = static_cast<CPaper*>(app.OpenDocumentFile(path));
    ASSERT_TRUE(again);
    EXPECT_EQ(again->text, "written");

    // A failed save leaves the file, its name and the question whether to save.
    std::string messages;
    g_messageBoxAnswer = [&](const std::string& text, int) {
        messages += text;
        return int(IDYES);
    };
    again->text = "broken";
    again->SetModifiedFlag();
    EXPECT_FALSE(again->SaveModified());
    EXPECT_NE(messages.find("Save changes to one.paper?"), std::string::npos);
    EXPECT_NE(messages.find("no good"), std::string::npos);
    EXPECT_TRUE(again->IsModified());
    g_messageBoxAnswer = [&](const std::string&, int) { return int(IDCANCEL); };
    EXPECT_FALSE(frame.close());
    g_messageBoxAnswer = [&](const std::string&, int) { return int(IDNO); };
    EXPECT_TRUE(frame.close());
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_TRUE(Documents().empty());

    EXPECT_EQ(app.OpenDocumentFile(folder.filePath("missing.paper").toStdString()), nullptr);
    EXPECT_TRUE(Documents().empty());
    EXPECT_EQ(static_cast<CPaper*>(app.OpenDocumentFile(path))->text, "written");
    EXPECT_EQ(app.GetRecentFiles(), std::vector{ path });
}

}

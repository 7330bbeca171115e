#include "app/SessionEnd.h"

#include "app/AutoSave.h"
#include "app/BVApp.h"
#include "app/BVDoc.h"
#include "app/MainFrame.h"
#include "tools/frame/ToolMgr.h"
#include "view/BVView.h"
#include "view/player/Player.h"

#include <QSessionManager>
#include <QSocketNotifier>

#include <sys/eventfd.h>

#include <atomic>

// A signal handler may do next to nothing, so it only wakes the event loop.
static int s_wakeUp = -1;
static std::atomic<int> s_signal;

static void NoteSignal(int signal)
{
    s_signal = signal;
    eventfd_write(s_wakeUp, 1);
}

CSessionEnd::CSessionEnd()
{
    connect(qApp, &QGuiApplication::commitDataRequest, this, OnCommitData, Qt::DirectConnection);
    if (s_wakeUp < 0)
        s_wakeUp = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (s_wakeUp < 0)
        return;
    connect(new QSocketNotifier(s_wakeUp, QSocketNotifier::Read, this), &QSocketNotifier::activated,
            this, OnSignal);

    struct sigaction action = {};
    action.sa_handler = NoteSignal;
    action.sa_flags = static_cast<int>(SA_RESETHAND | SA_RESTART);
    for (int signal : { SIGTERM, SIGHUP, SIGINT }) {
        sigaction(signal, nullptr, &m_actionsBefore[signal]);
        if (m_actionsBefore[signal].sa_handler != SIG_IGN) // as under nohup
            sigaction(signal, &action, nullptr);
    }
}

CSessionEnd::~CSessionEnd()
{
    for (const auto& [signal, action] : m_actionsBefore)
        sigaction(signal, &action, nullptr);
}

// The remainder of a long edit and a text that is being typed belong to the song.
static void FinishEdits()
{
    GetApp()->BeforeInput();
    GetApp()->GetMainFrame()->GetToolMgr().GetCurrentTool().FinishTyping();
}

void CSessionEnd::OnCommitData(QSessionManager& session)
{
    CBVApp& app = *GetApp();
    app.Guard(CWinApp::Event, [&] {
        const bool isInDialog = QApplication::activeModalWidget();
        if (!isInDialog)
            FinishEdits();
        app.GetAutoSave()->WriteAllCopiesNow(); // the desktop may not wait for the answers
        if (isInDialog || !session.allowsInteraction())
            return;
        if (!app.GetMainFrame()->OnClose())
            session.cancel();
        session.release();
    });
}

void CSessionEnd::OnSignal()
{
    CBVApp& app = *GetApp();
    if (!QApplication::activeModalWidget())
        app.Guard(CWinApp::Event, FinishEdits);
    // A dialog or a drag that is editing a song is never returned to.
    for (CBVView* view = nullptr; (view = app.GetNextScoreView(view));) {
        CUndoManager& undo = view->GetSongDocument()->GetUndoManager();
        app.Guard(CWinApp::Event, [&] {
            while (undo.IsOpen() && undo.AbortTransaction()) {
            }
        });
    }
    app.Guard(CWinApp::Event, [&] { app.GetAutoSave()->WriteAllCopiesNow(); });
    if (app.IsPlaying()) // instruments hold their notes until they are told
        app.Guard(CWinApp::Event, [&] { app.GetPlayer().Stop(); });
    std::raise(s_signal); // the handler is used up: the program ends as it would have
}

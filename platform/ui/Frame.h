#pragma once
#include "platform/ui/Wnd.h"

#include <QMainWindow>
#include <QMdiSubWindow>

#include <map>
#include <vector>

class CDocument;
class CStatusBar;
class CView;
class QAction;
class QMdiArea;
class QMenu;

// What a main frame and a document's frame have in common: the view that commands reach first.
class CFrameWnd : public CWnd
{
public:
    explicit CFrameWnd(QWidget* widget) : CWnd(widget) {}

    CView* GetActiveView() const { return m_activeView; }
    void SetActiveView(CView* view);
    CDocument* GetActiveDocument() const;

    // Active view, its document, the document's template; then the frame itself; then the
    // application.
    bool OnCmdMsg(const CCommand& command) override;

private:
    friend class CView;
    CView* m_activeView = nullptr;
};

// The frame of one document inside the main frame. Its close button, Ctrl+F4 and the end of the
// program all pass OnClose, which lets the document ask its question.
class CMDIChildWnd : public QMdiSubWindow, public CFrameWnd
{
public:
    CMDIChildWnd();
    ~CMDIChildWnd() override;

    // True: the frame may close.
    virtual bool OnClose();
    // The frame is about to go, with its view.
    virtual void OnDestroy();
    // Closes without any question.
    void DestroyWindow();
    virtual void UpdateTitle();

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    bool m_closing = false;
    bool m_destroyed = false;
};

// The main window, with documents inside, a menu bar that follows the active document's kind,
// toolbars and a status bar. Commands go to the active child frame first, so the application gets
// them before the main frame does.
class CMDIFrameWnd : public QMainWindow, public CFrameWnd
{
public:
    CMDIFrameWnd();
    ~CMDIFrameWnd() override;

    // Menu and title of that resource number, then OnCreate.
    virtual bool LoadFrame(unsigned resource);
    virtual bool OnCreate();

    QMdiArea* GetClient() const { return m_client; }
    CMDIChildWnd* MDIGetActive() const;
    void MDINext();
    void MDIMaximize(CMDIChildWnd* child);
    // Side by side or one above the other.
    void MDITile(bool sideBySide);

    // An item that runs a command, and looks as the command does after UpdateActions.
    QAction* NewAction(CCommandId id, QObject* parent);
    // The name of a property for actions that stay enabled while no document is open, because their
    // command tells the user so itself.
    static constexpr char EnabledWithoutWindow[] = "enabledWithoutWindow";
    void UpdateActions(const QList<QAction*>& actions);
    static unsigned CommandOf(const QAction* action); // 0: none
    // A menu of the resources. Its commands go to this frame wherever it is shown; items are
    // updated each time it opens.
    QMenu* LoadMenu(unsigned resource);

    CStatusBar* GetStatusBar() const { return m_statusBar; }
    void SetStatusBar(CStatusBar* bar);
    // What the status bar says when there is nothing else to say.
    virtual std::string GetIdleMessage() const;

    // Before a menu of the menu bar shows: items may be added, changed or taken away. Index is its
    // place in the bar, -1 for menus elsewhere. Afterwards every item is updated.
    virtual void OnInitMenuPopup(QMenu* menu, int index);
    // Something happened and the program is idle again: toolbars and panes follow their commands.
    virtual void OnIdleUpdateCmdUI();
    virtual void OnDropFiles(const std::vector<std::string>& paths);
    // True: the program may end. Every document has been asked.
    virtual bool OnClose();
    // The active child changed; null when none is left.
    virtual void OnActivateChild(CMDIChildWnd* child);
    virtual void UpdateTitle();

    // Runs the command of the key when there is one.
    virtual bool TranslateAccelerator(const CKeyMessage& key);
    bool OnCmdMsg(const CCommand& command) override;

protected:
    virtual void RunByKey(const CCommandRow& row);
    void closeEvent(QCloseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    void ShowMenuBar(unsigned resource);
    void FollowMenu(QMenu* menu);

    unsigned m_resource = 0;
    unsigned m_menuBar = 0;
    QMdiArea* m_client;
    CStatusBar* m_statusBar = nullptr;
    std::map<unsigned, QList<QAction*>> m_menus; // of the menu bars shown so far
};

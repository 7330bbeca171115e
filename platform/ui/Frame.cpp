#include "platform/ui/Frame.h"

#include "platform/ui/Command.h"
#include "platform/ui/Document.h"
#include "platform/ui/Keys.h"
#include "platform/ui/Resources.h"
#include "platform/ui/StatusBar.h"
#include "platform/ui/View.h"
#include "platform/ui/WinApp.h"

#include <QCloseEvent>
#include <QMdiArea>
#include <QMenu>
#include <QMenuBar>
#include <QMimeData>
#include <QToolBar>

static const char CommandProperty[] = "command";

static QString ToQt(const std::string& text) { return QString::fromStdString(text); }

// ---------------------------------------------------------------------------------------------

void CFrameWnd::SetActiveView(CView* view)
{
    if (m_activeView == view)
        return;
    if (CView* old = std::exchange(m_activeView, nullptr))
        old->OnActivateView(false);
    m_activeView = view;
    if (view)
        view->OnActivateView(true);
}

CDocument* CFrameWnd::GetActiveDocument() const
{
    return m_activeView ? m_activeView->GetDocument() : nullptr;
}

bool CFrameWnd::OnCmdMsg(const CCommand& command)
{
    return (m_activeView && m_activeView->OnCmdMsg(command)) || CWnd::OnCmdMsg(command) ||
           (CWinApp::Get() && CWinApp::Get()->OnCmdMsg(command));
}

// ---------------------------------------------------------------------------------------------

CMDIChildWnd::CMDIChildWnd() : CFrameWnd(static_cast<QMdiSubWindow*>(this))
{
    setAttribute(Qt::WA_DeleteOnClose);
}

CMDIChildWnd::~CMDIChildWnd()
{
    // While the frame still stands: the view leaves its document, which may end with it.
    delete widget();
}

bool CMDIChildWnd::OnClose()
{
    return !GetActiveDocument() || GetActiveDocument()->CanCloseFrame(this);
}

void CMDIChildWnd::OnDestroy() {}

void CMDIChildWnd::DestroyWindow()
{
    m_closing = true;
    close();
}

void CMDIChildWnd::closeEvent(QCloseEvent* event)
{
    if (m_destroyed)
        return;
    if (!m_closing && !OnClose()) {
        event->ignore();
        return;
    }
    m_destroyed = true;
    OnDestroy();
    QMdiSubWindow::closeEvent(event);
}

void CMDIChildWnd::UpdateTitle()
{
    if (CDocument* document = GetActiveDocument())
        setWindowTitle(ToQt(document->GetTitle()));
}

// ---------------------------------------------------------------------------------------------

CMDIFrameWnd::CMDIFrameWnd()
    : CFrameWnd(static_cast<QMainWindow*>(this)), m_client(new QMdiArea(this))
{
    setCentralWidget(m_client);
    setAcceptDrops(true);
    // When a window closes, the one comes back that the user has looked at before.
    m_client->setActivationOrder(QMdiArea::ActivationHistoryOrder);
    m_client->setHorizontalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    m_client->setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    QObject::connect(m_client, &QMdiArea::subWindowActivated, this, [this](QMdiSubWindow* window) {
        // None is active while a dialog is; the last one stays the one that commands reach.
        if (!window && m_client->currentSubWindow())
            return;
        auto* child = dynamic_cast<CMDIChildWnd*>(window);
        CDocument* document = child ? child->GetActiveDocument() : nullptr;
        unsigned menu =
            document && document->GetDocTemplate() ? document->GetDocTemplate()->GetMenu() : 0;
        ShowMenuBar(FindResource("menu", menu) ? menu : m_resource);
        OnActivateChild(child);
    });
}

CMDIFrameWnd::~CMDIFrameWnd()
{
    QObject::disconnect(m_client, nullptr, this, nullptr);
    // Their documents and views still reach the frame.
    for (QMdiSubWindow* child : m_client->subWindowList())
        delete child;
    if (CWinApp::Get() && CWinApp::Get()->GetMainWnd() == this)
        CWinApp::Get()->SetMainWnd(nullptr);
}

bool CMDIFrameWnd::LoadFrame(unsigned resource)
{
    m_resource = resource;
    UpdateTitle();
    ShowMenuBar(resource);
    return OnCreate();
}

bool CMDIFrameWnd::OnCreate() { return true; }

void CMDIFrameWnd::UpdateTitle() { setWindowTitle(ToQt(LoadString(m_resource))); }

CMDIChildWnd* CMDIFrameWnd::MDIGetActive() const
{
    return dynamic_cast<CMDIChildWnd*>(m_client->currentSubWindow());
}

void CMDIFrameWnd::MDINext() { m_client->activateNextSubWindow(); }

void CMDIFrameWnd::MDIMaximize(CMDIChildWnd* child) { child->showMaximized(); }

void CMDIFrameWnd::MDITile(bool sideBySide)
{
    auto children = m_client->subWindowList();
    for (int i = 0, n = int(children.size()); i < n; ++i) {
        QRect all = m_client->viewport()->rect();
        if (sideBySide)
            all = QRect(all.width() * i / n, 0, all.width() * (i + 1) / n - all.width() * i / n,
                        all.height());
        else
            all = QRect(0, all.height() * i / n, all.width(),
                        all.height() * (i + 1) / n - all.height() * i / n);
        children[i]->showNormal();
        children[i]->setGeometry(all);
    }
}

// -- Menus, toolbars, keys --------------------------------------------------------------------

QAction* CMDIFrameWnd::NewAction(CCommandId id, QObject* parent)
{
    const CCommandRow& row = *FindCommand(id);
    auto* action = new QAction(ToQt(id == row.id ? row.GetMenuText(row.text) : row.text), parent);
    action->setProperty(CommandProperty, unsigned(id));
    action->setToolTip(ToQt(*row.tip ? row.tip : row.GetTitle()));
    // Posted, so that a menu or a button is through with the click before the command takes it
    // away.
    QObject::connect(action, &QAction::triggered, this, [this, id] { PostCommand(id); });
    return action;
}

unsigned CMDIFrameWnd::CommandOf(const QAction* action)
{
    return action->property(CommandProperty).toUInt();
}

void CMDIFrameWnd::UpdateActions(const QList<QAction*>& actions)
{
    for (QAction* action : actions) {
        if (action->menu())
            UpdateActions(action->menu()->actions());
        unsigned id = CommandOf(action);
        if (!id)
            continue;
        CCmdUI ui = QueryCommand(id);
        action->setEnabled(ui.enabled ||
                           (!MDIGetActive() && action->property(EnabledWithoutWindow).toBool()));
        if (ui.check)
            action->setCheckable(true);
        action->setChecked(ui.check.value_or(0) != 0);
        action->setProperty("undecided", ui.check == 2);
        if (ui.text) {
            const CCommandRow& row = *FindCommand(id);
            action->setText(ToQt(id == row.id ? row.GetMenuText(*ui.text) : *ui.text));
            action->setVisible(!ui.text->empty());
        }
    }
}

// A line with lines below it is a menu, "-" a separator, any other the name of a command.
static void Fill(CMDIFrameWnd& frame, QMenu& menu, const CResourceLine& lines)
{
    for (const CResourceLine& line : lines.lines) {
        if (line.text == "-") {
            menu.addSeparator();
        } else if (!line.lines.empty()) {
            Fill(frame, *menu.addMenu(ToQt(line.text)), line);
        } else {
            const CCommandId first(line.text.c_str());
            for (unsigned i = 0; i < FindCommand(first)->count; ++i)
                menu.addAction(frame.NewAction(first + i, &menu));
        }
    }
}

void CMDIFrameWnd::FollowMenu(QMenu* menu)
{
    QObject::connect(menu, &QMenu::aboutToShow, this, [this, menu] {
        CWinApp::Get()->Guard(CWinApp::Event, [&] {
            OnInitMenuPopup(menu, int(menuBar()->actions().indexOf(menu->menuAction())));
            UpdateActions(menu->actions());
        });
    });
    QObject::connect(menu, &QMenu::hovered, this, [this](QAction* action) {
        if (unsigned id = CommandOf(action); id && m_statusBar)
            m_statusBar->SetRoutineText(FindCommand(id)->status);
    });
    QObject::connect(menu, &QMenu::aboutToHide, this, [this] {
        if (m_statusBar)
            m_statusBar->SetRoutineText(GetIdleMessage());
    });
    for (QMenu* inner : menu->findChildren<QMenu*>(Qt::FindDirectChildrenOnly))
        FollowMenu(inner);
}

QMenu* CMDIFrameWnd::LoadMenu(unsigned resource)
{
    const CResourceLine* lines = FindResource("menu", resource);
    if (!lines)
        return nullptr;
    auto* menu = new QMenu(this);
    Fill(*this, *menu, *lines);
    FollowMenu(menu);
    return menu;
}

void CMDIFrameWnd::ShowMenuBar(unsigned resource)
{
    if (m_menuBar == resource)
        return;
    m_menuBar = resource;
    auto& menus = m_menus[resource];
    if (menus.isEmpty()) {
        const CResourceLine* lines = FindResource("menu", resource);
        for (const CResourceLine& line : lines ? lines->lines : std::vector<CResourceLine>()) {
            if (const CCommandRow* row = line.lines.empty() ? FindCommand(line.text) : nullptr) {
                menus.append(NewAction(row->id, this));
                continue;
            }
            auto* menu = new QMenu(ToQt(line.text), this);
            Fill(*this, *menu, line);
            FollowMenu(menu);
            menus.append(menu->menuAction());
        }
    }
    menuBar()->clear();
    menuBar()->addActions(menus);
}

bool CMDIFrameWnd::TranslateAccelerator(const CKeyMessage& key)
{
    if (IsTypingText() && !key.alt && (!key.control || IsKeyOfTextFields(key)))
        return false;
    const CCommandRow* found = nullptr;
    for (const CCommandRow* row : GetCommandRows()) {
        if (*row->keys && IsKey(key, row->keys) && OnCmdMsg({ row->id, CCommand::Find }) &&
            (!found || QueryCommand(row->id).enabled))
            found = row;
    }
    if (found)
        CWinApp::Get()->Guard(CWinApp::MenuCommand, [&] { RunByKey(*found); });
    return found;
}

void CMDIFrameWnd::RunByKey(const CCommandRow& row) { SendCommand(row.id); }

bool CMDIFrameWnd::OnCmdMsg(const CCommand& command)
{
    CMDIChildWnd* child = MDIGetActive();
    return (child && child->OnCmdMsg(command)) || CFrameWnd::OnCmdMsg(command);
}

// -- What happens to the window ---------------------------------------------------------------

void CMDIFrameWnd::SetStatusBar(CStatusBar* bar)
{
    m_statusBar = bar;
    setStatusBar(bar);
}

std::string CMDIFrameWnd::GetIdleMessage() const { return LoadString(57345); }

void CMDIFrameWnd::OnInitMenuPopup(QMenu*, int) {}

void CMDIFrameWnd::OnIdleUpdateCmdUI()
{
    for (QToolBar* bar : findChildren<QToolBar*>()) {
        if (bar->isVisible())
            UpdateActions(bar->actions());
    }
    if (m_statusBar && m_statusBar->isVisible()) {
        for (auto& [name, label] : m_statusBar->GetPanes()) {
            const CCommandRow* row = FindCommand(name);
            if (const CCmdUI ui = row ? QueryCommand(row->id) : CCmdUI(); ui.text)
                m_statusBar->SetPaneText(name, *ui.text);
        }
    }
}

void CMDIFrameWnd::OnDropFiles(const std::vector<std::string>& paths)
{
    if (!paths.empty())
        CWinApp::Get()->OpenDocumentFile(paths[0]);
}

bool CMDIFrameWnd::OnClose()
{
    CDocManager* documents = CWinApp::Get()->GetDocManager();
    if (documents && !documents->SaveAllModified())
        return false;
    if (documents)
        documents->CloseAllDocuments();
    return true;
}

void CMDIFrameWnd::OnActivateChild(CMDIChildWnd*) {}

void CMDIFrameWnd::closeEvent(QCloseEvent* event)
{
    if (OnClose())
        CWinApp::Get()->EndRun();
    else
        event->ignore();
}

void CMDIFrameWnd::dragEnterEvent(QDragEnterEvent* event)
{
    if (event->mimeData()->hasUrls())
        event->acceptProposedAction();
}

void CMDIFrameWnd::dropEvent(QDropEvent* event)
{
    std::vector<std::string> paths;
    for (const QUrl& url : event->mimeData()->urls()) {
        if (url.isLocalFile())
            paths.push_back(url.toLocalFile().toStdString());
    }
    event->acceptProposedAction();
    OnDropFiles(paths);
}

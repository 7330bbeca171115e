#include "app/MainFrame.h"

#include "app/BVApp.h"
#include "app/BVDoc.h"
#include "app/Settings.h"
#include "engine/model/Error.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Resources.h"
#include "view/BVView.h"

#include <QApplication>
#include <QFileInfo>
#include <QLabel>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenu>
#include <QMenuBar>
#include <QScreen>
#include <QVBoxLayout>

COMMAND_TABLE(CMainFrame, CMDIFrameWnd) = {
    { 40016, &CMainFrame::MDINext, &CMainFrame::OnUpdateNeedsChild },
    { { 34001, 34002 }, &CMainFrame::OnTile, &CMainFrame::OnUpdateNeedsChild },
    { 42024, &CMainFrame::OnMaximize, &CMainFrame::OnUpdateNeedsChild },
    { 42277, &CMainFrame::OnToggleStatusBar, &CMainFrame::OnUpdateStatusBar },
    { 43001, &CMainFrame::OnKaraokeLineBreaks, &CMainFrame::OnUpdateKaraokeLineBreaks },
    { CCustomStatusBar::TrackName, nullptr, &CMainFrame::OnUpdatePane },
    { CCustomStatusBar::Position, nullptr, &CMainFrame::OnUpdatePane },
    { CCustomStatusBar::Page, nullptr, &CMainFrame::OnUpdatePane },
};

CMainFrame::CMainFrame() : m_karaokeLineBreaks(Setting::ShowKaraokeLineBreaks) {}

CMainFrame::~CMainFrame() { Setting::ShowKaraokeLineBreaks.Set(m_karaokeLineBreaks); }

bool CMainFrame::OnCreate()
{
    auto* bar = new CCustomStatusBar;
    SetStatusBar(bar);
    bar->SetPrompt(GetMessageString(IdleMessage));
    bar->setVisible(Setting::StatusBar);
    CreateStartPage();
    resize(QSize(1100, 800).boundedTo(screen()->availableSize() * 9 / 10));
    GetApp()->RestoreWindowPlacement(*this, Setting::WindowPos);
    OnActivateChild(nullptr);
    return true;
}

bool CMainFrame::OnClose()
{
    GetApp()->SaveWindowPlacement(*this, Setting::WindowPos);
    return CMDIFrameWnd::OnClose();
}

CBVDoc* CMainFrame::GetActiveSongDocument() const
{
    CMDIChildWnd* child = MDIGetActive();
    return child ? dynamic_cast<CBVDoc*>(child->GetActiveDocument()) : nullptr;
}

CBVView* CMainFrame::GetActiveScoreView() const
{
    CMDIChildWnd* child = MDIGetActive();
    return child ? dynamic_cast<CBVView*>(child->GetActiveView()) : nullptr;
}

int CMainFrame::CountScoreViews() const
{
    int count = 0;
    for (CBVView* view = nullptr; (view = GetApp()->GetNextScoreView(view));)
        ++count;
    return count;
}

CCustomStatusBar* CMainFrame::GetStatusBar() const
{
    return static_cast<CCustomStatusBar*>(CMDIFrameWnd::GetStatusBar());
}

// -- What others post -------------------------------------------------------------------------

std::intptr_t CMainFrame::OnMessage(unsigned message, std::intptr_t wParam, std::intptr_t lParam)
{
    switch (message) {
    case WM_BV_REPAGINATED:
        if (CBVView* view = GetActiveScoreView())
            view->InvalidateScore();
        return 0;
    case WM_BV_REPAGINATIONERROR: GetStatusBar()->SetText("Error repaginating score."); return 0;
    case WM_BV_NOCHANNEL:
        GetStatusBar()->SetText("No MIDI channels are available for an auto-channel track.");
        return 0;
    default: return CMDIFrameWnd::OnMessage(message, wParam, lParam);
    }
}

void CMainFrame::ShowEngineMessage()
{
    NE::CWarning warning = NE::GetLastWarning();
    if (warning.IsSomething() && !warning.text.empty())
        GetStatusBar()->HoldText(warning.text);
    else
        GetStatusBar()->RestorePrompt();
}

void CMainFrame::ShowLastWarning(unsigned text)
{
    constexpr int NoMusicFont = 17298;
    NE::CWarning warning = NE::GetLastWarning();
    if (warning.number == NoMusicFont) {
        if (!std::exchange(m_fontWarningShown, true))
            AfxMessageBox("Brevanto's music font named 'Tessivo' cannot be loaded.\n\nBrevanto "
                          "will not be able "
                          "to display or print music until this font problem is corrected.");
        return;
    }
    GetStatusBar()->SetText(warning.IsSomething() && !warning.text.empty() ? warning.text
                                                                           : LoadString(text));
}

// -- Start page -------------------------------------------------------------------------------

// Its links are numbers of commands.
void CMainFrame::CreateStartPage()
{
    QMdiArea* client = GetClient();
    client->setBackground(QColor(0xf4, 0xf3, 0xf0));
    m_startPage = new QLabel;
    m_startPage->setTextFormat(Qt::RichText);
    QObject::connect(m_startPage, &QLabel::linkActivated, this,
                     [this](const QString& link) { PostCommand(link.toUInt()); });
    (new QVBoxLayout(client))->addWidget(m_startPage, 0, Qt::AlignCenter);
}

void CMainFrame::ShowStartPage(bool show)
{
    m_startPage->setVisible(show);
    if (!show)
        return;
    const auto link = [](unsigned command, const QString& text) {
        return QString("<a style='color:#1f5f99' href='%1'>%2</a>").arg(command).arg(text);
    };
    QString text = "<h1>Brevanto Solvio</h1><p>" + link(57601, "Open a song or a MIDI file") +
                   ", or drop one here.</p>";
    QString recent;
    for (unsigned id = CWinApp::FirstRecentFile; id < CWinApp::FirstRecentFile + 9; ++id) {
        const CCmdUI ui = QueryCommand(id);
        if (!ui.text || ui.text->empty() || ui.enabled == false)
            continue;
        const QString path = QString::fromStdString(*ui.text).section(' ', 1).replace("&&", "&");
        const QFileInfo file(path);
        recent += "<p>" + link(id, file.fileName().toHtmlEscaped()) +
                  " &nbsp;<span style='color:#777'>" + file.path().toHtmlEscaped() + "</span></p>";
    }
    if (!recent.isEmpty())
        text += "<h3>Opened lately</h3>" + recent;
    m_startPage->setText(text);
}

// -- Quick commands ---------------------------------------------------------------------------

// Every command whose menu item shows a code, as "Page view  qpv", runs when the code is typed.
// False when no code begins so.
static bool FindQuickCommand(const CResourceLine& menu, const std::string& typed, unsigned& command)
{
    bool begins = false;
    for (const CResourceLine& line : menu.lines) {
        begins |= FindQuickCommand(line, typed, command);
        const std::size_t tab = line.text.find('\t');
        if (tab == line.text.npos || line.text.compare(tab + 1, typed.size(), typed) != 0)
            continue;
        begins = true;
        if (line.text.size() == tab + 1 + typed.size())
            command = line.Number();
    }
    return begins;
}

void CMainFrame::SetTypedLetters(const std::string& letters)
{
    m_typedLetters = letters;
    GetStatusBar()->SetTypedLetters(letters);
}

bool CMainFrame::AddQuickCommandLetter(char32_t letter)
{
    constexpr unsigned SongMenu = 129;
    if (letter == 'q') {
        SetTypedLetters("q"); // also begins anew
        return true;
    }
    if (m_typedLetters.empty())
        return false;
    const bool plain = letter > ' ' && letter < 127;
    const std::string typed = m_typedLetters + (plain ? char(letter) : ' ');
    unsigned command = 0;
    const bool goesOn = FindQuickCommand(*FindResource("menu", SongMenu), typed, command);
    SetTypedLetters(goesOn && !command ? typed : "");
    if (command)
        PostCommand(command);
    return goesOn;
}

bool CMainFrame::PreTranslateMessage(const CKeyMessage& message)
{
    if (CMDIFrameWnd::PreTranslateMessage(message))
        return true;
    const QWidget* focus = QApplication::focusWidget();
    const bool isTyping = focus && (focus->window() != this || focus->inherits("QLineEdit"));
    return message.isChar && !message.control && !message.alt && !isTyping &&
           AddQuickCommandLetter(message.character);
}

// -- Menus and bars ---------------------------------------------------------------------------

static const char AddedItem[] = "added";

// Menus that change end with what the program adds each time they open.
static void RemoveAddedItems(QMenu& menu)
{
    for (QAction* action : menu.actions()) {
        if (action->property(AddedItem).toBool())
            delete action;
    }
}

// The Edit menu lists what can be undone and redone, newest first.
static void BuildUndoMenu(CMainFrame& frame, QMenu& menu, const CUndoManager* undo)
{
    RemoveAddedItems(menu);
    auto add = [&](unsigned id, std::string text) {
        for (std::size_t at = 0; (at = text.find('&', at)) != text.npos; at += 2)
            text.insert(at, 1, '&');
        std::replace(text.begin(), text.end(), '\t', ' ');
        if (id % 100 == 0 && undo)
            text += id == 35100 ? "\tCtrl + Z" : "\tCtrl + Y";
        QAction* action = frame.NewAction(id, text, &menu);
        action->setProperty(AddedItem, true);
        menu.addAction(action);
    };
    unsigned count = 0;
    for (const CUndoTransaction* edit; undo && count < 12 && (edit = undo->GetUndoCandidate(count));
         ++count)
        add(35100 + count, "Undo " + edit->GetDescription());
    if (!count)
        add(35100, "(No transactions ready to be undone)");
    if (undo && undo->GetRedoCandidate())
        menu.addSeparator()->setProperty(AddedItem, true);
    count = 0;
    for (const CUndoTransaction* edit; undo && count < 12 && (edit = undo->GetRedoCandidate(count));
         ++count)
        add(35200 + count, "Redo " + edit->GetDescription());
}

// The Window menu lists the songs that are open.
static void BuildWindowList(QMdiArea& client, QMenu& menu)
{
    RemoveAddedItems(menu);
    menu.addSeparator()->setProperty(AddedItem, true);
    int number = 0;
    for (QMdiSubWindow* window : client.subWindowList()) {
        const QString title = window->windowTitle().replace('&', "&&");
        ++number;
        const QString key = number < 10 ? "&" : "";
        QAction* action = menu.addAction(key + QString::number(number) + ' ' + title);
        action->setProperty(AddedItem, true);
        action->setCheckable(true);
        action->setChecked(window == client.currentSubWindow());
        QObject::connect(action, &QAction::triggered, window,
                         [&client, window] { client.setActiveSubWindow(window); });
    }
}

// False when nothing is left of the menu.
bool CMainFrame::HideWhatNobodyAnswers(QMenu& menu)
{
    bool any = false;
    for (QAction* action : menu.actions()) {
        unsigned id = CommandOf(action);
        if (!id && !action->menu())
            continue;
        bool answered =
            id ? OnCmdMsg({ id, CCommand::Find }) : HideWhatNobodyAnswers(*action->menu());
        action->setVisible(answered);
        any = any || answered;
    }
    return any;
}

void CMainFrame::OnActivateChild(CMDIChildWnd* child)
{
    CMDIFrameWnd::OnActivateChild(child);
    ShowStartPage(!child);
    for (QAction* action : menuBar()->actions())
        action->setVisible(HideWhatNobodyAnswers(*action->menu()));
}

void CMainFrame::OnInitMenuPopup(QMenu* menu, int index)
{
    CMDIFrameWnd::OnInitMenuPopup(menu, index);
    HideWhatNobodyAnswers(*menu);
    if (menu->title() == "&Edit") {
        CBVDoc* document = GetActiveSongDocument();
        BuildUndoMenu(*this, *menu, document ? &document->GetUndoManager() : nullptr);
    }
    if (menu->title() == "&Window")
        BuildWindowList(*GetClient(), *menu);
}

void CMainFrame::OnIdleUpdateCmdUI()
{
    CMDIFrameWnd::OnIdleUpdateCmdUI();
    GetStatusBar()->SetPageButtons(GetActiveScoreView());
}

void CMainFrame::OnUpdatePane(CCmdUI& ui)
{
    switch (ui.id) {
    case CCustomStatusBar::TrackName: GetStatusBar()->ShowTrackName(ui); break;
    case CCustomStatusBar::Position: GetStatusBar()->ShowPosition(ui); break;
    case CCustomStatusBar::Page: GetStatusBar()->ShowPageIndicator(ui); break;
    }
}

void CMainFrame::OnToggleStatusBar()
{
    Setting::StatusBar.Set(!Setting::StatusBar);
    GetStatusBar()->setVisible(Setting::StatusBar);
}

void CMainFrame::OnUpdateStatusBar(CCmdUI& ui) { ui.SetCheck(Setting::StatusBar); }

void CMainFrame::OnUpdateNeedsChild(CCmdUI& ui) { ui.Enable(MDIGetActive()); }

// "Horizontally" is how the windows stand: one beside the other.
void CMainFrame::OnTile(unsigned id) { MDITile(id == 34001); }

void CMainFrame::OnMaximize() { MDIMaximize(MDIGetActive()); }

void CMainFrame::OnKaraokeLineBreaks()
{
    m_karaokeLineBreaks = !m_karaokeLineBreaks;
    if (CBVDoc* document = GetActiveSongDocument())
        document->UpdateAllViews(nullptr, HintLayout);
}

void CMainFrame::OnUpdateKaraokeLineBreaks(CCmdUI& ui)
{
    ui.Enable(GetActiveScoreView() && !GetApp()->IsPlaying());
    ui.SetCheck(m_karaokeLineBreaks);
}

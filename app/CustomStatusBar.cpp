#include "app/CustomStatusBar.h"

#include "app/BVApp.h"
#include "app/MainFrame.h"
#include "platform/ui/Command.h"
#include "platform/ui/MessageBox.h"
#include "view/BVView.h"

#include <QHelpEvent>
#include <QLabel>
#include <QToolTip>

#include <algorithm>

// -- What the panes show ----------------------------------------------------------------------

static std::string PageText()
{
    CBVView* view = GetApp()->GetActiveScoreView();
    auto number = [](int n) { return std::to_string(n); };
    auto [page, count, first] =
        view ? view->GetPageAndLayoutState() : CBVView::PageState{ -1, 0, 1 };
    if (page < 0)
        return {};
    if (count < 1)
        return "page " + number(first + page) + " of ...";
    if (first == 1)
        return "page " + number(page + 1) + " of " + number(count);
    return "page " + number(first + page) + " of " + number(first) + " to " +
           number(first + count - 1);
}

static std::string TrackText()
{
    CBVView* view = GetApp()->GetActiveScoreView();
    return view ? view->GetPositionTexts().track : "";
}

static std::string PositionText()
{
    CBVView* view = GetApp()->GetActiveScoreView();
    return view ? view->GetPositionTexts().position : "";
}

static const CCommands commands = {
    { .name = CCustomStatusBar::TrackName, .label = TrackText },
    { .name = CCustomStatusBar::Position, .label = PositionText },
    { .name = CCustomStatusBar::Page, .label = PageText },
};

// ---------------------------------------------------------------------------------------------

CCustomStatusBar::CCustomStatusBar()
{
    AddPane(TypedLetters, 4);
    AddPane(TrackName, 16);
    AddPane(Position, 11);
    AddPane(PreviousPage, 3);
    AddPane(NextPage, 3);
    AddPane(Page, 19);
}

void CCustomStatusBar::Show(const std::string& text)
{
    m_holding = false;
    m_current = text;
    SetWindowText(text);
}

void CCustomStatusBar::SetText(const std::string& text)
{
    if (!IsKeptBack(text))
        Show(text);
}

void CCustomStatusBar::HoldText(const std::string& text)
{
    m_beforeHold = m_current;
    Show(text);
    m_holding = true;
}

void CCustomStatusBar::SetPrompt(const std::string& text)
{
    if (IsKeptBack(text))
        return;
    m_prompt = text;
    Show(text);
}

void CCustomStatusBar::RestorePrompt() { Show(m_prompt); }

void CCustomStatusBar::ClearText()
{
    if (m_holding)
        return;
    m_prompt.clear();
    Show({});
}

void CCustomStatusBar::SetRoutineText(const std::string& text)
{
    if (!m_holding)
        SetWindowText(text);
}

bool CCustomStatusBar::IsIdle() const
{
    std::string text = GetWindowText();
    std::erase(text, ' ');
    return text.empty() || text == "Ready";
}

void CCustomStatusBar::SetPageButtons(bool show)
{
    SetPaneText(PreviousPage, show ? "<<" : "");
    SetPaneText(NextPage, show ? ">>" : "");
}

void CCustomStatusBar::mousePressEvent(QMouseEvent* event)
{
    CBVView* view = GetApp()->GetActiveScoreView();
    const std::string pane = PaneAt(event->pos());
    if (view && pane == PreviousPage)
        view->TurnPage(-1);
    else if (view && pane == NextPage)
        view->TurnPage(1);
}

void CCustomStatusBar::mouseDoubleClickEvent(QMouseEvent* event)
{
    mousePressEvent(event); // two quick clicks turn two pages
}

bool CCustomStatusBar::event(QEvent* event)
{
    if (event->type() == QEvent::ToolTip) {
        auto* help = static_cast<QHelpEvent*>(event);
        const std::string pane = PaneAt(help->pos());
        QString tip = pane == PreviousPage ? "Go to previous page"
                      : pane == NextPage   ? "Go to next page"
                      : pane == TrackName  ? "The staff under the mouse"
                      : pane == Position   ? "Measure / beat / ticks under the mouse"
                                           : "";
        QToolTip::showText(help->globalPos(), tip, this);
        return true;
    }
    return CStatusBar::event(event);
}

static CCustomStatusBar* FindStatusBar()
{
    CMainFrame* frame = GetApp()->GetMainFrame();
    return frame ? frame->GetStatusBar() : nullptr;
}

void ShowStatus(const std::string& text)
{
    if (CCustomStatusBar* bar = FindStatusBar())
        bar->SetText(text);
}

void ShowRefusal(const std::string& reason)
{
    CCustomStatusBar* bar = FindStatusBar();
    if (bar)
        bar->HoldText(reason);
    if (bar && bar->isHidden())
        AfxMessageBox(reason);
}

void ShowHint(const std::string& text) { AfxMessageBox(text, MB_ICONINFORMATION); }

void RestoreStatusPrompt()
{
    if (CCustomStatusBar* bar = FindStatusBar())
        bar->RestorePrompt();
}

#include "platform/ui/Wnd.h"

#include "platform/core/Messages.h"

#include <QApplication>
#include <QTimer>
#include <QWidget>

#include <map>

static constexpr unsigned CommandMessage = 0x111;

struct CWnd::Timers
{
    std::map<int, std::unique_ptr<QTimer>> byId;
};

CWnd::CWnd(QWidget* widget)
    : m_widget(widget),
      m_handle(RegisterWindow([this](unsigned message, std::intptr_t wParam, std::intptr_t lParam) {
          if (message != CommandMessage)
              return OnMessage(message, wParam, lParam);
          return std::intptr_t(SendCommand(unsigned(wParam)));
      })),
      m_timers(std::make_unique<Timers>())
{
}

CWnd::~CWnd() { UnregisterWindow(m_handle); }

CWnd* CWnd::FromWidget(const QWidget* widget)
{
    return dynamic_cast<CWnd*>(const_cast<QWidget*>(widget));
}

void CWnd::PostMessage(unsigned message, std::intptr_t wParam, std::intptr_t lParam)
{
    ::PostMessage(m_handle, message, wParam, lParam);
}

std::intptr_t CWnd::SendMessage(unsigned message, std::intptr_t wParam, std::intptr_t lParam)
{
    return OnMessage(message, wParam, lParam);
}

std::intptr_t CWnd::OnMessage(unsigned, std::intptr_t, std::intptr_t) { return 0; }

void CWnd::PostCommand(CCommandId id) { PostMessage(CommandMessage, id); }

void CWnd::SetTimer(int id, int milliseconds)
{
    KillTimer(id);
    auto& timer = m_timers->byId[id] = std::make_unique<QTimer>();
    QObject::connect(timer.get(), &QTimer::timeout, [this, id] { OnTimer(id); });
    timer->start(milliseconds);
}

void CWnd::KillTimer(int id)
{
    auto found = m_timers->byId.find(id);
    if (found == m_timers->byId.end())
        return;
    // A handler may end its own timer.
    found->second->stop();
    found->second.release()->deleteLater();
    m_timers->byId.erase(found);
}

void CWnd::OnTimer(int) {}

bool CWnd::PreTranslateMessage(const CKeyMessage&) { return false; }

bool CWnd::OnKeyDown(const CKeyMessage&) { return false; }

bool CWnd::OnChar(const CKeyMessage&) { return false; }

QWidget* ParentOf(QWidget* widget)
{
    // Other windows and menus keep their keys to themselves, but not a toolbar that was taken off.
    if (widget->isWindow() && widget->windowType() != Qt::Tool)
        return nullptr;
    return widget->parentWidget();
}

CWaitCursor::CWaitCursor() { QApplication::setOverrideCursor(Qt::WaitCursor); }

CWaitCursor::~CWaitCursor() { QApplication::restoreOverrideCursor(); }

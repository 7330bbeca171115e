#include "platform/ui/Idle.h"

#include "platform/ui/WinApp.h"

#include <QMouseEvent>
#include <QThread>

CIdleWork::CIdleWork()
{
    m_timer.setSingleShot(true);
    QObject::connect(&m_timer, &QTimer::timeout, [this] { Run(); });
}

void CIdleWork::Wake()
{
    m_count = 0;
    if (!m_timer.isActive())
        m_timer.start(0);
}

void CIdleWork::Note(const QEvent& event)
{
    switch (event.type()) {
    case QEvent::MouseMove: {
        QPoint mouse = static_cast<const QMouseEvent&>(event).globalPosition().toPoint();
        if (std::exchange(m_mouse, mouse) != mouse)
            Wake();
        break;
    }
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::Wheel:
    case QEvent::FocusIn:
    case QEvent::WindowActivate:
    case QEvent::Resize:
    case QEvent::Drop:
    case QEvent::Close: Wake(); break;
    default: break;
    }
}

// In a dialog or menu, while a button is held down, or in an event loop inside another.
static bool IsInside()
{
    return QApplication::activeModalWidget() || QApplication::activePopupWidget() ||
           QApplication::mouseButtons() != Qt::NoButton ||
           QThread::currentThread()->loopLevel() > 1;
}

void CIdleWork::Run()
{
    CWinApp* app = CWinApp::Get();
    if (!app)
        return;
    bool more = false;
    app->Guard(CWinApp::Event,
               [&] { more = IsInside() ? app->OnIdleInside() : app->OnIdle(m_count++); });
    if (more)
        m_timer.start(0);
}

#pragma once
#include <QPoint>
#include <QTimer>

class QEvent;

// Calls the application's idle work when nothing else is waiting: see CWinApp::OnIdle. Its timer
// runs only while there is something to do, so that a program at rest uses no processor time.
class CIdleWork
{
public:
    CIdleWork();
    void Wake();
    // An event was handled: idle work begins anew unless the event can have changed nothing.
    void Note(const QEvent& event);

private:
    void Run();

    QTimer m_timer;
    QPoint m_mouse;
    int m_count = 0;
};

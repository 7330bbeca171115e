#include "platform/ui/Progress.h"

#include "platform/ui/Resources.h"

#include <QApplication>
#include <QMainWindow>
#include <QProgressDialog>

#include <utility>

using namespace std::chrono_literals;

static QMainWindow* FindMainWindow()
{
    for (QWidget* window : QApplication::topLevelWidgets()) {
        auto* main = qobject_cast<QMainWindow*>(window);
        if (main && main->isVisible())
            return main;
    }
    return nullptr;
}

CProgress::CProgress(std::string text) : m_text(std::move(text)), m_next(Clock::now() + 2s) {}

CProgress::~CProgress() = default;

bool CProgress::IsStoppedAt(int percent)
{
    if (Clock::now() < m_next)
        return m_dialog && m_dialog->wasCanceled();
    if (!m_dialog) {
        QMainWindow* window = FindMainWindow();
        if (!window)
            return false;
        m_dialog = std::make_unique<QProgressDialog>(QString::fromStdString(m_text), "Cancel", 0,
                                                     100, window);
        m_dialog->setWindowTitle(QString::fromStdString(LoadString(128))); // the program's name
        m_dialog->setWindowModality(Qt::ApplicationModal);
        m_dialog->setAutoClose(false);
        m_dialog->setAutoReset(false);
        m_dialog->setMinimumDuration(0);
        m_dialog->show();
    }
    m_dialog->setValue(percent);
    QApplication::processEvents(); // the clicks and keys that came in, also while the number stays
    m_next = Clock::now() + 50ms;
    return m_dialog->wasCanceled();
}

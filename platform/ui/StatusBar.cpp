#include "platform/ui/StatusBar.h"

#include <QLabel>

CStatusBar::CStatusBar() : CWnd(this), m_message(new QLabel(this))
{
    m_message->setTextFormat(Qt::PlainText);
    // A long message is cut; it must not widen the window.
    m_message->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    addWidget(m_message, 1);
}

void CStatusBar::AddPane(unsigned id, int characters)
{
    auto* pane = new QLabel(this);
    pane->setTextFormat(Qt::PlainText);
    pane->setFixedWidth(fontMetrics().averageCharWidth() * characters + 4);
    addPermanentWidget(pane);
    m_panes.emplace_back(id, pane);
}

void CStatusBar::SetPaneText(unsigned id, const std::string& text)
{
    for (auto& [paneId, label] : m_panes) {
        if (paneId == id)
            label->setText(QString::fromStdString(text));
    }
}

std::string CStatusBar::GetPaneText(unsigned id) const
{
    for (auto& [paneId, label] : m_panes) {
        if (paneId == id)
            return label->text().toStdString();
    }
    return {};
}

unsigned CStatusBar::PaneAt(const QPoint& point) const
{
    for (auto& [id, label] : m_panes) {
        if (label->geometry().contains(point))
            return id;
    }
    return 0;
}

std::string CStatusBar::GetWindowText() const { return m_message->text().toStdString(); }

void CStatusBar::SetWindowText(const std::string& text)
{
    if (text == GetWindowText())
        return;
    m_message->setText(QString::fromStdString(text));
    // What follows may take its time. This paints all of the window that waits for it.
    m_message->repaint();
}

#include "platform/ui/StatusBar.h"

#include <QLabel>

CStatusBar::CStatusBar() : CWnd(this), m_message(new QLabel(this))
{
    m_message->setTextFormat(Qt::PlainText);
    // A long message is cut; it must not widen the window.
    m_message->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    addWidget(m_message, 1);
}

void CStatusBar::AddPane(const std::string& name, int characters)
{
    auto* pane = new QLabel(this);
    pane->setTextFormat(Qt::PlainText);
    pane->setFixedWidth(fontMetrics().averageCharWidth() * characters + 4);
    addPermanentWidget(pane);
    m_panes.emplace_back(name, pane);
}

void CStatusBar::SetPaneText(const std::string& name, const std::string& text)
{
    for (auto& [paneName, label] : m_panes) {
        if (paneName == name)
            label->setText(QString::fromStdString(text));
    }
}

std::string CStatusBar::GetPaneText(const std::string& name) const
{
    for (auto& [paneName, label] : m_panes) {
        if (paneName == name)
            return label->text().toStdString();
    }
    return {};
}

std::string CStatusBar::PaneAt(const QPoint& point) const
{
    for (auto& [name, label] : m_panes) {
        if (label->geometry().contains(point))
            return name;
    }
    return {};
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

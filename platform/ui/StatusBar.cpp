#include "platform/ui/StatusBar.h"

#include <QLabel>

// A long message is cut; it must not widen the window.
static QLabel* NewLabel(QWidget* parent)
{
    auto* label = new QLabel(parent);
    label->setTextFormat(Qt::PlainText);
    label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    return label;
}

CStatusBar::CStatusBar() : CWnd(this), m_message(NewLabel(this)) { addWidget(m_message, 1); }

void CStatusBar::AddPane(unsigned id, int characters)
{
    QLabel* pane = NewLabel(this);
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
    m_message->setText(QString::fromStdString(text));
}

#pragma once
#include "platform/ui/Wnd.h"

#include <QStatusBar>

#include <string>
#include <vector>

class QLabel;

// Message line and panes at the foot of the main frame. A pane's number is a command: its update
// handler gives the text.
class CStatusBar : public QStatusBar, public CWnd
{
public:
    CStatusBar();

    // Width in average characters.
    void AddPane(unsigned id, int characters);
    void SetPaneText(unsigned id, const std::string& text);
    std::string GetPaneText(unsigned id) const;
    // The pane at that place of the bar, or 0.
    unsigned PaneAt(const QPoint& point) const;
    const std::vector<std::pair<unsigned, QLabel*>>& GetPanes() const { return m_panes; }

    std::string GetWindowText() const;
    // What the bar's owner wants to say.
    void SetWindowText(const std::string& text);
    // Texts about menu items and the idle text come here, and may be refused.
    virtual void SetRoutineText(const std::string& text) { SetWindowText(text); }

private:
    QLabel* m_message;
    std::vector<std::pair<unsigned, QLabel*>> m_panes;
};

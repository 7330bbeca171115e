#pragma once
#include "platform/ui/Wnd.h"

#include <QStatusBar>

#include <string>
#include <vector>

class QLabel;

// Message line and panes at the foot of the main frame. A pane has a name. Where a command has
// the same name, its label gives the pane's text.
class CStatusBar : public QStatusBar, public CWnd
{
public:
    CStatusBar();

    // Width in average characters.
    void AddPane(const std::string& name, int characters);
    void SetPaneText(const std::string& name, const std::string& text);
    std::string GetPaneText(const std::string& name) const; // Only tests use this.
    // The pane at that place of the bar, or an empty name.
    std::string PaneAt(const QPoint& point) const;
    const std::vector<std::pair<std::string, QLabel*>>& GetPanes() const { return m_panes; }

    std::string GetWindowText() const;
    // What the bar's owner wants to say.
    void SetWindowText(const std::string& text);
    // Texts about menu items and the idle text come here, and may be refused.
    virtual void SetRoutineText(const std::string& text) { SetWindowText(text); }

private:
    QLabel* m_message;
    std::vector<std::pair<std::string, QLabel*>> m_panes;
};

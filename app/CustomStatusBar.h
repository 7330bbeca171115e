#pragma once
#include "platform/ui/StatusBar.h"

// The main frame's status bar: messages, typed letters, track and position under the mouse, buttons
// to turn pages and the page shown.
//
// A message can be held, so that routine texts do not replace it: HoldText for what the user must
// not miss, SetText for everything else, RestorePrompt when an operation has ended.
class CCustomStatusBar : public CStatusBar
{
public:
    // The panes
    static constexpr const char *TypedLetters = "TypedLettersPane", *TrackName = "TrackNamePane",
                                *Position = "PositionPane", *PreviousPage = "PreviousPagePane",
                                *NextPage = "NextPagePane", *Page = "PagePane";

    CCustomStatusBar();

    void SetText(const std::string& text);
    void HoldText(const std::string& text);
    void SetPrompt(const std::string& text); // what RestorePrompt shows again
    void RestorePrompt();
    void ClearText(); // No command uses this.
    void SetRoutineText(const std::string& text) override;
    // Nothing but the idle text shows.
    bool IsIdle() const;

    void SetTypedLetters(const std::string& text) { SetPaneText(TypedLetters, text); }
    void ClearPagePane() { SetPaneText(Page, {}); }
    void SetPageButtons(bool show);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    bool event(QEvent* event) override;

private:
    bool IsKeptBack(const std::string& text) const { return m_holding && text == m_beforeHold; }
    void Show(const std::string& text);

    std::string m_current, m_prompt, m_beforeHold;
    bool m_holding = false;
};

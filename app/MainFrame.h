#pragma once
#include "app/CustomStatusBar.h"
#include "view/Program.h"

class CBVDoc;
class CTool;
struct CCommandRow;
class CFrontPanelWnd;

// The main window. The rest of the program finds the active song document and score view through
// it, and the views hand it what they do not handle themselves.
class CMainFrame : public CMainWindow
{
public:
    CMainFrame();
    ~CMainFrame() override;

    bool OnCreate() override;
    bool OnClose() override;
    void OnInitMenuPopup(QMenu* menu, int index) override;
    void OnActivateChild(CMDIChildWnd* child) override;
    void OnIdleUpdateCmdUI() override;
    std::string GetIdleMessage() const override;
    bool PreTranslateMessage(const CKeyMessage& message) override;
    bool TranslateAccelerator(const CKeyMessage& key) override;
    bool OnCmdMsg(const CCommand& command) override;

    CBVDoc* GetActiveSongDocument() const;
    CBVView* GetActiveScoreView() const;
    int CountScoreViews() const; // No command uses this.
    CCustomStatusBar* GetStatusBar() const;

    // ---- The tools ------------------------------------------------------------------------------
    CToolMgr& GetToolMgr() const override { return *m_tools; }
    CMouseModeMgr& GetMouseModeMgr() const override { return *m_mouseMode; }
    CPaletteMgr& GetPaletteMgr() const override { return *m_palettes; }
    void RefreshToolForSelection() override;
    void PopUpToolMenu(const QPoint& screen) override;
    bool OnViewKeyDown(const CKeyMessage& message) override;
    bool OnViewChar(const CKeyMessage& message) override;
    void OnViewKeyUp() override;
    void ForgetHeldLetter() override;
    void SetTypedLetters(const std::string& letters);
    void ClearTypedLetters(); // after each edit: what is typed next begins anew

    void RunFromStartPage(CCommandId command);
    void KeepDockPosition() const; // of the palette, for the next start

    // After a failure: shows the engine's last warning, or else the resource text of that number.
    void ShowLastWarning(unsigned text);

    bool IsShowingKaraokeLineBreaks() const override { return m_karaokeLineBreaks; }
    void ShowKaraokeLineBreaks(bool show);

private:
    void FinishTyping(const CCommand& next);
    void SetQuickCommand(const std::string& letters);
    bool AddQuickCommandLetter(char letter);
    void RunTyped(const CCommandRow& row);
    void RunByKey(const CCommandRow& row) override;
    void CreateStartPage();
    void ShowStartPage(bool show);
    bool TypeForTool(char letter);
    bool IsHeldForArrows(char letter);
    QMenu* FindToolMenu() const;
    bool HideWhatNobodyAnswers(QMenu& menu);

    std::unique_ptr<CMouseModeMgr> m_mouseMode;
    std::unique_ptr<CToolMgr> m_tools;
    std::unique_ptr<CPaletteMgr> m_palettes;
    const CTool* m_toolOfMenu = nullptr;
    CFrontPanelWnd* m_startPage = nullptr;  // while no song is open
    std::string m_typedLetters;             // of a quick command, as "qpv", or of the tool's
    std::string m_ranLetters;               // of the command that was typed last
    const CCommandRow* m_waiting = nullptr; // runs when its letter is released
    bool m_karaokeLineBreaks;
    bool m_fontWarningShown = false;
};

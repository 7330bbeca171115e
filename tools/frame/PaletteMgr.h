#pragma once
#include "platform/ui/Wnd.h"
#include "tools/frame/Palette.h"

#include <string>
#include <vector>

class CMainWindow;
class CPaletteBar;
class CTool;

// The palettes and the bar that shows one of them. They form a tree below the main palette: buttons
// and capital letters lead to a palette, which makes its tool the current one; Shift + U goes up,
// Shift + Z to the main palette. The same letter again leads on to the palette that shares it.
class CPaletteMgr : public CCmdTarget
{
public:
    explicit CPaletteMgr(CMainWindow& frame);

    // False when a tool refuses.
    bool SwitchToPalette(Palette palette);
    bool SwitchTo(const std::string& command); // by the command that leads there
    void GoUp();
    // Handles a letter that the current tool did not take. Returns true if it switches to a
    // palette.
    bool OnPaletteChar(const CKeyMessage& message);

    Palette GetCurrentPalette() const { return m_current; }
    // Brings the bar in line with the current tool.
    void Refresh();
    // Restores the palette that was shown earlier for this tool or selection. Takes effect with the
    // next Refresh.
    void BringBack(Palette palette);

    void ShowPaletteBar(bool show); // or hides it, also in later sessions
    void ToggleBar();
    CPaletteBar& GetBar() const { return *m_bar; }

private:
    struct CWay;
    static const CWay ways[];
    static const CWay* RowByPalette(Palette palette);
    static const CWay* RowByCommand(const std::string& command);
    bool IsTopLevelPalette(Palette palette); // belongs to no tool
    CTool& ToolOf(const CWay& way) const;
    bool ApplyPaletteCommand(const CWay& way, bool typed = false); // by its key
    bool FollowAgain(const std::vector<const CWay*>& matching);

    CMainWindow& m_frame;
    CPaletteBar* const m_bar; // the frame's
    Palette m_current = Palette::Main;
    const CTool* m_shownFor = nullptr;
    Palette m_own = Palette::Main; // that this tool wanted to show
    bool m_keepsCurrent = false;   // while the user's choice takes effect
    bool m_isBroughtBack = false;
};

#pragma once
#include "platform/ui/Wnd.h"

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
    static constexpr unsigned MainPalette = 1721;

    explicit CPaletteMgr(CMainWindow& frame);

    // False when a tool refuses, or nothing works there yet.
    bool SwitchToPalette(unsigned palette);
    bool SwitchTo(const std::string& command); // by the command that leads there
    void GoUp();
    // A letter that the current tool did not take. True when it leads somewhere.
    bool OnPaletteChar(const CKeyMessage& message);

    unsigned GetCurrentPalette() const { return m_current; }
    // Brings the bar in line with the current tool.
    void Refresh();
    // The one that was shown when this tool, or this selection, was there before. Takes effect with the
    // next Refresh.
    void BringBack(unsigned palette);

    void ShowBar(bool show); // or hides it, also in later sessions
    CPaletteBar& GetBar() const { return *m_bar; }

    // Whether the command exists; one that leads to a palette, whether there is something in it.
    static bool Works(const std::string& command);

private:
    struct CWay;
    static const CWay ways[];
    static const CWay* FindWay(unsigned palette);
    static const CWay* FindWay(const std::string& command);
    static bool HasContent(unsigned palette);
    bool IsTopLevel(unsigned palette); // belongs to no tool
    CTool& ToolOf(const CWay& way) const;
    bool Follow(const CWay& way, bool typed = false); // by its key
    bool FollowAgain(const std::vector<const CWay*>& matching);

    CMainWindow& m_frame;
    CPaletteBar* const m_bar; // the frame's
    unsigned m_current = MainPalette;
    const CTool* m_shownFor = nullptr;
    unsigned m_own = MainPalette; // that this tool wanted to show
    bool m_keepsCurrent = false;  // while the user's choice takes effect
    bool m_isBroughtBack = false;
};

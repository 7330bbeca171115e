#pragma once
#include "platform/ui/Frame.h"

#include <string>

class CBVView;
class CMouseModeMgr;
class CPaletteMgr;
class CPlayer;
class CToolMgr;

namespace NE {
class CFontDescription;
class CScore;
}

// What views and tools ask of the program around them. It is made in app/, which they do not know.

class CMainWindow : public CMDIFrameWnd
{
public:
    virtual CToolMgr& GetToolMgr() const = 0;
    virtual CMouseModeMgr& GetMouseModeMgr() const = 0;
    virtual CPaletteMgr& GetPaletteMgr() const = 0;
    // After each change of selection, mouse mode or palette: which tool is current now, its menu and
    // its palette.
    virtual void RefreshToolForSelection() = 0;
    virtual void PopUpToolMenu(const QPoint& screen) = 0;
    // Keys of a score view. True when somebody took them.
    virtual bool OnViewKeyDown(const CKeyMessage& message) = 0;
    virtual bool OnViewChar(const CKeyMessage& message) = 0;
    virtual void OnViewKeyUp() = 0;
    // A letter that is held down was meant for a click, not for the tool.
    virtual void ForgetHeldLetter() = 0;
    virtual bool IsShowingKaraokeLineBreaks() const = 0;
};

class CProgram
{
public:
    virtual ~CProgram() = default;

    // ---- What is in front; null when there is none ----------------------------------------------
    virtual CMainWindow* GetMainWindow() const = 0;
    virtual CBVView* GetActiveScoreView() const = 0;
    virtual CBVView* FindScoreView(const NE::CScore* score) const = 0;
    virtual CBVView* GetNextScoreView(const CBVView* view) const = 0; // null begins, null ends
    // Tells the user to open a song when none is; true then, and the caller stops.
    virtual bool RequireOpenSong() const = 0;

    // ---- Playback -------------------------------------------------------------------------------
    virtual CPlayer& GetPlayer() = 0;           // the first call opens the instruments
    virtual CBVView* GetPlayerView() const = 0; // for which it plays or practises; null: for none
    virtual bool IsPlaying() const = 0;
    bool showsPlaybackPlace = true; // until the program ends

    // ---- Settings that belong together ----------------------------------------------------------
    virtual const NE::CFontDescription& GetFontDescription(int role) const = 0;
    virtual void SetFontDescription(int role, const NE::CFontDescription& font) = 0;
    virtual std::string GetTemplatesFolder() const = 0; // songs that others can look like
};

CProgram* GetProgram();

// The rule of commands that must wait while music plays.
bool NotWhilePlaying();

// Lit notes and words have the colours of the settings from now on.
void ApplyPlaybackColours();

// The main window's status bar from anywhere. Without a window, as when only printing, these do
// nothing.
void ShowStatus(const std::string& text);
// The reason stays until something else is shown. While the bar is hidden, a message box has it.
void ShowRefusal(const std::string& reason);
void RestoreStatusPrompt();

// Tells in a message box what a command of the menus needs before it can run.
void ShowHint(const std::string& text);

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

// What views and tools ask of the program around them. It is implemented in app/, which they do not
// include.

class CMainWindow : public CMDIFrameWnd
{
public:
    virtual CToolMgr& GetToolMgr() const = 0;
    virtual CMouseModeMgr& GetMouseModeMgr() const = 0;
    virtual CPaletteMgr& GetPaletteMgr() const = 0;
    // Call after each change of selection, mouse mode or palette. Chooses the current tool, and
    // shows its menu and palette.
    virtual void RefreshToolForSelection() = 0;
    virtual void PopUpToolMenu(const QPoint& screen) = 0;
    // Keys pressed in a score view. These return true if the key was handled.
    virtual bool OnViewKeyDown(const CKeyMessage& message) = 0;
    virtual bool OnViewChar(const CKeyMessage& message) = 0;
    virtual void OnViewKeyUp() = 0;
    // Call when a held letter has modified a click, so that the tool does not get it as a command.
    virtual void ForgetHeldLetter() = 0;
    virtual bool IsShowingKaraokeLineBreaks() const = 0;
};

class CProgram
{
public:
    virtual ~CProgram() = default;

    // ---- The active windows; null when there is none --------------------------------------------
    virtual CMainWindow* GetMainWindow() const = 0;
    virtual CBVView* GetActiveScoreView() const = 0;
    virtual CBVView* FindScoreView(const NE::CScore* score) const = 0;
    // Iterates over all score views: pass null to get the first; returns null after the last.
    virtual CBVView* GetNextScoreView(const CBVView* view) const = 0;
    // If no song is open, tells the user to open one and returns true; the caller then stops.
    virtual bool RequireOpenSong() const = 0;

    // ---- Playback -------------------------------------------------------------------------------
    virtual CPlayer& GetPlayer() = 0;           // the first call opens the instruments
    virtual CBVView* GetPlayerView() const = 0; // the view that is playing or practising, or null
    virtual bool IsPlaying() const = 0;
    bool showsPlaybackPlace = true; // until the program ends

    // ---- Settings that belong together ----------------------------------------------------------
    virtual const NE::CFontDescription& GetFontDescription(int role) const = 0;
    virtual void SetFontDescription(int role, const NE::CFontDescription& font) = 0;
    virtual std::string GetTemplatesFolder() const = 0; // holds the songs that serve as templates
};

CProgram* GetProgram();

// For `.enabled`: no music is playing.
bool NotWhilePlaying();

// Applies the settings' colours for highlighted notes and lyrics.
void ApplyPlaybackColours();

// The main window's status bar from anywhere. Without a window, as when only printing, these do
// nothing.
void ShowStatus(const std::string& text);
// The reason stays until something else is shown. If the bar is hidden, a message box shows it.
void ShowRefusal(const std::string& reason);
void RestoreStatusPrompt();

// Tells in a message box what a command of the menus needs before it can run.
void ShowHint(const std::string& text);

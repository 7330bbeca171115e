#pragma once
#include "platform/core/Object.h"

#include <optional>
#include <string>

struct CCommandRow;

// Anything that handles commands: views, documents, frames, tools, the application. Command.h
// explains what a command is and how to add one.
//
// Menus, toolbars, keys, typed letters and posted commands all go through SendCommand. It asks first
// whether the command is enabled, so a disabled one does nothing, whichever way it comes in. Nor
// does any command run inside a drag or an open edit: see CWinApp::IsBusy.

// A command by its name, or by the number that a menu item or a posted message holds for it.
class CCommandId
{
public:
    CCommandId(unsigned number) : m_number(number) {}
    CCommandId(const char* name); // throws std::logic_error when no command is called so
    operator unsigned() const { return m_number; }

private:
    unsigned m_number;
};

// What a command looks like at this moment. Menu items, buttons and panes show it.
struct CCmdUI
{
    bool enabled = false;
    std::optional<int> check;        // 0 off, 1 on, 2 undecided; absent: it cannot be on
    std::optional<std::string> text; // absent: the usual one
};

// A command on its way from target to target.
struct CCommand
{
    enum Task {
        Run,
        Update, // fill in *ui
        Find    // only ask whether someone would run it
    };

    unsigned id;
    Task task = Run;
    CCmdUI* ui = nullptr;
};

class CCmdTarget : public CObject
{
public:
    // Runs the command unless it is disabled. True when it ran.
    bool SendCommand(CCommandId id);
    CCmdUI QueryCommand(CCommandId id);

    // Offers the command to this target and to those it forwards to; returns true if one handled
    // it. Classes that forward commands override it.
    virtual bool OnCmdMsg(const CCommand& command);

    // Returns the command that is running, for the help of its dialog; or null.
    static const CCommandRow* GetRunningCommand() { return s_running; }

private:
    static const CCommandRow* s_running;
};

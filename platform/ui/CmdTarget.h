#pragma once
#include "platform/core/Object.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

// Whatever answers commands: views, documents, frames, tools, the application. Each class lists
// what it answers in a table; the first row that fits holds, a derived class's rows before its
// base's.
//
//     class CBVDoc : public CDocument { COMMAND_TARGET ... };                 in the header
//
//     COMMAND_TABLE(CBVDoc, CDocument) = {                                    in the source
//         { 57604, &CBVDoc::OnFileSaveAs },
//         { 57603, &CBVDoc::OnFileSave, &CBVDoc::OnUpdateFileSave },
//         { { 42200, 42299 }, &CBVDoc::OnPaletteButton },   // a range: the handler gets the id
//         { 210, nullptr, &CBVDoc::OnUpdatePagePane },      // only an update handler
//     };
//
// Menus, toolbars, keys and posted commands all go through SendCommand, which runs the update
// handler first: a disabled command does nothing, whichever way it comes in.

class CCmdTarget;

// What an update handler says about its command. Menu items, toolbar buttons and panes then show
// it.
class CCmdUI
{
public:
    explicit CCmdUI(unsigned id) : id(id) {}

    void Enable(bool on = true) { enabled = on; }
    void SetCheck(int state = 1) { check = state; } // 0 off, 1 on, 2 undecided
    void SetText(std::string t) { text = std::move(t); }

    const unsigned id;
    std::optional<bool> enabled; // absent: enabled when someone handles the command
    std::optional<int> check;
    std::optional<std::string> text;
};

struct CCommandRange
{
    CCommandRange(unsigned id) : first(id), last(id) {}
    CCommandRange(unsigned first, unsigned last) : first(first), last(last) {}
    bool Has(unsigned id) const { return first <= id && id <= last; }

    unsigned first, last;
};

// One row of a command table.
class CCommandEntry
{
public:
    template <class Run>
    CCommandEntry(CCommandRange ids, Run run) : ids(ids), run(Runner(run))
    {
    }
    template <class Run, class Update>
    CCommandEntry(CCommandRange ids, Run run, Update update)
        : ids(ids), run(Runner(run)), update(Updater(update))
    {
    }

    CCommandRange ids;
    std::function<void(CCmdTarget&, unsigned)> run;
    std::function<void(CCmdTarget&, CCmdUI&)> update;

private:
    static std::nullptr_t Runner(std::nullptr_t) { return nullptr; }
    template <class T>
    static auto Runner(void (T::*run)())
    {
        return [run](CCmdTarget& target, unsigned) { (static_cast<T&>(target).*run)(); };
    }
    template <class T>
    static auto Runner(void (T::*run)(unsigned))
    {
        return [run](CCmdTarget& target, unsigned id) { (static_cast<T&>(target).*run)(id); };
    }
    template <class T>
    static auto Updater(void (T::*update)(CCmdUI&))
    {
        return [update](CCmdTarget& target, CCmdUI& ui) { (static_cast<T&>(target).*update)(ui); };
    }
    // A rule that many tables share, such as "not while playing".
    static auto Updater(void (*update)(CCmdUI&))
    {
        return [update](CCmdTarget&, CCmdUI& ui) { update(ui); };
    }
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
    // Runs the command unless its update handler disables it. True when a handler ran.
    bool SendCommand(unsigned id);
    // What the command looks like now: enabled (always filled in), check mark, text.
    CCmdUI QueryCommand(unsigned id);

    // Offers the command to this target and to those behind it; true when one took it. Classes that
    // have others behind them override it.
    virtual bool OnCmdMsg(const CCommand& command);

protected:
    // The row that runs the command, or the one that updates it.
    virtual const CCommandEntry* FindCommand(unsigned id, bool update) const;
    static const CCommandEntry* FindIn(const std::vector<CCommandEntry>& table, unsigned id,
                                       bool update);
};

#define COMMAND_TARGET                                                                             \
private:                                                                                           \
    static const std::vector<CCommandEntry> s_commands;                                            \
                                                                                                   \
protected:                                                                                         \
    const CCommandEntry* FindCommand(unsigned id, bool update) const override;

#define COMMAND_TABLE(name, parent)                                                                \
    const CCommandEntry* name::FindCommand(unsigned id, bool update) const                         \
    {                                                                                              \
        const CCommandEntry* own = FindIn(s_commands, id, update);                                 \
        return own ? own : parent::FindCommand(id, update);                                        \
    }                                                                                              \
    const std::vector<CCommandEntry> name::s_commands

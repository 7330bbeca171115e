#pragma once
#include "platform/ui/CmdTarget.h"

#include <functional>
#include <initializer_list>
#include <vector>

// A command is one row, in the source file of its subject:
//
//     static const CCommands commands = {
//         { .name = "PageView",
//           .text = "&Page view",
//           .letters = "qpv",
//           .status = "Show the sheets as they are printed",
//           .run = [](CBVView& view) { view.SetPageView(true); },
//           .checked = [](CBVView& view) { return view.IsPageView(); } },
//     };
//
// That is all: res/ui/menus.txt places the command in a menu, by name. No header declares it. The
// menu of a tool lists its commands itself: see tools/frame/Tool.h.
//
// The parameter of a handler says what it needs: a window, a document or the application, which is
// searched for from the active view outwards; or nothing; or an edit of the song (see
// view/ScoreEdit.h). A second row with the same name adds a handler for another class or, if it has
// only `keys`, another shortcut.
//
// Handlers that take a score view, an edit or a tool are disabled while music plays, unless they
// take CAlsoWhilePlaying (view/BVView.h).

struct CCommandRow;

// How a command's handler gets its argument. Specialise this for arguments that are created for one
// run of a command.
template <class T>
struct CCommandArgument
{
    // Whether the target can supply the argument, and whether the command is enabled now.
    static bool Fits(CCmdTarget& target) { return dynamic_cast<T*>(&target); }
    static bool IsEnabled(CCmdTarget&) { return true; }
    template <class Work>
    static auto With(CCmdTarget& target, const CCommandRow&, const Work& work)
    {
        return work(dynamic_cast<T&>(target));
    }
};

// A handler in a row, whatever it takes: (), (T&) or (T&, unsigned place) for rows with a count. It
// can be a function, a lambda or a member function.
template <class Result>
class CCommandHandler
{
public:
    CCommandHandler() = default;
    template <class Work>
    CCommandHandler(Work work)
    {
        Take(AsFunction(work));
    }

    bool Fits(CCmdTarget& target) const { return call && fits(target); }

    std::function<bool(CCmdTarget&)> fits, isEnabled;
    std::function<Result(CCmdTarget&, const CCommandRow&, unsigned place)> call;

private:
    template <class Work>
    static auto AsFunction(Work work)
    {
        return std::function(work);
    }
    template <class T, class R, class... More>
    static auto AsFunction(R (T::*work)(More...))
    {
        return std::function<R(T&, More...)>(work);
    }
    template <class T, class R, class... More>
    static auto AsFunction(R (T::*work)(More...) const)
    {
        return std::function<R(T&, More...)>(work);
    }

    template <class R>
    void Take(std::function<R()> work)
    {
        fits = isEnabled = [](CCmdTarget&) { return true; };
        call = [work](CCmdTarget&, const CCommandRow&, unsigned) -> Result {
            return Result(work());
        };
    }
    template <class R, class T, class... Place>
    void Take(std::function<R(T&, Place...)> work)
    {
        using Argument = CCommandArgument<std::remove_const_t<T>>;
        fits = Argument::Fits;
        isEnabled = Argument::IsEnabled;
        call = [work](CCmdTarget& target, const CCommandRow& row, unsigned place) -> Result {
            return Result(Argument::With(target, row, [&](T& argument) {
                if constexpr (sizeof...(Place))
                    return work(argument, place);
                else
                    return work(argument);
            }));
        };
    }
};

struct CCommandRow
{
    const char* name;
    // For a series of commands with consecutive ids, such as the recent files.
    unsigned count = 1;

    // ---- How it is reached and what is said about it --------------------------------------------
    const char* text = ""; // in menus and buttons; dots at the end when a dialog follows
    const char* keys = ""; // "Ctrl+S", works in the whole main window; "z+Up": while z is held down
    const char* letters = ""; // typed one after the other: "qpv"; or several: "qrm qdm"
    const char* gesture = ""; // shown in menus instead of keys and letters: "z + Down Arrow"
    const char* picture = "";
    const char* status = ""; // in the status bar while the mouse is on it
    const char* tip = "";    // beside a button; without one, the text
    const char* edit = "";   // in the undo list; without one, the text

    // ---- What it does, and when -----------------------------------------------------------------
    // Runs without first finishing the pending work that CWinApp::BeforeInput finishes. Undo does
    // so.
    bool interrupts = false;
    // What is being typed on the page stays open.
    bool whileTyping = false;
    CCommandHandler<void> run = {};
    CCommandHandler<bool> enabled = {};      // if empty: enabled wherever `run` fits
    CCommandHandler<int> checked = {};       // 0 off, 1 on, 2 undecided
    CCommandHandler<std::string> label = {}; // a text that changes; empty hides the item

    // Stands for the name while the program runs. Ids are assigned automatically: do not set one.
    unsigned id = 0;

    // Returns the item's text in a menu, with its shortcut: "&Page view\tqpv".
    std::string GetMenuText(const std::string& text) const;
    std::vector<std::string> GetLetters() const; // each way of typing it
    std::string GetTitle() const;                // the text without "&" and dots
};

class CCommands
{
public:
    CCommands(std::initializer_list<CCommandRow> rows);
};

// Matches the letters typed so far against the commands for which `counts` returns true. They spell
// a `command`, or they begin the letters of one (`goOn`).
class CTypedLetters
{
public:
    CTypedLetters(const std::string& typed, const std::function<bool(const CCommandRow&)>& counts);

    const CCommandRow* command = nullptr;
    bool goOn = false;
};

// Returns the row that has the command's texts; null if there is none.
const CCommandRow* FindCommand(unsigned id);
const CCommandRow* FindCommand(const std::string& name);
// Returns all rows of that command, in no special order.
const std::vector<const CCommandRow*>& GetCommandRows(unsigned id);
const std::vector<const CCommandRow*>& GetCommandRows();

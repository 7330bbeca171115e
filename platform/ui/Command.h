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
// That is all: res/ui/menus.txt has its place in a menu, by name, and everything else is found here.
// No header knows of it. A menu of one tool names its commands itself: see tools/frame/Tool.h.
//
// A handler asks for what it needs by what it takes: a window, document or application, which is
// looked for from the active view outwards; or nothing; or an edit of the song, see
// view/ScoreEdit.h. A second row with the same name adds another class that answers the command, or
// with nothing but keys, others that lead there.

struct CCommandRow;

// How a command's handler gets what it asks for. Specialise it for things that are made for the run
// of a command.
template <class T>
struct CCommandArgument
{
    // Whether the target can give it, and whether the command makes sense now.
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
    unsigned count = 1; // of alike commands with numbers one after the other, as recent files

    // ---- How it is reached and what is said about it --------------------------------------------
    const char* text = ""; // in menus and buttons; dots at the end when a dialog follows
    const char* keys = ""; // "Ctrl+S", works in the whole main window; "z+Up": while z is held down
    const char* letters = ""; // typed one after the other: "qpv"; or several: "qrm qdm"
    const char* gesture = ""; // shown in menus instead of those: "z + Down Arrow"
    const char* picture = "";
    const char* status = ""; // in the status bar while the mouse is on it
    const char* tip = "";    // beside a button; without one, the text
    const char* edit = "";   // in the undo list; without one, the text

    // ---- What it does, and when -----------------------------------------------------------------
    bool interrupts = false; // what CWinApp::BeforeInput would finish may stay half done
    CCommandHandler<void> run = {};
    CCommandHandler<bool> enabled = {};      // without one, when somebody runs it
    CCommandHandler<int> checked = {};       // 0 off, 1 on, 2 undecided
    CCommandHandler<std::string> label = {}; // a text that changes; empty hides the item

    // Stands for the name while the program runs. The catalogue deals these out: a row cannot choose one.
    unsigned id = 0;

    // The item's text in a menu, with how else it is reached: "&Page view\tqpv".
    std::string GetMenuText(const std::string& text) const;
    std::vector<std::string> GetLetters() const; // each way of typing it
    std::string GetTitle() const;                // the text without its marks
};

class CCommands
{
public:
    CCommands(std::initializer_list<CCommandRow> rows);
};

// What the letters typed so far mean to the commands that count: one of them, or the beginning of
// one's letters.
class CTypedLetters
{
public:
    CTypedLetters(const std::string& typed, const std::function<bool(const CCommandRow&)>& counts);

    const CCommandRow* command = nullptr;
    bool goOn = false;
};

// The row with the command's texts; null when there is none.
const CCommandRow* FindCommand(unsigned id);
const CCommandRow* FindCommand(const std::string& name);
// All that answer it, in no special order.
const std::vector<const CCommandRow*>& GetCommandRows(unsigned id);
const std::vector<const CCommandRow*>& GetCommandRows();

#pragma once
#include "engine/notation/NotationPtr.h"
#include "engine/notation/SelectedNotationList.h"
#include "platform/ui/Command.h"
#include "tools/frame/Palette.h"
#include "view/BVView.h"
#include "view/Program.h"

#include <functional>
#include <memory>
#include <optional>

class CMainWindow;
class CToolMgr;
struct CPlace;

namespace NE {
class CChord;
class CNoteHead;
class CStaff;
}

// A tool edits one kind of sign: accents, slurs, barlines. AccentTool.cpp is a whole one to start
// from. A new tool is one source file that no other includes, with
//
//  1. its commands: rows (Command.h) whose handlers take the tool. They work only while it is the
//     current one, so their letters are free for other tools.
//
//         static const CCommands commands = {
//             { .name = "Staccato",
//               .text = "&Staccato",
//               .letters = ".",                      typed in the score
//               .picture = "#163",                   see CommandPicture.h
//               .tip = "staccato (dot . )",
//               .run = [](CAccentTool& tool) { tool.Choose(Staccato); },
//               .checked = [](CAccentTool& tool) { return tool.GetState(Staccato); } }, ...
//
//  2. its palette: the names of the commands that it shows, "-" between groups. Palette.h has its name,
//     and the table of ways in PaletteMgr.cpp the letter that leads there. A new palette gets three
//     rows in that file: its way, the command that goes it, and its name in the palette above.
//
//         static const CPalette palette(Palette::Accents, { "NoteValues", "-", "Staccato", "Tenuto" });
//
//  3. its class, with what a CToolDescription tells about it, and what a click does. The list
//     in ToolMgr.cpp gives the tool its place among the others:
//
//         class CAccentTool : public CTool
//         {
//             CAccentTool() : CTool({ .name = "&Accent", ... }) {}
//             bool Add(const CPlace& place) override;
//         };
//         static const CToolEntry entry([] { return std::make_unique<CAccentTool>(); });
//
// The rest comes from here: which tool is current, selecting by click, Shift and rubber band,
// typed letters, the menu beside "Region", the palette with what is on, Delete and its undo.
// Everything that changes the song goes through Edit, which tells the user when the song refuses.

struct CToolDescription
{
    const char* name;    // "&Accent": title of its menu, and in "Delete Accent"
    const char* command; // which chooses the tool: a name of the table in PaletteMgr.cpp
    Palette palette = Palette::None;
    // The objects that it edits. A click selects them, and their selection makes the tool current.
    std::vector<const CRuntimeClass*> picks = {};
    // Names of commands, "-" between groups; ">&Voice" begins a menu of its own, "<" ends it.
    std::vector<const char*> menu = {};
    const char* menuTitle = nullptr;    // where it is shorter than the name
    const char* deleteText = "&Delete"; // of "DeleteSelection" in that menu
};

class CTool : public CCmdTarget
{
public:
    explicit CTool(CToolDescription description) : m_description(std::move(description)) {}

    const CToolDescription& GetDescription() const { return m_description; }
    std::string GetName() const; // without "&"

    // ---- Where the tool is ----------------------------------------------------------------------
    CMainWindow& GetFrame() const;
    CToolMgr& GetToolMgr() const;
    virtual CBVView* GetView() const;                // the active score view; null without one
    NE::CSelectedNotationList& GetSelection() const; // only with a view
    bool IsAddMode() const;

    // ---- What happens ---------------------------------------------------------------------------
    // A click in add mode. False: there is nothing here that it could be added to.
    virtual bool Add(const CPlace& place) { return false; }
    // The same for tools that add where no staff is near. By default Add, where the music is.
    virtual bool AddAtPoint(CBVView& view, CPoint point);
    // Whether it adds anything at all. The palette of a tool that does not leads to select mode.
    virtual bool CanAdd() const { return true; }
    // A click on a text that is selected already, and a double click. False: it only selects.
    virtual bool OnClickSelected(NE::CNotation& object, QPoint inWindow) { return false; }
    // A click has selected something there.
    virtual void OnSelectClick(QPoint inWindow) {}
    // Whether the press that selects an object may pull it on at once, where others draw a rubber band.
    virtual bool MovesOnSelectClick() const { return false; }
    // The user has selected something else, and this is now the current tool.
    virtual void OnSelectionChanged() {}
    // Deletes what is selected, the user's way. Override it where that is more than one object each.
    virtual void DeleteSelection();
    // Shift + Enter and a double click: shows the tool's menu at the selected object.
    virtual void EditSelection();
    // Keys without a character, as arrows. Single letters and combinations belong into the rows.
    virtual bool OnKeyDown(const CKeyMessage& message) { return false; }
    // Whether the letters of the command count now: they may mean one thing in one palette and another
    // in the next.
    virtual bool TakesLettersOf(const CCommandRow& command) const { return true; }
    // Under the mouse in add mode: what a click would do. Draws over the page, which stays as it is.
    virtual bool HasFeedback() const { return false; }
    virtual void DrawFeedback(NE::CNotateDC& dc, const CPlace& place) {}

    // ---- When it is current ---------------------------------------------------------------------
    // What a click selects, when that depends on what the user chose before: see
    // CToolMgr::selectionMode.
    virtual std::vector<const CRuntimeClass*> GetSelectableClasses() const;
    // Whether it edits the selection: by default when one of its picks is there.
    virtual bool FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const;
    // Whether the tool that was chosen last stays current in select mode while nothing is selected.
    virtual bool WantsActivationWithoutSelection() const { return false; }
    // While something is typed the tool stays current, whatever is selected.
    virtual bool IsTyping() const { return false; }
    // Puts it into the song; before anybody else works with that.
    virtual void FinishTyping() {}
    // Of lyrics with several, which verse is worked on, from 0; -1: none in particular.
    virtual int GetEditedVerse() const { return -1; }
    // The page belongs to it until another palette is chosen: one sees the handles of systems, staves
    // and barlines, and selects nothing but them and its own objects.
    virtual bool IsPageLayoutTool() const { return false; }
    virtual Palette GetPaletteId() const { return m_description.palette; }
    // A command of the palette table chose the tool. False: it refuses.
    // `key` is what was typed for it, as '{' or '['; 0 when a button led there.
    virtual bool OnChosen(const std::string& command, char key) { return true; }
    virtual void Activate() {}
    virtual void Deactivate() {}

protected:
    // One edit in the active view. False when the song refused it; the user then knows why. Small steps
    // that follow each other, as with an arrow key, are undone together when they name the same subject:
    // the address of what is moved.
    bool Edit(const std::string& name, const std::function<void(CUndoManager*)>& work,
              std::uintptr_t subject = 0) const;
    // For tools of what belongs to notes: while only notes are selected, their keys work too.
    bool OfferKeyToNotes(const CKeyMessage& message) const;
    // For signs that hold as far as the next one: when a later one went first, what follows it would hold
    // as far as the earlier one, and go along.
    void DeleteFromFirstToLast() const;
    // Deletes the objects in this order and tidies up, in one edit. Nothing is selected afterwards.
    void DeleteIn(const std::string& name, const std::vector<NE::CNotationPtr>& objects,
                  const std::function<void(CUndoManager*)>& tidyUp) const;

    // Shows these as selected from now on.
    void Select(const std::vector<NE::CNotation*>& objects) const;
    // In Add, for what has a length: while the button stays down, the mouse moves that handle of the
    // new object. Undo takes back both at once.
    void BeginHandleDrag(NE::CNotation& object, int handle) const
    {
        GetView()->BeginHandleDrag(object, handle);
    }

private:
    void Delete(const std::vector<NE::CNotationPtr>& objects) const;

    const CToolDescription m_description;
};

// A place in the score that the user points at.
struct CPlace
{
    static std::optional<CPlace> At(CBVView& view, CPoint point); // logical units of the page

    // The notes or the rest there; of two voices the nearer. Null when there is neither.
    NE::CChord* FindChord() const;
    NE::CNoteHead* FindNoteHead() const; // under the point, or hardly beside it
    int GetHeight() const;               // of the point, below the staff's top line
    int GetOffset() const;               // to the right of the location

    CBVView& view;
    CPoint point;
    NE::CTrack& track;
    NE::CStaff& staff;
    NE::CLocation location;
    int step; // half staff spaces below the top line
};

// Makes a tool known. The tool manager makes it when the program starts.
class CToolEntry
{
public:
    explicit CToolEntry(std::function<std::unique_ptr<CTool>()> make);
};

// How many of the things that count are so: 0 none, 1 all, 2 some. For `checked`.
template <class Things, class IsSo>
int CheckStateOf(const Things& things, IsSo isSo)
{
    bool some = false, all = true;
    for (const auto& thing : things) {
        const bool is = isSo(thing);
        some |= is;
        all &= is;
        if (some && !all)
            break;
    }
    return !some ? 0 : all ? 1 : 2;
}

// Makes rows for one thing out of several: its place in the tool, then the texts as a row has them.
//
//     const auto AddWay = ToolChoices<CSlurTool, Way>(&CSlurTool::ChooseWay, &CSlurTool::IsWay);
template <class Tool, class Kind, class Choose, class GetState>
auto ToolChoices(Choose choose, GetState getState, CCommandHandler<bool> enabled = {})
{
    return [=](Kind kind, const char* name, const char* text, const char* letters,
               const char* picture, const char* tip = "") {
        return CCommandRow{
            .name = name,
            .text = text,
            .letters = letters,
            .picture = picture,
            .tip = tip,
            .run = [=](Tool& tool) { std::invoke(choose, tool, kind); },
            .enabled = enabled,
            .checked = [=](Tool& tool) { return int(std::invoke(getState, tool, kind)); }
        };
    };
}

// The same for the tool's Choose, which gives the kind to what is selected, or in add mode to what comes
// next, and GetState, which says whether it is so.
template <class Tool, class Kind>
CCommandRow ToolChoice(Kind kind, const char* name, const char* text, const char* letters,
                       const char* picture, const char* tip = "")
{
    return ToolChoices<Tool, Kind>([](Tool& tool, Kind kind) { tool.Choose(kind); },
                                   [](Tool& tool, Kind kind) { return tool.GetState(kind); })(
        kind, name, text, letters, picture, tip);
}

// A handler that takes this in place of its tool also works while music plays.
template <class T>
struct CAlsoWhilePlaying
{
    T& tool;
};

template <class T>
struct CCommandArgument<CAlsoWhilePlaying<T>>
{
    static bool Fits(CCmdTarget& target) { return dynamic_cast<T*>(&target); }
    static bool IsEnabled(CCmdTarget& target) { return dynamic_cast<T&>(target).GetView(); }
    template <class Work>
    static auto With(CCmdTarget& target, const CCommandRow&, const Work& work)
    {
        CAlsoWhilePlaying<T> argument{ dynamic_cast<T&>(target) };
        return work(argument);
    }
};

// Commands of a tool work while music shows and none plays.
template <class T>
requires std::derived_from<T, CTool>
struct CCommandArgument<T>
{
    static bool Fits(CCmdTarget& target) { return dynamic_cast<T*>(&target); }
    static bool IsEnabled(CCmdTarget& target)
    {
        return dynamic_cast<T&>(target).GetView() && NotWhilePlaying();
    }
    template <class Work>
    static auto With(CCmdTarget& target, const CCommandRow&, const Work& work)
    {
        return work(dynamic_cast<T&>(target));
    }
};

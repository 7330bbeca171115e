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
class CNotation;
class CNoteHead;
class CStaff;
}

// A tool edits one kind of sign: accents, slurs, barlines. AccentTool.cpp is a complete example to
// start from. A new tool is one source file, without a header, that has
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
//  2. its palette: the names of the commands that it shows, "-" between groups. The palette's id
//     is in Palette.h. A new palette also needs three rows in PaletteMgr.cpp: one in the table
//     that gives its letter, one for the command that opens it, and a button in its parent palette.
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
// The base class does the rest: which tool is current, selecting by click, Shift and rubber band,
// typed letters, the menu beside "Region", the pressed buttons of the palette, Delete and its undo.
// Everything that changes the song goes through Edit, which tells the user when the song refuses.

struct CToolDescription
{
    const char* name;    // "&Accent": title of its menu, and in "Delete Accent"
    const char* command; // the command that chooses the tool; see the table in PaletteMgr.cpp
    Palette palette = Palette::None;
    // The objects that it edits. A click selects them, and their selection makes the tool current.
    std::vector<const CRuntimeClass*> picks = {};
    // Names of commands, "-" between groups; ">&Voice" begins a submenu, "<" ends it.
    std::vector<const char*> menu = {};
    const char* menuTitle = nullptr;    // if it is shorter than `name`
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
    // Handles a click in add mode. Returns false if nothing can be added at this place.
    virtual bool Add(const CPlace& place) { return false; }
    // Override this to add where no staff is near. By default it finds the place in the music and
    // calls Add.
    virtual bool AddAtPoint(CBVView& view, CPoint point);
    // Whether the tool adds anything at all. If not, choosing its palette switches to select mode.
    virtual bool CanAdd() const { return true; }
    // Handles a click on a text that is already selected, and a double click. Returns false if the
    // click should only select.
    virtual bool OnClickSelected(NE::CNotation& object, QPoint inWindow) { return false; }
    // A click has selected something there.
    virtual void OnSelectClick(QPoint inWindow) {}
    // Whether the mouse press that selects an object can go on to drag it. Otherwise dragging draws
    // a rubber band.
    virtual bool MovesOnSelectClick() const { return false; }
    // The user has selected something else, and this is now the current tool.
    virtual void OnSelectionChanged() {}
    // Deletes the selected objects. Override it where that takes more than deleting each object.
    virtual void DeleteSelection();
    // Shift + Enter and a double click: shows the tool's menu at the selected object.
    virtual void EditSelection();
    // Handles keys without a character, such as arrows. Letters and shortcuts belong in the command
    // rows.
    virtual bool OnKeyDown(const CKeyMessage& message) { return false; }
    // Whether typing the command's letters runs it now. The same letters may mean different
    // commands in different palettes.
    virtual bool TakesLettersOf(const CCommandRow& command) const { return true; }
    // In add mode, a preview under the mouse of what a click would do. It is drawn over the page.
    virtual bool HasFeedback() const { return false; }
    virtual void DrawFeedback(NE::CNotateDC& dc, const CPlace& place) {}

    // ---- When it is current ---------------------------------------------------------------------
    // Returns the classes that a click selects. Override it if they depend on an earlier choice of
    // the user: see CToolMgr::selectionMode.
    virtual std::vector<const CRuntimeClass*> GetSelectableClasses() const;
    // Whether this tool edits the selection: by default, if an object of one of its `picks` is
    // selected.
    virtual bool FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const;
    // Whether the tool that was chosen last stays current in select mode while nothing is selected.
    virtual bool WantsActivationWithoutSelection() const { return false; }
    // While something is typed the tool stays current, whatever is selected.
    virtual bool IsTyping() const { return false; }
    // Puts the typed text into the song. Called before anything else uses the song.
    virtual void FinishTyping() {}
    // The same, but the typing goes on. Returns null if nothing has been typed yet.
    virtual NE::CNotation* StoreTyped() { return nullptr; }
    // Returns the verse of the lyrics that is being edited, from 0; -1 for none in particular.
    virtual int GetEditedVerse() const { return -1; }
    // A page layout tool stays current until another palette is chosen. The handles of systems,
    // staves and barlines are shown, and only they and the tool's own objects can be selected.
    virtual bool IsPageLayoutTool() const { return false; }
    virtual Palette GetPaletteId() const { return m_description.palette; }
    // Called when a command of the palette table has chosen the tool; return false to refuse. `key`
    // is the character that was typed, such as '{' or '[', or 0 if a button was clicked.
    virtual bool OnChosen(const std::string& command, char key) { return true; }
    virtual void Activate() {}
    virtual void Deactivate() {}

protected:
    // Runs one edit in the active view. Returns false if the song refused it; the user has then
    // been told why. Consecutive small steps, as with an arrow key, are undone together if they
    // have the same `subject`: the address of what is moved.
    bool Edit(const std::string& name, const std::function<void(CUndoManager*)>& work,
              std::uintptr_t subject = 0) const;
    // For tools whose signs belong to notes: while only notes are selected, passes the key to the
    // tool for notes.
    bool OfferKeyToNotes(const CKeyMessage& message) const;
    // Deletes the selection in score order. Clefs and keys need this, because each holds until the
    // next one: if a later sign were deleted first, the sign after it could become redundant and
    // vanish as well.
    void DeleteFromFirstToLast() const;
    // Deletes the objects in this order and tidies up, in one edit. Nothing is selected afterwards.
    void DeleteIn(const std::string& name, const std::vector<NE::CNotationPtr>& objects,
                  const std::function<void(CUndoManager*)>& tidyUp) const;

    // Makes these objects the selection.
    void Select(const std::vector<NE::CNotation*>& objects) const;
    // Call in Add for an object that has a length: while the button stays down, the mouse drags
    // that handle of the new object. Adding and dragging are one undo step.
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

    // Returns the chord or rest of this staff and measure that is nearest to the point, or a nearer one of
    // another staff. Null if this staff has neither.
    NE::CChord* FindChord() const;
    int GetHeight() const; // of the point, below the staff's top line
    int GetOffset() const; // to the right of the location

    CBVView& view;
    CPoint point;
    NE::CTrack& track;
    NE::CStaff& staff;
    NE::CLocation location;
    int step;                // half staff spaces below the top line
    NE::CNoteHead* noteHead; // under the point, or very close to it
};

// Registers a tool. The tool manager creates it when the program starts.
class CToolEntry
{
public:
    explicit CToolEntry(std::function<std::unique_ptr<CTool>()> make);
};

// For `checked`: returns for how many of the things `isSo` is true: 0 none, 1 all, 2 some.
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

// Returns a function that makes the command rows for a set of alternatives. That function takes the
// alternative's `kind`, then the texts of the row.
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

// Makes one such row for a tool that has Choose(kind) and GetState(kind). Choose applies the kind
// to the selection, or in add mode to what is added next; GetState gives the check mark.
template <class Tool, class Kind>
CCommandRow ToolChoice(Kind kind, const char* name, const char* text, const char* letters,
                       const char* picture, const char* tip = "")
{
    return ToolChoices<Tool, Kind>([](Tool& tool, Kind kind) { tool.Choose(kind); },
                                   [](Tool& tool, Kind kind) { return tool.GetState(kind); })(
        kind, name, text, letters, picture, tip);
}

// The commands of a tool are enabled while a score is shown and no music is playing.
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

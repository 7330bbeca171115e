#pragma once
#include "platform/ui/Command.h"
#include "view/BVView.h"
#include "view/Program.h"

#include <concepts>
#include <string>
#include <vector>

namespace NE {
class CEngraveNote;
}

// The argument of a command that changes the song. The handler runs inside one edit, named after
// the command in the undo list. If the song refuses the edit, nothing changes and the user is told
// why.
//
//     .run = [](CScoreEdit& edit) { edit.part.SetHorizontalSpacing(edit.undo, 100); }
struct CScoreEdit
{
    CScoreEdit(CBVView& view, CUndoManager* undo)
        : view(view), song(*view.GetSong()), part(*view.GetStaffArrangement()), undo(undo)
    {
    }

    // Returns what the user must do first, as a sentence; empty if the command can run.
    static std::string FindMissing(CBVView&) { return {}; }
    static void ShowMissing(const std::string& text) { ShowRefusal(text); }
    static void ShowPlace(CBVView&) {} // of what it will change, if that is not the whole song

    CBVView& view;
    NE::CSong& song;
    NE::CStaffArrangement& part;
    CUndoManager* const undo;
};

// Returns the selected notes. Tied heads count as one note, and a selected chord gives all its
// notes.
std::vector<NE::CEngraveNote*> GetSelectedNotes(const CBVView& view);

// For commands that work on ranges of staves: those of the region, or else those of the selection.
struct CStretchesEdit : CScoreEdit
{
    struct Stretch
    {
        NE::CTrack* track;
        NE::CLocation from, to; // `to` is exclusive
    };

    CStretchesEdit(CBVView& view, CUndoManager* undo);
    static std::string FindMissing(CBVView& view);
    static void ShowMissing(const std::string& text) { ShowHint(text); }
    static void ShowPlace(CBVView& view);
    static std::vector<Stretch> Collect(CBVView& view);

    std::vector<Stretch> stretches; // those on the same staff never touch
};

// -- How the commands get them ----------------------------------------------------------------

template <class Edit>
requires std::derived_from<Edit, CScoreEdit>
struct CCommandArgument<Edit>
{
    static bool Fits(CCmdTarget& target) { return dynamic_cast<CBVView*>(&target); }
    static bool IsEnabled(CCmdTarget& target)
    {
        return CCommandArgument<CBVView>::IsEnabled(target);
    }
    template <class Work>
    static void With(CCmdTarget& target, const CCommandRow& row, const Work& work)
    {
        auto& view = dynamic_cast<CBVView&>(target);
        if (const std::string missing = Edit::FindMissing(view); !missing.empty())
            return Edit::ShowMissing(missing);
        Edit::ShowPlace(view);
        view.Edit(*row.edit ? row.edit : row.GetTitle(), [&](CUndoManager* undo) {
            Edit edit(view, undo);
            work(edit);
        });
    }
};

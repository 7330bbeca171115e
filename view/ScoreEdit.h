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

// What a command that changes the song is given. It runs inside one edit, which bears the command's
// name in the undo list; when the song refuses the edit, nothing has changed and the user reads why.
//
//     .run = [](CScoreEdit& edit) { edit.part.SetHorizontalSpacing(edit.undo, 100); }
struct CScoreEdit
{
    CScoreEdit(CBVView& view, CUndoManager* undo)
        : view(view), song(*view.GetSong()), part(*view.GetStaffArrangement()), undo(undo)
    {
    }

    // What the user must do first, as a sentence; nothing when all is there.
    static std::string FindMissing(CBVView&) { return {}; }
    static void ShowMissing(const std::string& text) { ShowRefusal(text); }

    CBVView& view;
    NE::CSong& song;
    NE::CStaffArrangement& part;
    CUndoManager* const undo;
};

// The selected notes, each once however it is tied; a chord stands for all of its own.
std::vector<NE::CEngraveNote*> GetSelectedNotes(const CBVView& view);

// For commands that work on stretches of staves: those of the region, or else of what is selected.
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
    static std::vector<Stretch> Collect(CBVView& view);

    std::vector<Stretch> stretches; // of one staff they do not touch
};

// The rule of commands that need music on the screen, and work while it plays.
bool HasScore(const CBVView& view);
// The rule of commands that need music on the screen, and silence.
bool NeedsPages(const CBVView& view);

// -- How the commands get them ----------------------------------------------------------------

template <class Edit>
requires std::derived_from<Edit, CScoreEdit>
struct CCommandArgument<Edit>
{
    static bool Fits(CCmdTarget& target) { return dynamic_cast<CBVView*>(&target); }
    static bool IsEnabled(CCmdTarget& target) { return NeedsPages(dynamic_cast<CBVView&>(target)); }
    template <class Work>
    static void With(CCmdTarget& target, const CCommandRow& row, const Work& work)
    {
        auto& view = dynamic_cast<CBVView&>(target);
        if (const std::string missing = Edit::FindMissing(view); !missing.empty())
            return Edit::ShowMissing(missing);
        view.Edit(*row.edit ? row.edit : row.GetTitle(), [&](CUndoManager* undo) {
            Edit edit(view, undo);
            work(edit);
        });
    }
};

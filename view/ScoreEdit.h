#pragma once
#include "platform/ui/Command.h"
#include "view/BVView.h"

#include <vector>

namespace NE {
class CEngraveNote;
}

// What a command that changes the song is given. It runs inside one edit, which bears the command's
// name in the undo list; when the song refuses the edit, nothing has changed and the user reads why.
//
//     .run = [](CScoreEdit& edit) { edit.part.SetHorizontalSpacing(edit.undo, 100); }
//     .run = [](CNotesEdit& edit) { for (NE::CEngraveNote* note : edit.notes) ... }
struct CScoreEdit
{
    CScoreEdit(CBVView& view, CUndoManager* undo)
        : view(view), song(*view.GetSong()), part(*view.GetStaffArrangement()), undo(undo)
    {
    }

    CBVView& view;
    NE::CSong& song;
    NE::CStaffArrangement& part;
    CUndoManager* const undo;
};

// For commands that work on notes. Without a selected one they say so and do nothing.
struct CNotesEdit : CScoreEdit
{
    CNotesEdit(CBVView& view, CUndoManager* undo);

    std::vector<NE::CEngraveNote*> notes; // the selected ones, each once however it is tied
};

// The rule of commands that need music on the screen, and silence.
bool NeedsPages(const CBVView& view);

// -- How the commands get them ----------------------------------------------------------------

// Says what is missing, and returns false.
bool HasSelectedNotes(const CBVView& view);

template <class Edit>
struct CEditArgument
{
    static bool Fits(CCmdTarget& target) { return dynamic_cast<CBVView*>(&target); }
    static bool IsEnabled(CCmdTarget& target) { return NeedsPages(dynamic_cast<CBVView&>(target)); }
    template <class Work>
    static void With(CCmdTarget& target, const CCommandRow& row, const Work& work)
    {
        auto& view = dynamic_cast<CBVView&>(target);
        if (std::is_same_v<Edit, CNotesEdit> && !HasSelectedNotes(view))
            return;
        view.Edit(*row.edit ? row.edit : row.GetTitle(), [&](CUndoManager* undo) {
            Edit edit(view, undo);
            work(edit);
        });
    }
};
template <>
struct CCommandArgument<CScoreEdit> : CEditArgument<CScoreEdit>
{
};
template <>
struct CCommandArgument<CNotesEdit> : CEditArgument<CNotesEdit>
{
};

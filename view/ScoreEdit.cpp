#include "view/ScoreEdit.h"

#include "app/BVApp.h"
#include "app/MainFrame.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/SelectedNotationList.h"

#include <algorithm>

bool NeedsPages(const CBVView& view) { return view.GetScore() && NotWhilePlaying(); }

// A selected chord stands for all its notes.
static std::vector<NE::CEngraveNote*> SelectedNotes(const CBVView& view)
{
    std::vector<NE::CEngraveNote*> notes;
    const auto add = [&](const NE::CNoteHead& head) {
        NE::CEngraveNote* note = head.GetEngraveNote();
        note = note ? note->GetFirstPieceOfEvent() : nullptr;
        if (note && std::find(notes.begin(), notes.end(), note) == notes.end())
            notes.push_back(note);
    };
    for (NE::CNotation* object : view.GetScore()->GetSelection().Collect<NE::CNotation>()) {
        if (const auto* head = As<NE::CNoteHead>(object))
            add(*head);
        else if (const auto* chord = As<NE::CChord>(object))
            for (auto* head = chord->GetFirstNoteHead(); head; head = head->GetNext())
                add(*head);
    }
    return notes;
}

CNotesEdit::CNotesEdit(CBVView& view, CUndoManager* undo)
    : CScoreEdit(view, undo), notes(SelectedNotes(view))
{
}

bool HasSelectedNotes(const CBVView& view)
{
    if (!SelectedNotes(view).empty())
        return true;
    ShowStatus("Select notes first.");
    return false;
}

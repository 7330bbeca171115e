#pragma once
#include "tools/frame/Tool.h"

#include <functional>
#include <string>
#include <vector>

namespace NE {
class CEngraveNote;
}

// The tools that edit notes: the note tool itself, and those of grace notes and ornaments. Commands whose
// handlers take a CNotesTool work in all of them (NoteTool.cpp, NoteTiming.cpp), and so do the arrow
// keys, which lead from note to note. None of them adds notes.
class CNotesTool : public CTool
{
public:
    using Note = NE::CEngraveNote;
    using CTool::CTool;

    bool Add(const CPlace& place) override;
    bool OnKeyDown(const CKeyMessage& message) override;
    void OnSelectionChanged() override; // lets the notes sound
    void DeleteSelection() override;

    // Returns the selected notes; tied heads count as one note. Cached, since some thirty buttons
    // ask for them.
    const std::vector<Note*>& GetNotes() const;
    // Runs one edit on the selected notes; the user is told if there are none.
    using Work = std::function<void(CUndoManager*, const std::vector<Note*>&)>;
    bool ApplyToSelectedNotes(const std::string& name, const Work& work,
                              std::uintptr_t subject = 0) const;
    template <class Each>
    bool EditEach(const std::string& name, Each each) const
    {
        return ApplyToSelectedNotes(name, [&](CUndoManager* undo, const std::vector<Note*>& notes) {
            for (Note* note : notes)
                each(undo, *note);
        });
    }
    // Small steps, as with an arrow key: those that follow each other on the same notes are undone
    // together.
    bool EditInSteps(const std::string& name, const Work& work);

    void SelectNeighbour(bool forward);
    void SelectInChord(bool up);

private:
    void ExplainThatNothingIsAdded() const;

    struct CKnownNotes
    {
        std::vector<Note*> notes;
        const NE::CSelectedNotationList* selection = nullptr;
        int revision = 0; // of the selection
    };
    mutable CKnownNotes m_known;
    std::string m_stepName;
    std::vector<NE::CNotationPtr> m_stepNotes;
    std::uintptr_t m_steps = 1;
};

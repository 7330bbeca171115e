#pragma once
#include "engine/engrave/marks/EngraveNoteHead.h"

#include <optional>

class CUndoManager;

namespace NE {
class CEngraveNote;

// Saves what the user chose for a note's head, so that it can be given to a note that replaces it.
class HeadChoices
{
public:
    explicit HeadChoices(const CEngraveNote& note);
    void GiveTo(CUndoManager* undo, CEngraveNote& note) const;

private:
    std::optional<CEngraveNoteHead::Spelling> m_spelling;
    std::optional<CEngraveNoteHead::FingerPosition> m_fingers;
    bool m_courtesy;
    int m_shape;
};
}

#pragma once
#include "engine/engrave/marks/EngraveNoteHead.h"

#include <optional>

class CUndoManager;

namespace NE {
class CEngraveNote;

// What the user chose for a note's head, for another note that is written in its place.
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

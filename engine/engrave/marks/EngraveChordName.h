#pragma once
#include "engine/engrave/marks/EngraveTextCell.h"

namespace NE {

// The name of a chord, above the slice where it sounds.
class CEngraveChordName : public CEngraveTextCell
{
    OBJECT_CLASS(CEngraveChordName)

public:
    explicit CEngraveChordName(CUndoManager* undo = nullptr) : CEngraveTextCell(undo) {}
    CEngraveChordName(CUndoManager* undo, CTrackMeasureSlice* slice);

    // Adjusted means that the sharps or flats in the text are final. Otherwise formatting chooses
    // them from the notes around. Names from a file are adjusted.
    bool IsAdjusted() const { return m_adjusted; }
    void SetAdjusted(CUndoManager* undo, bool adjusted);

    bool IsHidden(const CStaffDescription& staff, const CEngravingFilter& filter) const override;
    void CreateNotation(CUndoManager* undo, CScore* score) override;

private:
    bool m_adjusted = true;

    UNDO_STATE(CEngraveChordName, CEngraveTextCell, m_adjusted)
};
}

#pragma once
#include "engine/engrave/marks/EngraveTextCell.h"

namespace NE {

// The name of a note, spelled out as a text at its slice.
class CEngraveSpelling : public CEngraveTextCell
{
    OBJECT_CLASS(CEngraveSpelling)

public:
    explicit CEngraveSpelling(CUndoManager* undo = nullptr) : CEngraveTextCell(undo) {}
    CEngraveSpelling(CUndoManager* undo, CTrackMeasureSlice* slice) : CEngraveTextCell(undo, slice)
    {
    }

    bool IsHidden(const CStaffDescription& staff, const CEngravingFilter& filter) const override;
    void CreateNotation(CUndoManager* undo, CScore* score) override;
};
}

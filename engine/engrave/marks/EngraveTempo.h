#pragma once
#include "engine/engrave/marks/EngraveTextCell.h"

namespace NE {

// A tempo text in the conductor's track. The played tempo is set by a tempo event, not by this
// text.
class CEngraveTempo : public CEngraveTextCell
{
    OBJECT_CLASS(CEngraveTempo)

public:
    explicit CEngraveTempo(CUndoManager* undo = nullptr) : CEngraveTextCell(undo) {}
    CEngraveTempo(CUndoManager* undo, CTrackMeasureSlice* slice) : CEngraveTextCell(undo, slice) {}

    void CreateNotation(CUndoManager* undo, CScore* score) override;
};
}

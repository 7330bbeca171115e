#pragma once
#include "engine/engrave/marks/EngraveTextCell.h"

namespace NE {

// A tempo text in the conductor's track. How fast it plays is a tempo event's matter.
class CEngraveTempo : public CEngraveTextCell
{
    OBJECT_CLASS(CEngraveTempo)

public:
    explicit CEngraveTempo(CUndoManager* undo = nullptr) : CEngraveTextCell(undo) {}
    CEngraveTempo(CUndoManager* undo, CTrackMeasureSlice* slice) : CEngraveTextCell(undo, slice) {}

    void CreateNotation(CUndoManager* undo, CScore* score) override;
};
}

#pragma once
#include "engine/engrave/marks/Engrave.h"

#include <bitset>
#include <optional>

namespace NE {

// The ties at a slice whose direction the user has chosen, by pitch. Engraving chooses it for all
// others.
class CEngraveTie : public CTrackMeasureSliceEngrave
{
    OBJECT_CLASS(CEngraveTie)

public:
    explicit CEngraveTie(CUndoManager* undo = nullptr) : CTrackMeasureSliceEngrave(undo) {}
    CEngraveTie(CUndoManager* undo, CTrackMeasureSlice* slice);

    enum class Direction { Up, Down };
    std::optional<Direction> GetTieDirection(int pitch) const;
    void SetTieDirection(CUndoManager* undo, int pitch, Direction direction);
    void ClearTieDirection(CUndoManager* undo, int pitch, bool deleteWhenEmpty);

    void CreateNotation(CUndoManager* undo, CScore* score) override {} // ties are drawn by notes
    void Serialize(CArchive& archive) override;

private:
    void SerializeEntries(CArchive& archive);

    std::bitset<128> m_up, m_down; // by pitch; none is in both

    UNDO_STATE(CEngraveTie, CTrackMeasureSliceEngrave, m_up, m_down)
};
}

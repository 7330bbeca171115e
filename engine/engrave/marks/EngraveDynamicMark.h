#pragma once
#include "engine/engrave/marks/Engrave.h"

#include <cstdint>

namespace NE {

// A dynamic (p, mf, sfz) at a slice.
class CEngraveDynamicMark : public CTrackMeasureSliceEngrave
{
    OBJECT_CLASS(CEngraveDynamicMark)

public:
    static constexpr int MezzoForte = 6, TypeCount = 20;

    explicit CEngraveDynamicMark(CUndoManager* undo = nullptr) : CTrackMeasureSliceEngrave(undo) {}
    CEngraveDynamicMark(CUndoManager* undo, CTrackMeasureSlice* slice);

    int GetType() const { return m_type; } // from 1 on, as CNotateDC::DrawDynamicMark counts them
    void SetType(CUndoManager* undo, int type);
    // 0, 2, 4 and 5 stand below the notes, in growing distance; all others above.
    int GetPlacement() const { return m_placement; }
    void SetPlacement(CUndoManager* undo, int placement);
    int GetXOffset() const { return m_xOffset; }
    int GetYOffset() const { return m_yOffset; }
    void SetOffsets(CUndoManager* undo, int x, int y);

    void CreateNotation(CUndoManager* undo, CScore* score) override;
    void Serialize(CArchive& archive) override;

private:
    std::int16_t m_type = MezzoForte;
    std::uint16_t m_placement = 4;
    std::int16_t m_xOffset = 0;
    std::int16_t m_yOffset = 0;

    UNDO_STATE(CEngraveDynamicMark, CTrackMeasureSliceEngrave, m_type, m_placement, m_xOffset,
               m_yOffset)
};
}

#pragma once
#include "engine/engrave/marks/Engrave.h"

#include <cstdint>

namespace NE {

// Shows the fingers of a slice's notes. The fingers themselves are the notes' (CEngraveNoteHead);
// this keeps where they stand.
class CEngraveFingering : public CTrackMeasureSliceEngrave
{
    OBJECT_CLASS(CEngraveFingering)

public:
    explicit CEngraveFingering(CUndoManager* undo = nullptr) : CTrackMeasureSliceEngrave(undo) {}
    CEngraveFingering(CUndoManager* undo, CTrackMeasureSlice* slice);

    int GetPlacement() const { return m_placement; }
    void SetPlacement(CUndoManager* undo, int placement); // No command uses this.

    bool IsHidden(const CStaffDescription& staff, const CEngravingFilter& filter) const override;
    void CreateNotation(CUndoManager* undo, CScore* score) override;
    void Serialize(CArchive& archive) override;

private:
    std::uint8_t m_placement = 0;

    UNDO_STATE(CEngraveFingering, CTrackMeasureSliceEngrave, m_placement)
};
}

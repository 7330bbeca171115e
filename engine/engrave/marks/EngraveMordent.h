#pragma once
#include "engine/engrave/marks/EngraveOrnament.h"

namespace NE {

// A note that goes to its upper or lower neighbour and back.
class CEngraveMordent : public CEngraveOrnament
{
    OBJECT_CLASS(CEngraveMordent)

public:
    explicit CEngraveMordent(CUndoManager* undo = nullptr) : CEngraveOrnament(undo) {}
    CEngraveMordent(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& start,
                    const CLocation& end, int type);

    int GetOrnamentType() const override { return m_type; }
    void SetOrnamentType(CUndoManager* undo, int type) override;
    int GetPrincipalPitch() const override;
    std::optional<AccidentalOptions> GetAccidentalOptions() const override;
    void SetAccidentals(CUndoManager* undo, int upper, int lower, bool apply) override;

    void Serialize(CArchive& archive) override;

private:
    std::uint16_t m_type = MordentUp;
    std::uint16_t m_accidental = 16; // of the neighbour

    UNDO_STATE(CEngraveMordent, CEngraveOrnament, m_type, m_accidental)
};
}

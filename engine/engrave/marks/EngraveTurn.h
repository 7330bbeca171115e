#pragma once
#include "engine/engrave/marks/EngraveOrnament.h"

namespace NE {

// A turn around a note: upper neighbour, note, lower neighbour, note. At the note it opens with the
// upper neighbour; after the note, the note itself comes first.
class CEngraveTurn : public CEngraveOrnament
{
    OBJECT_CLASS(CEngraveTurn)

public:
    explicit CEngraveTurn(CUndoManager* undo = nullptr) : CEngraveOrnament(undo) {}
    CEngraveTurn(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& start,
                 const CLocation& end, int type);

    int GetOrnamentType() const override { return m_type; }
    void SetOrnamentType(CUndoManager* undo, int type) override;
    bool PrincipalIsFirst() const override { return m_type == TurnAfterNote; }
    CEngraveNote* GetPrincipalNote() const override
    {
        return FindSpanNote(m_type != TurnAfterNote);
    }
    int GetPrincipalPitch() const override;
    bool AcceptsPitch(int pitch) const override;
    std::optional<AccidentalOptions> GetAccidentalOptions() const override;
    void SetAccidentals(CUndoManager* undo, int upper, int lower, bool apply) override;

    void Serialize(CArchive& archive) override;

private:
    bool DeletePerformanceNote(CUndoManager* undo, CEngraveNote& note,
                               const CEngraveNote* principal) override;

    std::uint16_t m_type = TurnAtNote;
    std::uint16_t m_upperAccidental = 16;
    std::uint16_t m_lowerAccidental = 16;

    UNDO_STATE(CEngraveTurn, CEngraveOrnament, m_type, m_upperAccidental, m_lowerAccidental)
};
}

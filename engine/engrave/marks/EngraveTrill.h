#pragma once
#include "engine/engrave/marks/EngraveOrnament.h"

namespace NE {

// A note that alternates with its upper neighbour; the sign may have a wavy line.
class CEngraveTrill : public CEngraveOrnament
{
    OBJECT_CLASS(CEngraveTrill)

public:
    explicit CEngraveTrill(CUndoManager* undo = nullptr) : CEngraveOrnament(undo) {}
    CEngraveTrill(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& start,
                  const CLocation& end, bool wavyLine = false);

    int GetOrnamentType() const override { return m_wavyLine ? TrillWithWavyLine : Trill; }
    void SetWavyLine(CUndoManager* undo, bool on);
    bool SplitAt(CUndoManager* undo, const CLocation& location) override;
    int GetPrincipalPitch() const override;
    std::optional<AccidentalOptions> GetAccidentalOptions() const override;
    void SetAccidentals(CUndoManager* undo, int upper, int lower, bool apply) override;

    void Serialize(CArchive& archive) override;

private:
    std::uint16_t m_accidental = 16; // of the upper neighbour
    bool m_wavyLine = false;

    UNDO_STATE(CEngraveTrill, CEngraveOrnament, m_accidental, m_wavyLine)
};
}

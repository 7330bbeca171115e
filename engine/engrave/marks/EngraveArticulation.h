#pragma once
#include "engine/engrave/marks/Engrave.h"

#include <cstdint>

namespace NE {
class CTrackMeasureSliceVoice;

// One or two articulation signs on the chord of a voice: staccato, accent and their like.
class CEngraveArticulation : public CEngrave
{
    OBJECT_CLASS(CEngraveArticulation)

public:
    // Songs have these numbers. A new kind stands before KindCount; older programs leave it out.
    enum Kind {
        Staccato,
        LightAccent,
        Tenuto,
        MediumAccent,
        StrongAccent,
        Harmonic,
        SnapPizzicato,
        DownBow,
        UpBow,
        Fermata,
        SquareFermata,
        KindCount,
        None = 99
    };
    static constexpr bool IsKnown(int kind) { return kind >= 0 && kind < KindCount; }
    static constexpr bool IsFermata(int kind) { return kind == Fermata || kind == SquareFermata; }

    explicit CEngraveArticulation(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    CEngraveArticulation(CUndoManager* undo, CTrackMeasureSliceVoice* voice);
    CEngraveArticulation(CUndoManager* undo, const CEngraveArticulation& source,
                         CTrackMeasureSliceVoice* voice);

    // Of two kinds, the first is the larger code. None when there is no such sign.
    int GetFirstKind() const { return m_firstKind; }
    int GetSecondKind() const { return m_secondKind; }
    bool HasKind(int kind) const { return kind == m_firstKind || kind == m_secondKind; }
    void SetKind(CUndoManager* undo, int kind, int placement); // replaces both kinds
    void AddKind(CUndoManager* undo, int kind, int placement); // a third kind replaces the second
    void RemoveKind(CUndoManager* undo, int kind);
    // These two record nothing for undo; the caller must have done so. No command uses them.
    void SetFirstKind(int kind);
    void SetSecondKind(int kind);

    int GetPlacement() const { return m_placement; }
    void SetPlacement(CUndoManager* undo, int placement);
    int GetXOffset() const { return m_xOffset; }
    int GetYOffset() const { return m_yOffset; }
    void SetOffsets(CUndoManager* undo, int x, int y); // No command uses this.

    void Serialize(CArchive& archive) override;

private:
    std::uint16_t m_firstKind = None;
    std::uint16_t m_secondKind = None;
    std::uint16_t m_placement = 1;
    std::int16_t m_xOffset = 0;
    std::int16_t m_yOffset = 0;

    UNDO_STATE(CEngraveArticulation, CEngrave, m_firstKind, m_secondKind, m_placement, m_xOffset,
               m_yOffset)
};
}

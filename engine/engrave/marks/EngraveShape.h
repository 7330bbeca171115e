#pragma once
#include "engine/engrave/marks/EngraveSpanningObject.h"

namespace NE {

// A straight, dotted, dashed or wavy line, such as a glissando.
class CEngraveShape : public CEngraveSpanningObject
{
    OBJECT_CLASS(CEngraveShape)

public:
    explicit CEngraveShape(CUndoManager* undo = nullptr) : CEngraveSpanningObject(undo) {}
    CEngraveShape(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start, int startOffset);

    enum Kind : std::uint8_t { Solid, Dotted, Dashed, Wavy, Glissando = 5, Portamento = 6 };
    int GetShapeKind() const { return m_kind; }
    void SetShapeKind(CUndoManager* undo, int kind);
    // 0: at its own height; else the staff layer whose height it takes.
    int GetVerticalAnchor() const { return m_verticalAnchor; }
    void SetVerticalAnchor(CUndoManager* undo, int layer);

    void CreateNotation(CSystem& system) override;
    void Serialize(CArchive& archive) override;

private:
    std::uint8_t m_kind = Solid;
    std::uint8_t m_verticalAnchor = 0;

    UNDO_STATE(CEngraveShape, CEngraveSpanningObject, m_kind, m_verticalAnchor)
};
}

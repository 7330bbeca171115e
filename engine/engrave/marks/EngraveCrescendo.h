#pragma once
#include "engine/engrave/marks/EngraveSpanningObject.h"

namespace NE {

// A hairpin.
class CEngraveCrescendo : public CEngraveSpanningObject
{
    OBJECT_CLASS(CEngraveCrescendo)

public:
    explicit CEngraveCrescendo(CUndoManager* undo = nullptr) : CEngraveSpanningObject(undo) {}
    CEngraveCrescendo(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                      int startOffset);

    enum Kind : std::uint8_t { Crescendo, Diminuendo };
    int GetKind() const { return m_kind; }
    void SetKind(CUndoManager* undo, int kind);
    int GetOpenWidth() const { return m_openWidth; }
    void SetOpenWidth(CUndoManager* undo, int width);
    // Reversed, a crescendo is a diminuendo.
    bool NormalizeDirection(CUndoManager* undo) override;

    void CreateNotation(CSystem& system) override;
    void Serialize(CArchive& archive) override;

private:
    std::uint8_t m_kind = Crescendo;
    std::int16_t m_openWidth = 128;

    UNDO_STATE(CEngraveCrescendo, CEngraveSpanningObject, m_kind, m_openWidth)
};
}

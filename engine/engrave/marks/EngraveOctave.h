#pragma once
#include "engine/engrave/marks/EngraveSpanningObject.h"

namespace NE {

// An octave line: the notes under it sound higher or lower than they are written.
class CEngraveOctave : public CEngraveSpanningObject
{
    OBJECT_CLASS(CEngraveOctave)

public:
    explicit CEngraveOctave(CUndoManager* undo = nullptr) : CEngraveSpanningObject(undo) {}
    CEngraveOctave(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                   int startOffset);

    enum Kind : std::uint16_t { Up8, Down8, Up15 };
    int GetOctaveKind() const { return m_kind; }
    void SetOctaveKind(CUndoManager* undo, int kind);
    // Semitones from the sounding to the written pitch.
    int GetWrittenPitchShift() const;

    void CreateNotation(CSystem& system) override;
    void Serialize(CArchive& archive) override;

private:
    std::uint16_t m_kind = Up8;

    UNDO_STATE(CEngraveOctave, CEngraveSpanningObject, m_kind)
};
}

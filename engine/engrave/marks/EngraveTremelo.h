#pragma once
#include "engine/engrave/marks/EngraveOrnament.h"

namespace NE {

// A tremolo on one note or chord, or between two chords. (The class is spelled so in files.)
class CEngraveTremelo : public CEngraveOrnament
{
    OBJECT_CLASS(CEngraveTremelo)

public:
    explicit CEngraveTremelo(CUndoManager* undo = nullptr) : CEngraveOrnament(undo) {}
    CEngraveTremelo(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& start,
                    const CLocation& end, int type);

    int GetOrnamentType() const override { return m_type; }
    void SetOrnamentType(CUndoManager* undo, int type) override;
    bool SplitAt(CUndoManager* undo, const CLocation& location) override;
    bool IsOrnamentNoteAt(const CLocation& location, int pitch) const override;
    void TransposeNotes(CUndoManager* undo, int fromPitch, int toPitch) override;
    void ConvertToNotes(CUndoManager* undo) override;
    void DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note) override;
    int GetStrokeCount() const; // the beams that show how fast it is

    void Serialize(CArchive& archive) override;

private:
    std::uint16_t m_type = SingleTremolo;

    UNDO_STATE(CEngraveTremelo, CEngraveOrnament, m_type)
};
}

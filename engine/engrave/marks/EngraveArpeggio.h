#pragma once
#include "engine/engrave/marks/EngraveOrnament.h"

namespace NE {

// A chord whose notes are played one after the other, from below or from above.
class CEngraveArpeggio : public CEngraveOrnament
{
    OBJECT_CLASS(CEngraveArpeggio)

public:
    explicit CEngraveArpeggio(CUndoManager* undo = nullptr) : CEngraveOrnament(undo) {}
    CEngraveArpeggio(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& start,
                     const CLocation& end, int type);

    int GetOrnamentType() const override { return m_type; }
    void SetOrnamentType(CUndoManager* undo, int type) override;
    bool IsOrnamentNoteAt(const CLocation& location, int pitch) const override;
    void TransposeNotes(CUndoManager* undo, int fromPitch, int toPitch) override;
    bool IsOrphaned() const override;
    void Remove(CUndoManager* undo, Removal what) override;
    void ConvertToNotes(CUndoManager* undo) override;
    void DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note) override;

    void Serialize(CArchive& archive) override;

private:
    bool DeletePerformanceNote(CUndoManager*, CEngraveNote&, const CEngraveNote*) override
    {
        return false;
    }

    std::uint16_t m_type = ArpeggioUp;

    UNDO_STATE(CEngraveArpeggio, CEngraveOrnament, m_type)
};
}

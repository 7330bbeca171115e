#pragma once
#include "engine/engrave/marks/EngraveSpanningObject.h"

namespace NE {

// A pedal mark, from pressing to releasing.
class CEngravePedal : public CEngraveSpanningObject
{
    OBJECT_CLASS(CEngravePedal)

public:
    explicit CEngravePedal(CUndoManager* undo = nullptr) : CEngraveSpanningObject(undo) {}
    CEngravePedal(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start, int startOffset);

    enum Style : std::uint16_t { Line, Signs };
    int GetPedalStyle() const { return m_style; }
    void SetPedalStyle(CUndoManager* undo, int style);

    void CreateNotation(CSystem& system) override;
    void Serialize(CArchive& archive) override;

private:
    std::uint16_t m_style = 0;

    UNDO_STATE(CEngravePedal, CEngraveSpanningObject, m_style)
};

// The pedal mark at that place of the track, or null; made when asked. No command uses this.
CEngravePedal* GetEngravePedal(CTrack& track, const CLocation& location, CUndoManager* undo,
                               bool create);
}

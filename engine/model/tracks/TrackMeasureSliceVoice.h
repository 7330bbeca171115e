#pragma once
#include "engine/model/tracks/TrackPosition.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/model/values/Slice.h"

#include <cstdint>

namespace NE {
class CEngraveArticulation;
class CEngraveBeamGroup;
class CScore;
class CTrackMeasureSlice;

// What is known about one voice at one slice, apart from its notes: where the user put its rest,
// its beam edits, its articulation. A slice makes it when it is first needed.
class CTrackMeasureSliceVoice : public CTrackPosition
{
    OBJECT_CLASS(CTrackMeasureSliceVoice)

public:
    CTrackMeasureSliceVoice() = default;
    CTrackMeasureSliceVoice(CUndoManager* undo, int voice, CTrackMeasureSlice* slice);
    // A copy in another slice.
    CTrackMeasureSliceVoice(CUndoManager* undo, const CTrackMeasureSliceVoice& source,
                            CTrackMeasureSlice* slice);
    void Serialize(CArchive& archive) override;

    CTrackMeasureSlice* GetSlice() const;
    int GetVoice() const { return m_voice; }      // 0 single, 1 upper, 2 lower
    void SetVoice(CUndoManager* undo, int voice); // 0 or 1: only one of them is in a slice
    // Returns whether the record holds more than the fact that the voice is in use.
    bool HasContent() const
    {
        return m_restPlacement || m_collapsedTieLength || m_beamGroup || m_articulation;
    }
    bool IsEmpty() const { return !m_occupied && !HasContent(); }

    // Not 0: the voice is in use here even where it holds no note, so a rest is written.
    int GetOccupied() const { return m_occupied; }
    void SetOccupied(CUndoManager* undo, int occupied);
    int GetRestPlacement() const { return m_restPlacement; } // 0: automatic
    void SetRestPlacement(CUndoManager* undo, int placement);
    // Units hidden by a collapsed tie.
    int GetCollapsedTieLength() const { return m_collapsedTieLength; }
    void SetCollapsedTieLength(CUndoManager* undo, int units);

    CEngraveBeamGroup* GetBeamGroup() const { return m_beamGroup; }
    CEngraveArticulation* GetArticulation() const { return m_articulation; }
    // The same, made when they are missing.
    CEngraveBeamGroup* MakeBeamGroup(CUndoManager* undo);
    CEngraveArticulation* MakeArticulation(CUndoManager* undo);
    void BuildArticulationNotation(CScore* score, CTrack* track, int measure,
                                   const CSlice& position);

    void AddChild(CUndoManager*, CTrackPosition*) override {}
    void RemoveChild(CUndoManager*, CTrackPosition*) override {}
    void AddEngrave(CUndoManager* undo, CEngrave* engrave) override;
    bool RemoveEngrave(CUndoManager* undo, CEngrave* engrave) override;
    bool OwnsRecordedObjects() const override { return true; }
    void DeleteContents(CUndoManager* undo) override;
    void ReleaseEngraving(CUndoManager* undo, int scope) override;
    void ScaleMeasurePositions(CUndoManager* undo, int a, int b) override;

private:
    CEngraveBeamGroup* m_beamGroup = nullptr;
    CEngraveArticulation* m_articulation = nullptr;
    std::uint16_t m_collapsedTieLength = 0;
    std::uint8_t m_voice = SingleVoice;
    std::uint8_t m_occupied = 0;
    std::uint8_t m_restPlacement = 0;

    UNDO_STATE(CTrackMeasureSliceVoice, CTrackPosition, m_beamGroup, m_articulation,
               m_collapsedTieLength, m_voice, m_occupied, m_restPlacement)
};
}

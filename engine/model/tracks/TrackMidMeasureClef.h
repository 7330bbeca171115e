#pragma once
#include "engine/model/tracks/TrackPosition.h"
#include "engine/model/values/MusicDefinitions.h"

namespace NE {

// Returns the clef that a song file names, or the treble clef for one that nobody knows.
ClefCode MendLoadedClef(ClefCode clef);

// A change of clef inside a measure. It sorts before everything else at its instant. The measure
// keeps the list.
class CTrackMidMeasureClef : public CTrackPosition
{
    OBJECT_CLASS(CTrackMidMeasureClef)

public:
    CTrackMidMeasureClef() = default;
    CTrackMidMeasureClef(CUndoManager* undo, const CSlice& position, ClefCode clef,
                         CTrackMeasure* measure);
    void Serialize(CArchive& archive) override;

    ClefCode GetClef() const { return m_clef; }
    void SetClef(CUndoManager* undo, ClefCode clef);
    const CSlice& GetPosition() const { return m_position; }

    // For the measure. The setters do not record: call RecordChange first.
    CTrackMidMeasureClef* GetNext() const { return m_next; }
    CTrackMidMeasureClef* GetPrevious() const { return m_previous; }
    void SetNext(CTrackMidMeasureClef* clef) { m_next = clef; }
    void SetPrevious(CTrackMidMeasureClef* clef) { m_previous = clef; }

    void ScaleMeasurePositions(CUndoManager* undo, int a, int b) override;

private:
    CTrackMidMeasureClef* m_next = nullptr;
    CTrackMidMeasureClef* m_previous = nullptr;
    CSlice m_position{ 0, CSlice::Whole, CSlice::MidMeasureClefOffset };
    ClefCode m_clef = ClefTreble;

    UNDO_STATE(CTrackMidMeasureClef, CTrackPosition, m_next, m_previous, m_position, m_clef)
};
}

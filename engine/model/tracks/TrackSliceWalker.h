#pragma once

namespace NE {
class CTrack;
class CTrackMeasureSlice;

// Visits the slices of a track one after the other, across its measures, in either direction.
// No command uses this.
//
//     CTrackSliceWalker walker(track, CTrackSliceWalker::Forward);
//     while (CTrackMeasureSlice* slice = walker.Next()) ...
class CTrackSliceWalker
{
public:
    enum Direction { Backward = 0, Forward = 1 };

    CTrackSliceWalker(CTrack* track, Direction direction);
    // Goes on after (or before) that slice; without one there is nothing to visit.
    CTrackSliceWalker(CTrackMeasureSlice* slice, Direction direction);

    CTrackMeasureSlice* Next(); // null at the end

private:
    CTrackMeasureSlice* After(const CTrackMeasureSlice& slice) const;

    CTrack* m_track = nullptr;
    Direction m_direction;
    int m_measure = 0;
    CTrackMeasureSlice* m_next = nullptr;
};
}

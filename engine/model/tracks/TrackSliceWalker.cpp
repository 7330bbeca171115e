#include "engine/model/tracks/TrackSliceWalker.h"

#include "engine/model/tracks/Track.h"

namespace NE {

CTrackSliceWalker::CTrackSliceWalker(CTrack* track, Direction direction)
    : m_track(track), m_direction(direction),
      m_measure(direction == Forward ? -1 : track->GetMeasureCount())
{
}

CTrackSliceWalker::CTrackSliceWalker(CTrackMeasureSlice* slice, Direction direction)
    : m_direction(direction)
{
    if (!slice)
        return;
    const CTrackMeasure* measure = slice->GetTrackMeasure();
    m_track = measure->GetTrack();
    m_measure = measure->GetMeasureIndex();
    m_next = After(*slice);
}

CTrackMeasureSlice* CTrackSliceWalker::After(const CTrackMeasureSlice& slice) const
{
    return m_direction == Forward ? slice.GetNext() : slice.GetPrevious();
}

// Measures in which nothing was ever written are passed over.
CTrackMeasureSlice* CTrackSliceWalker::Next()
{
    const int step = m_direction == Forward ? 1 : -1;
    while (m_track && !m_next) {
        m_measure += step;
        if (m_measure < 0 || m_measure >= m_track->GetMeasureCount()) {
            m_track = nullptr;
        } else if (const CTrackMeasure* measure = m_track->FindTrackMeasure(m_measure)) {
            m_next = m_direction == Forward ? measure->GetFirstSlice() : measure->GetLastSlice();
        }
    }
    CTrackMeasureSlice* const slice = m_next;
    m_next = slice ? After(*slice) : nullptr;
    return slice;
}

}

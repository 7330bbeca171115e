#include "view/RangeSelection.h"

#include "engine/layout/FindLocationAtPoint.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/Score.h"
#include "engine/notation/VerticalMeasure.h"
#include "view/BVView.h"

#include <algorithm>
#include <utility>

void CRangeSelection::Set(const Region& region)
{
    m_allStaves = false;
    Show(region);
}

void CRangeSelection::Show(const Region& region)
{
    if (m_region == region)
        return;
    m_region = region;
    if (region) {
        const NE::CConductor& conductor = *m_view.GetSong()->GetConductor();
        m_from.Set(conductor, region.from);
        m_to.Set(conductor, region.to);
    }
    m_view.viewport()->update();
}

void CRangeSelection::FollowMusic()
{
    if (!m_region)
        return;
    const NE::CConductor& conductor = *m_view.GetSong()->GetConductor();
    m_from.Follow(conductor);
    m_to.Follow(conductor);
    if (m_from.Get() < m_to.Get())
        Show({ m_region.firstTrack, m_region.lastTrack, m_from.Get(), m_to.Get() });
    else
        Clear(); // it went with its measures
}

std::vector<NE::CTrack*> CRangeSelection::GetStavesOfPart() const
{
    std::vector<NE::CTrack*> tracks;
    const NE::CStaffArrangement& part = *m_view.GetStaffArrangement();
    for (auto* staff = part.GetFirstStaff(true); staff; staff = part.GetNextStaff(staff, true)) {
        if (!staff->IsConductor())
            tracks.push_back(staff->GetTrack());
    }
    return tracks;
}

std::vector<NE::CTrack*> CRangeSelection::GetTracks() const
{
    const std::vector<NE::CTrack*> all = GetStavesOfPart();
    const auto first = std::find(all.begin(), all.end(), m_region.firstTrack);
    const auto last = std::find(first, all.end(), m_region.lastTrack);
    return last == all.end() ? std::vector<NE::CTrack*>() : std::vector(first, last + 1);
}

bool CRangeSelection::ContainsStaff(const NE::CTrack& track) const
{
    const std::vector<NE::CTrack*> tracks = GetTracks();
    return std::find(tracks.begin(), tracks.end(), &track) != tracks.end();
}

void CRangeSelection::SetStaves(NE::CTrack& first, NE::CTrack& last)
{
    const NE::CConductor& conductor = *m_view.GetSong()->GetConductor();
    Set({ &first, &last, NE::CLocation(m_view.GetScore()->GetFirstMeasureNumber()),
          NE::CLocation(conductor.GetMeasureCount()) });
}

void CRangeSelection::SelectStaff(NE::CTrack& track, bool extend)
{
    if (&track == m_region.firstTrack || &track == m_region.lastTrack)
        return Clear();
    if (!extend || !m_region)
        return SetStaves(track, track);
    const NE::CStaffArrangement& part = *m_view.GetStaffArrangement();
    SetStaves(part.IsTrackAbove(&track, m_region.firstTrack) ? track : *m_region.firstTrack,
              part.IsTrackAbove(m_region.lastTrack, &track) ? track : *m_region.lastTrack);
}

// -- With the mouse ---------------------------------------------------------------------------

// The position after the one that was found, so that what stands there is inside: also all of a collapsed rest.
static NE::CLocation EndOf(const NE::CFindLocationAtPoint& found)
{
    if (const NE::CMultiMeasureRest& rest = found.column->multiRest)
        return NE::CLocation(rest.Last() + 1);
    const NE::CVerticalSlice* next =
        found.column->FindSliceAfter(found.location.slice, true, false);
    return next ? next->GetLocation() : NE::CLocation(found.location.measure + 1);
}

void CRangeSelection::Begin(CPoint point, bool allStaves)
{
    Clear();
    m_dragging = true;
    m_allStaves = allStaves;
    DragTo(point);
}

void CRangeSelection::DragTo(CPoint point)
{
    NE::CPage* page = m_view.GetCurrentPage();
    const std::vector<NE::CTrack*> staves = GetStavesOfPart();
    if (!page || staves.empty())
        return;
    if (!std::exchange(m_dragging, true))
        m_fixedTrack = m_region.firstTrack;
    NE::CFindLocationAtPoint under(*page, point, m_view.GetScore()->GetMeasuringDC());
    if (!under.Find())
        return;
    Region region = m_region;
    if (!region) {
        m_fixedTrack = under.track;
        region = { under.track, under.track, under.location, EndOf(under) };
    }
    region.firstTrack = m_allStaves ? staves.front() : m_fixedTrack;
    region.lastTrack = m_allStaves ? staves.back() : under.track;
    if (m_view.GetStaffArrangement()->IsTrackAbove(region.lastTrack, region.firstTrack))
        std::swap(region.firstTrack, region.lastTrack);
    region.to = std::max(region.from, EndOf(under));
    Show(region);
}

// Drawn back to before it began, it is given up.
void CRangeSelection::EndDrag()
{
    m_dragging = false;
    if (m_region.to <= m_region.from)
        Clear();
}

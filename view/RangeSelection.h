#pragma once
#include "engine/model/values/Location.h"
#include "platform/graphics/Geometry.h"
#include "view/PlaceInMusic.h"

#include <vector>

class CBVView;

namespace NE {
class CTrack;
}

// The region of a score view: staves from a first to a last one, in the order of the part, over a
// stretch of time. The user draws it with Ctrl + drag (Alt: over all staves), widens it with Shift +
// click, or picks a whole staff; commands then work on what lies in it.
class CRangeSelection
{
public:
    explicit CRangeSelection(CBVView& view) : m_view(view) {}

    // A plain value: what undo brings back.
    struct Region
    {
        NE::CTrack *firstTrack = nullptr, *lastTrack = nullptr;
        NE::CLocation from, to; // `to` is exclusive

        explicit operator bool() const { return firstTrack != nullptr; }
        int GetLastMeasure() const { return to.measure - (to.slice.IsZero() ? 1 : 0); }
        bool operator==(const Region&) const = default;
    };
    const Region& Get() const { return m_region; }
    explicit operator bool() const { return bool(m_region); }
    void Set(const Region& region);
    void Clear() { Set({}); }
    void FollowMusic(); // see CPlaceInMusic
    // From the first measure shown to the end of the song.
    void SetStaves(NE::CTrack& first, NE::CTrack& last);
    // Selects the whole staff; with `extend`, the region grows to include it. If the staff already
    // is the first or last one of the region, the region is cleared.
    void SelectStaff(NE::CTrack& track, bool extend);

    // ---- With the mouse; points are logical units of the page -----------------------------------
    void Begin(CPoint point, bool allStaves);
    void DragTo(CPoint point); // it grows forward in time, and up or down from where it began
    void EndDrag();
    bool IsDragging() const { return m_dragging; }

    bool ContainsStaff(const NE::CTrack& track) const;
    // The staves of the part that lie in it, from the top, without hidden ones and the conductor.
    std::vector<NE::CTrack*> GetTracks() const;

private:
    std::vector<NE::CTrack*> GetStavesOfPart() const;
    void Show(const Region& region);

    CBVView& m_view;
    Region m_region;
    CPlaceInMusic m_from, m_to;
    bool m_dragging = false, m_allStaves = false;
    NE::CTrack* m_fixedTrack = nullptr; // while it is dragged
};

#pragma once
#include "engine/model/values/Location.h"
#include "platform/graphics/Geometry.h"

namespace NE {
class CNotateDC;
class CNoteHead;
class CPage;
class CStaff;
class CSystem;
class CTrack;
class CVerticalMeasure;
class CVerticalSlice;

// Which place of the music a point on a page means:
//
//     CFindLocationAtPoint under(page, point, dc);         the point in logical units of the score
//     if (under.Find()) ... under.track, under.location
//
// Between systems and staves the nearest one is meant, in a measure the nearest note or rest. On a note head
// its staff is meant, also on ledger lines near another staff.
class CFindLocationAtPoint
{
public:
    CFindLocationAtPoint(CPage& page, CPoint point, CNotateDC& dc)
        : m_page(page), m_point(point), m_dc(dc)
    {
    }

    // What is dragged stays on this staff until the point is well inside another one.
    const CTrack* preferredTrack = nullptr;

    // ---- Other ways to search; no tool uses them ------------------------------------------------
    enum Mode {
        SliceAtOrLeft,
        NearestSlice,
        OnGrid // or at a slice that is nearer than the grid
    };
    Mode mode = NearestSlice;
    int grid = 0;                  // units; 0: the exact position under the point
    bool realPositionsOnly = true; // false: barlines and signatures count as slices too
    bool allowsConductor = false;
    bool findsNote = false;       // Find fails unless the point is on a note head
    CStaff* givenStaff = nullptr; // is taken, wherever the point lies

    // Returns false left of the music, and where there is none.
    bool Find();

    CSystem* system = nullptr;
    CStaff* staff = nullptr;
    CTrack* track = nullptr; // of the staff
    CVerticalMeasure* column = nullptr;
    CLocation location;
    int step = 0;                  // half spaces below the staff's top line
    int xOffset = 0;               // of the point from the location
    CNoteHead* noteHead = nullptr; // under the point, or very close to it

    // After Find: with findsNote those of the note head, else those that a note would get there.
    // No command uses these two.
    int GetPitch() const;
    int GetVoice() const; // AnyVoice where the staff has no chord or rest

private:
    void FindSystem();
    void FindStaff();
    CStaff* Prefer(CStaff& nearest) const;
    void FindMeasure();
    void FindPosition();
    CVerticalSlice* FindSlice() const;
    CSlice FindGridPosition() const;

    CPage& m_page;
    const CPoint m_point;
    CNotateDC& m_dc;
};
}

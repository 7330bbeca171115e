#pragma once
#include "engine/model/values/Location.h"
#include "platform/graphics/Geometry.h"

namespace NE {
class CNotateDC;
class CPage;
class CStaff;
class CSystem;
class CTrack;
class CVerticalMeasure;

// Which place of the music a point on a page means:
//
//     CFindLocationAtPoint under(page, point, dc);         the point in logical units of the score
//     if (under.Find()) ... under.track, under.location
//
// Between systems and staves the nearest one is meant, in a measure the nearest note or rest.
class CFindLocationAtPoint
{
public:
    CFindLocationAtPoint(CPage& page, CPoint point, CNotateDC& dc)
        : m_page(page), m_point(point), m_dc(dc)
    {
    }

    // What is dragged stays on this staff until the point is well inside another one.
    const CTrack* preferredTrack = nullptr;
    bool Find(); // false left of the music, and where there is none

    CSystem* system = nullptr;
    CStaff* staff = nullptr;
    CTrack* track = nullptr; // of the staff
    CVerticalMeasure* column = nullptr;
    CLocation location;
    int step = 0; // half spaces below the staff's top line

private:
    void FindStaff();
    CStaff* Prefer(CStaff& nearest) const;
    void FindMeasure();
    void FindPosition();

    CPage& m_page;
    const CPoint m_point;
    CNotateDC& m_dc;
};
}

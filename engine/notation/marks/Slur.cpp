#include "engine/notation/marks/Slur.h"

#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <cstdlib>

namespace NE {

TRANSIENT_CLASS(CSlur, CSpanningObject)

CSlur::CSlur(CSystem& system, CEngraveSlur& engrave) : CSpanningObject(system, engrave) {}

void CEngraveSlur::CreateNotation(CSystem& system) { new CSlur(system, *this); }

CEngraveSlur* CSlur::GetEngraveSlur() const { return static_cast<CEngraveSlur*>(GetEngrave()); }

bool CSlur::IsAbove() const
{
    const CEngraveSlur* slur = GetEngraveSlur();
    return !slur || slur->GetEndpointAnchor(true).height <= slur->GetStartHeight();
}

// ---- The notes that it hangs on -----------------------------------------------------------------

CSlur::Chords CSlur::FindEndChords() const
{
    const CEngraveSlur& slur = *GetEngraveSlur();
    const Locations shown = GetShownLocations();
    const auto find = [&](const CTrack* track, const CLocation& location) -> CChord* {
        CChord* chord =
            GetScore()->FindNearestNoteChord(track, location, IsAbove() ? UpperVoice : LowerVoice);
        return chord && chord->GetMeasureNumber() == location.measure ? chord : nullptr;
    };
    return { find(slur.GetTrack(), shown.start), find(slur.GetEndTrack(), shown.end) };
}

CSlur::References CSlur::GetReferences(bool forEdit) const
{
    const auto referenceOf = [&](const CChord* chord) {
        if (!chord)
            return CEngraveSlur::Reference();
        // While this system is laid out, beams and accents of other systems may have no shape yet.
        const CSystem* system = chord->GetVerticalMeasure().system;
        const bool shaped = forEdit ? system != nullptr : system == &GetParentSystem();
        const auto extent = chord->GetVerticalExtent(GetScore()->GetMeasuringDC(),
                                                     { .articulation = shaped, .slanted = shaped });
        return CEngraveSlur::Reference(IsAbove() ? extent.top : extent.bottom);
    };
    const Chords chords = FindEndChords();
    return { referenceOf(chords.start), referenceOf(chords.end) };
}

CEngraveSlur::Heights CSlur::GetCurveHeights() const
{
    const References references = GetReferences(false);
    return GetEngraveSlur()->GetHeights(references.start, references.end);
}

CSpanningObject::Heights CSlur::GetHeights() const
{
    const CEngraveSlur::Heights heights = GetCurveHeights();
    return { heights.start, heights.end };
}

// ---- Its curve ----------------------------------------------------------------------------------
namespace {

struct Point
{
    double x, y;
};

Point Between(Point a, Point b, double t)
{
    return { a.x + (b.x - a.x) * t, a.y + (b.y - a.y) * t };
}

struct Bezier
{
    Point p[4];

    Point At(double t) const { return Split(t).p[3]; }
    Bezier Split(double t, bool second = false) const
    {
        const Point a = Between(p[0], p[1], t), b = Between(p[1], p[2], t),
                    c = Between(p[2], p[3], t);
        const Point d = Between(a, b, t), e = Between(b, c, t), middle = Between(d, e, t);
        return second ? Bezier{ { middle, e, c, p[3] } } : Bezier{ { p[0], a, d, middle } };
    }
    double FindX(double x) const // it runs from left to right
    {
        double low = 0, high = 1;
        for (int i = 0; i < 20; ++i)
            (At((low + high) / 2).x < x ? low : high) = (low + high) / 2;
        return low;
    }
};

Bezier Exact(const CSlur::Curve& c)
{
    const auto exact = [](CPoint p) { return Point{ double(p.x), double(p.y) }; };
    return { { exact(c.start), exact(c.control1), exact(c.control2), exact(c.end) } };
}

CPoint Rounded(Point p) { return { static_cast<int>(p.x), static_cast<int>(p.y) }; }

CSlur::Curve Cut(const CSlur::Curve& whole, int left, int right)
{
    Bezier curve = Exact(whole);
    if (right < whole.end.x)
        curve = curve.Split(curve.FindX(right));
    if (left > whole.start.x)
        curve = curve.Split(curve.FindX(left), true);
    return { Rounded(curve.p[0]), Rounded(curve.p[1]), Rounded(curve.p[2]), Rounded(curve.p[3]) };
}
}

CPoint GetPointOf(const CSlur::Curve& curve, double t) { return Rounded(Exact(curve).At(t)); }

CSlur::Curve CSlur::GetBezierPoints(Curve* visible) const
{
    const CEngraveSlur& slur = *GetEngraveSlur();
    const CEngraveSlur::Heights heights = GetCurveHeights();
    const CStaff *startStaff = GetStartStaff(), *endStaff = GetEndStaff();
    const int toEndStaff = startStaff && endStaff ? endStaff->GetTop() - startStaff->GetTop() : 0;
    const Ends ends = GetSegmentEnds();
    int left = ends.start.x, right = ends.end.x;
    constexpr int LeastWidth = 136; // before a note on which it ends in a new line
    if (!ends.starts || !ends.ends) {
        // As much of the curve as the system has of its time, but so that one sees where it leads.
        constexpr int Least = WholeShare * 3 / 10, Most = WholeShare - Least;
        if (!ends.starts)
            left = std::min(left, right - LeastWidth);
        const Shares shares = GetShares();
        const bool isMiddle = !ends.starts && !ends.ends;
        const int share = std::clamp(shares.to - shares.from, isMiddle ? 1 : Least, Most);
        const int length = static_cast<int>(std::int64_t{ right - left } * WholeShare / share);
        if (ends.starts)
            right = left + length;
        else if (ends.ends)
            left = right - length;
        else {
            left -= static_cast<int>(std::int64_t{ length } * shares.from / WholeShare);
            right = left + length;
        }
    }
    Curve curve{ { left, heights.start },
                 { left + slur.GetEndpointAnchor(true).offset,
                   heights.startControl + m_bowedOverSigns },
                 { right + slur.GetEndpointAnchor(false).offset,
                   heights.endControl + toEndStaff + m_bowedOverSigns },
                 { right, heights.end + toEndStaff } };
    if (visible) {
        const int from = ends.starts ? left : std::min(ends.start.x, ends.end.x - LeastWidth);
        *visible = ends.starts && ends.ends ? curve : Cut(curve, from, ends.end.x);
    }
    return curve;
}

void CSlur::Draw(CNotateDC& dc)
{
    if (!GetEngrave())
        return;
    Curve shown;
    const Curve curve = GetBezierPoints(&shown);
    dc.DrawSlur(shown.start, shown.control1, shown.control2, shown.end,
                static_cast<int>(GetStateFlags()));
    if (!IsSelected() || !dc.MarksSelection())
        return;
    CDrawModeGuard guard(dc);
    dc.SetDrawMode(CNotateDC::Logical);
    dc.DC->SelectObject(CPen{ PS_DOT, 1, RGB(255, 0, 0) });
    dc.DC->Line(curve.start, curve.control1);
    dc.DC->Line(curve.control2, curve.end);
}

CRect CSlur::GetMarkedRect(CNotateDC& dc) const
{
    CRect all = GetAbsoluteRect(dc);
    const CPoint origin = GetAbsolutePosition();
    const Curve curve = GetBezierPoints();
    for (const CPoint& point : { curve.start, curve.control1, curve.control2, curve.end })
        all = all.Union(CRect{ point.x, point.y, point.x + 1, point.y + 1 } + origin);
    return all;
}

// ---- Dragging -----------------------------------------------------------------------------------

std::optional<CSpanningObject::Handle> CSlur::GetHandle(CNotateDC&, int handle) const
{
    const Ends ends = GetSegmentEnds();
    const Curve curve = GetBezierPoints();
    switch (handle) {
    case 0: return ends.starts ? std::optional(Handle{ curve.start }) : std::nullopt;
    case 1: return Handle{ curve.control1 };
    case 2: return Handle{ curve.control2 };
    default: return ends.ends ? std::optional(Handle{ curve.end }) : std::nullopt;
    }
}

void CSlur::TurnAround(CUndoManager* undo, bool startMoved, const Place& place)
{
    CEngraveSlur& slur = *GetEngraveSlur();
    const bool above = IsAbove();
    const Values before = GetAllValues();
    const Place from =
        startMoved ? Place{ slur.GetEndTrack(), before.end, before.endOffset, before.endHeight }
                   : place;
    const Place to =
        startMoved ? place
                   : Place{ slur.GetTrack(), before.start, before.startOffset, before.startHeight };
    slur.SetStart(undo, *from.track, from.location);
    slur.SetEndTrack(undo, to.track);
    ShapeCurve(
        undo,
        { from.location, to.location, from.offset, from.height, to.offset, to.height, {}, {} },
        above);
}

int CSlur::OnHandleMoved(CUndoManager* undo, int handle, const Place& place, CPoint point)
{
    Values values = GetAllValues();
    if (handle == 1 || handle == 2) {
        const Curve curve = GetBezierPoints();
        const CStaff *startStaff = GetStartStaff(), *endStaff = GetEndStaff();
        const int toEndStaff =
            startStaff && endStaff ? endStaff->GetTop() - startStaff->GetTop() : 0;
        const CPoint from = handle == 1 ? curve.start : CPoint{ curve.end.x, toEndStaff };
        (handle == 1 ? values.startControl : values.endControl) = {
            static_cast<std::int16_t>(point.x - from.x),
            static_cast<std::int16_t>(point.y - (handle == 1 ? 0 : from.y))
        };
        SetAllValues(undo, values);
        return handle;
    }

    const bool start = handle == 0;
    const CLocation other = start ? values.end : values.start;
    if (place.location == other)
        return handle;
    if (start == (place.location > other)) { // it has passed the other end, and takes its role
        TurnAround(undo, start, place);
        return start ? 3 : 0;
    }
    // The curve keeps its proportions.
    const int before = GetHorzLength(values);
    // The end that is dragged may go to another staff.
    CEngraveSlur& slur = *GetEngraveSlur();
    if (start) {
        slur.SetStart(undo, *place.track, place.location);
        values.startControl.height += place.height - values.startHeight;
        values.start = place.location;
        values.startOffset = place.offset;
        values.startHeight = place.height;
    } else {
        slur.SetEndTrack(undo, place.track);
        values.endControl.height += place.height - values.endHeight;
        values.end = place.location;
        values.endOffset = place.offset;
        values.endHeight = place.height;
    }
    const int now = GetHorzLength(values);
    if (before > 0 && now > 0)
        for (auto* control : { &values.startControl, &values.endControl })
            control->offset = static_cast<std::int16_t>(std::clamp<std::int64_t>(
                std::int64_t{ control->offset } * now / before, -now, now));
    SetAllValues(undo, values);
    return handle;
}
}

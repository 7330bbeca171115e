// The graph of a controller, the pitch bend, the pressure or the tempo over a staff.
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/notation/Score.h"
#include "engine/notation/VerticalMeasure.h"

#include <algorithm>
#include <cstdint>

namespace NE {
namespace {

constexpr COLORREF EdgeColour = RGB(255, 128, 128);
constexpr COLORREF ValueColour = RGB(255, 0, 0), SelectedColour = RGB(0, 0, 255);

// The room of the graph. The default value lies on its centre line, and the end of the range that is
// further from the default lies on its edge.
struct CBand
{
    int centre, halfHeight;
    ContinuousRange range;

    int ToY(int value) const
    {
        const int widest =
            std::max({ range.maximum - range.defaultValue, range.defaultValue - range.minimum, 1 });
        const int distance = std::clamp(value - range.defaultValue, -widest, widest);
        return centre - int(std::int64_t{ distance } * halfHeight / widest);
    }
};

CBand GetBand(const CStaff& staff, CNotateDC& dc, const ContinuousRange& range)
{
    constexpr int Space = 64;
    const int height = staff.GetBottom(dc) - staff.GetTop();
    const int beyondLines = staff.GetLineCount() < 4 ? 2 * Space : Space;
    return { staff.GetAbsolutePosition().y + height / 2, height / 2 + beyondLines, range };
}

void DrawLine(CNotateDC& dc, const CPen& pen, CPoint from, CPoint to)
{
    dc.DC->SelectObject(pen);
    dc.DC->Line(from, to);
}

// A measure inside a collapsed rest has no place of its own: its events stand where the rest begins.
int TickToX(const CScore& score, int tick)
{
    int measure = score.GetConductor()->TicksToLocation(tick).measure;
    if (score.GetVerticalMeasure(measure)->IsDrawn())
        return score.GetVerticalMeasure(measure)->TickToX(tick).x;
    while (!score.GetVerticalMeasure(measure)->IsDrawn())
        ++measure;
    return score.GetVerticalMeasure(measure)->GetLeftX();
}

}

void CStaff::DrawContinuousGraph(CNotateDC& dc, const CRuntimeClass& eventClass, int subtype,
                                 const std::function<bool(const CEvent&)>& isSelected) const
{
    if (IsConductor() || IsHidden())
        return;
    const CScore& score = *GetScore();
    const CConductor& conductor = *score.GetConductor();
    const bool isTempo = eventClass == CEventTempo::Class;
    const CEventStream& events = *(isTempo ? &conductor : GetTrack())->GetEventStream();
    const CBand band =
        GetBand(*this, dc, GetContinuousValueRange(eventClass, subtype, score.GetSong()));
    const int start = conductor.LocationToTicks(CLocation(GetFirstMeasureNumber()));
    const int end = conductor.LocationToTicks(CLocation(GetLastMeasureNumber() + 1));
    const int left = GetAbsolutePosition().x;
    const int right = score.GetVerticalMeasure(GetLastMeasureNumber())->GetRightX();

    CDrawModeGuard guard(dc);
    dc.SetDrawMode(CNotateDC::Logical);
    dc.DC->SetViewportOrg({ dc.OriginX, dc.OriginY });
    for (const int y : { band.centre - band.halfHeight, band.centre + band.halfHeight })
        DrawLine(dc, { PS_SOLID, 2, EdgeColour }, { left, y }, { right, y });

    const int unset = isTempo ? CEventTempo::MicrosecondsPerMinute / CEventTempo::DefaultTempo
                              : band.range.defaultValue;
    const auto heightOf = [&](const CEvent* event) {
        return band.ToY(event ? static_cast<const CEventContinuous*>(event)->GetValue() : unset);
    };
    const auto penOf = [&](const CEvent* event) {
        return CPen{ PS_SOLID, dc.ToLogicalY(2) + 3,
                     event && isSelected && isSelected(*event) ? SelectedColour : ValueColour };
    };
    const CEvent* inForce = events.FindLastContinuousEventAtOrBefore(eventClass, subtype, start);
    CPoint from{ left, heightOf(inForce) };
    for (const CEvent* event = events.FindAt(start + 1); event && event->GetTick() < end;
         event = event->GetNext()) {
        if (!event->IsExactly(eventClass) ||
            static_cast<const CEventContinuous*>(event)->GetSubtype() != subtype)
            continue;
        const CPoint corner{ TickToX(score, event->GetTick()), from.y };
        DrawLine(dc, penOf(inForce), from, corner);
        inForce = event;
        from = { corner.x, heightOf(event) };
        DrawLine(dc, penOf(event), corner, from);
    }
    DrawLine(dc, penOf(inForce), from, { right, from.y });
}
}

#include "engine/notation/marks/Pedal.h"

#include "engine/engrave/marks/EngravePedal.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/EventStream.h"
#include "engine/notation/Cell.h"

#include <optional>

namespace NE {

TRANSIENT_CLASS(CPedal, CSpanningObject)

namespace {
constexpr int HookHeight = 48;
constexpr int PedalDown = 113, PedalUp = 114; // glyphs
}

CPedal::CPedal(CSystem& system, CEngravePedal& engrave) : CSpanningObject(system, engrave) {}

void CEngravePedal::CreateNotation(CSystem& system) { new CPedal(system, *this); }

CEngravePedal* CPedal::GetEngravePedal() const { return static_cast<CEngravePedal*>(GetEngrave()); }
int CPedal::GetLayer() const { return CCell::PedalMarks; }

void CPedal::Draw(CNotateDC& dc)
{
    if (!GetEngrave())
        return;
    const Ends ends = GetSegmentEnds();
    const int left = ends.start.x, right = ends.end.x, state = static_cast<int>(GetStateFlags());
    if (GetEngravePedal()->GetPedalStyle() == CEngravePedal::Signs) {
        if (ends.starts)
            dc.DrawGlyph(left, 0, PedalDown, state);
        if (ends.ends)
            dc.DrawGlyph(right, 0, PedalUp, state);
        return;
    }
    if (right <= left)
        return;
    dc.DrawThinLine({ left, 0 }, { right, 0 }, state);
    if (ends.starts)
        dc.DrawThinLine({ left, -HookHeight }, { left, 0 }, state);
    if (ends.ends)
        dc.DrawThinLine({ right, -HookHeight }, { right, 0 }, state);
}

std::optional<CSpanningObject::Handle> CPedal::GetHandle(CNotateDC& dc, int index) const
{
    std::optional<Handle> handle = CSpanningObject::GetHandle(dc, index);
    if (handle) {
        handle->point.y = -HookHeight;
        handle->above = 2;
    }
    return handle;
}

// ---- What the pedal plays -----------------------------------------------------------------------

void CPedal::ConvertToSustainEvents(CUndoManager* undo) const
{
    const Ticks ticks = GetSpanTicks();
    CEventStream* stream = GetTrack()->GetEventStream();
    new CEventControlChange(undo, stream, ticks.start, CEventControlChange::Sustain, 127);
    new CEventControlChange(undo, stream, ticks.end, CEventControlChange::Sustain, 0);
}

void CPedal::CreateFromSustainEvents(CTrack& track, CUndoManager* undo, const CLocation& from,
                                     const CLocation& to)
{
    constexpr int LastReleased = 62, ShortestTicks = 120;
    const CConductor& conductor = *track.GetConductor();
    const int first = conductor.LocationToTicks(from), end = conductor.LocationToTicks(to);
    std::optional<int> pressed;
    for (auto* change = track.GetEventStream()->GetFirstOf<CEventControlChange>(); change;
         change = change->GetNextOf<CEventControlChange>()) {
        if (change->GetController() != CEventControlChange::Sustain)
            continue;
        const int tick = change->GetTick();
        if (tick >= end)
            break;
        if (change->GetControllerValue() > LastReleased) {
            if (tick >= first && !pressed)
                pressed = tick;
        } else if (pressed) {
            CEngravePedal* pedal =
                tick - *pressed > ShortestTicks
                    ? NE::GetEngravePedal(track, conductor.TicksToLocation(*pressed), undo, true)
                    : nullptr;
            if (pedal)
                pedal->SetEnd(undo, conductor.TicksToLocation(tick));
            pressed.reset();
        }
    }
}
}

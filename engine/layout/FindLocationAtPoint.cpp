#include "engine/layout/FindLocationAtPoint.h"

#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/VerticalMeasure.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace NE {

// Keeps the candidate that is the nearest so far; the first of several.
template <class T>
class CNearest
{
public:
    void Offer(T* candidate, int from, int to, int at)
    {
        const int distance = std::max({ from - at, at - to, 0 });
        if (distance < m_distance) {
            m_distance = distance;
            m_found = candidate;
        }
    }
    T* Get() const { return m_found; }

private:
    T* m_found = nullptr;
    int m_distance = INT_MAX;
};

bool CFindLocationAtPoint::Find()
{
    constexpr CSize HardlyBeside{ 24, 24 };
    noteHead = As<CNoteHead>(
        FindNotationAtAbsPoint(m_page, m_dc, m_point, HardlyBeside, &CNoteHead::Class));
    if (noteHead && !givenStaff)
        givenStaff = noteHead->GetStaff();
    FindSystem();
    if (!system || m_point.x < system->GetAbsoluteRect(m_dc).left)
        return false;
    FindStaff();
    FindMeasure();
    if (!staff || !column)
        return false;
    FindPosition();
    return noteHead || !findsNote;
}

void CFindLocationAtPoint::FindSystem()
{
    CNearest<CSystem> nearest;
    for (const auto& candidate : m_page.GetSystems()) {
        const CRect rect = candidate->GetAbsoluteRect(m_dc);
        nearest.Offer(candidate.get(), rect.top, rect.bottom, m_point.y);
    }
    system = givenStaff ? givenStaff->GetSystem() : nearest.Get();
}

// Outside the nearest staff, and at most this many half spaces away from both together. What is drawn
// far above or below its staff can be nearer to another system, and still belongs to its own.
CStaff* CFindLocationAtPoint::Prefer(CStaff& nearest) const
{
    constexpr int HalfSpace = 32, FarthestSteps = 20, LastStep = 8, MuchNearer = 3;
    const auto findIn = [&](const CSystem& where) {
        CStaff* found = where.FindStaff(preferredTrack);
        return found && found->IsShown() ? found : nullptr;
    };
    CStaff* preferred = preferredTrack ? findIn(*system) : nullptr;
    if (!preferred || preferred == &nearest)
        return &nearest;
    const auto distance = [&](const CStaff& from) {
        return std::abs(from.GetAbsolutePosition().y - m_point.y);
    };
    const auto& systems = m_page.GetSystems();
    const auto here = std::find_if(systems.begin(), systems.end(),
                                   [&](const auto& other) { return other.get() == system; });
    CStaff* before = here != systems.begin() ? findIn(*here[-1]) : nullptr;
    CStaff* after = here + 1 != systems.end() ? findIn(*here[1]) : nullptr;
    for (CStaff* other : { before, after })
        if (other && MuchNearer * distance(*other) < distance(*preferred))
            return other;

    const int y = m_point.y - system->GetAbsolutePosition().y;
    const int fromPreferred = (y - preferred->GetTop()) / HalfSpace,
              fromNearest = (y - nearest.GetTop()) / HalfSpace;
    const bool above = preferred->GetTop() < nearest.GetTop();
    const bool inside = above ? fromNearest >= 0 : fromNearest <= LastStep;
    const int steps =
        above ? fromNearest + fromPreferred - LastStep : LastStep - fromNearest - fromPreferred;
    return !inside && steps <= FarthestSteps ? preferred : &nearest;
}

void CFindLocationAtPoint::FindStaff()
{
    const int systemY = system->GetAbsolutePosition().y;
    CNearest<CStaff> nearest;
    for (const auto& candidate : system->GetStaves()) {
        if (candidate->IsShown() && (allowsConductor || !candidate->IsConductor()))
            nearest.Offer(candidate.get(), systemY + candidate->GetTop(),
                          systemY + candidate->GetBottom(m_dc), m_point.y);
    }
    const bool takesGiven = givenStaff && (allowsConductor || !givenStaff->IsConductor());
    staff = takesGiven ? givenStaff : nearest.Get();
    if (!staff)
        return;
    staff = Prefer(*staff);
    system = staff->GetSystem();
    track = staff->GetTrack();
    constexpr int HalfSpace = 32;
    const int height = m_point.y - staff->GetAbsolutePosition().y;
    step = staff->IsConductor() ? 0 : static_cast<int>(std::lround(double(height) / HalfSpace));
}

void CFindLocationAtPoint::FindMeasure()
{
    CNearest<CVerticalMeasure> nearest;
    for (int i = system->GetFirstMeasureNumber(); i <= system->GetLastMeasureNumber(); ++i) {
        CVerticalMeasure* candidate = system->GetVerticalMeasure(i);
        // The barline belongs to the measure that it opens.
        nearest.Offer(candidate, candidate->GetLeftX(), candidate->GetRightX() - 1, m_point.x);
    }
    column = nearest.Get();
}

CVerticalSlice* CFindLocationAtPoint::FindSlice() const
{
    CNearest<CVerticalSlice> nearest;
    for (CVerticalSlice* slice : column->GetSlices()) {
        const int x = column->GetLeftX() + slice->x;
        if (mode == SliceAtOrLeft && x > m_point.x && nearest.Get())
            break;
        if (slice->IsRealPosition() || !realPositionsOnly)
            nearest.Offer(slice, x, x, m_point.x);
    }
    return nearest.Get();
}

CSlice CFindLocationAtPoint::FindGridPosition() const
{
    const CMeasure& measure = *staff->GetMeasure(column->GetNumber());
    const int units =
        measure.XToTick(m_point.x - column->GetLeftX()) - column->GetTickAt(SliceZero);
    const int unit = std::max(grid, 1);
    const int last = std::max(0, column->length.ToUnits() - unit);
    return CSlice(std::min((units + (unit - 1) / 2) / unit * unit, last));
}

void CFindLocationAtPoint::FindPosition()
{
    const CVerticalSlice* slice = FindSlice();
    location = slice ? slice->GetLocation() : CLocation(column->GetNumber());
    xOffset = m_point.x - (slice ? column->GetLeftX() + slice->x : column->PositionToX(SliceZero));
    if (mode != OnGrid)
        return;
    const CSlice position = FindGridPosition();
    const int fromGrid = m_point.x - column->PositionToX(position);
    if (grid < 1 || !slice || std::abs(fromGrid) <= std::abs(xOffset)) {
        location.slice = position;
        xOffset = fromGrid;
    }
}

int CFindLocationAtPoint::GetPitch() const
{
    constexpr int ConductorPitch = 64;
    if (findsNote)
        return noteHead->GetPitch();
    if (staff->IsConductor())
        return ConductorPitch;
    return staff->GetMeasure(location.measure)
        ->GetPitchAtStaffPosition(location.slice, step, false);
}

int CFindLocationAtPoint::GetVoice() const
{
    if (findsNote)
        return noteHead->GetVoice();
    const CMeasure* measure = staff->FindMeasure(location.measure);
    const CChordCell* cell = measure ? measure->FindChordCell(location.slice) : nullptr;
    if (!cell || cell->IsEmpty())
        return AnyVoice;
    CNearest<const CChord> nearest;
    for (const CChord* chord : cell->GetChords())
        if (chord) {
            const auto extent = chord->GetVerticalExtent(m_dc, {});
            nearest.Offer(chord, extent.top, extent.bottom,
                          m_point.y - staff->GetAbsolutePosition().y);
        }
    return nearest.Get()->GetVoice();
}
}

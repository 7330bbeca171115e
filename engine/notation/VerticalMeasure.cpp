#include "engine/notation/VerticalMeasure.h"

#include "engine/engrave/marks/EngraveAdjustmentBarline.h"
#include "engine/layout/SpaceObject.h"
#include "engine/layout/System.h"
#include "engine/layout/VerticalMeasureLayoutObject.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Barline.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/AdjustmentBarline.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CVerticalMeasure, CNotation)

CVerticalMeasure::CVerticalMeasure(CScore& score, int number) : m_number(number), m_score(score)
{
    meter = score.GetConductor()->GetMeter(number);
    length = meter.GetMeasureLengthSlice();
}

CVerticalMeasure::~CVerticalMeasure() = default;

CConductorMeasure* CVerticalMeasure::GetConductorMeasure() const
{
    return m_score.GetConductor()->GetConductorMeasure(m_number);
}

CVerticalMeasure* CVerticalMeasure::GetNextVerticalMeasure() const
{
    return m_score.GetVerticalMeasure(m_number + 1);
}

CVerticalMeasure* CVerticalMeasure::GetPreviousVerticalMeasure() const
{
    return m_score.GetVerticalMeasure(m_number - 1);
}

// ---- Slices -------------------------------------------------------------------------------------

int CVerticalMeasure::FindFirstSliceIndex(const CSlice& position) const
{
    int low = 0, high = m_slices.Size();
    while (low < high) {
        const int middle = (low + high) / 2;
        if (m_slices[middle]->GetPosition() < position)
            low = middle + 1;
        else
            high = middle;
    }
    return low;
}

CVerticalSlice* CVerticalMeasure::FindSlice(const CSlice& position) const
{
    const int index = FindFirstSliceIndex(position);
    CVerticalSlice* slice = index < m_slices.Size() ? m_slices[index] : nullptr;
    return slice && slice->GetPosition() == position ? slice : nullptr;
}

CVerticalSlice& CVerticalMeasure::GetSlice(const CSlice& position)
{
    const int index = FindFirstSliceIndex(position);
    if (index < m_slices.Size() && m_slices[index]->GetPosition() == position)
        return *m_slices[index];
    auto* slice = new CVerticalSlice(*this, position);
    m_slices.Insert(index, slice);
    return *slice;
}

CVerticalMeasure::Neighbours CVerticalMeasure::FindNeighbourSlices(const CSlice& position) const
{
    const int index = FindFirstSliceIndex(position);
    CVerticalSlice* after = index < m_slices.Size() ? m_slices[index] : nullptr;
    if (after && after->GetPosition() == position)
        return { after, after };
    return { index > 0 ? m_slices[index - 1] : nullptr, after };
}

CVerticalSlice* CVerticalMeasure::FindSliceBefore(const CSlice& position, bool real,
                                                  bool across) const
{
    for (int i = FindFirstSliceIndex(position) - 1; i >= 0; --i)
        if (!real || m_slices[i]->IsRealPosition())
            return m_slices[i];
    const CVerticalMeasure* previous = across ? GetPreviousVerticalMeasure() : nullptr;
    return previous ? previous->FindSliceBefore(CSlice::AfterAll(INT_MAX), real, true) : nullptr;
}

CVerticalSlice* CVerticalMeasure::FindSliceAfter(const CSlice& position, bool real,
                                                 bool across) const
{
    for (int i = FindFirstSliceIndex(position); i < m_slices.Size(); ++i)
        if (position < m_slices[i]->GetPosition() && (!real || m_slices[i]->IsRealPosition()))
            return m_slices[i];
    const CVerticalMeasure* next = across ? GetNextVerticalMeasure() : nullptr;
    return next ? next->FindSliceAfter(CSlice::BeforeAll(0), real, true) : nullptr;
}

void CVerticalMeasure::DeleteEmptySlices()
{
    for (int i = m_slices.Size() - 1; i >= 0; --i) {
        CVerticalSlice* slice = m_slices[i];
        if (slice->GetObjects().empty()) {
            m_slices.Remove(slice);
            delete slice;
        }
    }
}

CNotation* CVerticalMeasure::FindObject(const CSlice& position, const CRuntimeClass& ofClass) const
{
    if (const CVerticalSlice* slice = FindSlice(position))
        for (CVerticalObject* object : slice->GetObjects())
            if (object->IsKindOf(ofClass))
                return object;
    return nullptr;
}

CBarline* CVerticalMeasure::FindBarline(const CSlice& position) const
{
    return FindObject<CBarline>(position);
}

CBarline* CVerticalMeasure::GetBarlineBefore() const
{
    const CVerticalMeasure* previous = GetPreviousVerticalMeasure();
    return previous && previous->system == system ? previous->FindBarline(SliceMeasureEnd)
                                                  : FindBarline(SliceSystemStart);
}

void CVerticalMeasure::AddMeasureStartSpacers()
{
    for (const CSlice& position : { SliceSpacerBeforeClef, SliceSpacerAfterSignatures })
        if (!FindObject<CSpaceObject>(position))
            new CSpaceObject(*this, position);
}

CSpaceObject* CVerticalMeasure::GetLeadingSpacer() const
{
    return FindObject<CSpaceObject>(SliceSpacerBeforeClef);
}

CSpaceObject* CVerticalMeasure::GetTrailingSpacer() const
{
    return FindObject<CSpaceObject>(SliceSpacerAfterSignatures);
}

// ---- Positions ----------------------------------------------------------------------------------

int CVerticalMeasure::GetSystemX() const { return system ? system->GetAbsolutePosition().x : 0; }

int CVerticalMeasure::PositionToX(const CSlice& asked) const
{
    const CSlice position = asked.numerator < 0 ? SliceZero : asked;
    const auto [before, after] = FindNeighbourSlices(position);
    const int origin = GetLeftX();
    if (before && before == after)
        return origin + before->x;

    // What stands before or after the notes counts as the measure's start or end.
    CSlice from, to = length;
    int x0 = 0, x1 = right - left;
    if (before) {
        const bool real = before->IsRealPosition();
        from = real ? before->GetPosition() : SliceZero;
        x0 = before->x + (real ? 0 : before->GetExtents().right);
    }
    if (after) {
        to = after->IsRealPosition() ? after->GetPosition() : length;
        x1 = after->x;
    }
    if (!(from < to) || x0 >= x1)
        return origin + x0;
    return origin + position.InterpolateToRange(x0, from, x1, to);
}

CVerticalMeasure::TickX CVerticalMeasure::TickToX(int tick) const
{
    const int offset = tick - m_score.GetConductor()->LocationToTicks(CLocation(m_number));
    return { PositionToX(CSlice(offset)), offset<0, offset> length.ToUnits() };
}

int CVerticalMeasure::GetTickAt(const CSlice& position) const
{
    return m_score.GetConductor()->LocationToTicks(CLocation(m_number, position));
}

namespace {
// Between the slices that the test accepts, and the edges of the measure.
template <class Test>
int InterpolateBetween(const CVerticalMeasure& measure, const CSlice& position, Test test)
{
    double x0 = 0, x1 = measure.right - measure.left;
    double from = 0, to = measure.length.FractionValue();
    for (const CVerticalSlice* slice : measure.GetSlices()) {
        if (!slice->IsRealPosition() || !test(*slice))
            continue;
        const double at = slice->GetPosition().FractionValue();
        if (slice->GetPosition() > position) {
            x1 = slice->x;
            to = at;
            break;
        }
        x0 = slice->x;
        from = std::max(0.0, at);
    }
    const double part = to > from ? (position.FractionValue() - from) / (to - from) : 0;
    return measure.GetLeftX() + static_cast<int>(x0 + std::clamp(part, 0.0, 1.0) * (x1 - x0));
}
}

int CVerticalMeasure::GetSliceLeft(const CSlice& position) const
{
    if (const CVerticalSlice* slice = FindSlice(position))
        return GetLeftX() + slice->x - slice->GetExtents().left;
    return InterpolateBetween(*this, position, [](const CVerticalSlice&) { return true; });
}

int CVerticalMeasure::GetChordX(const CSlice& position) const
{
    return InterpolateBetween(*this, position, [](const CVerticalSlice& slice) {
        return std::any_of(
            slice.GetObjects().begin(), slice.GetObjects().end(),
            [](CVerticalObject* object) { return object->IsKindOf(CChordCell::Class); });
    });
}

// ---- Adjustment barlines and layout marks -------------------------------------------------------

void CVerticalMeasure::InsertAdjustmentBarline(CAdjustmentBarline& barline)
{
    int index = m_adjustments.Size();
    while (index > 0 && barline.GetLocation() < m_adjustments[index - 1]->GetLocation())
        --index;
    m_adjustments.Insert(index, &barline);
}

void CVerticalMeasure::RemoveAdjustmentBarline(CAdjustmentBarline& barline)
{
    m_adjustments.Remove(&barline);
}

CAdjustmentBarline* CVerticalMeasure::FindAdjustmentBarline(const CSlice& position) const
{
    for (CAdjustmentBarline* barline : m_adjustments)
        if (barline->GetEngrave() && barline->GetLocation().slice == position)
            return barline;
    return nullptr;
}

void CVerticalMeasure::SetLayoutMark(int which, int kind)
{
    if (!kind)
        m_marks[which].reset();
    else if (!m_marks[which] || m_marks[which]->kind != kind)
        m_marks[which] = std::make_unique<CVerticalMeasureLayoutObject>(*this, kind);
}

// ---- As a notation object -----------------------------------------------------------------------

CNotation* CVerticalMeasure::GetParent() const { return system; }

CRect CVerticalMeasure::GetRect(CNotateDC&, bool) const
{
    if (!system)
        return {};
    return { 0, -system->topExtent, right - left, system->GetHeight() - system->topExtent };
}

// Of a collapsed rest only the last measure is drawn; all of them have its place.
bool CVerticalMeasure::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    if (walk.kind == CListDescendentInfo::Draw && !IsDrawn())
        return true;
    if (walk.throughSlices) {
        const int count = m_slices.Size();
        for (int i = 0; i < count; ++i)
            if (!visit(*m_slices[walk.forward ? i : count - 1 - i], walk))
                return false;
    }
    for (CAdjustmentBarline* barline : m_adjustments)
        if (!visit(*barline, walk))
            return false;
    for (auto& mark : m_marks)
        if (mark && !visit(*mark, walk))
            return false;
    return true;
}

bool CVerticalMeasure::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.measure = m_number;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        return score.GetVerticalMeasure(k.measure);
    };
    return true;
}
}

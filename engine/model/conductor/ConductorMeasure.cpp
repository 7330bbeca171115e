#include "engine/model/conductor/ConductorMeasure.h"

#include "Undo/src/UndoManager.h"
#include "engine/engrave/marks/EngraveAdjustmentBarline.h"
#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveUpbeat.h"
#include "engine/model/LoadedParts.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace NE {
PERSISTENT_CLASS(CConductorMeasureHorzSpace, CUndoObj, 513)
PERSISTENT_CLASS(CConductorMeasure, CTrackMeasure, 513)
PERSISTENT_CLASS(CConductorMeasureArray, CTrackMeasureArray, 513)

// ---- The measure --------------------------------------------------------------------------------

CConductorMeasure::CConductorMeasure(CTrackMeasureArray* array, int index,
                                     const CMeasureStart& start, const CMeterDef& meter,
                                     const CMeterDef& grouping)
    : CTrackMeasure(array, index, start), m_meter(meter), m_grouping(grouping),
      m_length(meter.GetMeasureLength()), m_storedIndex(static_cast<std::int16_t>(index))
{
}

CConductor* CConductorMeasure::GetConductor() const
{
    CTrack* track = GetOwningTrack();
    ENGINE_ASSERT(track && track->IsConductor(), "Cndrmeas");
    return static_cast<CConductor*>(track);
}

int CConductorMeasure::GetStartTick() const
{
    return static_cast<CConductorMeasureArray*>(m_array)->GetStartTick(m_index);
}

void CConductorMeasure::SetMeterAndGrouping(CUndoManager* undo, const CMeterDef& meter,
                                            const CMeterDef& grouping)
{
    RecordChange(undo);
    m_meter = meter;
    m_grouping = grouping;
    m_length = meter.GetMeasureLength();
    static_cast<CConductorMeasureArray*>(m_array)->OnLengthChanged(m_index);
}

void CConductorMeasure::SetBeamGroupingMeter(CUndoManager* undo, const CMeterDef& grouping)
{
    RecordChange(undo);
    m_grouping = grouping;
}

void CConductorMeasure::SetTimeSignatureMode(CUndoManager* undo, int mode)
{
    RecordChange(undo);
    m_meterDisplay = static_cast<std::uint16_t>(mode);
}

void CConductorMeasure::SetUpbeat(CUndoManager* undo, bool upbeat)
{
    RecordChange(undo);
    m_upbeat = upbeat;
}

// ---- Repeats and endings ------------------------------------------------------------------------

namespace {

// What is left of a barline's style, and what comes in, when one side of it starts or ends a
// repeat.
struct RepeatSide
{
    int alone; // the style when only this side repeats
    int other; // when only the other does
};
constexpr RepeatSide StartSide{ CEngraveBarline::Start, CEngraveBarline::End };
constexpr RepeatSide EndSide{ CEngraveBarline::End, CEngraveBarline::Start };

void StyleBarline(CUndoManager* undo, CConductorMeasure& measure, RepeatSide side, bool on)
{
    CEngraveBarline* barline = measure.GetEngraveBarline(undo, on);
    if (!barline)
        return;
    const int style = barline->GetBarlineStyle();
    const bool isLast = measure.GetMeasureIndex() + 1 == measure.GetConductor()->GetMeasureCount();
    if (on)
        barline->SetBarlineStyle(undo, style == side.other || style == CEngraveBarline::EndAndStart
                                           ? CEngraveBarline::EndAndStart
                                           : side.alone);
    else if (style == CEngraveBarline::EndAndStart)
        barline->SetBarlineStyle(undo, side.other);
    else if (style == side.alone && !isLast) // the song keeps its final barline
        barline->SetBarlineStyle(undo, CEngraveBarline::Single);
}

}

void CConductorMeasure::SetRepeatStart(CUndoManager* undo, bool on, bool rebuild)
{
    RecordChange(undo);
    m_repeatStart = on;
    if (m_index > 0)
        StyleBarline(undo, *GetConductor()->GetConductorMeasure(m_index - 1), StartSide, on);
    MarkForEngravingInAllTracks(undo);
    if (rebuild)
        GetConductor()->BuildBranchInstructions(undo);
}

void CConductorMeasure::SetRepeatEnd(CUndoManager* undo, bool on, bool rebuild)
{
    RecordChange(undo);
    m_repeatEnd = on;
    StyleBarline(undo, *this, EndSide, on);
    MarkForEngravingInAllTracks(undo);
    if (rebuild)
        GetConductor()->BuildBranchInstructions(undo);
}

void CConductorMeasure::SetEndingPasses(CUndoManager* undo, int mask, bool rebuild)
{
    RecordChange(undo);
    m_endingPasses = static_cast<std::uint16_t>(mask);
    MarkForEngravingInAllTracks(undo);
    if (rebuild)
        GetConductor()->BuildBranchInstructions(undo);
}

void CConductorMeasure::SetEndingMeasureCount(CUndoManager* undo, int count)
{
    RecordChange(undo);
    const int marked = std::max<int>(count, m_endingMeasureCount);
    m_endingMeasureCount = static_cast<std::uint16_t>(count);
    GetConductor()->MarkMeasuresForEngravingInAllTracks(undo, m_index, m_index + marked - 1);
}

void CConductorMeasure::SetEndingOption(CUndoManager* undo, int option)
{
    RecordChange(undo);
    m_endingOption = static_cast<std::uint8_t>(option);
    MarkForEngravingInAllTracks(undo);
}

void CConductorMeasure::SetMeasureEnd(CUndoManager* undo, bool repeatEnd, int barlineStyle)
{
    RecordChange(undo);
    m_repeatEnd = repeatEnd;
    if (barlineStyle >= 0)
        GetEngraveBarline(undo, true)->SetBarlineStyle(undo, barlineStyle);
    else if (m_barline)
        m_barline->Delete(undo);
}

int CConductorMeasure::CountEndingPasses() const { return std::popcount(m_endingPasses); }

void CConductorMeasure::CopyRepeatsAndEndings(CUndoManager* undo, const CConductorMeasure& other)
{
    RecordChange(undo);
    m_repeatStart = other.m_repeatStart;
    m_repeatEnd = other.m_repeatEnd;
    m_endingPasses = other.m_endingPasses;
    m_endingMeasureCount = other.m_endingMeasureCount;
    m_endingOption = other.m_endingOption;
}

void CConductorMeasure::ClearRepeatsAndEndings(CUndoManager* undo, bool keepRepeatStart)
{
    RecordChange(undo);
    m_repeatStart = m_repeatStart && keepRepeatStart;
    m_repeatEnd = false;
    m_endingPasses = 0;
    m_endingMeasureCount = 0;
    m_endingOption = 0;
}

// ---- Layout -------------------------------------------------------------------------------------

void CConductorMeasure::SetLayoutDirty(CUndoManager* undo)
{
    RecordChange(undo);
    static_cast<CConductorMeasureArray*>(m_array)->NeedLayout().Set(m_index);
}

void CConductorMeasure::MarkForEngravingInAllTracks(CUndoManager* undo)
{
    GetConductor()->MarkMeasuresForEngravingInAllTracks(undo, m_index, m_index);
}

void CConductorMeasure::OnUndoStateChange(UndoneTo state)
{
    CTrackMeasure::OnUndoStateChange(state);
    if (m_array) {
        auto* measures = static_cast<CConductorMeasureArray*>(m_array);
        measures->NeedLayout().Set(m_index);
        measures->OnLengthChanged(m_index);
    }
}

CStaffArrangement* CConductorMeasure::GetCurrentPart() const
{
    const CSong* song = GetSong();
    return song ? song->GetCurrentStaffArrangement() : nullptr;
}

CConductorMeasureLayoutItem* CConductorMeasure::FindLayoutItem(CStaffArrangement* part, bool create,
                                                               CUndoManager* undo)
{
    CConductorMeasureLayoutItem* item = m_conductorLayout.Find(part);
    if (!item && create) {
        RecordChange(undo);
        item = new CConductorMeasureLayoutItem(undo, part, this);
        m_conductorLayout.Add(undo, item);
    }
    return item;
}

void CConductorMeasure::DeleteLayoutItem(CUndoManager* undo, CStaffArrangement* part)
{
    if (!m_conductorLayout.Find(part))
        return;
    RecordChange(undo);
    m_conductorLayout.Delete(undo, part);
    MarkForEngravingInAllTracks(undo);
    SetLayoutDirty(undo);
}

int CConductorMeasure::GetStretchPercent(CStaffArrangement* part) const
{
    const auto* item = m_conductorLayout.Find(part);
    return item ? item->GetStretchPercent() : 100;
}

int CConductorMeasure::GetStaffSpan(CStaffArrangement* part) const
{
    const auto* item = m_conductorLayout.Find(part);
    return item ? item->GetStaffSpan() : 0;
}

int CConductorMeasure::GetSystemOffset(CStaffArrangement* part) const
{
    const auto* item = m_conductorLayout.Find(part);
    return item ? item->GetSystemOffset() : 0;
}

// An item is made for a value that differs from the default.
void CConductorMeasure::SetStretchPercent(CUndoManager* undo, CStaffArrangement* part, int percent)
{
    if (auto* item = FindLayoutItem(part, percent != 100, undo))
        item->SetStretchPercent(undo, percent);
    MarkForEngravingInAllTracks(undo);
    SetLayoutDirty(undo);
}

void CConductorMeasure::SetStaffSpan(CUndoManager* undo, CStaffArrangement* part, int span)
{
    if (auto* item = FindLayoutItem(part, span != 0, undo))
        item->SetStaffSpan(undo, span);
    MarkForEngravingInAllTracks(undo);
    SetLayoutDirty(undo);
}

void CConductorMeasure::SetSystemOffset(CUndoManager* undo, CStaffArrangement* part, int offset)
{
    if (auto* item = FindLayoutItem(part, offset != 0, undo))
        item->SetSystemOffset(undo, offset);
    MarkForEngravingInAllTracks(undo);
    SetLayoutDirty(undo);
}

bool CConductorMeasure::HasLayoutMark(CStaffArrangement* part, LayoutMark mark) const
{
    const auto* item = m_conductorLayout.Find(part);
    return item && (item->GetMarkKind() == mark || item->GetKeepSystemMarkKind() == mark);
}

void CConductorMeasure::SetLayoutMark(CUndoManager* undo, CStaffArrangement* part, LayoutMark mark,
                                      bool on)
{
    if (auto* item = FindLayoutItem(part, on, undo))
        item->SetMark(undo, mark, on);
    // The system that ends before a break is laid out anew as well.
    const int first = mark == CConductorMeasureLayoutItem::SystemBreak ? m_index - 1 : m_index;
    GetConductor()->MarkMeasuresForEngravingInAllTracks(undo, first, m_index);
}

// ---- Room added by the user ---------------------------------------------------------------------

namespace {

using HorzSpace = CConductorMeasureHorzSpace;

// Cuts an entry in two and shares its amount by length.
void SplitSpace(CUndoManager* undo, HorzSpace& space, const CSlice& position)
{
    const int amountBefore = position.InterpolateToRange(0, space.start, space.amount, space.end);
    auto* rest = new HorzSpace(undo, space.amount - amountBefore, position, space.end);
    rest->next = space.next;
    space.RecordChange(undo);
    space.next = rest;
    space.end = position;
    space.amount = static_cast<std::int16_t>(amountBefore);
}

}

// Afterwards entries cover the range without a gap, and one starts and one ends at each of its
// ends.
void CConductorMeasure::MakeSpaceBoundaries(CUndoManager* undo, const CSlice& from,
                                            const CSlice& to)
{
    HorzSpace* before = nullptr;
    const auto addBetween = [&](const CSlice& start, const CSlice& end, HorzSpace* next) {
        auto* space = new HorzSpace(undo, 0, start, end);
        space->next = next;
        if (before) {
            before->RecordChange(undo);
            before->next = space;
        } else {
            RecordChange(undo);
            m_horizontalSpace = space;
        }
        return space;
    };

    CSlice position = from;
    for (HorzSpace* space = m_horizontalSpace; position < to; space = before->next) {
        if (!space || space->start > position) {
            if (!space || space->start >= to)
                space = addBetween(position, to, space);
            else
                space = addBetween(position, space->start, space);
        } else if (space->end > position) {
            if (space->start < position) {
                SplitSpace(undo, *space, position);
                before = space;
                continue;
            }
            if (space->end > to)
                SplitSpace(undo, *space, to);
        }
        if (space->end > position)
            position = space->end;
        before = space;
    }
}

void CConductorMeasure::AddHorizontalSpace(CUndoManager* undo, int amount, const CSlice& from,
                                           const CSlice& to)
{
    if (from >= to)
        return;
    MarkForEngravingInAllTracks(undo);
    MakeSpaceBoundaries(undo, from, to);
    int remaining = amount;
    for (HorzSpace* space = m_horizontalSpace; space && space->start < to; space = space->next) {
        if (space->end <= from)
            continue;
        const int share = space->end == to
                              ? remaining
                              : space->end.InterpolateToRange(0, space->start, remaining, to);
        space->RecordChange(undo);
        space->amount = static_cast<std::int16_t>(space->amount + share);
        remaining -= share;
    }
}

void CConductorMeasure::RemoveHorizontalSpace(CUndoManager* undo, const CSlice& from,
                                              const CSlice& to)
{
    if (from >= to)
        return;
    MarkForEngravingInAllTracks(undo);
    MakeSpaceBoundaries(undo, from, to);
    HorzSpace* before = nullptr;
    for (HorzSpace* space = m_horizontalSpace; space;) {
        HorzSpace* const next = space->next;
        if (space->start >= from && space->start < to) {
            if (before) {
                before->RecordChange(undo);
                before->next = next;
            } else {
                RecordChange(undo);
                m_horizontalSpace = next;
            }
            space->DeleteUndoable(undo);
        } else
            before = space;
        space = next;
    }
}

void CConductorMeasure::ClearHorizontalSpace(CUndoManager* undo)
{
    MarkForEngravingInAllTracks(undo);
    RecordChange(undo);
    for (HorzSpace* space = std::exchange(m_horizontalSpace, nullptr); space;)
        std::exchange(space, space->next)->DeleteUndoable(undo);
}

int CConductorMeasure::GetHorizontalSpaceBetween(const CSlice& from, const CSlice& to,
                                                 const HorzSpace*& cursor)
{
    int sum = 0;
    for (; cursor && cursor->start < to; cursor = cursor->next) {
        if (cursor->end <= from)
            continue;
        const auto amountBefore = [&](const CSlice& position) {
            return position.InterpolateToRange(0, cursor->start, cursor->amount, cursor->end);
        };
        sum += (cursor->end > to ? amountBefore(to) : cursor->amount) -
               (cursor->start < from ? amountBefore(from) : 0);
        if (cursor->end > to)
            break;
    }
    return sum;
}

// ---- Barlines, brackets and what else it owns ---------------------------------------------------

void CConductorMeasure::ClearAdjustmentBarlines(CUndoManager* undo)
{
    RecordChange(undo);
    for (auto* barline = std::exchange(m_adjustmentBarlines, nullptr); barline;)
        std::exchange(barline, barline->GetNext())->Delete(undo, false);
}

void CConductorMeasure::AddEngrave(CUndoManager* undo, CEngrave* engrave)
{
    if (auto* barline = As<CEngraveBarline>(engrave)) {
        ENGINE_ASSERT(!m_barline, "Cndrmeas");
        RecordChange(undo);
        m_barline = barline;
    } else if (auto* adjustment = As<CEngraveAdjustmentBarline>(engrave)) {
        CEngraveAdjustmentBarline* before = nullptr;
        for (auto* next = m_adjustmentBarlines;
             next && next->GetPosition() < adjustment->GetPosition(); next = next->GetNext())
            before = next;
        adjustment->RecordChange(undo);
        if (before) {
            before->RecordChange(undo);
            adjustment->SetNext(before->GetNext());
            before->SetNext(adjustment);
        } else {
            RecordChange(undo);
            adjustment->SetNext(m_adjustmentBarlines);
            m_adjustmentBarlines = adjustment;
        }
    } else if (auto* bracket = As<CEngraveBracket>(engrave)) {
        GetEngraveBracketList(undo, true)->AddBracket(undo, bracket, true);
    } else if (auto* brackets = As<CEngraveBracketList>(engrave)) {
        ENGINE_ASSERT(!m_brackets, "Cndrmeas");
        RecordChange(undo);
        m_brackets = brackets;
    } else
        CTrackMeasure::AddEngrave(undo, engrave);
}

bool CConductorMeasure::RemoveEngrave(CUndoManager* undo, CEngrave* engrave)
{
    if (engrave->IsKindOf(CEngraveBarline::Class)) {
        ENGINE_ASSERT(m_barline == engrave, "Cndrmeas");
        RecordChange(undo);
        m_barline = nullptr;
    } else if (auto* adjustment = As<CEngraveAdjustmentBarline>(engrave)) {
        CEngraveAdjustmentBarline* before = nullptr;
        for (auto* next = m_adjustmentBarlines; next != adjustment; next = next->GetNext()) {
            ENGINE_ASSERT(next, "Cndrmeas");
            before = next;
        }
        if (before) {
            before->RecordChange(undo);
            before->SetNext(adjustment->GetNext());
        } else {
            RecordChange(undo);
            m_adjustmentBarlines = adjustment->GetNext();
        }
    } else if (auto* bracket = As<CEngraveBracket>(engrave)) {
        ENGINE_ASSERT(m_brackets, "Cndrmeas");
        m_brackets->RemoveBracket(undo, bracket);
    } else if (engrave->IsKindOf(CEngraveBracketList::Class)) {
        ENGINE_ASSERT(m_brackets == engrave, "Cndrmeas");
        RecordChange(undo);
        m_brackets = nullptr;
    } else
        return CTrackMeasure::RemoveEngrave(undo, engrave);
    return true;
}

void CConductorMeasure::DeleteContents(CUndoManager* undo)
{
    CTrackMeasure::DeleteContents(undo);
    if (m_barline)
        std::exchange(m_barline, nullptr)->Delete(undo, false);
    ClearAdjustmentBarlines(undo);
    if (m_brackets)
        std::exchange(m_brackets, nullptr)->Delete(undo, false);
    for (CBranchInstruction*& first : m_branches)
        for (auto* instruction = std::exchange(first, nullptr); instruction;)
            std::exchange(instruction, instruction->next)->DeleteUndoable(undo);
    for (HorzSpace* space = std::exchange(m_horizontalSpace, nullptr); space;)
        std::exchange(space, space->next)->DeleteUndoable(undo);
    m_conductorLayout.DeleteAll(undo);
}

void CConductorMeasure::ScaleMeasurePositions(CUndoManager* undo, int a, int b)
{
    CMeterDef meter = m_meter, grouping = m_grouping;
    meter.Scale(b, a);
    grouping.Scale(b, a);
    SetMeterAndGrouping(undo, meter, grouping);
    CTrackMeasure::ScaleMeasurePositions(undo, a, b);
    for (HorzSpace* space = m_horizontalSpace; space; space = space->next) {
        space->RecordChange(undo);
        for (CSlice* position : { &space->start, &space->end })
            position->Set(position->numerator * b, position->denominator * a, position->offset);
    }
}

// ---- The song file ------------------------------------------------------------------------------

void CConductorMeasureHorzSpace::Serialize(CArchive& ar)
{
    ar.Int16(amount);
    start.Serialize(ar);
    end.Serialize(ar);
    ar.Ref(next);
}

void CConductorMeasure::Serialize(CArchive& ar)
{
    CTrackMeasure::Serialize(ar);
    std::int32_t startTick = ar.IsStoring() ? GetStartTick() : 0; // the lengths say it
    ar.Int32(startTick);
    m_meter.Serialize(ar);
    if (ar.From(403))
        m_grouping.Serialize(ar);
    else if (ar.IsLoading())
        m_grouping = m_meter;
    if (ar.From(421))
        ar.Int16(m_storedIndex);
    else if (ar.IsLoading())
        m_storedIndex = static_cast<std::int16_t>(m_index);
    if (ar.From(421) && ar.Before(425))
        ar.Skip(2 + 6);
    std::int32_t length = m_length; // the meter says it
    ar.Int16(length);
    if (ar.IsLoading()) {
        if (m_meter.GetMeasureLength() <= 0 ||
            m_meter.GetMeasureLength() >= CMeterDef::MeasureLengthLimit)
            throw CArchiveException(CArchiveException::BadData, "a measure without length");
        m_length = m_meter.GetMeasureLength();
    }

    ar.UInt8(m_repeatStart);
    ar.UInt8(m_repeatEnd);
    if (ar.From(472))
        ar.UInt16(m_endingPasses);
    else {
        // One pass, by its number.
        int pass = std::bit_width(m_endingPasses);
        ar.UInt16(pass);
        if (ar.IsLoading())
            m_endingPasses =
                pass > 0 && pass <= 16 ? static_cast<std::uint16_t>(1 << (pass - 1)) : 0;
    }
    ar.UInt16(m_endingMeasureCount);
    ar.UInt8(m_endingOption);

    ar.Ref(m_barline);
    if (ar.Before(435)) {
        CEngraveUpbeat* upbeat = nullptr; // no longer used: it goes when all is read
        ar.Ref(upbeat);
    }
    ar.Ref(m_brackets);
    if (ar.From(406))
        ar.Ref(m_horizontalSpace);

    if (ar.From(429))
        ar.UInt16(m_meterDisplay);
    else if (ar.From(425))
        ar.Skip(1);
    if (ar.From(435))
        ar.UInt8(m_upbeat);
    if (ar.From(458)) {
        std::uint8_t hasLayout = !m_conductorLayout.IsEmpty();
        ar.UInt8(hasLayout);
        if (hasLayout)
            m_conductorLayout.Serialize(ar);
    }
    if (ar.From(472)) {
        ar.Ref(m_branches[static_cast<int>(BranchList::InEffect)]);
        ar.Ref(m_branches[static_cast<int>(BranchList::Computed)]);
        ar.UInt8(m_branchesEdited);
    }
    if (ar.From(510))
        ar.Ref(m_adjustmentBarlines);
}

void CConductorMeasure::CheckLoaded(CLoadedParts& parts) const
{
    CTrackMeasure::CheckLoaded(parts);
    if (m_barline)
        parts.Add(m_barline, m_barline->GetParent() == this);
    for (auto* barline = m_adjustmentBarlines; barline; barline = barline->GetNext())
        parts.Add(barline, barline->GetParent() == this);
    if (m_brackets) {
        parts.Add(m_brackets, m_brackets->GetParent() == this);
        for (auto* bracket = m_brackets->GetFirst(); bracket; bracket = bracket->GetNext())
            parts.Add(bracket, (!bracket->GetParent() || bracket->GetParent() == this) &&
                                   bracket->GetList() == m_brackets &&
                                   parts.HasTrack(bracket->GetTopTrack()) &&
                                   parts.HasTrack(bracket->GetBottomTrack()));
    }
    const auto isTarget = [this](int target) {
        return (target >= 0 && target <= GetArray()->Size()) ||
               target == CBranchInstruction::GoOn || target == CBranchInstruction::EndOfSong;
    };
    for (const CBranchInstruction* instruction : m_branches)
        for (; instruction; instruction = instruction->next)
            parts.Add(instruction, isTarget(instruction->target));
    for (auto* item = m_conductorLayout.First(); item; item = m_conductorLayout.Next(item))
        parts.Require((!item->GetKey() || parts.Has(item->GetKey())) && item->GetOwner() == this);
    for (const HorzSpace* space = m_horizontalSpace; space; space = space->next)
        parts.Add(space);
}

// ---- The array ----------------------------------------------------------------------------------

CConductorMeasure* CConductorMeasureArray::GetConductorMeasure(int index) const
{
    ENGINE_ASSERT(index >= 0 && index < Size(), "Cndrmeas");
    return static_cast<CConductorMeasure*>(m_slots[index].GetMeasure());
}

void CConductorMeasureArray::AppendMeasures(CUndoManager* undo, const CMeterDef& meter,
                                            const CMeterDef& grouping, int newCount)
{
    if (newCount > Size())
        InsertMeasures(undo, meter, grouping, Size(), newCount - Size());
}

void CConductorMeasureArray::CheckRoom(int added) const
{
    if (added > MostMeasures - Size())
        ThrowNotationWarning(14118, "The song would become too long: it can have " +
                                        std::to_string(MostMeasures) + " measures.");
}

void CConductorMeasureArray::InsertMeasures(CUndoManager* undo, const CMeterDef& meter,
                                            const CMeterDef& grouping, int index, int count,
                                            bool keepsMusic)
{
    ENGINE_ASSERT(index >= 0 && index <= Size(), "Cndrmeas");
    ENGINE_ASSERT(meter.GetMeasureLength() > 0, "Cndrmeas");
    if (count <= 0)
        return;
    CheckRoom(count);
    const CMeasureStart start = GetStartAfter(index - 1);
    std::vector<Slot> slots;
    slots.reserve(count);
    for (int i = index; i < index + count; ++i)
        slots.emplace_back(new CConductorMeasure(this, i, start, meter, grouping));
    InsertSlots(index, std::move(slots));
    NoteInsertion(undo, index, count, keepsMusic);
}

void CConductorMeasureArray::DeleteMeasures(CUndoManager* undo, int index, int count,
                                            bool keepsMusic)
{
    count = std::min(count, Size() - index);
    for (int i = index; i < index + count; ++i)
        GetConductorMeasure(i)->DeleteContents(undo);
    Remove(undo, index, count, keepsMusic);
}

void CConductorMeasureArray::ReplaceMeasures(CUndoManager* undo, int index, int count,
                                             const std::vector<Bar>& bars)
{
    CheckRoom(static_cast<int>(bars.size()) - count);
    std::vector<Slot> slots;
    int next = index; // of those there now
    for (const Bar& bar : bars) {
        if (bar.measure) {
            for (; GetConductorMeasure(next) != bar.measure; ++next)
                GetConductorMeasure(next)->DeleteContents(undo);
            ++next;
        }
        slots.emplace_back(bar.measure ? bar.measure
                                       : new CConductorMeasure(this, index, GetStartAfter(next - 1),
                                                               bar.meter, bar.grouping));
    }
    for (; next < index + count; ++next)
        GetConductorMeasure(next)->DeleteContents(undo);
    ReplaceSlots(undo, index, count, std::move(slots));
}

void CConductorMeasureArray::CopyFrom(CUndoManager* undo, const CConductorMeasureArray& other)
{
    DeleteMeasures(undo, 0, Size());
    for (int i = 0; i < other.Size(); ++i) {
        const CConductorMeasure& source = *other.GetConductorMeasure(i);
        InsertMeasures(undo, source.GetMeter(), source.GetBeamGrouping(), i, 1);
    }
}

namespace {

// Marks the measures again that a change elsewhere concerns.
class CRelayoutStep : public CUndoData
{
public:
    CRelayoutStep(int first, int last) : m_first(first), m_last(last) {}
    void Apply(CUndoObj& object) override
    {
        static_cast<CConductorMeasureArray&>(object).NeedLayout().SetRange(m_first, m_last);
    }

private:
    int m_first, m_last;
};

}

void CConductorMeasureArray::MarkForRelayout(CUndoManager* undo, int first, int last)
{
    m_needLayout.SetRange(first, last);
    if (undo && undo->IsOpen())
        RecordStep(undo, std::make_unique<CRelayoutStep>(first, last));
}

void CConductorMeasureArray::OnLengthChanged(int from)
{
    m_validStarts = std::min(m_validStarts, from + 1);
}

void CConductorMeasureArray::OnMeasuresMoved(const CMeasureMove& move, int firstChanged,
                                             int lastChanged)
{
    move.count > 0 ? m_needLayout.Insert(move.index, move.count)
                   : m_needLayout.Remove(move.index, -move.count);
    m_needLayout.SetRange(firstChanged, lastChanged);
    OnLengthChanged(move.index);
    if (move.keepsMusic)
        m_firstShiftedTick = std::min(m_firstShiftedTick, GetStartTick(move.index));
}

void CConductorMeasureArray::ClearEngravingMarks()
{
    CTrackMeasureArray::ClearEngravingMarks();
    m_firstShiftedTick = INT_MAX;
}

const std::vector<std::int32_t>& CConductorMeasureArray::GetStarts() const
{
    const int count = Size() + 1;
    if (m_validStarts < count || static_cast<int>(m_starts.size()) != count) {
        m_starts.resize(count);
        m_starts[0] = 0;
        for (int i = std::clamp(m_validStarts, 1, count); i < count; ++i)
            m_starts[i] = m_starts[i - 1] + GetConductorMeasure(i - 1)->m_length;
        m_validStarts = count;
    }
    return m_starts;
}

int CConductorMeasureArray::GetStartTick(int index) const { return GetStarts()[index]; }
int CConductorMeasureArray::GetEndTick() const { return GetStarts().back(); }

int CConductorMeasureArray::LocationToTicks(const CLocation& location) const
{
    ENGINE_ASSERT(location.measure >= 0, "Cndrmeas");
    const int units = location.slice.ToUnits();
    if (location.measure < Size())
        return GetStarts()[location.measure] + units;
    const int length = Size() ? Last()->m_length : CSlice::Whole;
    return GetEndTick() + (location.measure - Size()) * length + units;
}

CLocation CConductorMeasureArray::TicksToLocation(int tick) const
{
    if (tick < 0 || !Size()) {
        const int length = Size() ? GetConductorMeasure(0)->m_length : CSlice::Whole;
        return CLocation(tick / length, tick % length);
    }
    const auto& starts = GetStarts();
    const int last = Size() - 1;
    if (tick >= starts[last]) {
        const int length = Last()->m_length;
        return CLocation(last + (tick - starts[last]) / length, (tick - starts[last]) % length);
    }
    const auto after = std::upper_bound(starts.begin(), starts.end() - 1, tick);
    const int index = static_cast<int>(after - starts.begin()) - 1;
    return CLocation(index, tick - starts[index]);
}
}

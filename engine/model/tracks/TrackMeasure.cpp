#include "engine/model/tracks/TrackMeasure.h"

#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveSpanningObject.h"
#include "engine/model/LoadedParts.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/tracks/TrackMidMeasureClef.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <cstdlib>

namespace NE {
PERSISTENT_CLASS(CTrackMeasure, CTrackPosition, 513)

CTrackMeasure::CTrackMeasure(CTrackMeasureArray* array, int index, const CMeasureStart& start)
    : m_array(array), m_index(index), m_start(start)
{
    new CTrackMeasureZone(nullptr, this, CSlice(), 0, 0);
}

CTrack* CTrackMeasure::GetOwningTrack() const { return m_array ? m_array->GetTrack() : nullptr; }

CTrackMeasure* CTrackMeasure::GetNextMeasure() const { return m_array->Find(m_index + 1); }
CTrackMeasure* CTrackMeasure::GetPreviousMeasure() const { return m_array->Find(m_index - 1); }

CConductorMeasure* CTrackMeasure::GetConductorMeasure() const
{
    const CTrack* track = GetOwningTrack();
    CConductor* conductor = track ? track->GetConductor() : nullptr;
    return conductor ? conductor->GetConductorMeasure(m_index) : nullptr;
}

const CMeterDef& CTrackMeasure::GetMeter() const
{
    const CConductorMeasure* measure = GetConductorMeasure();
    return measure ? measure->GetMeter() : CommonTime;
}

const CMeterDef& CTrackMeasure::GetBeamGrouping() const
{
    const CConductorMeasure* measure = GetConductorMeasure();
    return measure ? measure->GetBeamGrouping() : CommonTime;
}

bool CTrackMeasure::IsBlank() const
{
    const bool plainZone = !m_firstZone || (!m_firstZone->GetNext() && !m_firstZone->IsTuplet() &&
                                            m_firstZone->GetVoiceKind() == SingleVoice);
    return plainZone && !m_firstSlice && !m_firstClef && !m_firstSpan && !m_firstFreeText &&
           !m_spacingAdjustment && m_layout.IsEmpty();
}

// ---- Children -----------------------------------------------------------------------------------

void CTrackMeasure::RecordChangeOf(CUndoManager* undo, const CTrackPosition& child)
{
    if (!IsBeingFilled() || !child.IsKindOf(CTrackMeasureSlice::Class))
        RecordChange(undo);
}

void CTrackMeasure::AddChild(CUndoManager* undo, CTrackPosition* child)
{
    RecordChangeOf(undo, *child);
    if (auto* slice = As<CTrackMeasureSlice>(child))
        InsertSlice(undo, slice);
    else if (auto* zone = As<CTrackMeasureZone>(child))
        InsertZone(undo, zone);
    else if (auto* clef = As<CTrackMidMeasureClef>(child))
        InsertClef(undo, clef);
    else
        ENGINE_FAIL("Trckmeas");
}

// The first slice at or after its place moves on; what is appended finds its place at once.
void CTrackMeasure::InsertSlice(CUndoManager* undo, CTrackMeasureSlice* slice)
{
    m_mayHaveOrnaments = m_mayHaveOrnaments || slice->GetFirstOrnament();
    CTrackMeasureSlice* before = m_lastSlice;
    while (before && before->GetPosition() > slice->GetPosition())
        before = before->GetPrevious();
    ENGINE_ASSERT(!before || before->GetPosition() != slice->GetPosition(), "Trckmeas");

    CTrackMeasureSlice* after = before ? before->GetNext() : m_firstSlice;
    slice->SetPrevious(before);
    slice->SetNext(after);
    if (before) {
        before->RecordChange(undo);
        before->SetNext(slice);
    } else
        m_firstSlice = slice;
    if (after) {
        after->RecordChange(undo);
        after->SetPrevious(slice);
    } else
        m_lastSlice = slice;
}

void CTrackMeasure::InsertClef(CUndoManager* undo, CTrackMidMeasureClef* clef)
{
    CTrackMidMeasureClef* before = nullptr;
    CTrackMidMeasureClef* after = m_firstClef;
    while (after && after->GetPosition() < clef->GetPosition()) {
        before = after;
        after = after->GetNext();
    }
    clef->SetPrevious(before);
    clef->SetNext(after);
    if (before) {
        before->RecordChange(undo);
        before->SetNext(clef);
    } else
        m_firstClef = clef;
    if (after) {
        after->RecordChange(undo);
        after->SetPrevious(clef);
    }
}

namespace {

// Takes an element out of a list whose elements hold the links and whose owner the head.
template <class T>
void Unlink(CUndoManager* undo, T*& first, T* element)
{
    element->RecordChange(undo);
    T* const before = element->GetPrevious();
    T* const after = element->GetNext();
    ENGINE_ASSERT(before ? before->GetNext() == element : first == element, "Trckmeas");
    if (before) {
        before->RecordChange(undo);
        before->SetNext(after);
    } else
        first = after;
    if (after) {
        after->RecordChange(undo);
        after->SetPrevious(before);
    }
    element->SetPrevious(nullptr);
    element->SetNext(nullptr);
}

template <class T>
void LinkFirst(CUndoManager* undo, T*& first, T* element)
{
    element->RecordChange(undo);
    element->SetPrevious(nullptr);
    element->SetNext(first);
    if (first) {
        first->RecordChange(undo);
        first->SetPrevious(element);
    }
    first = element;
}

}

void CTrackMeasure::RemoveChild(CUndoManager* undo, CTrackPosition* child)
{
    RecordChangeOf(undo, *child);
    if (auto* slice = As<CTrackMeasureSlice>(child)) {
        CTrackMeasureSlice* const before = slice->GetPrevious();
        Unlink(undo, m_firstSlice, slice);
        if (m_lastSlice == slice)
            m_lastSlice = before;
    } else if (auto* zone = As<CTrackMeasureZone>(child))
        UnlinkZone(undo, zone);
    else if (auto* clef = As<CTrackMidMeasureClef>(child))
        Unlink(undo, m_firstClef, clef);
    else
        ENGINE_FAIL("Trckmeas");
}

void CTrackMeasure::AddEngrave(CUndoManager* undo, CEngrave* engrave)
{
    RecordChange(undo);
    if (auto* text = As<CEngraveFreeText>(engrave))
        LinkFirst(undo, m_firstFreeText, text);
    else if (auto* span = As<CEngraveSpanningObject>(engrave)) {
        LinkFirst(undo, m_firstSpan, span);
        NoteSpans();
    } else
        ENGINE_FAIL("Trckmeas");
}

bool CTrackMeasure::RemoveEngrave(CUndoManager* undo, CEngrave* engrave)
{
    RecordChange(undo);
    if (auto* text = As<CEngraveFreeText>(engrave))
        Unlink(undo, m_firstFreeText, text);
    else if (auto* span = As<CEngraveSpanningObject>(engrave))
        Unlink(undo, m_firstSpan, span);
    else
        return false;
    return true;
}

void CTrackMeasure::DeleteContents(CUndoManager* undo)
{
    RecordChange(undo);
    const auto deletePositions = [&](auto*& first) {
        for (auto* position = std::exchange(first, nullptr); position;) {
            auto* const next = position->GetNext();
            position->DeletePosition(undo, false);
            position = next;
        }
    };
    const auto deleteEngraves = [&](auto*& first) {
        for (auto* engrave = std::exchange(first, nullptr); engrave;) {
            auto* const next = engrave->GetNext();
            engrave->Delete(undo, false);
            engrave = next;
        }
    };
    deletePositions(m_firstSlice);
    m_lastSlice = nullptr;
    deletePositions(m_firstZone);
    deleteEngraves(m_firstSpan);
    deleteEngraves(m_firstFreeText);
    deletePositions(m_firstClef);
    m_layout.DeleteAll(undo);
}

// ---- Slices -------------------------------------------------------------------------------------

CTrackMeasureSlice* CTrackMeasure::GetSliceAt(const CSlice& position) const
{
    CTrackMeasureSlice* slice = FindLastSliceAtOrBefore(position);
    return slice && slice->GetPosition() == position ? slice : nullptr;
}

CTrackMeasureSlice* CTrackMeasure::MakeSlice(CUndoManager* undo, const CSlice& position,
                                             SoundingNotes sounding)
{
    if (CTrackMeasureSlice* slice = GetSliceAt(position))
        return slice;
    auto* slice = new CTrackMeasureSlice(undo, position, this);
    if (sounding == SoundingNotes::Continue)
        slice->ContinueSoundingNotes(undo);
    return slice;
}

CTrackMeasureSlice* CTrackMeasure::FindLastSliceAtOrBefore(const CSlice& position) const
{
    CTrackMeasureSlice* slice = m_lastSlice;
    while (slice && slice->GetPosition() > position)
        slice = slice->GetPrevious();
    return slice;
}

CTrackMeasureSlice* CTrackMeasure::FindFirstSliceAtOrAfter(const CSlice& position) const
{
    CTrackMeasureSlice* slice = m_firstSlice;
    while (slice && slice->GetPosition() < position)
        slice = slice->GetNext();
    return slice;
}

CTrackMeasureSlice* CTrackMeasure::FindDownbeatSlice() const
{
    CTrackMeasureSlice* slice = FindFirstSliceAtOrAfter(CSlice());
    return slice && slice->GetPosition() == CSlice() ? slice : nullptr;
}

bool CTrackMeasure::StartsWithContinuedNote() const
{
    if (const CTrackMeasureSlice* first = FindDownbeatSlice())
        for (auto* note = first->GetFirstNote(); note; note = note->GetNextInSlice())
            if (!note->IsAttack())
                return true;
    return false;
}

bool CTrackMeasure::HasNoteOfVoiceAt(const CSlice& position, int voice, bool attacksOnly) const
{
    const CTrackMeasureSlice* slice = FindLastSliceAtOrBefore(position);
    if (!slice)
        return false;
    if (slice->GetPosition() == position)
        return slice->HasNoteInVoice(voice, attacksOnly);
    if (!attacksOnly)
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if ((voice == AnyVoice || note->GetVoice() == voice) &&
                note->GetNotatedEnd() > GetLocation(position))
                return true;
    return false;
}

CLocation CTrackMeasure::GetLatestNotatedEnd() const
{
    CLocation latest = GetLocation();
    for (auto* slice = m_firstSlice; slice; slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            latest = std::max(latest, note->GetNotatedEnd());
    return latest;
}

int CTrackMeasure::GetMaxLyricVerseCount() const
{
    int most = 0;
    for (auto* slice = m_firstSlice; slice; slice = slice->GetNext())
        if (const auto* lyric = slice->FindMark<CEngraveLyric>())
            most = std::max(most, lyric->GetVerseCount());
    return most;
}

// ---- Clefs --------------------------------------------------------------------------------------

void CTrackMeasure::SetClef(CUndoManager* undo, ClefCode clef)
{
    if (m_start.clef == clef && !m_firstClef)
        return;
    RecordChange(undo);
    SetNeedsEngraving(undo);
    m_start.clef = clef;
    while (m_firstClef && m_firstClef->GetClef() == clef)
        m_firstClef->DeletePosition(undo);
}

CTrackMidMeasureClef* CTrackMeasure::FindMidMeasureClef(const CSlice& position, bool orBefore) const
{
    CSlice wanted = position;
    wanted.offset = CSlice::MidMeasureClefOffset;
    CTrackMidMeasureClef* found = nullptr;
    for (auto* clef = m_firstClef; clef && clef->GetPosition() <= wanted; clef = clef->GetNext())
        found = clef;
    return found && (orBefore || found->GetPosition() == wanted) ? found : nullptr;
}

ClefCode CTrackMeasure::GetClefAt(const CSlice& position, bool orBefore) const
{
    const CTrackMidMeasureClef* clef = FindMidMeasureClef(position, orBefore);
    return clef ? clef->GetClef() : m_start.clef;
}

ClefCode CTrackMeasure::GetClefAtEnd() const
{
    ClefCode last = m_start.clef;
    for (auto* clef = m_firstClef; clef; clef = clef->GetNext())
        last = clef->GetClef();
    return last;
}

void CTrackMeasure::SetMidMeasureClef(CUndoManager* undo, const CSlice& position, ClefCode clef)
{
    if (CTrackMidMeasureClef* present = FindMidMeasureClef(position))
        present->SetClef(undo, clef);
    else
        new CTrackMidMeasureClef(undo, position, clef, this);
    SetNeedsEngraving(undo);
}

bool CTrackMeasure::HasOtherMidMeasureClef(ClefCode clef) const
{
    for (auto* present = m_firstClef; present; present = present->GetNext())
        if (present->GetClef() != clef)
            return true;
    return false;
}

// ---- Keys ---------------------------------------------------------------------------------------

void CTrackMeasure::SetKeySignature(CUndoManager* undo, const CKeyDef& key, bool concert)
{
    CMeasureStart start = m_start;
    start.SetKey(key, concert, GetOwningTrack() ? GetOwningTrack()->GetTransposition() : 0);
    if (start == m_start)
        return;
    RecordChange(undo);
    m_start = start;
    SetNeedsEngraving(undo);
}

void CTrackMeasure::SetStartsKeySignature(CUndoManager* undo, bool shows)
{
    if (m_start.showsKey == shows)
        return;
    RecordChange(undo);
    m_start.showsKey = shows;
}

CKeyDef CTrackMeasure::GetKeyBefore(bool concert) const
{
    const CMeasureStart start = m_index > 0 ? m_array->GetStart(m_index - 1) : m_start;
    return concert ? start.GetConcertKey() : start.GetWrittenKey();
}

void CTrackMeasure::NoteOrnaments()
{
    for (auto* slice = m_firstSlice; slice && !m_mayHaveOrnaments; slice = slice->GetNext())
        m_mayHaveOrnaments = slice->GetFirstOrnament();
}

void CTrackMeasure::NoteSpans()
{
    m_mayHaveSpans = true;
    if (m_array)
        m_array->WithSpans().Set(m_index);
}

void CTrackMeasure::MarkOrnamentsForKeyChange(CUndoManager* undo)
{
    for (auto* slice = m_mayHaveOrnaments ? m_firstSlice : nullptr; slice; slice = slice->GetNext())
        for (auto* ornament = slice->GetFirstOrnament(); ornament; ornament = ornament->GetNext())
            ornament->ForgetChosenAccidentals(undo);
}

// ---- Marks --------------------------------------------------------------------------------------

namespace {

CEngraveGraceNoteGroup* GraceNotesAtStart(const CTrackMeasure& measure)
{
    const CTrackMeasureSlice* first = measure.FindDownbeatSlice();
    return first ? first->FindGraceNoteGroup() : nullptr;
}

}

// Grace notes at a measure's start are written at the end of the measure before.
void CTrackMeasure::SetNeedsEngraving(CUndoManager* undo)
{
    RecordChange(undo);
    if (!m_array)
        return;
    SetChangedFlags();
    CMeasureMarks& marks = m_array->NeedEngraving();
    marks.Set(m_index);

    CTrackMeasure* const next = GetNextMeasure();
    if (next && !marks.IsSet(m_index + 1))
        if (const auto* group = GraceNotesAtStart(*next);
            group && group->GetStartLocation().measure <= m_index) {
            next->RecordChange(undo);
            marks.Set(m_index + 1);
        }
    CTrackMeasure* const previous = GetPreviousMeasure();
    if (previous && !marks.IsSet(m_index - 1))
        if (const auto* group = GraceNotesAtStart(*this); group && !group->IsOnBeat()) {
            previous->RecordChange(undo);
            marks.Set(m_index - 1);
        }
}

bool CTrackMeasure::NeedsEngraving() const
{
    if (m_array->NeedEngraving().IsSet(m_index))
        return true;
    const CConductor* conductor = GetOwningTrack()->GetConductor();
    return conductor && conductor->GetMeasures().NeedEngraving().IsSet(m_index);
}

void CTrackMeasure::SetChangedFlags()
{
    if (m_array)
        m_array->Changed().Set(m_index);
}

// ---- Spans --------------------------------------------------------------------------------------

CEngraveSpanningObject*
CTrackMeasure::FindSpanningEngraveOfClass(const CRuntimeClass& spanClass) const
{
    auto* span = m_firstSpan;
    while (span && !span->IsExactly(spanClass))
        span = span->GetNext();
    return span;
}

CEngraveSpanningObject* CTrackMeasure::FindNearestSpanningEngraveAt(const CRuntimeClass& spanClass,
                                                                    const CSlice& position,
                                                                    int height) const
{
    CEngraveSpanningObject* nearest = nullptr;
    int smallest = 100000;
    for (auto* span = m_firstSpan; span; span = span->GetNext())
        if (span->IsExactly(spanClass) && span->GetStartPosition() == position)
            if (const int distance = std::abs(span->GetStartHeight() - height);
                distance < smallest) {
                smallest = distance;
                nearest = span;
            }
    return nearest;
}

// ---- Layout -------------------------------------------------------------------------------------

void CTrackMeasure::SetSpacingAdjustment(CUndoManager* undo, int value)
{
    RecordChange(undo);
    m_spacingAdjustment = static_cast<std::int16_t>(value);
    SetNeedsEngraving(undo);
}

CTrackMeasureLayoutItem* CTrackMeasure::FindLayoutItem(CStaffArrangement* part, bool create,
                                                       CUndoManager* undo)
{
    CTrackMeasureLayoutItem* item = m_layout.Find(part);
    if (!item && create) {
        RecordChange(undo);
        item = new CTrackMeasureLayoutItem(undo, part);
        m_layout.Add(undo, item);
    }
    return item;
}

int CTrackMeasure::GetLayoutValue(CStaffArrangement* part) const
{
    const CTrackMeasureLayoutItem* item = m_layout.Find(part);
    return item ? item->GetStaffOffset() : 0;
}

void CTrackMeasure::SetLayoutValue(CUndoManager* undo, CStaffArrangement* part, int value)
{
    FindLayoutItem(part, true, undo)->SetStaffOffset(undo, value);
    SetNeedsEngraving(undo);
}

void CTrackMeasure::RemoveLayoutItem(CUndoManager* undo, CStaffArrangement* part)
{
    if (m_layout.IsEmpty())
        return;
    RecordChange(undo);
    m_layout.Delete(undo, part);
    SetNeedsEngraving(undo);
}

// ---- The song file ------------------------------------------------------------------------------

namespace {

// A list as a file has it: the number of elements, then each. The elements' links follow the order.
template <class T, class Limit>
void SerializeList(CArchive& ar, T*& first, T*& last, Limit checkUnlinked)
{
    std::int32_t count = 0;
    if (ar.IsStoring()) {
        for (T* element = first; element; element = element->GetNext())
            ++count;
        ar.Int32(count);
        for (T* element = first; element; element = element->GetNext())
            ar.WriteObject(element);
        return;
    }
    ar.Int32(count);
    first = last = nullptr;
    for (; count > 0; --count) {
        auto* element = static_cast<T*>(ar.ReadObject(T::Class));
        if (!element || element == last || !checkUnlinked(element))
            throw CArchiveException(CArchiveException::BadData, "a measure's list is broken");
        element->SetPrevious(last);
        element->SetNext(nullptr);
        (last ? last->SetNext(element) : void(first = element));
        last = element;
    }
}

}

void CTrackMeasure::Serialize(CArchive& ar)
{
    CTrackPosition::Serialize(ar);
    if (ar.IsLoading())
        m_parent = nullptr; // nothing is above a measure, whatever a damaged file says
    if (ar.Before(401))
        throw CArchiveException(CArchiveException::BadSchema, "the file is too old");

    // The array gives the measure its place; the file's own word on it is only kept up.
    std::int32_t index = m_index;
    ar.Int16(index);
    CTrackMeasureArray* array = m_array;
    ar.Ref(array);
    CConductorMeasure* conductorMeasure = ar.IsStoring() ? GetConductorMeasure() : nullptr;
    ar.Ref(conductorMeasure);

    ar.UInt16(m_start.clef);
    m_start.clef = MendLoadedClef(m_start.clef);
    CKeyDef concert = GetConcertKey(), written = GetWrittenKey();
    concert.Serialize(ar);
    written.Serialize(ar);
    if (ar.From(499))
        ar.UInt8(m_start.showsKey);
    else if (ar.IsLoading()) {
        m_start.showsKey = written == concert; // the key before the measure, then
        written = CKeyDef();
    }
    m_start.SetKeys(concert, written);

    // The lists come below; here stand their ends.
    CTrackMeasureSlice *firstSlice = m_firstSlice, *lastSlice = m_lastSlice;
    CEngraveSpanningObject* firstSpan = m_firstSpan;
    CEngraveFreeText* firstFreeText = m_firstFreeText;
    CTrackMeasureZone* firstZone = m_firstZone;
    ar.Ref(firstSlice);
    ar.Ref(lastSlice);
    ar.Ref(firstSpan);
    if (ar.From(408))
        ar.Ref(firstFreeText);
    ar.Ref(firstZone);
    ar.Ref(m_firstClef);
    if (ar.From(405))
        ar.Int16(m_spacingAdjustment);

    CTrackMeasureZone* lastZone = nullptr;
    CEngraveSpanningObject* lastSpan = nullptr;
    CEngraveFreeText* lastText = nullptr;
    const auto unlinked = [](const auto* element) {
        return !element->GetPrevious() && !element->GetNext();
    };
    SerializeList(ar, m_firstZone, lastZone, unlinked);
    SerializeList(ar, m_firstSlice, m_lastSlice, unlinked);
    SerializeList(ar, m_firstSpan, lastSpan, unlinked);
    if (ar.From(408))
        SerializeList(ar, m_firstFreeText, lastText, unlinked);

    if (ar.From(461)) {
        std::uint8_t hasLayout = !m_layout.IsEmpty();
        ar.UInt8(hasLayout);
        if (hasLayout)
            m_layout.Serialize(ar);
    }
}

// Everything has been read: the objects of the measure must name it as theirs, and stand in order.
void CTrackMeasure::CheckLoaded(CLoadedParts& parts) const
{
    const auto require = [](bool condition) {
        if (!condition)
            throw CArchiveException(CArchiveException::BadData, "a measure's content is broken");
    };
    for (auto* zone = m_firstZone; zone; zone = zone->GetNext())
        parts.Add(zone, zone->GetParent() == this);
    for (auto* slice = m_firstSlice; slice; slice = slice->GetNext()) {
        require(slice->GetParent() == this && slice->GetPosition().numerator >= 0);
        require(!slice->GetNext() || slice->GetPosition() < slice->GetNext()->GetPosition());
        slice->CheckLoaded(parts);
    }
    for (auto* span = m_firstSpan; span; span = span->GetNext())
        parts.Add(span, span->GetParent() == this &&
                            (!span->GetEndTrack() || parts.HasTrack(span->GetEndTrack())));
    for (auto* text = m_firstFreeText; text; text = text->GetNext())
        parts.Add(text, text->GetParent() == this);
    const CTrackMidMeasureClef* before = nullptr;
    for (auto* clef = m_firstClef; clef; clef = clef->GetNext()) {
        require(clef->GetParent() == this && clef->GetPrevious() == before);
        before = clef;
    }
    for (auto* item = m_layout.First(); item; item = m_layout.Next(item))
        require(!item->GetKey() || parts.Has(item->GetKey()));
}
}

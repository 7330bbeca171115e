#include "engine/engrave/marks/EngraveSpanningObject.h"

#include "engine/engrave/marks/EngraveCrescendo.h"
#include "engine/engrave/marks/EngraveOctave.h"
#include "engine/engrave/marks/EngravePedal.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/parts/StaffDescription.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <utility>

namespace NE {
PERSISTENT_CLASS(CEngraveSpanningObject, CEngrave, 513)

CEngraveSpanningObject::CEngraveSpanningObject(CUndoManager* undo, CTrackMeasure* measure,
                                               const CSlice& start, int startOffset)
    : CEngrave(undo), m_startOffset(startOffset), m_endOffset(-64), m_start(start),
      m_end(measure->GetLocation(measure->GetLength())), m_endTrack(measure->GetTrack())
{
    m_parent = measure;
}

CEngraveSpanningObject* CEngraveSpanningObject::CloneToTrack(CUndoManager* undo, CTrack& track,
                                                             int tickOffset) const
{
    const CConductor* from = GetConductor();
    const CConductor* to = track.GetConductor();
    const auto moved = [&](const CLocation& location) {
        return to->TicksToLocation(from->LocationToTicks(location) + tickOffset);
    };
    const CLocation start = moved(GetStartLocation());
    CTrackMeasure* measure = track.GetTrackMeasure(start.measure, undo, true);
    if (!measure)
        return nullptr;
    auto* clone = static_cast<CEngraveSpanningObject*>(MakeCopy(undo));
    clone->m_next = clone->m_previous = nullptr;
    if (&track != GetTrack())
        clone->m_endTrack = &track;
    clone->m_start = start.slice;
    clone->m_end = moved(m_end);
    clone->m_parent = measure;
    clone->Join(undo);
    return clone;
}

void CEngraveSpanningObject::Join(CUndoManager* undo)
{
    m_parent->AddEngrave(undo, this);
    MarkSpanForEngraving(undo);
}

CTrackMeasure* CEngraveSpanningObject::GetStartTrackMeasure() const
{
    auto* measure = As<CTrackMeasure>(m_parent);
    ENGINE_ASSERT(measure, "ENSPAN");
    return measure;
}

CLocation CEngraveSpanningObject::GetStartLocation() const
{
    return GetStartTrackMeasure()->GetLocation(m_start);
}

// ---- Changes ------------------------------------------------------------------------------------

void CEngraveSpanningObject::SetStart(CUndoManager* undo, CTrack& track, const CLocation& location)
{
    if (&track == GetTrack() && location == GetStartLocation())
        return;
    InvalidateSpan(undo);
    CTrackMeasure* measure = track.GetTrackMeasure(location.measure, undo, true);
    if (measure != m_parent) {
        m_parent->RemoveEngrave(undo, this);
        m_parent = measure;
        measure->AddEngrave(undo, this);
    }
    m_start = location.slice;
    MarkSpanForEngraving(undo);
}

void CEngraveSpanningObject::SetEnd(CUndoManager* undo, const CLocation& location)
{
    CLocation end = std::max(location, GetStartLocation());
    end.slice.offset = 0; // song files do not keep it
    if (end == m_end)
        return;
    InvalidateSpan(undo);
    m_end = end;
    MarkSpanForEngraving(undo);
}

void CEngraveSpanningObject::SetEndTrack(CUndoManager* undo, CTrack* track)
{
    if (track == m_endTrack)
        return;
    InvalidateSpan(undo);
    m_endTrack = track;
    MarkSpanForEngraving(undo);
}

void CEngraveSpanningObject::SetMember(CUndoManager* undo, std::int16_t& member, int value)
{
    if (member == value)
        return;
    InvalidateSpan(undo);
    member = value;
}

void CEngraveSpanningObject::SetStartHeight(CUndoManager* undo, int height)
{
    SetMember(undo, m_startHeight, height);
}

void CEngraveSpanningObject::SetEndHeight(CUndoManager* undo, int height)
{
    SetMember(undo, m_endHeight, height);
}

void CEngraveSpanningObject::SetStartOffset(CUndoManager* undo, int offset)
{
    SetMember(undo, m_startOffset, offset);
}

void CEngraveSpanningObject::SetEndOffset(CUndoManager* undo, int offset)
{
    SetMember(undo, m_endOffset, offset);
}

void CEngraveSpanningObject::InvalidateSpan(CUndoManager* undo)
{
    RecordChange(undo);
    MarkSpanForEngraving(undo);
}

// All measures from start to end, on each staff from that of the start to that of the end.
void CEngraveSpanningObject::MarkSpanForEngraving(CUndoManager* undo)
{
    if (!m_parent)
        return;
    const CTrackMeasure* first = GetStartTrackMeasure();
    const CTrack* startTrack = first->GetTrack();
    const CSong* song = first->GetSong();
    const CStaffArrangement* part = song ? song->GetCurrentStaffArrangement() : nullptr;
    if (!part)
        return;
    bool within = false;
    for (const CStaffDescription* staff : part->GetStaves()) {
        CTrack* track = staff->GetTrack();
        if (!track || track->IsConductor())
            continue;
        within |= track == startTrack;
        if (within)
            track->MarkMeasuresForEngraving(undo, first->GetMeasureIndex(), m_end.measure);
        if (within && track == m_endTrack)
            break;
    }
}

void CEngraveSpanningObject::Delete(CUndoManager* undo, bool removeFromOwner)
{
    // Whoever empties the measure sees to the rest; the tracks themselves may be going.
    if (removeFromOwner)
        MarkSpanForEngraving(undo);
    CEngrave::Delete(undo, removeFromOwner);
}

void CEngraveSpanningObject::ShiftMeasures(CUndoManager* undo, int delta, int)
{
    RecordChange(undo);
    m_end.measure += delta;
}

bool CEngraveSpanningObject::NormalizeDirection(CUndoManager* undo)
{
    const CLocation start = GetStartLocation();
    const CLocation end = m_end;
    if (start < end || (start == end && m_endOffset >= m_startOffset))
        return false;
    RecordChange(undo);
    SetStart(undo, *GetTrack(), end);
    SetEnd(undo, start);
    std::swap(m_startOffset, m_endOffset);
    return true;
}

CEngraveSpanningObject*
CEngraveSpanningObject::GetNextOfClass(const CRuntimeClass& exactClass) const
{
    CEngraveSpanningObject* span = m_next;
    while (span && !span->IsExactly(exactClass))
        span = span->m_next;
    return span;
}

void CEngraveSpanningObject::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    m_start.Serialize(ar);
    m_end.Serialize(ar);
    ar.Ref(m_endTrack);
    ar.Int16(m_startHeight);
    ar.Int16(m_endHeight);
    ar.Int16(m_startOffset);
    ar.Int16(m_endOffset);
}

std::span<const CRuntimeClass* const> GetContinuingSpanClasses()
{
    static const CRuntimeClass* const classes[] = { &CEngraveCrescendo::Class,
                                                    &CEngravePedal::Class, &CEngraveOctave::Class,
                                                    &CEngraveSlur::Class };
    return classes;
}

// ---- The spans of a track -----------------------------------------------------------------------

// A span that starts with the measure; else, of those that reach it from before, the one that
// starts last.
CEngraveSpanningObject* FindEarlierSpanningEngrave(const CTrack& track,
                                                   const CRuntimeClass& spanClass, int index)
{
    if (const CTrackMeasure* measure = track.FindTrackMeasure(index)) {
        auto* span = measure->FindSpanningEngraveOfClass(spanClass);
        for (; span; span = span->GetNextOfClass(spanClass))
            if (span->GetStartPosition().IsZero())
                return span;
    }
    const CLocation start(index);
    CEngraveSpanningObject* last = nullptr;
    for (auto* span : GetSpansStartingIn(track, 0, index - 1))
        if (span->IsExactly(spanClass) && span->GetEndLocation() > start &&
            (!last || span->GetStartLocation() > last->GetStartLocation()))
            last = span;
    return last;
}

std::vector<CEngraveSpanningObject*> GetSpansStartingIn(const CTrack& track, int firstMeasure,
                                                        int lastMeasure)
{
    std::vector<CEngraveSpanningObject*> spans;
    const CMeasureMarks& measures = track.GetMeasures().WithSpans();
    for (int i = measures.FindFrom(firstMeasure); i >= 0 && i <= lastMeasure;
         i = measures.FindFrom(i + 1)) {
        const CTrackMeasure* measure = track.FindTrackMeasure(i);
        for (auto* span = measure ? measure->GetFirstSpanningEngrave() : nullptr; span;
             span = span->GetNext())
            spans.push_back(span);
    }
    return spans;
}

void CollectSpansCrossing(const CTrack& track, std::vector<CEngraveSpanningObject*>& spans,
                          int lastMeasure, const CRuntimeClass* spanClass)
{
    for (auto* span : GetSpansStartingIn(track, 0, lastMeasure))
        if (span->GetEndMeasureNumber() > lastMeasure && (!spanClass || span->IsKindOf(*spanClass)))
            spans.push_back(span);
}

std::vector<CEngraveSpanningObject*> CollectSpansToOtherTracks(const CTrack& track)
{
    std::vector<CEngraveSpanningObject*> spans =
        GetSpansStartingIn(track, 0, track.GetMeasureCount() - 1);
    std::erase_if(spans, [&](const auto* span) {
        return !span->GetEndTrack() || span->GetEndTrack() == &track;
    });
    return spans;
}

void CopySpansInRange(CTrack& track, CUndoManager* undo, CTrack& source, const CLocation& start,
                      const CLocation& end, int tickOffset)
{
    for (auto* span : GetSpansStartingIn(source, start.measure, end.measure))
        if (span->GetStartLocation() >= start && span->GetEndLocation() <= end &&
            (span->GetEndTrack() == &source || &track == &source))
            span->CloneToTrack(undo, track, tickOffset);
}
}

#include "engine/engrave/marks/EngraveGraceNoteGroup.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {
PERSISTENT_CLASS(CEngraveGraceNoteGroup, CEngraveOrnament, 513)

CEngraveGraceNoteGroup::CEngraveGraceNoteGroup(CUndoManager* undo, CTrackMeasureSlice* slice,
                                               const CLocation& start, const CLocation& end,
                                               bool onBeat, int stemDirection, bool slash)
    : CEngraveOrnament(undo, start, end), m_onBeat(onBeat), m_slash(slash),
      m_stemDirection(stemDirection)
{
    JoinSlice(undo, slice);
}

void CEngraveGraceNoteGroup::SetOnBeat(CUndoManager* undo, bool onBeat)
{
    RecordChange(undo);
    m_onBeat = onBeat;
}

void CEngraveGraceNoteGroup::SetStemDirection(CUndoManager* undo, int direction)
{
    RecordChange(undo);
    m_stemDirection = direction;
    MarkSpanForEngraving(undo);
}

void CEngraveGraceNoteGroup::SetSlash(CUndoManager* undo, bool slash)
{
    RecordChange(undo);
    m_slash = slash;
    MarkSpanForEngraving(undo);
}

// ---- Its chords ---------------------------------------------------------------------------------

int CEngraveGraceNoteGroup::CountGraceChords() const
{
    const CLocation& main = m_onBeat ? GetStartLocation() : GetEndLocation();
    const std::vector<CTrackMeasureSlice*> slices = GetSpanSlices();
    return std::count_if(slices.begin(), slices.end(), [&](const CTrackMeasureSlice* slice) {
        return slice->HasNoteInVoice(AnyVoice, true) && slice->GetLocation() != main;
    });
}

int CEngraveGraceNoteGroup::GetDefaultFlagCount() const
{
    const int chords = CountGraceChords();
    return chords <= 1 ? 1 : chords <= 4 ? 2 : 3;
}

void CEngraveGraceNoteGroup::SetFlagCount(CUndoManager* undo, int flags)
{
    if (flags == m_sizeClass)
        return;
    RecordChange(undo);
    m_sizeClass = static_cast<std::uint16_t>(flags);
    MarkSpanForEngraving(undo);
}

CEngraveGraceNoteGroup::ChordRole
CEngraveGraceNoteGroup::GetChordRole(const CLocation& location) const
{
    return location == GetEndLocation() ? Principal : m_onBeat ? LeadingGrace : TrailingGrace;
}

CEngraveGraceNoteGroup::Position
CEngraveGraceNoteGroup::GetGraceNotePosition(const CLocation& location) const
{
    const CTrack* track = GetTrack();
    Position position{
        GetConductor()->ApplyLocationTickOffset(location, false) == GetStartLocation(), false
    };
    if (location >= GetEndLocation())
        return position;
    const CTrackMeasureSlice* slice = track->GetSliceAtOrAfter(location);
    while (slice && (slice->GetLocation() <= location || !slice->GetFirstNote()))
        slice = track->GetNextSlice(slice);
    position.nextAttackReachesEnd = slice && slice->GetLocation() >= GetEndLocation();
    return position;
}

// ---- Changing the type --------------------------------------------------------------------------

void CEngraveGraceNoteGroup::ConvertType(CUndoManager* undo, bool onBeat)
{
    RecordChange(undo);
    const CLocation start = GetStartLocation(), end = GetEndLocation();
    const int ticks = GetSpanTicks();
    m_onBeat = onBeat; // says at which end the group is kept
    ShiftNotes(undo, onBeat ? ticks : -ticks);
    if (onBeat)
        HealNeighbours(undo, start, end);
    else
        // The notes before make room. What another voice holds goes on.
        for (CEngraveNote* note :
             CollectNotesInRange(*GetTrack(), GetStartLocation(), GetStartLocation()))
            if (IsInVoiceOf(*note))
                note->SetNotatedEnd(undo, GetStartLocation(), false);
}

void CEngraveGraceNoteGroup::ShiftNotes(CUndoManager* undo, int ticks)
{
    const CConductor* conductor = GetConductor();
    std::vector<CEngraveNote*> notes = GetSpanNotes();
    if (ticks > 0) // no note may land on one that is still to move
        std::reverse(notes.begin(), notes.end());
    const CLocation main = GetEndLocation();
    for (CEngraveNote* note : notes) {
        const CLocation from = note->GetLocation();
        const int attack = note->GetAttackTick();
        // The main note still ends where it did, before what follows it.
        CEngraveNote* replaced =
            note->ReplaceAtNewStart(undo, conductor->OffsetLocationByTicks(from, ticks),
                                    { .releaseChange = from == main ? 0 : ticks }, false);
        if (!replaced)
            ThrowNotationException();
        replaced->SetAttackTick(undo, std::max(from == main ? attack : attack + ticks, 0));
    }
    const CLocation start = conductor->OffsetLocationByTicks(GetStartLocation(), ticks);
    const CLocation end = conductor->OffsetLocationByTicks(GetEndLocation(), ticks);
    CTrackMeasureSlice* slice = GetTrack()->GetSliceAtLocation(m_onBeat ? start : end, undo, true);
    if (slice != GetParent())
        SetParent(undo, slice);
    SetSpan(undo, start, end);
}

// ---- Keeping it sound ---------------------------------------------------------------------------
namespace {

bool HasAttackBetween(const CTrack& track, const CLocation& from, const CLocation& to)
{
    for (auto* slice = track.GetSliceAtOrAfter(from); slice && slice->GetLocation() < to;
         slice = track.GetNextSlice(slice))
        if (slice->HasNoteInVoice(AnyVoice, true))
            return true;
    return false;
}
}

// What is left of the group closes up, and is beamed as it would be by itself.
void CEngraveGraceNoteGroup::DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note)
{
    const CLocation from = note.GetFirstPieceOfEvent()->GetLocation();
    const bool hasDefault = m_sizeClass == GetDefaultFlagCount();
    note.DeleteNote(undo);
    if (Revalidate(undo, false))
        return;
    const CTrack* track = GetTrack();
    const auto* next = track->GetSliceAtOrAfter(from);
    while (next && !next->HasNoteInVoice(AnyVoice, true))
        next = track->GetNextSlice(next);
    if (const CLocation to = next ? next->GetLocation() : from; to != from) {
        HealNeighbours(undo, from, to);
        if (!m_onBeat && from == GetStartLocation())
            SetSpan(undo, to, GetEndLocation());
    }
    if (hasDefault)
        SetDefaultFlagCount(undo);
}

bool CEngraveGraceNoteGroup::IsOrphaned() const
{
    const CTrackMeasureSlice* first = GetTrack()->FindSlice(GetStartLocation());
    return !first || !first->HasNoteInVoice(AnyVoice, true);
}

bool CEngraveGraceNoteGroup::Revalidate(CUndoManager* undo, bool byRemoval)
{
    const CLocation start = GetStartLocation();
    const CLocation end = GetEndLocation();
    CTrack* track = GetTrack();
    const auto remove = [&] {
        Delete(undo);
        return true;
    };
    const CTrackMeasureSlice* main = start.measure < 0 ? nullptr : track->GetSliceAtLocation(end);
    if (!main || !main->HasNoteInVoice(AnyVoice, true))
        return remove();
    // Grace notes on the beat are shorter than the value that fits there; those before it are not
    // cut by the measure.
    const CTrackMeasure* measure = track->GetTrackMeasure(start.measure);
    const CLocation notatable =
        track->RoundToNotatableEnd(start, measure->GetLocation(measure->GetLength()));
    if (m_onBeat ? notatable <= end : notatable > end)
        return remove();
    if (HasAttackBetween(*track, start, end))
        return DeleteIfCrossesBarline(undo);
    if (!byRemoval)
        HealNeighbours(undo, start, end);
    return remove();
}

// Nothing is played from the one place to the other any more: what follows takes the beat, or the
// note before lasts until there.
void CEngraveGraceNoteGroup::HealNeighbours(CUndoManager* undo, const CLocation& from,
                                            const CLocation& to)
{
    CTrack* track = GetTrack();
    const auto hasNote = [](const CTrackMeasureSlice* s) {
        return s->HasNoteInVoices(true, true, false, true);
    };
    std::vector<CEngraveNote*> notes;
    if (m_onBeat && from == GetStartLocation()) {
        const CTrackMeasureSlice* next = track->GetSliceAtLocation(to);
        for (auto* note = next->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->IsAttack() && note->GetVoice() != 2)
                notes.push_back(note);
        for (CEngraveNote* note : notes)
            note->ReplaceAtNewStart(undo, from, {}, false);
        return;
    }
    auto* before = track->GetSliceAtOrBefore(from);
    while (before && (before->GetLocation() >= from || !hasNote(before)))
        before = track->GetPrevSlice(before);
    for (auto* note = before ? before->GetFirstNote() : nullptr; note;
         note = note->GetNextInSlice())
        if (note->GetNotatedEnd() == from)
            notes.push_back(note);
    for (CEngraveNote* note : notes)
        note->SetNotatedEnd(undo, to, true);
}

// Grace notes may stand before a barline, with their main note behind it.
bool CEngraveGraceNoteGroup::DeleteIfCrossesBarline(CUndoManager* undo)
{
    if (!m_onBeat && GetEndLocation() == CLocation(GetStartLocation().measure + 1))
        return false;
    return CEngraveOrnament::DeleteIfCrossesBarline(undo);
}

void CEngraveGraceNoteGroup::Serialize(CArchive& ar)
{
    CEngraveOrnament::Serialize(ar);
    ar.UInt8(m_onBeat);
    ar.UInt16(m_sizeClass);
    CLocation start = GetStartLocation(); // a second time
    CLocation end = GetEndLocation();
    start.Serialize(ar);
    end.Serialize(ar);
    if (ar.From(482)) {
        ar.UInt16(m_stemDirection);
        ar.UInt8(m_slash);
    }
}

// ---- Those of a measure -------------------------------------------------------------------------

CGraceNoteGroups::CGraceNoteGroups(const CTrackMeasure& measure)
{
    const auto add = [&](const CTrackMeasureSlice& slice) {
        for (auto* ornament = slice.GetFirstOrnament(); ornament; ornament = ornament->GetNext())
            if (auto* group = As<CEngraveGraceNoteGroup>(ornament))
                m_groups.push_back(group);
    };
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext())
        add(*slice);
    const CTrackMeasure* next = measure.GetNextMeasure();
    if (const CTrackMeasureSlice* downbeat = next ? next->FindDownbeatSlice() : nullptr)
        add(*downbeat);
}

CEngraveGraceNoteGroup* CGraceNoteGroups::Find(const CLocation& location) const
{
    for (CEngraveGraceNoteGroup* group : m_groups)
        if (group->GetStartLocation() <= location && location <= group->GetEndLocation())
            return group;
    return nullptr;
}

bool CGraceNoteGroups::IsGraceNote(const CEngraveNote& note) const
{
    if (m_groups.empty() || !note.IsAttack())
        return false;
    const CEngraveGraceNoteGroup* group = Find(note.GetLocation());
    return group && note.GetLocation() < group->GetEndLocation() &&
           note.GetNotatedEnd() <= group->GetEndLocation();
}

CLocation GetShownLocation(const CTrack& track, const CLocation& played)
{
    const CLocation next(played.measure + 1);
    const CTrackMeasure* measure = track.FindTrackMeasure(next.measure);
    const CTrackMeasureSlice* first = measure ? measure->FindDownbeatSlice() : nullptr;
    const CEngraveGraceNoteGroup* group = first ? first->FindGraceNoteGroup() : nullptr;
    if (!group || group->IsOnBeat() || group->GetEndLocation() != next ||
        played < group->GetStartLocation())
        return played;
    const int before = track.GetConductor()->GetTicksBetween(played, next);
    return CLocation(next.measure, CSlice(0, CSlice::Whole, -before));
}

// ---- Making groups ------------------------------------------------------------------------------

bool CreateGraceNoteGroup(CTrack& track, CUndoManager* undo, const CLocation& start,
                          const CLocation& end, bool onBeat, int stemDirection, bool slash)
{
    // A group may not swallow a whole zone.
    const CTrackMeasure* measure = track.FindTrackMeasure(start.measure);
    if (measure && start.measure == end.measure) {
        const CZonesAt zones = measure->FindZonesAt(start.slice);
        for (const CTrackMeasureZone* zone : { zones.both, zones.upper, zones.lower })
            if (zone && zone->GetStart() == start.slice && end.slice >= zone->GetEnd())
                return false;
    }
    CTrackMeasureSlice* slice = track.GetSliceAtLocation(onBeat ? start : end, undo, true);
    auto* group = new CEngraveGraceNoteGroup(undo, slice, start, end, onBeat, stemDirection, slash);
    group->SetDefaultFlagCount(undo);
    return true;
}

bool ValidateGraceNoteSpan(CTrack& track, CUndoManager* undo, bool onBeat, CLocation& start,
                           CLocation& end)
{
    if (auto* group = static_cast<CEngraveGraceNoteGroup*>(FindOverlappingEngraveOrnament(
            track, start, end, true, &CEngraveGraceNoteGroup::Class))) {
        if (start >= group->GetStartLocation() && end <= group->GetEndLocation()) {
            if (group->IsOnBeat() != onBeat)
                group->SetOnBeat(undo, onBeat);
        } else {
            start = std::min(start, group->GetStartLocation());
            end = std::max(end, group->GetEndLocation());
            group->Delete(undo);
        }
    }

    // The note that the grace notes take their time from must be three times as long.
    const auto hasNote = [](const CTrackMeasureSlice* s) {
        return s->HasNoteInVoices(true, true, false, true);
    };
    CTrackMeasureSlice* slice =
        onBeat ? track.GetSliceAtOrAfter(end) : track.GetSliceAtOrBefore(start);
    if (!onBeat && slice)
        slice = track.GetPrevSlice(slice);
    while (slice && !hasNote(slice))
        slice = onBeat ? track.GetNextSlice(slice) : track.GetPrevSlice(slice);
    if (!slice)
        return true;
    int longest = 0;
    for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
        longest = std::max(longest, note->GetNotatedDurationTicks(false));
    if (longest / 3 >= track.GetConductor()->GetTicksBetween(start, end))
        return true;
    SetLastWarning(13243, "Grace note is too far before anchor note.");
    return false;
}
}

#include "engine/model/tracks/TrackAttacks.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureZone.h"

#include <algorithm>
#include <cstdlib>

// Where the notes of a track begin and end, for cursors, slurs and chord names.

namespace NE {
namespace {

bool IsSameTime(const CLocation& a, const CLocation& b)
{
    return a.measure == b.measure && a.slice.IsSameTime(b.slice);
}

bool IsOfVoice(const CEngraveNote& note, int voice)
{
    return voice == AnyVoice || note.GetVoice() == voice;
}

}

// ---- Attacks ------------------------------------------------------------------------------------
CLocation FindNextAttackInVoice(const CTrack& track, const CLocation& location, bool inclusive,
                                const CLocation& limit, int voice)
{
    for (const CTrackMeasureSlice* slice = track.GetSliceAtOrAfter(location); slice;
         slice = track.GetNextSlice(slice)) {
        const CLocation at = slice->GetLocation();
        if (at >= limit)
            break;
        if (slice->HasNoteInVoice(voice, true) && (inclusive || !IsSameTime(at, location)))
            return at;
    }
    return limit;
}

CLocation FindPrevAttackInVoice(const CTrack& track, const CLocation& location, bool inclusive,
                                const CLocation& limit, int voice)
{
    for (const CTrackMeasureSlice* slice = track.GetSliceAtOrBefore(location); slice;
         slice = track.GetPrevSlice(slice)) {
        const CLocation at = slice->GetLocation();
        if (at <= limit)
            break;
        if (slice->HasNoteInVoice(voice, true) && (inclusive || !IsSameTime(at, location)))
            return at;
    }
    return limit;
}

CLocation FindNearestAttack(const CTrack& track, const CLocation& location,
                            const CLocation& previousLimit, const CLocation& nextLimit, int voice)
{
    const CLocation next =
        std::min(FindNextAttackInVoice(track, location, true, nextLimit, SingleVoice),
                 FindNextAttackInVoice(track, location, true, nextLimit, voice));
    const CLocation previous =
        std::max(FindPrevAttackInVoice(track, location, true, previousLimit, SingleVoice),
                 FindPrevAttackInVoice(track, location, true, previousLimit, voice));
    const CConductor& conductor = *track.GetConductor();
    return std::abs(conductor.GetTicksBetween(location, next)) <=
                   std::abs(conductor.GetTicksBetween(previous, location))
               ? next
               : previous;
}

// ---- The cursor's steps -------------------------------------------------------------------------
namespace {

// The next place on the grid of the zone that holds the position, or of the measure.
CLocation NextOnGrid(const CTrack& track, const CLocation& from, int step, int voice)
{
    const CTrackMeasure* measure = track.FindTrackMeasure(from.measure);
    const CTrackMeasureZone* zone = measure ? measure->FindZone(voice, from.slice) : nullptr;
    int origin = 0, end = track.GetConductor()->GetMeter(from.measure).GetMeasureLength();
    if (zone && zone->IsTuplet()) {
        step = zone->GetTupletDivision();
        origin = zone->GetStart().ToUnits();
        end = zone->GetEnd().ToUnits();
    }
    const int position = from.slice.ToUnits() - origin;
    const int next = origin + (position / step + 1) * step;
    return track.GetConductor()->OffsetLocationByTicks(CLocation(from.measure),
                                                       std::min(next, end));
}

CLocation PreviousOnGrid(const CTrack& track, const CLocation& from, int step, int voice)
{
    // Just before the position, which may lie in another zone or measure.
    const CLocation before = track.GetConductor()->OffsetLocationByTicks(from, -1);
    const CTrackMeasure* measure = track.FindTrackMeasure(before.measure);
    const CTrackMeasureZone* zone = measure ? measure->FindZone(voice, before.slice) : nullptr;
    int origin = 0;
    if (zone && zone->IsTuplet()) {
        step = zone->GetTupletDivision();
        origin = zone->GetStart().ToUnits();
    }
    return CLocation(before.measure, origin + (before.slice.ToUnits() - origin) / step * step);
}

// The first attack or release of the voice after the location, or the limit.
CLocation NextChange(const CTrack& track, const CLocation& from, const CLocation& limit, int voice)
{
    CLocation next = FindNextAttackInVoice(track, from, false, limit, voice);
    const CTrackMeasureSlice* slice = track.GetSliceAtOrBefore(from);
    for (const CEngraveNote* note = slice ? slice->GetFirstNote() : nullptr; note;
         note = note->GetNextInSlice()) {
        if (IsOfVoice(*note, voice) && note->HasNotatedEnd() && note->GetNotatedEnd() > from)
            next = std::min(next, note->GetNotatedEnd());
    }
    return next;
}

CLocation PreviousChange(const CTrack& track, const CLocation& from, const CLocation& limit,
                         int voice)
{
    CLocation previous = FindPrevAttackInVoice(track, from, false, limit, voice);
    for (const CTrackMeasureSlice* slice = track.GetSliceAtOrBefore(from); slice;
         slice = track.GetPrevSlice(slice)) {
        for (const CEngraveNote* note = slice->GetFirstNote(); note;
             note = note->GetNextInSlice()) {
            if (IsOfVoice(*note, voice) && note->HasNotatedEnd() && note->GetNotatedEnd() < from)
                previous = std::max(previous, note->GetNotatedEnd());
        }
        if (slice->GetLocation() <= previous) // what sounds on has a piece in every slice
            break;
    }
    return previous;
}

}

std::optional<CLocation> AdvanceLocToNextOrPrevAttackOrRelease(const CTrack& track,
                                                               const CLocation& location, int step,
                                                               int voice, bool forward)
{
    const CLocation end = track.GetConductor()->GetEndLocation();
    step = std::max(step, 1);
    if (forward)
        return location >= end
                   ? std::nullopt
                   : std::optional(NextChange(track, location,
                                              NextOnGrid(track, location, step, voice), voice));
    return location <= CLocation()
               ? std::nullopt
               : std::optional(PreviousChange(track, location,
                                              PreviousOnGrid(track, location, step, voice), voice));
}

// ---- Notes of a range ---------------------------------------------------------------------------
std::vector<CEngraveNote*> CollectAttacks(const CTrackMeasureSlice* slice, VoiceSet voices)
{
    std::vector<CEngraveNote*> notes;
    for (auto* note = slice ? slice->GetFirstNote() : nullptr; note; note = note->GetNextInSlice())
        if (note->IsAttack() && voices.Contains(note->GetVoice()))
            notes.push_back(note);
    return notes;
}

std::vector<CEngraveNote*> CollectNotesInRange(const CTrack& track, const CLocation& from,
                                               const CLocation& to)
{
    std::vector<CEngraveNote*> notes;
    for (const CTrackMeasureSlice* slice = track.GetSliceAtOrAfter(CLocation(from.measure)); slice;
         slice = track.GetNextSlice(slice)) {
        if (slice->GetLocation() >= to)
            break;
        for (CEngraveNote* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            const CEngraveNote* earlier = note->GetPreviousPiece();
            const bool first = !earlier || earlier->GetLocation().measure < from.measure;
            if (first && note->GetNotatedEnd() > from)
                notes.push_back(note);
        }
    }
    return notes;
}

void RemoveInaudibleNotes(CTrack& track, CUndoManager* undo, const CLocation& from,
                          const CLocation& to, std::optional<int> minimumLength,
                          std::optional<int> minimumVelocity)
{
    std::vector<CEngraveNote*> removed;
    for (const CTrackMeasureSlice* slice = track.GetSliceAtOrAfter(from);
         slice && slice->GetLocation() < to; slice = track.GetNextSlice(slice)) {
        for (CEngraveNote* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            const bool tooShort =
                minimumLength && note->GetNotatedDurationTicks(true) < *minimumLength;
            const bool tooSoft = minimumVelocity && note->GetVelocity() < *minimumVelocity;
            if (note->IsAttack() && (tooShort || tooSoft))
                removed.push_back(note);
        }
    }
    for (CEngraveNote* note : removed)
        note->DeleteNote(undo);
}

// ---- Written lengths ----------------------------------------------------------------------------
void AdjustNotatedLengthsInRange(CTrack& track, CUndoManager* undo, const CLocation& from,
                                 const CLocation& to, int voice, const LengthAdjustment& how)
{
    // The note that reaches into the range is adjusted too.
    CLocation start = from;
    for (const CTrackMeasureSlice* slice = track.GetSliceAtOrBefore(from); slice;
         slice = track.GetPrevSlice(slice)) {
        if (slice->GetFirstNote()) {
            start = slice->GetLocation();
            break;
        }
    }
    for (int i = start.measure; i <= std::min(to.measure, track.GetMeasureCount() - 1); ++i) {
        CTrackMeasure* measure = track.FindTrackMeasure(i);
        const CSlice first = i == start.measure ? start.slice : CSlice();
        const CSlice last = measure && i == to.measure ? to.slice
                            : measure                  ? measure->GetLength()
                                                       : first;
        if (last <= first)
            continue;
        for (int each : { 0, 1, 2 }) {
            if (voice == AnyVoice || voice == each)
                measure->AdjustNotatedLengths(undo, first, last, each, how);
        }
    }
}

}

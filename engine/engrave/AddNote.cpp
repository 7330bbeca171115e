#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/engrave/marks/HeadChoices.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMarks.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/Utility.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"

// Notes that are added, or written anew elsewhere, as a whole.

namespace NE {

// ---- Making room --------------------------------------------------------------------------------

void SetVoiceOfRange(CTrack& track, CUndoManager* undo, const CLocation& start,
                     const CLocation& end, int splitPitch, int voice, bool keepOtherVoice)
{
    const int lastMeasure = end.slice.IsZero() ? end.measure - 1 : end.measure;
    for (int index = start.measure; index <= lastMeasure; ++index) {
        CTrackMeasure* measure = track.GetTrackMeasure(index, undo, true);
        CSlice from = index == start.measure ? start.slice : CSlice();
        CSlice to = index == end.measure ? end.slice : measure->GetLength();
        measure->FindZoneBoundsForTuplets(from, to);
        if (voice == SingleVoice || !keepOtherVoice)
            measure->CombineVoicesInRange(undo, from, to, voice == SingleVoice);
        if (voice != SingleVoice)
            measure->SplitVoicesInRange(undo, from, to,
                                        VoiceSplit{ splitPitch, voice == UpperVoice });
    }
}

namespace {

CTrackMeasureZone* GetZoneOfVoice(const CZonesAt& zones, int voice)
{
    return voice == SingleVoice ? zones.both : voice == UpperVoice ? zones.upper : zones.lower;
}

// The voice is written by itself, or together with the other, over the tuplet. Returns where the
// tuplet begins and ends, which an existing one decides.
CMeterDef::Span MakeVoiceForTuplet(CUndoManager* undo, CTrackMeasure& measure,
                                   const CTrack::NewNote& note, CMeterDef::Span span)
{
    const CZonesAt zones = measure.FindZonesAt(note.start.slice);
    const CTrackMeasureZone* existing = zones.both;
    if (note.voice == SingleVoice && !existing)
        existing = zones.upper && zones.upper->IsTuplet() ? zones.upper : zones.lower;
    const bool takesZone =
        existing && existing->IsTuplet() && (note.voice != SingleVoice || !zones.both);
    if (takesZone)
        span = { existing->GetStart().ToUnits(), existing->GetEnd().ToUnits() };

    const CSlice start(span.start), end(span.end);
    if (note.voice == SingleVoice) {
        measure.CombineVoicesInRange(undo, start, end, true);
        return span;
    }
    const int otherTuplet = takesZone ? existing->GetTupletKind() : 0;
    measure.SplitVoicesInRange(undo, start, end,
                               VoiceSplit{ note.pitch, note.voice == UpperVoice });
    if (otherTuplet)
        measure.SetZoneTuplet(undo, GetOppositeVoice(note.voice), otherTuplet, start, end, false,
                              false);
    return span;
}

bool IsPlainFromStart(const CTrackMeasureZone* zone, int voiceKind)
{
    return zone && zone->GetStart().IsZero() && !zone->IsTuplet() &&
           zone->GetVoiceKind() == voiceKind;
}

// All of the measure is written in one voice, or all of it in two, as a note of this voice needs it.
bool HasRoomForVoice(const CTrackMeasure* measure, int voice)
{
    const CTrackMeasureZone* first = measure ? measure->GetFirstZone() : nullptr;
    const CTrackMeasureZone* second = first ? first->GetNext() : nullptr;
    if (voice == SingleVoice)
        return IsPlainFromStart(first, SingleVoice) && !second;
    return IsPlainFromStart(first, UpperVoice) && IsPlainFromStart(second, LowerVoice) &&
           !second->GetNext();
}

// The voice, in all that sounds with the note. What lasts on for many measures needs nothing in those
// that have the voice already.
void SetVoiceOfSounding(CTrack& track, CUndoManager* undo, CTrack::Range range,
                        const CTrack::NewNote& note, const CLocation& end)
{
    const auto hasRoom = [&](int measure) {
        return HasRoomForVoice(track.FindTrackMeasure(measure), note.voice);
    };
    while (range.start.measure < note.start.measure && hasRoom(range.start.measure))
        range.start = CLocation(range.start.measure + 1);
    int last = range.end.slice.IsZero() ? range.end.measure - 1 : range.end.measure;
    for (; last > end.measure && hasRoom(last); --last)
        range.end = CLocation(last);
    SetVoiceOfRange(track, undo, range.start, range.end, note.pitch, note.voice, true);
}

void PrepareZonesForNote(CTrack& track, CUndoManager* undo, const CTrack::NewNote& note,
                         const CLocation& end)
{
    CTrackMeasure* measure = track.GetTrackMeasure(note.start.measure, undo, true);
    CTrackMeasureZone* zone = GetZoneOfVoice(measure->FindZonesAt(note.start.slice), note.voice);
    if (zone && zone->IsTuplet()) {
        if (zone->GetTupletKind() == note.tupletKind && zone->IsOnTupletGrid(note.start.slice))
            return;
        if (!zone->RevertIfIdle(undo))
            ThrowNotationWarning(14112, "Tuplet would be disrupted");
    }
    CTrack::Range range = track.GetSoundingRangeAt(note.start);
    range.start = std::min(range.start, note.start);
    range.end = std::max(range.end, end);
    if (note.tupletKind) {
        // What sounds across the tuplet is not cut at its ends.
        if (note.voice != SingleVoice && (range.end > end || range.start < note.start))
            SetVoiceOfSounding(track, undo, range, note, end);
        CMeterDef::Span span =
            note.tuplet ? *note.tuplet
                        : GetTupletSpanForNote(measure->GetMeter(), note.start.slice.ToUnits(),
                                               note.duration, note.tupletKind, note.tupletSpan);
        if (span.end <= span.start)
            ThrowNotationWarning(14117, "Cannot create new tuplet.");
        span = MakeVoiceForTuplet(undo, *measure, note, span);
        measure->SetZoneTuplet(undo, note.voice, note.tupletKind, CSlice(span.start),
                               CSlice(span.end), false, false);
        return;
    }
    SetVoiceOfSounding(track, undo, range, note, end);
}

// ---- Adding a note ------------------------------------------------------------------------------

// The range holds a note now: no rest is asked for there, and pieces that nothing needs go.
void TidyRange(CUndoManager* undo, CTrack& track, const CLocation& start, const CLocation& end,
               int voice)
{
    const int lastMeasure = end.slice.IsZero() ? end.measure - 1 : end.measure;
    for (int index = start.measure; index <= lastMeasure; ++index) {
        CTrackMeasure* measure = track.GetTrackMeasure(index, undo, true);
        const CSlice from = index == start.measure ? start.slice : CSlice();
        const CSlice to = index == end.measure ? end.slice : measure->GetLength();
        for (auto* slice = measure->FindFirstSliceAtOrAfter(from);
             slice && slice->GetPosition() < to; slice = slice->GetNext())
            slice->SetVoiceOccupied(undo, voice, 0);
        // What sounds on behind a tuplet has a piece of its own there.
        measure->RefreshZoneBoundarySlices(undo, true, from, to);
        measure->RemoveRedundantZones(undo);
        measure->PruneVoiceEngravesInRange(undo, CSlice(), measure->GetLength());
        measure->SetChangedFlags();
    }
    for (int index = start.measure; index <= lastMeasure; ++index)
        track.GetTrackMeasure(index)->ValidateNotes();
}
}

CEngraveNote* CTrack::AddNote(CUndoManager* callersUndo, const NewNote& note)
{
    CAtomicEdit edit(callersUndo, "Add Note");
    CUndoManager* undo = edit.Undo();
    try {
        const CLocation end = GetConductor()->OffsetLocationByTicks(note.start, note.duration);
        PrepareZonesForNote(*this, undo, note, end);
        const int attack =
            note.attackTick ? *note.attackTick : GetConductor()->LocationToTicks(note.start);
        const int release =
            note.releaseTick ? *note.releaseTick : GetConductor()->LocationToTicks(end);
        CTrackMeasureSlice* slice = MakeSlice(undo, note.start);
        CEngraveNote* added = slice->AddNewNote(undo, end, note.voice, note.pitch, attack,
                                                note.velocity, release, note.releaseVelocity);
        added->SplitAtSlices(undo);
        TidyRange(undo, *this, note.start, end, note.voice);
        edit.Commit();
        return added;
    } catch (const CNotationException&) {
        return nullptr;
    }
}

// ---- Writing a note anew ------------------------------------------------------------------------
namespace {

struct CPlaceInVoice
{
    CTrack& track;
    CLocation location;
    int voice;
};

void MoveArticulation(CUndoManager* undo, const CPlaceInVoice& from, const CPlaceInVoice& to)
{
    const CTrackMeasureSliceVoice* source = from.track.GetSliceVoice(from.location, from.voice);
    CEngraveArticulation* old = source ? source->GetArticulation() : nullptr;
    CTrackMeasureSliceVoice* target =
        old ? to.track.MakeSliceVoice(undo, to.location, to.voice) : nullptr;
    if (!target)
        return;
    if (!target->GetArticulation())
        new CEngraveArticulation(undo, *old, target);
    old->Delete(undo);
}
}

// Turns the ornament back into plain notes. Returns what is needed to make it again.
std::optional<OrnamentRequest> TakeOrnament(CUndoManager* undo, CTrack& track,
                                            const CLocation& start, int voice)
{
    CEngraveOrnament* ornament = FindEngraveOrnamentAt(track, start, true, nullptr, voice);
    if (!ornament || ornament->GetOrnamentType() >= CEngraveOrnament::GraceNotesBeforeBeat)
        return {};
    OrnamentRequest request{ .type = ornament->GetOrnamentType(),
                             .resolution = ornament->GetResolution(),
                             .lowerVoice = ornament->IsInLowerVoice() };
    if (const auto accidentals = ornament->GetAccidentalOptions()) {
        request.upperAccidental = accidentals->upper;
        request.lowerAccidental = accidentals->lower;
        request.upperInterval = ornament->GetPlayedInterval(1);
        request.lowerInterval = ornament->GetPlayedInterval(-1);
    }
    ornament->ConvertToNotes(undo);
    return request;
}

HeadChoices::HeadChoices(const CEngraveNote& note)
    : m_spelling(note.GetSpellingChoice()), m_fingers(note.GetFingerPosition()),
      m_courtesy(note.HasCourtesyAccidental()), m_shape(note.GetNoteHeadShape())
{
}

void HeadChoices::GiveTo(CUndoManager* undo, CEngraveNote& note) const
{
    if (m_spelling && m_spelling->byUser)
        note.SetSpellingChoice(undo, m_spelling->choice, true);
    if (m_fingers)
        note.SetFingerPosition(undo, *m_fingers);
    if (m_courtesy)
        note.SetCourtesyAccidental(undo, true);
    if (m_shape != CEngraveNoteHead::NoShape)
        note.SetNoteHeadShape(undo, m_shape);
}

CEngraveNote* CEngraveNote::ReplaceAtNewStart(CUndoManager* callersUndo, const CLocation& start,
                                              const NewStart& options, bool keepOrnament)
{
    const CLocation oldStart = GetFirstPieceOfEvent()->GetLocation();
    const int pitch = GetPitch(), voice = GetFirstPieceOfEvent()->m_voice;
    CTrack* track = GetTrack();
    CTrack* target = options.track ? options.track : track;
    CAtomicEdit edit(callersUndo, "Move Note");
    CUndoManager* undo = edit.Undo();
    try {
        // Without its ornament the note has its full length again, and may be another object.
        std::optional<OrnamentRequest> ornament;
        if (keepOrnament)
            ornament = TakeOrnament(undo, *track, oldStart, voice);
        CEngraveNote* note =
            ornament ? track->FindNoteAt(oldStart, pitch, voice) : GetFirstPieceOfEvent();
        const bool alone = note && note->GetSlice()->CountNotes().notes == 1;
        CEngraveNote* moved = note ? note->WriteAt(undo, start, options) : nullptr;
        if (!moved)
            return nullptr;
        if (options.moveArticulation && alone)
            MoveArticulation(undo, { *track, oldStart, voice },
                             { *target, start, moved->GetVoice() });
        if (options.moveMarks)
            if (const CTrackMeasureSlice* source = track->GetSliceAtLocation(oldStart))
                MoveMarks(undo, *source, *track->MakeSlice(undo, start));
        if (ornament && !MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(undo, *target,
                                                                                start, *ornament))
            return nullptr;
        edit.Commit();
        return moved;
    } catch (const CNotationException&) {
        return nullptr;
    }
}

// Deletes the note and writes one like it at another start.
CEngraveNote* CEngraveNote::WriteAt(CUndoManager* undo, const CLocation& start,
                                    const NewStart& options)
{
    CTrack* track = options.track ? options.track : GetTrack();
    const CConductor* conductor = track->GetConductor();
    const int oldTick = conductor->LocationToTicks(GetLocation());
    const int newTick = conductor->LocationToTicks(start);
    const int voice = options.voice < 0 ? m_voice : options.voice;
    // On its staff it takes part in the tuplet that is there; to another one it brings its own.
    const CTrackMeasure* measure = options.track ? nullptr : track->FindTrackMeasure(start.measure);
    const CTrackMeasureZone* zone = measure ? measure->FindZone(voice, start.slice) : GetZone();
    CTrack::NewNote note{ .start = start,
                          .duration = GetNotatedDurationTicks(false) + oldTick +
                                      options.releaseChange - newTick,
                          .pitch = GetPitch(),
                          .velocity = GetVelocity(),
                          .releaseVelocity = GetReleaseVelocity(),
                          .voice = voice,
                          .tupletKind = zone ? zone->GetTupletKind() : 0,
                          .attackTick = GetAttackTick(),
                          .releaseTick = GetReleaseTick() };
    if (note.duration < 15)
        ThrowNotationWarning(
            19110,
            "Cannot move as-notated attack past as-notated release. Try shift note instead.");
    if (options.keepPerformedLength) {
        *note.releaseTick += newTick - *note.attackTick;
        note.attackTick = newTick;
    } else if (options.release == Release::Follow ||
               (options.release == Release::FollowUnlessAsPerformed && !m_asPerformed)) {
        *note.attackTick += newTick - oldTick;
        *note.releaseTick += options.releaseChange;
    }
    if (note.tupletKind && options.track)
        note.tuplet = { zone->GetStart().ToUnits(), zone->GetEnd().ToUnits() };
    const HeadChoices head(*this);
    const bool asPerformed = m_asPerformed && options.release != Release::Follow;
    const std::vector<CScore*> shownIn = GetScoresShowing(*this);
    const auto unwritten = GetEventNoteOn()->CopyUnwrittenNotes(undo, track->GetEventStream(),
                                                                *note.attackTick - GetAttackTick());
    DeleteNote(undo);
    CEngraveNote* added = track->AddNote(undo, note);
    if (!added)
        return nullptr;
    added->GetEventNoteOn()->Adopt(undo, unwritten);
    added->SetAsPerformedFlag(undo, asPerformed);
    head.GiveTo(undo, *added);
    for (CScore* score : shownIn)
        score->GetSelection().Follow(this, added,
                                     CNoteHead::MakeKey(track, start.measure, start.slice,
                                                        added->GetVoice(), added->GetPitch()));
    return added;
}
}

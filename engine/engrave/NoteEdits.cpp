#include "engine/engrave/NoteEdits.h"

#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/TrackMeasureZone.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Conductor.h"
#include "engine/model/Error.h"
#include "engine/model/Track.h"
#include "engine/model/TrackAttacks.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <map>

namespace NE {
namespace {

constexpr int Lower = 2;

bool IsGraceNote(const CEngraveNote& note)
{
    return CGraceNoteGroups(*note.GetTrackMeasure()).IsGraceNote(note);
}

// The ornament that the note is written with; not a group of grace notes.
CEngraveOrnament* FindOrnamentOf(const CEngraveNote& note)
{
    CEngraveOrnament* ornament = FindEngraveOrnamentAt(*note.GetTrack(), note.GetLocation(), false,
                                                       nullptr, note.GetVoice());
    if (!ornament || ornament->GetOrnamentType() >= CEngraveOrnament::GraceNotesBeforeBeat ||
        note.GetLocation() >= ornament->GetEndLocation())
        return nullptr;
    const bool ofChord = ornament->GetOrnamentType() >= CEngraveOrnament::ArpeggioUp;
    return ofChord || ornament->OwnsNote(note) ? ornament : nullptr;
}

struct CSameStart
{
    CTrack* track;
    CLocation start;
    bool lowerVoice;
    bool ornamented;
    struct Note
    {
        int pitch, voice;
        const CEngraveNote* before;
        std::vector<CScore*> shownIn;
    };
    std::vector<Note> notes;
    std::optional<OrnamentRequest> ornament = {};
};

// An ornament is taken off for all notes of its chord, and made again when they are changed.
void ChangePlainNotes(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, NoteOrder order,
                      const NoteStep& step)
{
    std::vector<CSameStart> chords;
    for (const CEngraveNote* note : notes) {
        const CEngraveOrnament* ornament = FindOrnamentOf(*note);
        CTrack* track = note->GetTrack();
        const CLocation start = ornament ? ornament->GetStartLocation() : note->GetLocation();
        const bool lower = note->GetVoice() == Lower;
        auto chord = std::find_if(chords.begin(), chords.end(), [&](const CSameStart& c) {
            return c.track == track && c.start == start && c.lowerVoice == lower;
        });
        if (chord == chords.end())
            chord = chords.insert(chords.end(), { track, start, lower, false, {} });
        chord->ornamented |= ornament != nullptr;
        chord->notes.push_back(
            { note->GetPitch(), note->GetVoice(), note, GetScoresShowing(*note) });
    }
    std::stable_sort(chords.begin(), chords.end(), [&](const auto& a, const auto& b) {
        return order == NoteOrder::FromFirst ? a.start < b.start : b.start < a.start;
    });
    for (CSameStart& chord : chords) {
        if (chord.ornamented)
            chord.ornament =
                TakeOrnament(undo, *chord.track, chord.start, chord.notes.front().voice);
    }
    for (CSameStart& chord : chords) {
        const CLocation before = chord.start;
        CTrack& track = *chord.track;
        for (const auto& [pitch, voice, selected, shownIn] : chord.notes) {
            CEngraveNote* note = track.FindNoteAt(before, pitch, voice);
            if (!note)
                continue;
            const CEngraveNote& changed = step(*note);
            chord.track = changed.GetTrack();
            chord.start = changed.GetLocation();
            // Without its ornament it was another one than was selected.
            for (CScore* score : shownIn)
                score->GetSelection().Follow(selected, &changed,
                                             CNoteHead::MakeKey(chord.track, chord.start.measure,
                                                                chord.start.slice,
                                                                changed.GetVoice(), pitch));
        }
    }
    for (const CSameStart& chord : chords) {
        // Notes that have become one chord have one ornament.
        if (chord.ornament &&
            !FindEngraveOrnamentAt(*chord.track, chord.start, true,
                                   &GetEngraveOrnamentClass(chord.ornament->type),
                                   chord.notes.front().voice) &&
            !MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(undo, *chord.track, chord.start,
                                                                    *chord.ornament))
            ThrowNotationException();
    }
}

CEngraveNote& Rewrite(CUndoManager* undo, CEngraveNote& note, const CLocation& start,
                      const CEngraveNote::NewStart& how)
{
    CEngraveNote* written = note.ReplaceAtNewStart(undo, start, how, false);
    if (!written)
        ThrowNotationException();
    return *written;
}
}

void ChangeNoteTimes(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, NoteOrder order,
                     const NoteStep& step)
{
    for (const CEngraveNote* note : notes) {
        if (IsGraceNote(*note))
            Refuse("Cannot change the attack or duration of a grace note");
        const CEngraveOrnament* ornament = FindOrnamentOf(*note);
        const int type = ornament ? ornament->GetOrnamentType() : CEngraveOrnament::NoOrnament;
        if (type == CEngraveOrnament::ArpeggioUp || type == CEngraveOrnament::ArpeggioDown)
            Refuse("Remove Arpeggio first before changing attack or duration of notes.");
        if (type == CEngraveOrnament::TremoloBetweenChords)
            Refuse("Remove double tremelo before changing attack or duration of notes.");
    }
    ChangePlainNotes(undo, notes, order, step);
}

CWrittenSpan GetWrittenSpan(const CEngraveNote& note)
{
    if (const CEngraveOrnament* ornament = FindOrnamentOf(note))
        return { ornament->GetStartLocation(), ornament->GetEndLocation() };
    return { note.GetFirstPieceOfEvent()->GetLocation(), note.GetNotatedEnd() };
}

int GetWrittenLength(const CEngraveNote& note)
{
    const CEngraveOrnament* ornament = FindOrnamentOf(note);
    return ornament ? ornament->GetSpanTicks() : note.GetNotatedDurationTicks(false);
}

// -- Times ----------------------------------------------------------------------------------------

void SetWrittenLength(CUndoManager* undo, CEngraveNote& note, int ticks)
{
    if (ticks <= 0)
        Refuse("A note cannot be shorter than that.");
    const CTrack& track = *note.GetTrack();
    const CLocation start = note.GetLocation();
    const CLocation wanted = track.GetConductor()->OffsetLocationByTicks(start, ticks);
    const CLocation next = FindNextAttackInVoice(track, start, false, wanted, note.GetVoice());
    if (note.GetNotatedEnd() <= next)
        ticks = track.GetConductor()->GetTicksBetween(start, next);
    note.SetNotatedDuration(undo, ticks, CEngraveNote::Release::Keep);
}

CEngraveNote& MoveWrittenStart(CUndoManager* undo, CEngraveNote& note, const CLocation& start,
                               bool withEnd)
{
    CTrack& track = *note.GetTrack();
    const CLocation before = note.GetLocation();
    const int voice = note.GetVoice();
    const int shift = withEnd ? track.GetConductor()->GetTicksBetween(before, start) : 0;
    const CLocation end = track.GetConductor()->OffsetLocationByTicks(note.GetNotatedEnd(), shift);
    const CLocation next = FindNextAttackInVoice(track, std::max(before, start), false, end, voice);
    const bool endsAtNext = note.GetNotatedEnd() <= next;
    CEngraveNote& moved = Rewrite(undo, note, start,
                                  { .releaseChange = shift,
                                    .moveArticulation = true,
                                    .moveMarks = note.GetSlice()->CountNotes().notes == 1 });
    for (CEngraveNote* other : CollectNotesInRange(track, start, end)) {
        if (other->GetVoice() == voice && other->GetNotatedEnd() == before &&
            other->GetFirstPieceOfEvent()->GetLocation() < start)
            other->SetNotatedEnd(undo, start, false);
    }
    if (endsAtNext && next < end)
        moved.SetNotatedEnd(undo, next, false);
    return moved;
}

void MakeChord(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, const CLocation& start)
{
    const CConductor& conductor = *notes.front()->GetConductor();
    const int voice = notes.front()->GetVoice();
    CLocation end;
    for (const CEngraveNote* note : notes)
        end = std::max(end, GetWrittenSpan(*note).end);
    ChangeNoteTimes(undo, notes, NoteOrder::FromFirst, [&](CEngraveNote& note) -> CEngraveNote& {
        return Rewrite(undo, note, start,
                       { .releaseChange = conductor.GetTicksBetween(note.GetNotatedEnd(), end),
                         .voice = voice });
    });
}

// -- Staves ---------------------------------------------------------------------------------------
namespace {

// Notes are often written on until the next one of their staff, longer than they are played. When that is
// no longer the next one, they end where another takes over.
void EndWherePlayed(CUndoManager* undo, CEngraveNote& note, const CLocation& at, int attackTick)
{
    constexpr int Legato = 60; // ticks of overlap that nobody writes
    if (note.GetFirstPieceOfEvent()->GetLocation() < at && at < note.GetNotatedEnd() &&
        note.GetReleaseTick() <= attackTick + Legato)
        note.SetNotatedEnd(undo, at, false);
}

void MakeRoom(CUndoManager* undo, const CTrack& track, CEngraveNote& note)
{
    const CLocation start = note.GetLocation();
    for (CEngraveNote* other : CollectNotesInRange(track, start, note.GetNotatedEnd())) {
        EndWherePlayed(undo, *other, start, note.GetAttackTick());
        EndWherePlayed(undo, note, other->GetFirstPieceOfEvent()->GetLocation(),
                       other->GetAttackTick());
    }
}

// Does something of the staff begin or end while the note lasts, or last longer?
bool RunsAgainst(const CTrack& track, const CEngraveNote& note)
{
    const CLocation start = note.GetLocation(), end = note.GetNotatedEnd();
    const auto others = CollectNotesInRange(track, start, end);
    return std::any_of(others.begin(), others.end(), [&](const CEngraveNote* other) {
        return other->GetFirstPieceOfEvent()->GetLocation() != start ||
               other->GetNotatedEnd() != end;
    });
}

int ChooseVoice(const CTrack& track, const CEngraveNote& note, bool upwards)
{
    const CTrackMeasure* measure = track.FindTrackMeasure(note.GetLocation().measure);
    const bool split = measure && measure->IsVoiceSplitAt(note.GetLocation().slice);
    if (split || RunsAgainst(track, note))
        return upwards ? Lower : 1;
    return 0;
}
}

void MoveNotesToTrack(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, CTrack& track,
                      bool upwards)
{
    for (const CEngraveNote* note : notes) {
        if (IsGraceNote(*note))
            Refuse("Cannot move a grace note to another track.");
    }
    for (CEngraveNote* note : notes) {
        if (!FindOrnamentOf(*note))
            MakeRoom(undo, track, *note);
    }
    // Notes that begin together go into one voice.
    std::map<CLocation, int> voices;
    for (const CEngraveNote* note : notes) {
        int& voice = voices[note->GetLocation()];
        voice = std::max(voice, ChooseVoice(track, *note, upwards));
    }
    ChangePlainNotes(undo, notes, NoteOrder::FromFirst, [&](CEngraveNote& note) -> CEngraveNote& {
        const auto voice = voices.find(note.GetLocation());
        return Rewrite(undo, note, note.GetLocation(),
                       { .moveArticulation = true,
                         .track = &track,
                         .voice = voice == voices.end() ? 0 : voice->second });
    });
}

// -- Voices ---------------------------------------------------------------------------------------
namespace {

struct CStretch
{
    CLocation start, end;
    int lowest = 127, highest = 0;
};
}

void SetVoiceOfNotes(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, int voice)
{
    std::map<CTrack*, CStretch> stretches;
    for (const CEngraveNote* note : notes) {
        const CEngraveOrnament* ornament = FindOrnamentOf(*note);
        if (voice == Lower && ((ornament && !ornament->IsInLowerVoice()) || IsGraceNote(*note)))
            Refuse("An ornamented note cannot be reassigned to lower voice.");
        if (voice != Lower && ornament && ornament->IsInLowerVoice())
            Refuse("An ornamented note cannot leave the lower voice.");
        const CLocation start = ornament ? ornament->GetStartLocation() : note->GetLocation();
        const CLocation end = ornament ? ornament->GetEndLocation() : note->GetNotatedEnd();
        const auto [entry, isNew] = stretches.insert({ note->GetTrack(), { start, end } });
        CStretch& stretch = entry->second;
        stretch.start = std::min(stretch.start, start);
        stretch.end = std::max(stretch.end, end);
        stretch.lowest = std::min(stretch.lowest, note->GetPitch());
        stretch.highest = std::max(stretch.highest, note->GetPitch());
    }
    for (const auto& [track, stretch] : stretches) {
        int split = voice == Lower ? stretch.highest : stretch.lowest;
        // Ornaments are never in the lower voice.
        int lowest = 127, highest = 0;
        if (voice && GetOrnamentPitchRange(*track, stretch.start, stretch.end, lowest, highest))
            split = std::min(split, voice == Lower ? lowest - 1 : lowest);
        SetVoiceOfRange(*track, undo, stretch.start, stretch.end, split, voice, false);
        track->MarkMeasuresChanged(stretch.start.measure, stretch.end.measure);
    }
    if (voice) {
        for (CEngraveNote* note : notes) {
            note->SetVoiceInZone(undo, voice);
            note->GetSlice()->MoveArticulationsToNotes(undo);
        }
    }
}
}

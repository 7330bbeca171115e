#include "engine/engrave/NoteEdits.h"

#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <tuple>

namespace NE {
namespace {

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
    bool ornamented;
    struct Note
    {
        int pitch, voice;
        std::vector<const CEngraveNote*> before; // all tied pieces: any of them may be selected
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
    std::map<std::tuple<CLocation, const CTrack*, bool>, std::size_t> indexOfChord;
    for (const CEngraveNote* note : notes) {
        const CEngraveOrnament* ornament = FindOrnamentOf(*note);
        CTrack* track = note->GetTrack();
        const CLocation start = ornament ? ornament->GetStartLocation() : note->GetLocation();
        const bool lower = note->GetVoice() == LowerVoice;
        const auto [entry, isNew] = indexOfChord.insert({ { start, track, lower }, chords.size() });
        if (isNew)
            chords.push_back({ track, start, false, {} });
        CSameStart& chord = chords[entry->second];
        chord.ornamented |= ornament != nullptr;
        std::vector<const CEngraveNote*> pieces;
        for (const CEngraveNote* piece = note; piece; piece = piece->GetNextPiece())
            pieces.push_back(piece);
        chord.notes.push_back(
            { note->GetPitch(), note->GetVoice(), pieces, GetScoresShowing(*note) });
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
            if (!note) // an earlier step has changed its voice
                note = track.FindNoteAt(before, pitch, AnyVoice);
            if (!note)
                continue;
            const int attack = note->GetAttackTick();
            CEngraveNote& changed = step(*note);
            chord.track = changed.GetTrack();
            chord.start = changed.GetLocation();
            if (chord.ornament) // the others of its notes are played where they are written
                changed.SetAttackTick(
                    undo, attack + track.GetConductor()->GetTicksBetween(before, chord.start));
            // Without its ornament it was another one than was selected.
            for (CScore* score : shownIn)
                for (const CEngraveNote* piece : selected)
                    score->GetSelection().Follow(
                        piece, &changed,
                        CNoteHead::MakeKey(chord.track, chord.start.measure, chord.start.slice,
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
            Refuse("Remove double tremolo before changing attack or duration of notes.");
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

// -- Two voices -----------------------------------------------------------------------------------
namespace {

struct CStretch
{
    CLocation start, end;
    int lowest = 127, highest = 0;
};

void SetVoiceOfStretch(CUndoManager* undo, CTrack& track, const CStretch& stretch, int voice)
{
    int split = voice == LowerVoice ? stretch.highest : stretch.lowest;
    // Ornaments are never in the lower voice.
    int lowest = 127, highest = 0;
    if (voice && GetOrnamentPitchRange(track, stretch.start, stretch.end, lowest, highest))
        split = std::min(split, voice == LowerVoice ? lowest - 1 : lowest);
    SetVoiceOfRange(track, undo, stretch.start, stretch.end, split, voice, true);
    track.MarkMeasuresChanged(stretch.start.measure, stretch.end.measure);
}

// Where there are two voices, a longer note goes on in its own, and all that sounds there takes the
// other one.
void MakeRoomForVoice(CUndoManager* undo, const CEngraveNote& note, const CLocation& end)
{
    const int voice = note.GetLastPieceOfEvent()->GetVoice();
    const int none = voice == LowerVoice ? -1 : 128;
    CStretch stretch{ note.GetNotatedEnd(), end, none, none };
    if (voice == SingleVoice || end <= stretch.start)
        return;
    for (const CEngraveNote* other : CollectNotesInRange(*note.GetTrack(), stretch.start, end))
        stretch.end = std::max(stretch.end, GetWrittenSpan(*other).end);
    SetVoiceOfStretch(undo, *note.GetTrack(), stretch, voice);
}

bool HasNotes(const CTrackMeasure& measure, const CSlice& start, const CSlice& end, int voice)
{
    for (const auto* slice = measure.FindFirstSliceAtOrAfter(start);
         slice && slice->GetPosition() < end; slice = slice->GetNext())
        if (slice->HasNoteInVoice(voice, false))
            return true;
    return false;
}

// Behind a shorter note its voice may have nothing left, and the other one is a single voice again.
void GiveUpVoice(CUndoManager* undo, const CEngraveNote& note, const CLocation& formerEnd)
{
    const CTrack& track = *note.GetTrack();
    const CLocation end = note.GetNotatedEnd();
    if (note.GetVoice() == SingleVoice)
        return;
    for (CLocation from = end; from < formerEnd; from = CLocation(from.measure + 1)) {
        CTrackMeasure* measure = track.FindTrackMeasure(from.measure);
        const CSlice to = measure ? measure->GetVoiceSplitAt(from.slice).second : from.slice;
        if (to <= from.slice || HasNotes(*measure, from.slice, to, note.GetVoice()))
            continue;
        const auto others = CollectNotesInRange(track, from, measure->GetLocation(to));
        const bool isCut = std::ranges::any_of(others, [&](const CEngraveNote* other) {
            return !from.slice.IsZero() && GetWrittenSpan(*other).start < from;
        });
        if (!isCut)
            measure->CombineVoicesInRange(undo, from.slice, to, true);
    }
}
}

// -- Times ----------------------------------------------------------------------------------------

void SetWrittenLength(CUndoManager* undo, CEngraveNote& note, int ticks)
{
    if (ticks <= 0)
        Refuse("Cannot change note length to zero for note pitch " +
               std::to_string(note.GetPitch()) + " at " + note.GetLocation().Format(true) +
               " in track " + note.GetTrack()->GetName());
    const CLocation start = note.GetLocation();
    const CLocation end = note.GetConductor()->OffsetLocationByTicks(start, ticks);
    if (end > note.GetNotatedEnd())
        for (const CEngraveNote* other :
             CollectNotesInRange(*note.GetTrack(), note.GetNotatedEnd(), end))
            if (other->GetPitch() == note.GetPitch() && other->GetVoice() == note.GetVoice() &&
                other->IsAttack() && other->GetLocation() >= note.GetNotatedEnd())
                Refuse("The note would last beyond the next one of the same pitch.");
    // A value that was collapsed for the former length would cut the new one.
    if (auto* record = note.GetSlice()->GetVoice(note.GetVoice());
        record && record->GetCollapsedTieLength())
        record->SetCollapsedTieLength(undo, 0);
    MakeRoomForVoice(undo, note, end);
    const CLocation formerEnd = note.GetNotatedEnd();
    note.SetNotatedDuration(undo, ticks, CEngraveNote::Release::Keep);
    GiveUpVoice(undo, note, formerEnd);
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

// -- Voices that fall silent ----------------------------------------------------------------------

CTwoVoices::CTwoVoices(const std::vector<CEngraveNote*>& notes)
{
    std::set<std::pair<const CTrackMeasure*, int>> known;
    for (const CEngraveNote* note : notes)
        for (const CEngraveNote* piece = note->GetFirstPieceOfEvent(); piece;
             piece = piece->GetNextPiece()) {
            CTrackMeasure* measure = piece->GetTrackMeasure();
            const auto [start, end] = measure->GetVoiceSplitAt(piece->GetSlice()->GetPosition());
            const Stretch stretch{ measure, start, end };
            if (HasNotes(*measure, start, end, UpperVoice) &&
                HasNotes(*measure, start, end, LowerVoice) &&
                known.insert({ measure, start.ToUnits() }).second)
                m_stretches.push_back(stretch);
        }
}

void CTwoVoices::JoinWhereOneIsLeft(CUndoManager* undo) const
{
    for (const auto& [measure, start, end] : m_stretches)
        if (HasNotes(*measure, start, end, UpperVoice) !=
            HasNotes(*measure, start, end, LowerVoice))
            measure->CombineVoicesInRange(undo, start, end, true);
}

// -- Triplets that go elsewhere -------------------------------------------------------------------
namespace {

struct CTuplet
{
    int kind;
    CSlice start, end;
};

std::optional<CTuplet> GetTuplet(const CEngraveNote& note)
{
    const CTrackMeasureZone* zone = note.GetZone();
    if (!zone || !zone->IsTuplet())
        return {};
    return CTuplet{ zone->GetTupletKind(), zone->GetStart(), zone->GetEnd() };
}

// Can the notes that the voice has there be notes of the triplet as well?
bool CanTake(const CTrackMeasure& measure, int voice, const CTuplet& tuplet)
{
    const CTrackMeasureZone* zone = measure.FindZone(voice, tuplet.start);
    if (zone && zone->IsTuplet())
        return zone->GetTupletKind() == tuplet.kind;
    const int start = tuplet.start.ToUnits(), member = (tuplet.end.ToUnits() - start) / tuplet.kind;
    const auto fits = [&](const CLocation& place) {
        return place >= measure.GetLocation(tuplet.end) ||
               (place.slice.ToUnits() - start) % member == 0;
    };
    for (const auto* slice = measure.FindFirstSliceAtOrAfter(tuplet.start);
         slice && slice->GetPosition() < tuplet.end; slice = slice->GetNext())
        for (const auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->GetVoice() == voice &&
                !(fits(slice->GetLocation()) && fits(note->GetNotatedEnd())))
                return false;
    return true;
}
}

// -- Staves ---------------------------------------------------------------------------------------
namespace {

// Notes are often written on until the next one of their staff, longer than they are played. When that is
// no longer the next one, they end where another takes over.
void EndWherePlayed(CUndoManager* undo, CEngraveNote& note, const CLocation& at, int attackTick)
{
    constexpr int Legato = 60; // ticks of overlap that nobody writes
    if (note.GetFirstPieceOfEvent()->GetLocation() < at && at < note.GetNotatedEnd() &&
        at.slice.IsOn128thNoteGrid() && note.GetReleaseTick() <= attackTick + Legato)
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

// A triplet shares its voice only with one like it.
bool RunsAgainst(const CTrack& track, int measure, const CTuplet& tuplet)
{
    const CTrackMeasure* there = track.FindTrackMeasure(measure);
    const CTrackMeasureZone* zone = there ? there->FindZone(AnyVoice, tuplet.start) : nullptr;
    const bool alike = zone && zone->GetTupletKind() == tuplet.kind &&
                       zone->GetStart() == tuplet.start && zone->GetEnd() == tuplet.end;
    return !alike && !CollectNotesInRange(track, CLocation(measure, tuplet.start),
                                          CLocation(measure, tuplet.end))
                          .empty();
}

bool CanTake(const CTrack& track, int voice, const CEngraveNote& note)
{
    const CTrackMeasure* measure = track.FindTrackMeasure(note.GetLocation().measure);
    if (!measure)
        return true;
    if (const auto tuplet = GetTuplet(note))
        return CanTake(*measure, voice, *tuplet);
    const CTrackMeasureZone* zone = measure->FindZone(voice, note.GetLocation().slice);
    return !zone || !zone->IsTuplet();
}

// A note above or below all that the staff has there takes that side. Between them, and where the staff
// has two voices already, it takes the side that it comes from.
bool JoinsLowerVoice(const CTrack& track, const CEngraveNote& note, bool upwards)
{
    bool hasHigher = false, hasLower = false;
    for (const CEngraveNote* other :
         CollectNotesInRange(track, note.GetLocation(), note.GetNotatedEnd())) {
        if (other->GetVoice() != SingleVoice)
            return upwards;
        (other->GetPitch() > note.GetPitch() ? hasHigher : hasLower) = true;
    }
    return hasHigher == hasLower ? upwards : hasHigher;
}

int ChooseVoice(const CTrack& track, const CEngraveNote& note, bool upwards)
{
    const CLocation start = note.GetLocation();
    const CTrackMeasure* measure = track.FindTrackMeasure(start.measure);
    const bool split = measure && measure->IsVoiceSplitAt(start.slice);
    const auto tuplet = GetTuplet(note);
    if (!split && !RunsAgainst(track, note) && CanTake(track, SingleVoice, note) &&
        !(tuplet && RunsAgainst(track, start.measure, *tuplet)))
        return SingleVoice;
    const bool lower = JoinsLowerVoice(track, note, upwards);
    const int voice = lower ? LowerVoice : UpperVoice, other = lower ? UpperVoice : LowerVoice;
    return CanTake(track, voice, note) || !CanTake(track, other, note) ? voice : other;
}

constexpr char HasSameNote[] = "The other staff has the same note there already.";

CEngraveNote& WriteOnStaff(CUndoManager* undo, CEngraveNote& note, CTrack& track, int voice)
{
    constexpr int SameNote = 10700, SameNoteSounds = 10050, OtherTuplet = 14112;
    constexpr char OtherRhythm[] = "Both voices of the other staff have notes there that do not go "
                                   "together with a triplet.";
    if (GetTuplet(note) && !CanTake(track, voice, note))
        Refuse(OtherRhythm);
    const CEngraveNote::NewStart how{ .moveArticulation = true, .track = &track, .voice = voice };
    if (CEngraveNote* written = note.ReplaceAtNewStart(undo, note.GetLocation(), how, false))
        return *written;
    switch (GetLastWarning().number) {
    case SameNote:
    case SameNoteSounds: Refuse(HasSameNote);
    case OtherTuplet: Refuse(OtherRhythm);
    default: ThrowNotationException();
    }
}
}

namespace {

// Both chords of a tremolo go together: it is taken apart into its plain notes, and made of them again.
class CTremolos
{
public:
    // Of `notes`, those that belong to tremolos are replaced by all plain notes of these.
    CTremolos(CUndoManager* undo, std::vector<CEngraveNote*>& notes)
    {
        std::vector<CEngraveNote*> others;
        for (CEngraveNote* note : notes)
            if (const CEngraveOrnament* ornament = FindOrnamentOf(*note);
                ornament && ornament->GetOrnamentType() == CEngraveOrnament::TremoloBetweenChords)
                Add(*note, *ornament);
            else
                others.push_back(note);
        notes = std::move(others);
        for (CTremolo& tremolo : m_tremolos) {
            const int voice = tremolo.selected.front().voice;
            tremolo.request = *TakeOrnament(undo, *tremolo.track, tremolo.start, voice);
            for (CEngraveNote* note :
                 CollectNotesInRange(*tremolo.track, tremolo.start, tremolo.end))
                if (note->IsAttack() && note->GetVoice() == voice &&
                    note->GetLocation() >= tremolo.start)
                    notes.push_back(note);
        }
    }

    // One in which nothing else would be taken for a part of the tremolo; none: any is.
    std::optional<int> FindFreeVoice(const CTrack& track, const CEngraveNote& note,
                                     bool upwards) const
    {
        const CLocation at = note.GetLocation();
        const auto tremolo =
            std::find_if(m_tremolos.begin(), m_tremolos.end(), [&](const CTremolo& other) {
                return other.track == note.GetTrack() && other.start <= at && at < other.end;
            });
        if (tremolo == m_tremolos.end())
            return {};
        const auto there = CollectNotesInRange(track, tremolo->start, tremolo->end);
        if (there.empty())
            return {};
        if (std::any_of(there.begin(), there.end(),
                        [&](const auto* other) { return other->GetPitch() == note.GetPitch(); }))
            Refuse(HasSameNote);
        for (const int voice :
             { upwards ? LowerVoice : UpperVoice, upwards ? UpperVoice : LowerVoice })
            if (std::none_of(there.begin(), there.end(),
                             [&](const auto* other) { return other->GetVoice() == voice; }))
                return voice;
        Refuse(NoRoom);
    }

    void MakeAgain(CUndoManager* undo, CTrack& track) const
    {
        for (const CTremolo& tremolo : m_tremolos) {
            for (const CSelected& selected : tremolo.selected)
                Follow(selected, track, tremolo);
            if (!MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(undo, track, tremolo.start,
                                                                        tremolo.request))
                Refuse(NoRoom);
        }
    }

private:
    static constexpr char NoRoom[] =
        "The other staff has notes there that do not go together with a tremolo.";
    struct CSelected
    {
        const CEngraveNote* note;
        int pitch, voice;
        std::vector<CScore*> shownIn;
    };
    struct CTremolo
    {
        CTrack* track;
        CLocation start, end;
        std::vector<CSelected> selected;
        OrnamentRequest request = {};
    };

    void Add(const CEngraveNote& note, const CEngraveOrnament& ornament)
    {
        const CLocation start = ornament.GetStartLocation();
        auto tremolo = std::find_if(m_tremolos.begin(), m_tremolos.end(), [&](const auto& other) {
            return other.start == start && other.selected.front().voice == note.GetVoice();
        });
        if (tremolo == m_tremolos.end())
            tremolo = m_tremolos.insert(tremolo,
                                        { note.GetTrack(), start, ornament.GetEndLocation(), {} });
        tremolo->selected.push_back(
            { &note, note.GetPitch(), note.GetVoice(), GetScoresShowing(note) });
    }

    static void Follow(const CSelected& selected, const CTrack& track, const CTremolo& tremolo)
    {
        for (const CEngraveNote* note : CollectNotesInRange(track, tremolo.start, tremolo.end))
            if (note->GetPitch() == selected.pitch)
                for (CScore* score : selected.shownIn)
                    score->GetSelection().Follow(
                        selected.note, note,
                        CNoteHead::MakeKey(note->GetTrack(), note->GetLocation().measure,
                                           note->GetLocation().slice, note->GetVoice(),
                                           note->GetPitch()));
    }

    std::vector<CTremolo> m_tremolos;
};

}

void MoveNotesToTrack(CUndoManager* undo, const std::vector<CEngraveNote*>& selected, CTrack& track,
                      bool upwards)
{
    for (const CEngraveNote* note : selected) {
        if (IsGraceNote(*note))
            Refuse("Cannot move a grace note to another track.");
    }
    std::vector<CEngraveNote*> notes = selected;
    const CTremolos tremolos(undo, notes);
    const CTwoVoices before(notes);
    for (CEngraveNote* note : notes) {
        if (!FindOrnamentOf(*note) && !GetTuplet(*note))
            MakeRoom(undo, track, *note);
    }
    // Notes that begin together go into one voice, and so do those of a triplet.
    const auto beginsWith = [](const CEngraveNote& note) {
        const auto tuplet = GetTuplet(note);
        return tuplet ? CLocation(note.GetLocation().measure, tuplet->start) : note.GetLocation();
    };
    std::map<CLocation, int> voices, voiceOfGroup;
    for (const CEngraveNote* note : notes) {
        int& voice = voiceOfGroup[beginsWith(*note)];
        const auto free = tremolos.FindFreeVoice(track, *note, upwards);
        voice = std::max(voice, free ? *free : ChooseVoice(track, *note, upwards));
    }
    for (const CEngraveNote* note : notes)
        voices[note->GetLocation()] = voiceOfGroup[beginsWith(*note)];
    ChangePlainNotes(undo, notes, NoteOrder::FromFirst, [&](CEngraveNote& note) -> CEngraveNote& {
        const auto voice = voices.find(note.GetLocation());
        return WriteOnStaff(undo, note, track, voice == voices.end() ? SingleVoice : voice->second);
    });
    tremolos.MakeAgain(undo, track);
    before.JoinWhereOneIsLeft(undo);
}

// -- Voices ---------------------------------------------------------------------------------------
namespace {

bool CanBeOneVoice(const CTrack& track, const CStretch& stretch)
{
    const auto notes = CollectNotesInRange(track, stretch.start, stretch.end);
    return std::all_of(notes.begin(), notes.end(), [](const CEngraveNote* note) {
        const auto tuplet = GetTuplet(*note);
        const int other = note->GetVoice() == LowerVoice ? UpperVoice : LowerVoice;
        return !tuplet || note->GetVoice() == SingleVoice ||
               CanTake(*note->GetTrackMeasure(), other, *tuplet);
    });
}

using CTuplets = std::vector<std::pair<CTrackMeasure*, CTuplet>>;

// Notes of a triplet stay such in another voice, which gets a triplet there as well.
void GiveTuplets(CUndoManager* undo, const CTuplets& tuplets, int voice)
{
    for (const auto& [measure, tuplet] : tuplets) {
        const CTrackMeasureZone* zone = measure->FindZone(voice, tuplet.start);
        if (zone && !zone->IsTuplet())
            measure->SetZoneTuplet(undo, voice, tuplet.kind, tuplet.start, tuplet.end, false,
                                   false);
    }
}
}

void SetVoiceOfNotes(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, int voice)
{
    std::map<CTrack*, CStretch> stretches;
    for (const CEngraveNote* note : notes) {
        const CEngraveOrnament* ornament = FindOrnamentOf(*note);
        const CGraceNoteGroups groups(*note->GetTrackMeasure());
        const bool isGrace = groups.IsGraceNote(*note);
        if (voice == LowerVoice && ((ornament && !ornament->IsInLowerVoice()) || isGrace))
            Refuse("An ornamented note cannot be reassigned to lower voice.");
        if (voice != LowerVoice && ornament && ornament->IsInLowerVoice())
            Refuse("An ornamented note cannot leave the lower voice.");
        if (isGrace && !groups.Find(note->GetLocation())->IsOnBeat())
            continue; // it is written with its main note
        const CLocation start = ornament ? ornament->GetStartLocation() : note->GetLocation();
        const CLocation end = ornament ? ornament->GetEndLocation() : note->GetNotatedEnd();
        const auto [entry, isNew] = stretches.insert({ note->GetTrack(), { start, end } });
        CStretch& stretch = entry->second;
        stretch.start = std::min(stretch.start, start);
        stretch.end = std::max(stretch.end, end);
        stretch.lowest = std::min(stretch.lowest, note->GetPitch());
        stretch.highest = std::max(stretch.highest, note->GetPitch());
    }
    const CTwoVoices before(notes);
    CTuplets tuplets;
    for (const CEngraveNote* note : notes)
        if (const auto tuplet = GetTuplet(*note)) {
            if (voice && !CanTake(*note->GetTrackMeasure(), voice, *tuplet))
                Refuse("The notes that this voice has there do not fit the triplet. Move them to "
                       "the other voice first.");
            tuplets.emplace_back(note->GetTrackMeasure(), *tuplet);
        }
    for (const auto& [track, stretch] : stretches) {
        if (voice == SingleVoice && !CanBeOneVoice(*track, stretch))
            Refuse("One voice has a triplet there and the other has not: they cannot be written as "
                   "one.");
        SetVoiceOfStretch(undo, *track, stretch, voice);
    }
    if (voice != SingleVoice) {
        GiveTuplets(undo, tuplets, voice);
        for (CEngraveNote* note : notes) {
            if (!note->GetSlice()->FindZoneOfVoice(voice))
                continue; // a grace note in front of the two voices
            note->SetVoiceInZone(undo, voice);
            note->GetSlice()->MoveArticulationsToNotes(undo);
        }
        before.JoinWhereOneIsLeft(undo);
    }
}
}

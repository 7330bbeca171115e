#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveTremelo.h"
#include "engine/engrave/marks/EngravingFilter.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Meter.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/StaffRow.h"
#include "engine/notation/Tie.h"
#include "engine/notation/marks/Articulation.h"
#include "engine/notation/marks/Ornament.h"

#include <algorithm>
#include <vector>

namespace NE {
namespace {

CNoteHead* FindHead(const CEngraveNote* piece, const CScore& score)
{
    return piece ? static_cast<CNoteHead*>(FindNotationOf(*piece, score)) : nullptr;
}

// ---- Ornaments ----------------------------------------------------------------------------------

// An ornament in one measure. What it plays is hidden behind the note or chord that is written.
struct Ornament
{
    CEngraveOrnament* engrave;
    int type;
    CLocation start, end;
    const CEngraveNote* principal = nullptr;    // null: the whole chord is written
    const CTrackMeasureSlice* second = nullptr; // of a tremolo between two chords
    CLocation middle = {};                      // where that one is written
    int strokes = 0;                            // of a tremolo

    bool Holds(const CLocation& location) const { return engrave->CoversLocation(location); }
    bool IsTremolo() const { return type >= CEngraveOrnament::SingleTremolo; }
};
using Ornaments = std::vector<Ornament>;

// Those that have lost their first note are left out: what is left of them is written as it is.
Ornaments FindOrnaments(const CTrackMeasure& source)
{
    Ornaments ornaments;
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext())
        for (auto* engrave = slice->GetFirstOrnament(); engrave; engrave = engrave->GetNext()) {
            const int type = engrave->GetOrnamentType();
            const CLocation& start = engrave->GetStartLocation();
            const bool known = std::any_of(ornaments.begin(), ornaments.end(), [&](auto& other) {
                return other.type == type && other.start == start &&
                       other.engrave->IsInLowerVoice() == engrave->IsInLowerVoice();
            });
            if (type < CEngraveOrnament::Trill || type > CEngraveOrnament::TremoloBetweenChords ||
                known || engrave->IsOrphaned())
                continue;
            Ornament ornament{ engrave, type, start, engrave->GetEndLocation() };
            if (type <= CEngraveOrnament::MordentDown)
                ornament.principal = engrave->GetPrincipalNote();
            if (ornament.IsTremolo())
                ornament.strokes = static_cast<CEngraveTremelo*>(engrave)->GetStrokeCount();
            if (type == CEngraveOrnament::TremoloBetweenChords) {
                ornament.second = engrave->FindSecondChordSlice();
                ornament.middle = engrave->GetMidpointLocation();
            }
            ornaments.push_back(ornament);
        }
    return ornaments;
}

bool IsPartOf(const Ornament& ornament, const CEngraveNote& note)
{
    if (ornament.principal)
        return ornament.engrave->StandsFor(note);
    return ornament.engrave->IsInVoiceOf(note) &&
           note.GetFirstPieceOfEvent()->GetLocation() >= ornament.start;
}

// A note of the chord that sounds on while the ornament plays. It is written once, as long as the
// ornament's main note.
bool IsHeldUnder(const Ornament& ornament, const CEngraveNote& note)
{
    return ornament.principal && ornament.engrave->IsInVoiceOf(note) &&
           note.GetFirstPieceOfEvent()->GetLocation() <= ornament.start &&
           !IsPartOf(ornament, note);
}

// Where a note is written, and with which ornament.
struct ShownNote
{
    CSlice position;
    bool hidden = false;
    const Ornament* ornament = nullptr;
    bool continues = false; // the ornament, over a barline
};

ShownNote GetShownNote(const CEngraveNote& note, const CSlice& position, const Ornaments& ornaments)
{
    const CLocation location = note.GetLocation();
    for (const Ornament& ornament : ornaments) {
        if (!ornament.Holds(location))
            continue;
        if (IsHeldUnder(ornament, note))
            return { position, location != ornament.start && !location.slice.IsZero() };
        if (!IsPartOf(ornament, note))
            continue;
        const CSlice& start = ornament.start.slice;
        if (location.measure != ornament.start.measure)
            return { CSlice(), !location.slice.IsZero(), &ornament, true };
        if (ornament.principal)
            return { start, &note != ornament.principal, &ornament };
        if (ornament.type < CEngraveOrnament::SingleTremolo)
            return { start, !note.IsAttack(), &ornament };
        if (ornament.second && note.GetSlice() == ornament.second)
            return { ornament.middle.slice, false, &ornament };
        return { start, location != ornament.start, &ornament };
    }
    return { position };
}

// Is a rest there only because an ornament does not play all the time?
bool IsWithinOrnament(const Ornaments& ornaments, const CLocation& location, int voice)
{
    return std::any_of(ornaments.begin(), ornaments.end(), [&](auto& ornament) {
        return ornament.engrave->IsInLowerVoice() == (voice == LowerVoice) &&
               ornament.Holds(location) && location != ornament.start;
    });
}

void ShowOrnament(CChord& chord, const ShownNote& shown)
{
    const Ornament& ornament = *shown.ornament;
    chord.ornamentType = static_cast<std::uint8_t>(ornament.type);
    if (ornament.IsTremolo()) {
        chord.tremoloStrokes = static_cast<std::uint8_t>(ornament.strokes);
        chord.isTremoloPartner = ornament.second && shown.position == ornament.middle.slice;
    } else if (!chord.GetOrnament() &&
               (!shown.continues || ornament.type == CEngraveOrnament::TrillWithWavyLine)) {
        new COrnament(chord, *ornament.engrave);
    }
}

// ---- Notes --------------------------------------------------------------------------------------

// The written note of an ornament goes on behind the barline, whatever is played there.
CNoteHead* FindHeadBeforeBarline(const CMeasure& measure, const Ornament& ornament, int pitch)
{
    const int number = measure.GetNumber() - 1;
    const CMeasure* before = measure.GetRow().FindMeasure(number);
    const CChordCell* cell =
        before ? before->FindChordCell(number == ornament.start.measure ? ornament.start.slice
                                                                        : CSlice())
               : nullptr;
    if (cell)
        for (CNoteHead* head : cell->GetNoteHeads())
            if (head->GetPitch() == pitch &&
                GetLowerOrTopVoices(ornament.engrave->IsInLowerVoice()).Contains(head->GetVoice()))
                return head->GetLastTiedNoteHead();
    return nullptr;
}

// Grace notes that lead to a measure's first note stand behind the barline, in front of it, though
// they are played before.
bool StandsInNextMeasure(const CMeasure& measure, const CEngraveGraceNoteGroup& group,
                         const CEngraveNote& note)
{
    const int next = measure.GetNumber() + 1;
    return !group.IsOnBeat() && group.GetEndLocation() == CLocation(next) &&
           note.GetLocation() < group.GetEndLocation() &&
           next <= measure.GetScore()->GetLastMeasureNumber();
}

void WriteGraceNotesFromBefore(CMeasure& measure, const CTrackMeasure& source)
{
    const CTrackMeasureSlice* first = source.FindDownbeatSlice();
    if (!first || measure.GetNumber() <= measure.GetScore()->GetFirstMeasureNumber())
        return;
    const CTrack& track = *source.GetTrack();
    const CConductor& conductor = *track.GetConductor();
    const CLocation end(measure.GetNumber());
    for (auto* ornament = first->GetFirstOrnament(); ornament; ornament = ornament->GetNext()) {
        auto* group = As<CEngraveGraceNoteGroup>(ornament);
        if (!group || group->IsOnBeat() || group->GetEndLocation() != end)
            continue;
        for (auto* slice = track.GetSliceAtOrAfter(group->GetStartLocation());
             slice && slice->GetLocation() < end; slice = track.GetNextSlice(slice))
            for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
                if (!group->HasGraceNote(*note))
                    continue;
                const int before = conductor.GetTicksBetween(slice->GetLocation(), end);
                const int own = note->GetVoice() != SingleVoice ? note->GetVoice()
                                : group->IsInLowerVoice()       ? LowerVoice
                                                                : UpperVoice;
                const int voice = source.IsVoiceSplitAt(CSlice()) ? own : SingleVoice;
                CChord& chord = measure.GetChord(CSlice(0, CSlice::Whole, -before), voice);
                chord.kind = CChord::TrailingGrace;
                chord.graceGroup = group;
                new CNoteHead(chord, 0, note->GetPitch(), note);
                const CTrackMeasureSliceVoice* record = slice->GetVoice(note->GetVoice());
                if (record && record->GetArticulation() && !chord.GetArticulation())
                    new CArticulation(chord, *record->GetArticulation());
            }
    }
}

// Does the voice strike an ordinary note while the grace notes of the other voice are played?
bool MovesOnItsOwn(const CEngraveGraceNoteGroup& group, int voice)
{
    const CTrack& track = *group.GetTrack();
    for (auto* slice = track.GetSliceAtOrAfter(group.GetStartLocation());
         slice && slice->GetLocation() < group.GetEndLocation(); slice = track.GetNextSlice(slice))
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->IsAttack() && note->GetVoice() == voice && !group.HasGraceNote(*note))
                return true;
    return false;
}

// A held note sounds on behind the grace notes of its voice. On the beat, a chord at their end is written as
// if it began with them.
bool IsHeldBehind(const CEngraveGraceNoteGroup& group, const CEngraveNote& note)
{
    const CLocation& end = group.GetEndLocation();
    return !note.IsAttack() && note.GetLocation() < end && !MovesOnItsOwn(group, note.GetVoice()) &&
           (FindNextAttackInVoice(*group.GetTrack(), group.GetStartLocation(), true, end,
                                  note.GetVoice()) < end ||
            (group.IsOnBeat() && note.GetNextPiece() && note.GetNextPiece()->GetLocation() == end));
}

// Does the note only go on, into a tuplet that nobody sees, since no more than ornaments use it?
bool GoesOnUnseen(const CTrackMeasure& source, const CSlice& position, const CEngraveNote& note)
{
    const int voice = note.GetVoice();
    const CTrackMeasureZone* zone = position.IsZero() ? nullptr : source.FindZone(voice, position);
    if (!zone || !zone->IsTuplet() || !zone->IsIdle() || zone->GetStart() != position)
        return false;
    CTrackMeasureSlice& slice = *note.GetSlice();
    const auto* record = slice.GetVoice(voice);
    if (record && !record->IsEmpty())
        return false;
    for (auto* piece = slice.GetFirstNote(); piece; piece = piece->GetNextInSlice())
        if (piece->GetVoice() == voice && (piece->IsAttack() || piece->HasTieMark() ||
                                           piece->GetPreviousPiece()->GetVoice() != voice))
            return false;
    return true;
}

// The main note is written at the place of its grace notes on the beat, but a note of a tuplet is never
// written before the tuplet begins.
int GetLeadIn(const CTrackMeasure& source, const CEngraveGraceNoteGroup& group, const CSlice& main,
              int voice)
{
    const CTrackMeasureZone* zone = source.FindZone(voice, main);
    if (!zone || !zone->IsTuplet())
        return group.GetSpanTicks();
    return std::min(group.GetSpanTicks(), main.ToUnits() - zone->GetStart().ToUnits());
}

// Without groups, grace notes are written out as they are played, and every tuplet is seen.
void WriteNote(CMeasure& measure, const CTrackMeasure& source, const CSlice& position,
               CEngraveNote& note, const CGraceNoteGroups* groups, const Ornaments& ornaments)
{
    const ShownNote shown = GetShownNote(note, position, ornaments);
    if (shown.hidden || (groups && GoesOnUnseen(source, position, note)))
        return;
    CEngraveGraceNoteGroup* group = groups ? groups->Find(note.GetLocation()) : nullptr;
    if (group && IsHeldBehind(*group, note))
        return;
    const bool main = group && note.GetLocation() == group->GetEndLocation();
    if (group && (main ? MovesOnItsOwn(*group, note.GetVoice()) : !group->HasGraceNote(note)))
        group = nullptr; // the grace notes are in the other voice
    if (group && StandsInNextMeasure(measure, *group, note))
        return;
    int voice = note.GetVoice();
    if (shown.position != position) // the measure may part into voices between the two
        voice =
            source.IsVoiceSplitAt(shown.position) ? std::max<int>(voice, UpperVoice) : SingleVoice;
    CChord& chord = measure.GetChord(shown.position, voice);
    chord.kind = CChord::Notes;
    if (shown.ornament)
        ShowOrnament(chord, shown);
    if (group) {
        chord.kind = static_cast<CChord::Kind>(group->GetChordRole(note.GetLocation()));
        chord.graceGroup = group;
        if (main && group->IsOnBeat())
            chord.leadIn = static_cast<std::int16_t>(-GetLeadIn(source, *group, position, voice));
    }
    const bool repeated = shown.continues && shown.ornament->principal;
    const int pitch = repeated ? shown.ornament->principal->GetPitch() : note.GetPitch();
    if (shown.ornament && chord.FindNoteHeadByPitch(pitch))
        return;
    auto* head = new CNoteHead(chord, 0, pitch, &note);
    // Those under an ornament have no heads. Nor have those of a measure that is yet to be engraved, which
    // then ties them itself.
    const int first = measure.GetNumber() - 1;
    for (const auto* piece = note.GetPreviousPiece();
         piece && piece->GetLocation().measure >= first; piece = piece->GetPreviousPiece())
        if (CNoteHead* before = FindHead(piece, *measure.GetScore())) {
            new CTie(*before->GetLastTiedNoteHead(), *head);
            return;
        }
    if (shown.continues)
        if (CNoteHead* before = FindHeadBeforeBarline(measure, *shown.ornament, pitch))
            new CTie(*before, *head);
}

// The notes that a sign or small notes would stand for have a colour of their own.
void MarkWrittenOutNotes(CMeasure& measure, const CGraceNoteGroups& groups,
                         const Ornaments& ornaments)
{
    ForEachChord(measure, [&](CChord& chord) {
        for (CNoteHead* head : CChain(chord.GetFirstNoteHead())) {
            const CEngraveNote& note = *head->GetEngraveNote();
            const auto plays = [&](const Ornament& ornament) {
                return ornament.Holds(note.GetLocation()) && IsPartOf(ornament, note);
            };
            if (groups.IsGraceNote(note) || std::any_of(ornaments.begin(), ornaments.end(), plays))
                head->ModifyStateFlags(CNotation::WrittenOutOrnament, true);
        }
    });
}

// ---- Rests --------------------------------------------------------------------------------------

// The main note of an ornament may stand where nothing of its own is played.
void WriteRest(CMeasure& measure, const CSlice& position, int voice)
{
    const CChordCell* cell = measure.FindChordCell(position);
    if (!cell || !cell->FindChord(voice))
        measure.GetRest(position, voice);
}

// Where a note ends and nothing of its voice follows, a rest does. Where the measure parts there
// into two voices, or they come together, it is a rest of what follows.
void WriteRestAfter(CMeasure& measure, const CTrackMeasure& source, const CEngraveNote& note,
                    const Ornaments& ornaments)
{
    CLocation end = note.GetEndInSameVoice(CLocation(source.GetMeasureIndex() + 1));
    for (const Ornament& ornament : ornaments)
        if (ornament.Holds(note.GetLocation()) && ornament.Holds(end) &&
            (IsPartOf(ornament, note) || IsHeldUnder(ornament, note)))
            end = ornament.end;
    if (end.measure != source.GetMeasureIndex() || end.slice >= source.GetLength())
        return;
    const auto rest = [&](int voice) {
        if (!source.HasNoteOfVoiceAt(end.slice, voice, false))
            WriteRest(measure, end.slice, voice);
    };
    const bool split = source.IsVoiceSplitAt(end.slice);
    if (split && note.GetVoice() == SingleVoice) {
        rest(UpperVoice);
        rest(LowerVoice);
    } else {
        rest(split ? note.GetVoice() : SingleVoice);
    }
}

// A voice that is in use where it has no note: what sounded there before has ended.
void WriteAskedRests(CMeasure& measure, const CTrackMeasure& source,
                     const CTrackMeasureSlice& slice, const Ornaments& ornaments)
{
    const CSlice& position = slice.GetPosition();
    const CLocation location = slice.GetLocation();
    const auto* record = slice.GetVoice(LowerVoice);
    if (source.IsVoiceSplitAt(position)) {
        for (int voice : { UpperVoice, LowerVoice })
            if (slice.GetVoiceOccupied(voice) && !slice.IsVoiceSounding(voice) &&
                !IsWithinOrnament(ornaments, location, voice))
                WriteRest(measure, position, voice);
    } else if (!IsWithinOrnament(ornaments, location, SingleVoice) && !slice.GetFirstNote() &&
               !slice.IsVoiceSounding(AnyVoice) &&
               (slice.GetVoiceOccupied(SingleVoice) || (record && record->GetOccupied()))) {
        WriteRest(measure, position, SingleVoice);
    }
}

// Every voice and every tuplet begins with a note or a rest, and so does what follows a tuplet.
void WriteRestsAtZones(CMeasure& measure, const CTrackMeasure& source)
{
    for (auto* zone = source.GetFirstZone(); zone; zone = zone->GetNext()) {
        const int voice = zone->GetVoiceKind();
        if (!source.HasNoteOfVoiceAt(zone->GetStart(), voice, false))
            WriteRest(measure, zone->GetStart(), voice);
    }
}
}

void PopulateMeasureCells(CMeasure& measure, const CTrackMeasure& source, bool ornamentsAsSigns)
{
    const CGraceNoteGroups groups(source);
    const Ornaments ornaments = ornamentsAsSigns ? FindOrnaments(source) : Ornaments();
    if (ornamentsAsSigns)
        WriteGraceNotesFromBefore(measure, source);
    bool notes = false;
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            WriteNote(measure, source, slice->GetPosition(), *note,
                      ornamentsAsSigns ? &groups : nullptr, ornaments);
            notes = true;
        }
    if (!notes)
        return; // the whole measure rests
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext()) {
        WriteAskedRests(measure, source, *slice, ornaments);
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            WriteRestAfter(measure, source, *note, ornaments);
    }
    WriteRestsAtZones(measure, source);
    if (!ornamentsAsSigns)
        MarkWrittenOutNotes(measure, groups, FindOrnaments(source));
}

void TieIntoNextMeasure(CMeasure& measure, bool ornamentsAsSigns)
{
    const CScore& score = *measure.GetScore();
    ForEachChord(measure, [&](CChord& chord) {
        for (CNoteHead* head : CChain(chord.GetFirstNoteHead())) {
            const auto* note =
                static_cast<CEngraveNote*>(head->CNotationLinkedToEngrave::GetEngrave());
            // Those under an ornament or grace notes have no heads, on either side of the barline.
            for (const auto* piece = note ? note->GetNextPiece() : nullptr;
                 piece && piece->GetLocation().measure <= measure.GetNumber() + 1;
                 piece = piece->GetNextPiece())
                if (CNoteHead* next = FindHead(piece, score)) {
                    if (!next->GetIncomingTie())
                        new CTie(*head->GetLastTiedNoteHead(), *next);
                    break;
                }
        }
    });
    if (!ornamentsAsSigns)
        return;
    const CStaffRow& row = measure.GetRow();
    const CTrackMeasure* source = row.GetTrack().FindTrackMeasure(measure.GetNumber() + 1);
    const CMeasure* next = source ? row.FindMeasure(source->GetMeasureIndex()) : nullptr;
    const CChordCell* first = next ? next->FindChordCell(CSlice()) : nullptr;
    if (!first)
        return;
    for (const Ornament& ornament : FindOrnaments(*source))
        if (ornament.start.measure <= measure.GetNumber())
            for (CNoteHead* head : first->GetNoteHeads())
                if (CNoteHead* before = FindHeadBeforeBarline(*next, ornament, head->GetPitch());
                    before && !head->GetIncomingTie() &&
                    GetLowerOrTopVoices(ornament.engrave->IsInLowerVoice())
                        .Contains(head->GetVoice()))
                    new CTie(*before, *head);
}

// ---- The meter ----------------------------------------------------------------------------------

bool ShowsMeter(const CVerticalMeasure& column, const CEngravingFilter& filter)
{
    const CConductorMeasure& here = *column.GetConductorMeasure();
    if (!filter.makesMeters || here.GetTimeSignatureMode() == CConductorMeasure::Hide)
        return false;
    const int number = column.GetNumber();
    if (number == 0 || here.IsUpbeat() || here.GetTimeSignatureMode() == CConductorMeasure::Show)
        return true;
    const CConductor& conductor = *here.GetConductor();
    return !conductor.IsSameMeterAsBefore(number) &&
           !conductor.GetConductorMeasures().GetConductorMeasure(number - 1)->IsUpbeat();
}

// An upbeat is a part of a measure like those after it.
void ShowMeter(CMeasure& measure)
{
    const CConductorMeasure& here = *measure.GetConductorMeasure();
    const int of = measure.GetNumber() + (here.IsUpbeat() ? 1 : 0);
    new CMeter(measure, here.GetConductor()->GetMeter(of));
}
}

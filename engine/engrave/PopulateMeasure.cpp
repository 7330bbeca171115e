#include "engine/engrave/EngravingFilter.h"
#include "engine/engrave/Stages.h"
#include "engine/engrave/TrackMeasureZone.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Conductor.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Meter.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Ornament.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"

#include <vector>

namespace NE {
namespace {

CNoteHead* FindHead(const CEngraveNote* piece, const CScore& score)
{
    return piece ? static_cast<CNoteHead*>(FindNotationOf(*piece, score)) : nullptr;
}

// ---- Ornaments ----------------------------------------------------------------------------------

// Trills, turns and mordents of the measure.
using Ornaments = std::vector<CEngraveOrnament*>;

Ornaments FindOrnaments(const CTrackMeasure& source)
{
    Ornaments ornaments;
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext())
        for (auto* ornament = slice->GetFirstOrnament(); ornament; ornament = ornament->GetNext())
            if (const int type = ornament->GetOrnamentType();
                type >= CEngraveOrnament::Trill && type <= CEngraveOrnament::MordentDown &&
                !ornament->IsAwayFromStart())
                ornaments.push_back(ornament);
    return ornaments;
}

// What an ornament plays is hidden behind its main note, which stands at its start.
struct ShownNote
{
    CSlice position;
    bool hidden = false;
    CEngraveOrnament* ornament = nullptr; // of its sign
};
ShownNote GetShownNote(const CEngraveNote& note, const CSlice& position, const Ornaments& ornaments)
{
    const CLocation location = note.GetLocation();
    // A turn begins above its main note and goes below it.
    const auto belongs = [&](const CEngraveOrnament& ornament) {
        return ornament.OwnsNote(note) &&
               (!ornament.PrincipalIsFirst() || ornament.AcceptsPitch(note.GetPitch()));
    };
    for (CEngraveOrnament* ornament : ornaments) {
        if (location < ornament->GetStartLocation() || location >= ornament->GetEndLocation() ||
            !belongs(*ornament))
            continue;
        const bool main = &note == ornament->GetPrincipalNote();
        return { ornament->GetStartLocation().slice, !main, main ? ornament : nullptr };
    }
    return { position };
}

// ---- Notes --------------------------------------------------------------------------------------

void WriteNote(CMeasure& measure, const CSlice& position, CEngraveNote& note,
               const CGraceNoteGroups& groups, const Ornaments& ornaments)
{
    const ShownNote shown = GetShownNote(note, position, ornaments);
    if (shown.hidden)
        return;
    CEngraveGraceNoteGroup* group = groups.Find(note.GetLocation());
    const bool main = group && note.GetLocation() == group->GetEndLocation();
    if (group && !main && !note.IsAttack())
        return; // sounds on behind the grace notes
    CChord& chord = measure.GetChord(shown.position, note.GetVoice());
    chord.kind = CChord::Notes;
    if (shown.ornament)
        new COrnament(chord, *shown.ornament);
    if (group) {
        chord.kind = static_cast<CChord::Kind>(group->GetChordRole(note.GetLocation()));
        chord.graceGroup = group;
        if (main && group->IsOnBeat())
            chord.leadIn = static_cast<std::int16_t>(-group->GetSpanTicks());
    }
    auto* head = new CNoteHead(chord, 0, note.GetPitch(), &note);
    for (const auto* piece = note.GetPreviousPiece(); piece; piece = piece->GetPreviousPiece())
        if (CNoteHead* before = FindHead(piece, *measure.GetScore())) {
            new CTie(*before->GetLastTiedNoteHead(), *head);
            break;
        }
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
void WriteRestAfter(CMeasure& measure, const CTrackMeasure& source, const CEngraveNote& note)
{
    const CLocation end = note.GetEndInSameVoice(CLocation(source.GetMeasureIndex() + 1));
    if (end.measure != source.GetMeasureIndex() || end.slice >= source.GetLength())
        return;
    const auto rest = [&](int voice) {
        if (!source.HasNoteOfVoiceAt(end.slice, voice, false))
            WriteRest(measure, end.slice, voice);
    };
    const bool split = source.IsVoiceSplitAt(end.slice);
    if (split && note.GetVoice() == 0) {
        rest(1);
        rest(2);
    } else {
        rest(split ? note.GetVoice() : 0);
    }
}

// A voice that is in use where it has no note: what sounded there before has ended.
void WriteAskedRests(CMeasure& measure, const CTrackMeasure& source,
                     const CTrackMeasureSlice& slice)
{
    const CSlice& position = slice.GetPosition();
    const auto* record = const_cast<CTrackMeasureSlice&>(slice).GetVoice(2);
    if (source.IsVoiceSplitAt(position)) {
        for (int voice : { 1, 2 })
            if (slice.GetVoiceOccupied(voice) && !slice.IsVoiceSounding(voice))
                WriteRest(measure, position, voice);
    } else if (!slice.GetFirstNote() && !slice.IsVoiceSounding(AnyVoice) &&
               (slice.GetVoiceOccupied(0) || (record && record->GetOccupied()))) {
        WriteRest(measure, position, 0);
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

void PopulateMeasure(CMeasure& measure, const CTrackMeasure& source)
{
    const CGraceNoteGroups groups(source);
    const Ornaments ornaments = FindOrnaments(source);
    bool notes = false;
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            WriteNote(measure, slice->GetPosition(), *note, groups, ornaments);
            notes = true;
        }
    if (!notes)
        return; // the whole measure rests
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext()) {
        WriteAskedRests(measure, source, *slice);
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            WriteRestAfter(measure, source, *note);
    }
    WriteRestsAtZones(measure, source);
}

void TieIntoNextMeasure(CMeasure& measure)
{
    const CScore& score = *measure.GetScore();
    ForEachChord(measure, [&](CChord& chord) {
        for (CNoteHead* head : CChain(chord.GetFirstNoteHead())) {
            const auto* note =
                static_cast<CEngraveNote*>(head->CNotationLinkedToEngrave::GetEngrave());
            CNoteHead* next = note ? FindHead(note->GetNextPiece(), score) : nullptr;
            if (next && !next->GetIncomingTie())
                new CTie(*head->GetLastTiedNoteHead(), *next);
        }
    });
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

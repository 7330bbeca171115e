#include "engine/notation/MakeTuplet.h"

#include "engine/engrave/NoteEdits.h"
#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/Tuplets.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/SelectedNotationList.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

namespace NE {
namespace {

using Span = CMeterDef::Span;

// ---- What is selected ---------------------------------------------------------------------------

struct Member
{
    const CChord* chord;
    const CEngraveNote* note; // its first piece; null for a rest
    CLocation start, end;
};

std::vector<Member> CollectMembers(const CSelectedNotationList& selection)
{
    std::vector<Member> members;
    const auto addNote = [&](const CNoteHead& head) {
        if (const CEngraveNote* note = head.GetEngraveNote())
            members.push_back({ &head.GetChord(), note->GetFirstPieceOfEvent(), head.GetLocation(),
                                GetWrittenSpan(*note).end });
    };
    for (const CNotation* object : selection.Collect<CNotation>()) {
        if (const auto* head = As<CNoteHead>(object))
            addNote(*head);
        else if (const auto* rest = As<CRest>(object))
            members.push_back({ rest, nullptr, rest->GetLocation(), rest->GetEndLocation() });
        else if (const auto* chord = As<CChord>(object))
            for (const CNoteHead* head : CChain(chord->GetFirstNoteHead()))
                addNote(*head);
    }
    return members;
}

const CTrackMeasureZone* FindZoneOf(const Member& member)
{
    const CTrackMeasure* measure = member.chord->GetTrack()->FindTrackMeasure(member.start.measure);
    return measure ? measure->FindZone(member.chord->GetVoice(), member.start.slice) : nullptr;
}

void CheckGoesWith(const Member& member, const Member& first)
{
    const int number = member.note ? 1300 : 1310;
    const std::string different = "Cannot create tuplet for notes and rests in different ";
    if (member.chord->GetTrack() != first.chord->GetTrack())
        ThrowNotationWarning(number, different + "tracks.");
    if (member.start.measure != first.start.measure)
        ThrowNotationWarning(number + 1, different + "measures.");
    if (member.chord->GetVoice() != first.chord->GetVoice())
        ThrowNotationWarning(number + 2, different + "voices.");
    if (!member.note && FindZoneOf(member) != FindZoneOf(first))
        ThrowNotationWarning(1313,
                             "Cannot convert mixture of tuplets and non-tuplets into new tuplet.");
}

Span GetSelectedSpan(const std::vector<Member>& members, const CTrackMeasure& measure)
{
    const int length = measure.GetLength().ToUnits();
    Span span{ length, 0 };
    for (const Member& member : members) {
        if (member.end > CLocation(member.start.measure + 1))
            ThrowNotationWarning(1304, "Cannot create tuplet that crosses barline.");
        const bool endsInside = member.end.measure == member.start.measure;
        span.start = std::min(span.start, member.start.slice.ToUnits());
        span.end = std::max(span.end, endsInside ? member.end.slice.ToUnits() : length);
    }
    return span;
}

// ---- The stretch that the tuplet takes ----------------------------------------------------------

[[noreturn]] void RefuseGroup()
{
    ThrowNotationWarning(1306, "Selected notes cannot be grouped into tuplet.");
}

// A tuplet is never cut, and it lies wholly where the staff has one voice or wholly where it has two.
Span WidenToTuplets(Span span, const CTrackMeasure& measure, int voice)
{
    const Span asked = span;
    for (const CTrackMeasureZone* zone = measure.GetFirstZone(); zone; zone = zone->GetNext()) {
        const int start = zone->GetStart().ToUnits(), end = zone->GetEnd().ToUnits();
        if (end <= asked.start || start >= asked.end)
            continue;
        if ((zone->GetVoiceKind() == SingleVoice) != (voice == SingleVoice))
            RefuseGroup();
        if (zone->IsTuplet() && zone->GetVoiceKind() == voice)
            span = { std::min(span.start, start), std::max(span.end, end) };
    }
    return span;
}

// Returns the shortest plain value around the span that keeps to the beats, or else the span itself if
// that does, as a beat of 6/8.
Span WidenToMeter(Span span, const CMeterDef& meter)
{
    constexpr int Shortest = 60;
    for (int length = Shortest; length <= meter.GetMeasureLength(); length *= 2) {
        const int start = span.start / length * length;
        if (start + length >= span.end && CSlice(start).FitsMetricGrid(length, meter))
            return { start, start + length };
    }
    if (!CSlice(span.start).FitsMetricGrid(span.end - span.start, meter) ||
        meter.IsIrregularSpan(CSlice(span.start), CSlice(span.end)))
        RefuseGroup();
    return span;
}

// Notes that are not selected keep their rhythm, except in tuplets that the selection has a part of.
void CheckLeavesOthersAlone(const Span& span, const Span& ownTuplets, const CTrackMeasure& measure,
                            const std::vector<Member>& members)
{
    const int voice = members.front().chord->GetVoice();
    const CLocation start = measure.GetLocation(CSlice(span.start)),
                    end = measure.GetLocation(CSlice(span.end));
    std::set<CLocation> selected;
    for (const Member& member : members)
        if (member.note)
            selected.insert(GetWrittenSpan(*member.note).start);
    const CGraceNoteGroups graceNotes(measure);
    for (const CEngraveNote* piece : CollectNotesInRange(*measure.GetTrack(), start, end)) {
        if (piece->GetVoice() == voice && graceNotes.IsGraceNote(*piece))
            Refuse("Grace notes are written without tuplets.");
        const CWrittenSpan note = GetWrittenSpan(*piece->GetFirstPieceOfEvent());
        const CTrackMeasureZone* zone = piece->GetZone();
        const bool isInOwnTuplet = zone && zone->IsTuplet() &&
                                   zone->GetStart().ToUnits() >= ownTuplets.start &&
                                   zone->GetStart().ToUnits() < ownTuplets.end;
        if (piece->GetVoice() == voice && !selected.contains(note.start) && !isInOwnTuplet &&
            (note.start >= start || note.end < end))
            RefuseGroup();
    }
}

Span FindTupletSpan(const std::vector<Member>& members, const CTrackMeasure& measure)
{
    const int voice = members.front().chord->GetVoice();
    const Span ownTuplets = WidenToTuplets(GetSelectedSpan(members, measure), measure, voice);
    Span span = ownTuplets, before;
    do {
        before = span;
        span = WidenToTuplets(WidenToMeter(span, measure.GetMeter()), measure, voice);
    } while (span.start != before.start || span.end != before.end);
    CheckLeavesOthersAlone(span, ownTuplets, measure, members);
    return span;
}

// A note that fills its tuplet would be no tuplet at all: it leaves the last member to a rest.
void FitSingleChord(CUndoManager* undo, CTrackMeasureZone& zone)
{
    const CTrackMeasure& measure = *zone.GetTrackMeasure();
    const CLocation start = measure.GetLocation(zone.GetStart());
    const int length = zone.GetEnd().ToUnits() - zone.GetStart().ToUnits();
    for (CEngraveNote* note :
         CollectNotesInRange(*measure.GetTrack(), start, measure.GetLocation(zone.GetEnd())))
        if (note->GetZone() == &zone && note->IsAttack() && note->GetLocation() == start &&
            note->GetNotatedDurationTicks(false) == length)
            note->SetNotatedDuration(undo, length - zone.GetTupletDivision(),
                                     CEngraveNote::Release::Keep);
    zone.FitNotesToTuplet(undo, 1); // to whole members
}
}

void MakeTuplet(CUndoManager* undo, const CSelectedNotationList& selection, int count)
{
    const std::vector<Member> members = CollectMembers(selection);
    if (members.empty())
        RefuseGroup();
    const Member& first = members.front();
    std::set<CLocation> attacks;
    for (const Member& member : members) {
        CheckGoesWith(member, first);
        if (member.note)
            attacks.insert(member.start);
    }
    // Rests do not count: a single chord that was lengthened over them would be no tuplet.
    const bool severalPositions = attacks.size() > 1;
    CTrack& track = *first.chord->GetTrack();
    const int number = first.start.measure, voice = first.chord->GetVoice();
    CTrackMeasure& measure = *track.GetTrackMeasure(number, undo, true);
    const Span span = FindTupletSpan(members, measure);
    const CLocation start(number, span.start), end = measure.GetLocation(CSlice(span.end));
    ChangeWithoutOrnaments(undo, track, start, end, voice, [&] {
        ConvertToTuplet(track, undo,
                        { .measure = number,
                          .start = start,
                          .end = end,
                          .count = count,
                          .voice = voice,
                          .adjustLengths = severalPositions });
        CTrackMeasureZone* zone = measure.FindZone(voice, start.slice);
        if (!severalPositions && zone && zone->IsTuplet())
            FitSingleChord(undo, *zone);
    });
}

void RemoveTuplets(CUndoManager* undo, const std::set<CTrackMeasureZone*>& tuplets)
{
    struct Place
    {
        CTrackMeasure* measure;
        CSlice start, end;
        int voice;
    };
    // A tuplet that only an ornament needs goes with the ornament, so each is looked up anew.
    std::vector<Place> places;
    for (CTrackMeasureZone* zone : tuplets)
        places.push_back(
            { zone->GetTrackMeasure(), zone->GetStart(), zone->GetEnd(), zone->GetVoiceKind() });
    for (const Place& place : places) {
        CTrackMeasure& measure = *place.measure;
        ChangeWithoutOrnaments(undo, *measure.GetTrack(), measure.GetLocation(place.start),
                               measure.GetLocation(place.end), place.voice, [&] {
                                   if (auto* zone = measure.FindZone(place.voice, place.start))
                                       zone->RemoveTuplet(undo, false);
                               });
    }
}
}

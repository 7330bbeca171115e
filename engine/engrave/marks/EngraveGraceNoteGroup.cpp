#include "engine/engrave/marks/EngraveGraceNoteGroup.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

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

// ---- Its voice ----------------------------------------------------------------------------------
namespace {

// Returns the highest note at the start that is over by the end, or else the highest that begins there.
const CEngraveNote* FindFirstGraceNote(const CTrack& track, const CLocation& start,
                                       const CLocation& end)
{
    const CTrackMeasureSlice* slice = track.GetSliceAtLocation(start);
    const CEngraveNote* highest = nullptr;
    for (auto* note = slice ? slice->GetFirstNote() : nullptr; note;
         note = note->GetNextInSlice()) {
        if (note->IsAttack() && note->GetNotatedEnd() <= end)
            return note;
        if (note->IsAttack() && !highest)
            highest = note;
    }
    return highest;
}

// Where the voices part only at the main note, grace notes lead to the voice that is nearer in pitch.
bool AreInLowerVoice(const CTrack& track, const CLocation& start, const CLocation& end)
{
    const CEngraveNote* grace = FindFirstGraceNote(track, start, end);
    if (!grace || grace->GetVoice() != SingleVoice)
        return grace && grace->GetVoice() == LowerVoice;
    const auto distance = [&](bool lowerVoice) {
        int nearest = 128;
        for (const CEngraveNote* note :
             CollectAttacks(track.GetSliceAtLocation(end), GetLowerOrTopVoices(lowerVoice)))
            nearest = std::min(nearest, std::abs(note->GetPitch() - grace->GetPitch()));
        return nearest;
    };
    return distance(true) < distance(false);
}

// For a group of either voice a note of the single voice is in its own.
VoiceSet GetLowerOrUpperWithSingle(bool lowerVoice)
{
    return { SingleVoice, lowerVoice ? LowerVoice : UpperVoice };
}

bool IsInVoice(const CEngraveNote& note, bool lowerVoice)
{
    return GetLowerOrUpperWithSingle(lowerVoice).Contains(note.GetVoice());
}

std::vector<CEngraveNote*> GetAttacksInVoice(const CTrackMeasureSlice* slice, bool lowerVoice)
{
    return CollectAttacks(slice, GetLowerOrUpperWithSingle(lowerVoice));
}

bool HasAttackBetween(const CTrack& track, const CLocation& from, const CLocation& to,
                      bool lowerVoice)
{
    for (auto* slice = track.GetSliceAtOrAfter(from); slice && slice->GetLocation() < to;
         slice = track.GetNextSlice(slice))
        if (!GetAttacksInVoice(slice, lowerVoice).empty())
            return true;
    return false;
}

// Writes the note at another start, in the upper or the lower voice where there are two.
CEngraveNote* MoveInVoice(CUndoManager* undo, CEngraveNote& note, const CLocation& start,
                          int releaseChange, bool lowerVoice)
{
    const CTrackMeasureZone* zone = FindZoneOfVoice(*note.GetTrack(), start, lowerVoice);
    // A tuplet of the single voice takes the note in; elsewhere the note brings its voice along.
    const bool joinsZone = zone && (zone->GetVoiceKind() != SingleVoice || zone->IsTuplet());
    const int voice = joinsZone ? zone->GetVoiceKind() : note.GetVoice();
    return note.ReplaceAtNewStart(undo, start, { .releaseChange = releaseChange, .voice = voice },
                                  false);
}
}

bool CEngraveGraceNoteGroup::IsInLowerVoice() const
{
    return AreInLowerVoice(*GetTrack(), GetStartLocation(), GetEndLocation());
}

bool CEngraveGraceNoteGroup::HasGraceNote(const CEngraveNote& note) const
{
    const CLocation location = note.GetLocation(), end = GetEndLocation();
    if (!note.IsAttack() || location < GetStartLocation() || location >= end)
        return false;
    const auto isShort = [&](const CEngraveNote* other) { return other->GetNotatedEnd() <= end; };
    return IsInVoice(note, IsInLowerVoice()) ||
           std::ranges::all_of(
               CollectAttacks(note.GetSlice(), GetLowerOrTopVoices(note.GetVoice() == LowerVoice)),
               isShort);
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

void CEngraveGraceNoteGroup::SetSizeClass(CUndoManager* undo, int flags)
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

// ---- Changing the type --------------------------------------------------------------------------
namespace {

// Returns the main chord, or one that leads to it. What is struck with grace notes and held beyond their main
// note is none of them.
std::vector<CEngraveNote*> GetChordOfGroup(const CTrackMeasureSlice* slice, const CLocation& main,
                                           bool lowerVoice)
{
    std::vector<CEngraveNote*> notes = GetAttacksInVoice(slice, lowerVoice);
    const auto isHeld = [&](const CEngraveNote* note) { return note->GetNotatedEnd() > main; };
    if (!std::ranges::all_of(notes, isHeld))
        std::erase_if(notes, isHeld);
    return notes;
}

// Returns how long before the tick the voice begins its last note, or the limit if that is less.
int GetRoomBefore(const CTrack& track, int tick, int limit, bool lowerVoice)
{
    const CConductor& conductor = *track.GetConductor();
    const auto* slice = track.GetSliceAtOrBefore(conductor.TicksToLocation(tick - 1));
    for (; slice; slice = track.GetPrevSlice(slice)) {
        const int room = tick - conductor.LocationToTicks(slice->GetLocation());
        if (room >= limit || !GetAttacksInVoice(slice, lowerVoice).empty())
            return std::min(room, limit);
    }
    return std::min(tick, limit);
}

// Returns the ticks at which the chords, the main one last, stand on the other side of the beat. They keep
// their distances as far as the grid there allows: in a tuplet it is a quarter of a member. Before the beat
// they share the time of the last note there where they would take it all.
std::vector<int> PlaceAcrossBeat(const CTrack& track, const std::vector<int>& ticks, bool onBeat,
                                 bool lowerVoice)
{
    constexpr int Shortest = 15;
    const int beat = onBeat ? ticks.back() : ticks.front();
    const CTrackMeasureZone* zone = FindZoneOfVoice(
        track, track.GetConductor()->TicksToLocation(onBeat ? beat : beat - 1), lowerVoice);
    int unit = zone && zone->IsTuplet() ? std::max(zone->GetTupletDivision() / 4, 1) : Shortest;
    while (unit < Shortest)
        unit *= 2;
    std::vector<int> places{ 0 };
    for (std::size_t i = 1; i < ticks.size(); ++i)
        places.push_back(places.back() +
                         std::max((ticks[i] - ticks[i - 1] + unit / 2) / unit, 1) * unit);
    if (const int room =
            onBeat ? INT_MAX : GetRoomBefore(track, beat, places.back() + 1, lowerVoice);
        room <= places.back()) {
        const int chords = static_cast<int>(places.size()) - 1;
        const int step = std::max(room / (chords + 1) / unit * unit, unit);
        for (int i = 1; i <= chords; ++i)
            places[i] = i * step;
    }
    const int first = onBeat ? beat : beat - places.back();
    for (int& place : places)
        place += first;
    return places;
}
}

void CEngraveGraceNoteGroup::ConvertTypeInVoice(CUndoManager* undo, bool onBeat, bool lower)
{
    const CConductor& conductor = *GetConductor();
    const CLocation oldStart = GetStartLocation(), oldEnd = GetEndLocation();
    std::vector<std::vector<CEngraveNote*>> chords;
    std::vector<int> ticks;
    for (const CTrackMeasureSlice* slice : GetSpanSlices())
        if (auto notes = GetChordOfGroup(slice, oldEnd, lower); !notes.empty()) {
            chords.push_back(std::move(notes));
            ticks.push_back(conductor.LocationToTicks(slice->GetLocation()));
        }
    if (ticks.size() < 2 || ticks.back() != conductor.LocationToTicks(oldEnd))
        Refuse("There must be a note of the same voice after the grace notes.");
    if (!onBeat && oldStart == CLocation())
        Refuse("There is no time before the first beat that grace notes could borrow.");
    ticks = PlaceAcrossBeat(*GetTrack(), ticks, onBeat, lower);
    const CLocation start = conductor.TicksToLocation(ticks.front());
    const CLocation end = conductor.TicksToLocation(ticks.back());
    const auto endsTooSoon = [&](const CEngraveNote* main) { return main->GetNotatedEnd() <= end; };
    if (onBeat ? std::ranges::any_of(chords.back(), endsTooSoon)
               : HasAttackBetween(*GetTrack(), start, oldStart, lower))
        Refuse("The note beside the grace notes is too short to give them some of its time.");
    if (!onBeat) // the notes before make room; what the other voice holds goes on
        for (CEngraveNote* note : CollectNotesInRange(*GetTrack(), start, oldStart))
            if (IsInVoice(*note, lower) && note->GetFirstPieceOfEvent()->GetLocation() < start)
                note->SetNotatedEnd(undo, start, false);

    RecordChange(undo);
    m_onBeat = onBeat;
    ShiftNotes(undo, chords, ticks, lower);
    CTrackMeasureSlice* slice = GetTrack()->MakeSlice(undo, onBeat ? start : end);
    if (slice != GetParent())
        SetParent(undo, slice);
    SetSpan(undo, start, end);
    if (onBeat)
        HealNeighbours(undo, oldStart, oldEnd, lower);
}

// Grace notes are played as much later or earlier as they are written. The main note still ends where it
// did, and is played as before.
void CEngraveGraceNoteGroup::ShiftNotes(CUndoManager* undo,
                                        const std::vector<std::vector<CEngraveNote*>>& chords,
                                        const std::vector<int>& ticks, bool lowerVoice)
{
    const CConductor& conductor = *GetConductor();
    const std::size_t main = chords.size() - 1;
    for (std::size_t count = 0; count <= main; ++count) {
        // No note may land on one that is still to move.
        const std::size_t i = m_onBeat ? main - count : count;
        for (CEngraveNote* note : chords[i]) {
            const int shift = ticks[i] - conductor.LocationToTicks(note->GetLocation());
            const int attack = std::max(note->GetAttackTick() + shift, 0);
            const int release = attack + note->GetPerformedDuration();
            const int endChange =
                i == main ? 0 : ticks[i + 1] - conductor.LocationToTicks(note->GetNotatedEnd());
            CEngraveNote* moved = MoveInVoice(undo, *note, conductor.TicksToLocation(ticks[i]),
                                              endChange, lowerVoice);
            if (!moved)
                ThrowNotationException();
            if (i == main)
                continue;
            moved->SetReleaseTick(undo, std::max(release, moved->GetReleaseTick()));
            moved->SetAttackTick(undo, attack);
            moved->SetReleaseTick(undo, release);
        }
    }
}

// ---- Keeping it sound ---------------------------------------------------------------------------

namespace {

constexpr int ShortestValue = 15; // a 128th note

// The places where normal notes of a voice can stand.
struct Grid
{
    int start = 0, step = ShortestValue;
};
Grid FindGrid(const CTrackMeasure& measure, int voice, const CSlice& position)
{
    constexpr int PlacesInDivision = 4;
    const CTrackMeasureZone* zone = measure.FindZone(voice, position);
    if (!zone || !zone->IsTuplet())
        return {};
    return { zone->GetStart().ToUnits(),
             std::max(1, zone->GetTupletDivision() / PlacesInDivision) };
}

// Returns the last place of that grid which is not after the position.
int RoundDown(const CTrackMeasure& measure, int voice, int position)
{
    const Grid grid = FindGrid(measure, voice, CSlice(position));
    return position - (position - grid.start) % grid.step;
}

bool IsStray(const CTrackMeasure& measure, int voice, const CLocation& location)
{
    if (location.measure != measure.GetMeasureIndex())
        return false;
    const CTrackMeasureZone* zone = measure.FindZone(voice, location.slice);
    const bool isOnGrid = zone && zone->IsTuplet() ? zone->IsOnTupletGrid(location.slice)
                                                   : location.slice.IsOn128thNoteGrid();
    return !isOnGrid && !CGraceNoteGroups(measure).Find(location);
}

}

void PutStrayGraceNotesOnGrid(CUndoManager* undo, CTrackMeasure& measure)
{
    struct Stray
    {
        CEventNoteOn* event;
        int voice, place;
    };
    const int index = measure.GetMeasureIndex();
    std::vector<Stray> strays;
    std::vector<CEngraveNote*> before; // notes that only end between the places
    for (CEngraveNote* note :
         CollectNotesInRange(*measure.GetTrack(), CLocation(index), CLocation(index + 1))) {
        const int voice = note->GetVoice(), start = note->GetLocation().slice.ToUnits();
        const CLocation end = note->GetNotatedEnd();
        const bool endsBetween = IsStray(measure, note->GetLastPieceOfEvent()->GetVoice(), end);
        const bool isTooShort =
            endsBetween && RoundDown(measure, voice, end.slice.ToUnits()) <= start;
        if (note->IsAttack() && (isTooShort || IsStray(measure, voice, note->GetLocation())))
            strays.push_back({ note->GetEventNoteOn(), voice, RoundDown(measure, voice, start) });
        else if (endsBetween && !isTooShort)
            before.push_back(note);
    }
    if (strays.empty() && before.empty())
        return;
    for (CEngraveNote* note : before) {
        const int end = RoundDown(measure, note->GetLastPieceOfEvent()->GetVoice(),
                                  note->GetNotatedEnd().slice.ToUnits());
        note->SetNotatedEnd(undo, CLocation(index, CSlice(end)), false);
    }
    for (const Stray& stray : strays)
        stray.event->DeleteEngraves(undo);
    measure.PutInOrder(undo); // the slices between the places go
    for (const auto& [event, voice, place] : strays) {
        CTrackMeasureSlice* slice = measure.MakeSlice(undo, CSlice(place));
        if (const CEngraveNote* twin = slice->FindNote(event->GetPitch(), AnyVoice)) {
            event->SetOwner(undo, twin->GetEventNoteOn());
        } else {
            const CSlice end(place + FindGrid(measure, voice, CSlice(place)).step);
            (new CEngraveNote(undo, slice, CLocation(index, end, measure.GetMeter()), event, voice))
                ->SplitAtSlices(undo);
        }
    }
}

// The commit must look at the measure of the grace notes, which may be the one before the group's own.
void CEngraveGraceNoteGroup::Delete(CUndoManager* undo, bool removeFromOwner)
{
    const int index = GetStartLocation().measure;
    if (CTrackMeasure* measure = GetTrack()->FindTrackMeasure(index)) {
        measure->lostGraceNoteGroup = true;
        GetTrack()->MarkMeasuresChanged(index, index);
    }
    CEngraveOrnament::Delete(undo, removeFromOwner);
}

// What is left of the group closes up, and is beamed as it would be by itself.
void CEngraveGraceNoteGroup::DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note)
{
    const CLocation from = note.GetFirstPieceOfEvent()->GetLocation();
    const bool hasDefault = m_sizeClass == GetDefaultFlagCount();
    const bool lower = IsInLowerVoice(), ofGroup = IsInVoice(note, lower);
    note.DeleteNote(undo);
    if (RevalidateInVoice(undo, true, lower) || !ofGroup)
        return;
    const CTrack* track = GetTrack();
    const auto* next = track->GetSliceAtOrAfter(from);
    while (next && GetAttacksInVoice(next, lower).empty())
        next = track->GetNextSlice(next);
    if (const CLocation to = next ? next->GetLocation() : from;
        to != from && to <= GetEndLocation()) {
        HealNeighbours(undo, from, to, lower);
        if (!m_onBeat && from == GetStartLocation())
            SetSpan(undo, to, GetEndLocation());
    }
    if (hasDefault)
        SetDefaultFlagCount(undo);
}

bool CEngraveGraceNoteGroup::IsOrphaned() const
{
    const CTrackMeasureSlice* first = GetTrack()->GetSliceAtLocation(GetStartLocation());
    return !first || !first->HasNoteInVoice(AnyVoice, true);
}

bool CEngraveGraceNoteGroup::Revalidate(CUndoManager* undo, bool byRemoval)
{
    return RevalidateInVoice(undo, !byRemoval, IsInLowerVoice());
}

// The voice is given, because the notes that tell it may have gone.
bool CEngraveGraceNoteGroup::RevalidateInVoice(CUndoManager* undo, bool heal, bool lowerVoice)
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
    if (HasAttackBetween(*track, start, end, lowerVoice))
        return DeleteIfCrossesBarline(undo);
    if (heal)
        HealNeighbours(undo, start, end, lowerVoice);
    return remove();
}

// Nothing is played from the one place to the other any more: what follows takes the beat, or the
// note before lasts until there.
void CEngraveGraceNoteGroup::HealNeighbours(CUndoManager* undo, const CLocation& from,
                                            const CLocation& to, bool lowerVoice)
{
    CTrack* track = GetTrack();
    if (m_onBeat && from == GetStartLocation()) {
        for (CEngraveNote* note : GetAttacksInVoice(track->GetSliceAtLocation(to), lowerVoice))
            MoveInVoice(undo, *note, from, 0, lowerVoice);
        return;
    }
    const CLocation justBefore = GetConductor()->OffsetLocationByTicks(from, -1);
    for (CEngraveNote* note : CollectNotesInRange(*track, justBefore, from))
        if (note->GetNotatedEnd() == from && IsInVoice(*note->GetLastPieceOfEvent(), lowerVoice))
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
        if (group->CoversLocation(location))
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

// The main note of one group cannot be a grace note of the next.
static bool MeetsAnotherGroup(const CTrack& track, const CLocation& start, const CLocation& end)
{
    const CRuntimeClass* groups = &CEngraveGraceNoteGroup::Class;
    return FindOverlappingEngraveOrnament(track, start, end, true, groups) ||
           FindEngraveOrnamentEndingAt(track, start, groups);
}

CEngraveGraceNoteGroup* CreateGraceNoteGroup(CTrack& track, CUndoManager* undo,
                                             const CLocation& start, const CLocation& end,
                                             bool onBeat, int stemDirection, bool slash)
{
    if (MeetsAnotherGroup(track, start, end))
        return nullptr;
    // A group may not swallow a whole zone.
    const CTrackMeasure* measure = track.FindTrackMeasure(start.measure);
    if (measure && start.measure == end.measure) {
        const CZonesAt zones = measure->FindZonesAt(start.slice);
        for (const CTrackMeasureZone* zone : { zones.both, zones.upper, zones.lower })
            if (zone && zone->GetStart() == start.slice && end.slice >= zone->GetEnd())
                return nullptr;
    }
    CTrackMeasureSlice* slice = track.MakeSlice(undo, onBeat ? start : end);
    auto* group = new CEngraveGraceNoteGroup(undo, slice, start, end, onBeat, stemDirection, slash);
    group->SetDefaultFlagCount(undo);
    return group;
}

namespace {

// The note that the grace notes take their time from must be three times as long.
bool HasLongNoteBeside(const CTrack& track, bool onBeat, const CLocation& start,
                       const CLocation& end)
{
    const bool lower = AreInLowerVoice(track, start, end);
    const CTrackMeasureSlice* slice =
        onBeat ? track.GetSliceAtOrAfter(end) : track.GetSliceAtOrBefore(start);
    if (!onBeat && slice)
        slice = track.GetPrevSlice(slice);
    while (slice && GetAttacksInVoice(slice, lower).empty())
        slice = onBeat ? track.GetNextSlice(slice) : track.GetPrevSlice(slice);
    int longest = 0;
    for (const CEngraveNote* note : GetAttacksInVoice(slice, lower))
        longest = std::max(longest, note->GetNotatedDurationTicks(false));
    return !slice || longest / 3 >= track.GetConductor()->GetTicksBetween(start, end);
}

bool HasNoteLongerThanSixteenth(const CTrack& track, const CLocation& start, const CLocation& end)
{
    constexpr int Sixteenth = 120;
    for (const CEngraveNote* note : CollectNotesInRange(track, start, end))
        if (note->GetFirstPieceOfEvent()->GetLocation() >= start && note->GetNotatedEnd() <= end &&
            note->GetNotatedDurationTicks(false) > Sixteenth)
            return true;
    return false;
}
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

    const CLocation barline(start.measure + 1);
    if (onBeat ? end >= barline : end > barline)
        SetLastWarning(23122, "Grace notes cannot cross a barline.");
    else if (!HasLongNoteBeside(track, onBeat, start, end))
        SetLastWarning(13243, "Grace note is too far before anchor note.");
    else if (HasNoteLongerThanSixteenth(track, start, end))
        SetLastWarning(23121, "Grace note cannot be longer than a 16th note.");
    else
        return true;
    return false;
}
}

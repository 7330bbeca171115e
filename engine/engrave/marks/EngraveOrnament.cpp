#include "engine/engrave/marks/EngraveOrnament.h"

#include "engine/engrave/marks/EngraveArpeggio.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveMordent.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveTremelo.h"
#include "engine/engrave/marks/EngraveTrill.h"
#include "engine/engrave/marks/EngraveTurn.h"
#include "engine/engrave/marks/HeadChoices.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>

namespace NE {
PERSISTENT_CLASS(CEngraveOrnament, CEngrave, 513)

const CRuntimeClass& GetEngraveOrnamentClass(int type)
{
    static const CRuntimeClass* const classes[] = {
        &CEngraveOrnament::Class,       &CEngraveOrnament::Class,      &CEngraveTrill::Class,
        &CEngraveTrill::Class,          &CEngraveTurn::Class,          &CEngraveTurn::Class,
        &CEngraveMordent::Class,        &CEngraveMordent::Class,       &CEngraveArpeggio::Class,
        &CEngraveArpeggio::Class,       &CEngraveTremelo::Class,       &CEngraveTremelo::Class,
        &CEngraveGraceNoteGroup::Class, &CEngraveGraceNoteGroup::Class
    };
    return type >= 0 && type < static_cast<int>(std::size(classes)) ? *classes[type]
                                                                    : CEngraveOrnament::Class;
}

CTrackMeasureZone* FindZoneOfVoice(const CTrack& track, const CLocation& location, bool lowerVoice)
{
    const CTrackMeasure* measure = track.FindTrackMeasure(location.measure);
    const CZonesAt zones = measure ? measure->FindZonesAt(location.slice) : CZonesAt();
    return zones.both ? zones.both : lowerVoice ? zones.lower : zones.upper;
}

void CEngraveOrnament::JoinSlice(CUndoManager* undo, CTrackMeasureSlice* slice)
{
    m_parent = slice;
    NoteSpan(m_start, m_end);
    slice->AddEngrave(undo, this);
    MarkSpanForEngraving(undo);
}

CTrackMeasureSlice* CEngraveOrnament::GetSlice() const { return As<CTrackMeasureSlice>(m_parent); }

void CEngraveOrnament::SetInLowerVoice(CUndoManager* undo, bool lower)
{
    RecordChange(undo);
    m_voice = lower ? LowerVoice : AnyVoice;
    MarkSpanForEngraving(undo);
}

bool CEngraveOrnament::IsInVoiceOf(const CEngraveNote& note) const
{
    return GetLowerOrTopVoices(IsInLowerVoice()).Contains(note.GetVoice());
}

bool CEngraveOrnament::HasNoteIn(const CTrackMeasureSlice& slice) const
{
    const bool lower = IsInLowerVoice();
    return slice.HasNoteInVoices(GetLowerOrTopVoices(lower), true);
}

// ---- Its span -----------------------------------------------------------------------------------

void CEngraveOrnament::SetSpan(CUndoManager* undo, const CLocation& start, const CLocation& end)
{
    RecordChange(undo);
    NoteSpan(start, end);
}

bool CEngraveOrnament::CoversLocation(const CLocation& location) const
{
    const CLocation end = GetEndLocation();
    return GetStartLocation() <= location &&
           (location < end || (location == end && SpanIncludesEnd()));
}

void CEngraveOrnament::NoteSpan(const CLocation& start, const CLocation& end)
{
    m_start = start;
    m_end = end;
    m_start.measure -= GetMeasureIndex();
    m_end.measure -= GetMeasureIndex();
}

void CEngraveOrnament::MarkSpanForEngraving(CUndoManager* undo)
{
    GetTrack()->MarkMeasuresForEngraving(undo, GetStartLocation().measure,
                                         GetEndLocation().measure);
    // Tuplets may be idle now.
    GetTrack()->MarkMeasuresChanged(GetStartLocation().measure, GetEndLocation().measure);
}

void CEngraveOrnament::OnUndoStateChange(UndoneTo state)
{
    CEngrave::OnUndoStateChange(state);
    if (m_parent && m_parent->GetTrack())
        MarkSpanForEngraving(nullptr);
}

int CEngraveOrnament::GetSpanTicks() const
{
    return GetConductor()->GetTicksBetween(GetStartLocation(), GetEndLocation());
}

CLocation CEngraveOrnament::GetMidpointLocation() const
{
    const CConductor* conductor = GetConductor();
    const int sum = conductor->LocationToTicks(GetStartLocation()) +
                    conductor->LocationToTicks(GetEndLocation());
    return conductor->TicksToLocation(sum / 2);
}

std::vector<CTrackMeasureSlice*> CEngraveOrnament::GetSpanSlices() const
{
    const CTrack* track = GetTrack();
    std::vector<CTrackMeasureSlice*> slices;
    for (auto* slice = track->GetSliceAtOrAfter(GetStartLocation()); slice;
         slice = track->GetNextSlice(slice)) {
        const CLocation location = slice->GetLocation();
        if (location > GetEndLocation() || (location == GetEndLocation() && !SpanIncludesEnd()))
            break;
        slices.push_back(slice);
    }
    return slices;
}

// ---- Copies -------------------------------------------------------------------------------------

bool CEngraveOrnament::IsAwayFromStart() const
{
    return GetSlice()->GetLocation() != GetStartLocation();
}

bool CEngraveOrnament::HasCopyInSpan() const { return !CollectCopies().empty(); }

std::vector<CEngraveOrnament*> CEngraveOrnament::CollectTwins() const
{
    std::vector<CEngraveOrnament*> twins;
    for (const CTrackMeasureSlice* slice : GetSpanSlices())
        for (auto* other = slice->GetFirstOrnament(); other; other = other->GetNext())
            if (other != this && other->IsExactly(GetRuntimeClass()) &&
                other->GetStartLocation() == GetStartLocation() && other->m_voice == m_voice)
                twins.push_back(other);
    return twins;
}

std::vector<CEngraveOrnament*> CEngraveOrnament::CollectCopies() const
{
    std::vector<CEngraveOrnament*> copies = CollectTwins();
    std::erase_if(copies, [](const CEngraveOrnament* twin) { return !twin->IsAwayFromStart(); });
    return copies;
}

CEngraveOrnament* CEngraveOrnament::CopyShifted(CUndoManager* undo, CTrack& track,
                                                const CLocation& owner, int ticks) const
{
    const CConductor* from = GetConductor();
    const CConductor* to = track.GetConductor();
    const auto moved = [&](const CLocation& location) {
        return to->TicksToLocation(from->LocationToTicks(location) + ticks);
    };
    auto* copy = static_cast<CEngraveOrnament*>(MakeCopy(undo));
    copy->m_start = moved(GetStartLocation());
    copy->m_end = moved(GetEndLocation());
    copy->JoinSlice(undo, track.MakeSlice(undo, owner));
    return copy;
}

// ---- Its notes ----------------------------------------------------------------------------------

CEngraveNote* CEngraveOrnament::FindSpanNote(bool second) const
{
    for (const CTrackMeasureSlice* slice : GetSpanSlices()) {
        CEngraveNote* note =
            slice->GetLocation() < GetEndLocation() ? slice->GetFirstNote() : nullptr;
        while (note && !(note->IsAttack() && IsInVoiceOf(*note)))
            note = note->GetNextInSlice();
        if (!note)
            continue;
        if (!second)
            return note;
        second = false;
    }
    return nullptr;
}

CTrackMeasureSlice* CEngraveOrnament::FindSecondChordSlice() const
{
    const CTrack* track = GetTrack();
    const CTrackMeasureSlice* first = track->GetSliceAtOrAfter(GetStartLocation());
    if (!first || first->GetLocation() != GetStartLocation())
        return nullptr;
    for (auto* slice = track->GetNextSlice(first); slice; slice = track->GetNextSlice(slice))
        if (HasNoteIn(*slice))
            return slice;
    return nullptr;
}

int CEngraveOrnament::GetResolution() const
{
    const CConductor* conductor = GetConductor();
    int shortest = GetSpanTicks();
    std::optional<int> previous;
    for (const CTrackMeasureSlice* slice : GetSpanSlices()) {
        if (!HasNoteIn(*slice))
            continue;
        const int tick = conductor->LocationToTicks(slice->GetLocation());
        if (previous)
            shortest = std::min(shortest, tick - *previous);
        previous = tick;
    }
    return shortest;
}

// Of the notes that begin with it, only the highest belongs to it.
bool CEngraveOrnament::OwnsNote(const CEngraveNote& note) const
{
    if (!IsInVoiceOf(note))
        return false;
    // Later pieces of a held note stand among other notes than its first.
    const CEngraveNote* first = note.GetFirstPieceOfEvent();
    const CLocation begin = first->GetLocation();
    if (begin != GetStartLocation())
        return begin > GetStartLocation();
    for (auto* higher = first->GetPreviousInSlice(); higher; higher = higher->GetPreviousInSlice())
        if (IsInVoiceOf(*higher) &&
            higher->GetFirstPieceOfEvent()->GetLocation() == GetStartLocation())
            return false;
    return true;
}

bool CEngraveOrnament::IsOrnamentNoteAt(const CLocation& location, int pitch) const
{
    return location == GetStartLocation() && pitch == GetPrincipalPitch();
}

bool CEngraveOrnament::StandsFor(const CEngraveNote& note) const
{
    return OwnsNote(note) && AcceptsPitch(note.GetPitch());
}

// Where both a semitone and a whole tone are played, the more frequent one counts.
int CEngraveOrnament::GetPlayedInterval(int direction) const
{
    const int principal = GetPrincipalPitch();
    int semitones = 0, wholeTones = 0;
    for (const CEngraveNote* note : GetSpanNotes()) {
        const int interval = OwnsNote(*note) ? (note->GetPitch() - principal) * direction : 0;
        semitones += interval == 1;
        wholeTones += interval == 2;
    }
    return wholeTones > semitones ? 2 : semitones ? 1 : 0;
}

std::vector<CEngraveNote*> CEngraveOrnament::GetSpanNotes() const
{
    std::vector<CEngraveNote*> notes;
    for (const CTrackMeasureSlice* slice : GetSpanSlices())
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->IsAttack() && IsInVoiceOf(*note))
                notes.push_back(note);
    return notes;
}

void CEngraveOrnament::TransposeNotes(CUndoManager* undo, int fromPitch, int toPitch)
{
    std::vector<CEngraveNote*> notes = GetSpanNotes();
    std::erase_if(notes, [this](const CEngraveNote* note) { return !OwnsNote(*note); });
    ChangePitches(undo, notes, toPitch - fromPitch);
}

void CEngraveOrnament::ChangePitches(CUndoManager* undo, const std::vector<CEngraveNote*>& notes,
                                     int interval)
{
    for (const CEngraveNote* note : notes)
        if (const int pitch = note->GetPitch() + interval; pitch < 0 || pitch > 127)
            ThrowNotationWarning(13244, "A note of the ornament would be too high or too low.");
    for (CEngraveNote* note : notes)
        note->SetPitch(undo, note->GetPitch() + interval);
    ForgetChosenAccidentals(undo);
    MarkSpanForEngraving(undo);
}

void CEngraveOrnament::ForgetChosenAccidentals(CUndoManager* undo)
{
    const auto chosen = GetAccidentalOptions();
    if (chosen && (chosen->upper != AccidentalNone || chosen->lower != AccidentalNone))
        SetAccidentals(undo, AccidentalNone, AccidentalNone, false);
}

// ---- Taking it away -----------------------------------------------------------------------------

void CEngraveOrnament::Delete(CUndoManager* undo, bool removeFromOwner)
{
    // A copy in a later measure is tied to the one before.
    const int measure = GetTrackMeasure()->GetMeasureIndex();
    if (GetStartLocation().measure < GetEndLocation().measure && measure > 0)
        GetTrack()->MarkMeasuresForEngraving(undo, measure - 1, measure - 1);
    CEngrave::Delete(undo, removeFromOwner);
}

bool CEngraveOrnament::DeletePerformanceNote(CUndoManager* undo, CEngraveNote& note,
                                             const CEngraveNote* principal)
{
    if (&note == principal || !note.IsAttack() || !IsInVoiceOf(note) ||
        note.GetLocation() == GetStartLocation())
        return false;
    note.DeleteNote(undo);
    return true;
}

void CEngraveOrnament::DeletePerformance(CUndoManager* undo, const CEngraveNote* principal)
{
    for (CTrackMeasureSlice* slice : GetSpanSlices()) {
        if (slice->GetLocation() >= GetEndLocation())
            break;
        for (CEngraveNote* note = slice->GetFirstNote(); note;) {
            CEngraveNote* next = note->GetNextInSlice();
            DeletePerformanceNote(undo, *note, principal);
            note = next;
        }
        if (slice->IsEmpty())
            slice->DeletePosition(undo);
    }
}

namespace {

// A tuplet that only the notes of an ornament needed goes with them.
void RevertEmptyTuplets(CUndoManager* undo, CTrack& track, const CLocation& start,
                        const CLocation& end, bool lowerVoice)
{
    for (auto* slice = track.GetSliceAtOrAfter(start); slice && slice->GetLocation() < end;
         slice = track.GetNextSlice(slice))
        for (const int voice : { SingleVoice, lowerVoice ? LowerVoice : UpperVoice })
            slice->SetVoiceOccupied(undo, voice, 0);
    for (CLocation place = start; place < end;) {
        CTrackMeasureZone* zone = FindZoneOfVoice(track, place, lowerVoice);
        const CTrackMeasure* measure = track.FindTrackMeasure(place.measure);
        place = zone && zone->GetEnd() < measure->GetLength() ? measure->GetLocation(zone->GetEnd())
                                                              : CLocation(place.measure + 1);
        if (zone && zone->IsTuplet())
            zone->RevertIfIdle(undo);
    }
}
}

void CEngraveOrnament::RestoreNotes(CUndoManager* undo, const std::vector<PlainNote>& notes)
{
    CTrack& track = *GetTrack();
    const bool lower = IsInLowerVoice();
    std::vector<std::pair<CTrack::NewNote, HeadChoices>> restored;
    bool onPlainGrid = true;
    for (const auto& [played, start, end] : notes) {
        restored.emplace_back(
            CTrack::NewNote{ .start = start,
                             .duration = GetConductor()->GetTicksBetween(start, end),
                             .pitch = played->GetPitch(),
                             .velocity = played->GetVelocity(),
                             .releaseVelocity = played->GetReleaseVelocity() },
            HeadChoices(*played));
        onPlainGrid &= start.slice.IsOn128thNoteGrid() && end.slice.IsOn128thNoteGrid();
        CTrackMeasureSlice* slice = played->GetSlice();
        played->DeleteNote(undo);
        if (slice->IsEmpty())
            slice->DeletePosition(undo);
    }
    if (onPlainGrid)
        RevertEmptyTuplets(undo, track, GetStartLocation(), GetEndLocation(), lower);
    for (auto& [note, head] : restored) {
        if (const CTrackMeasureZone* zone = FindZoneOfVoice(track, note.start, lower)) {
            note.voice = zone->GetVoiceKind();
            note.tupletKind = zone->GetTupletKind();
        }
        if (track.FindNoteAt(note.start, note.pitch, note.voice))
            continue;
        CEngraveNote* added = track.AddNote(undo, note);
        if (!added)
            ThrowNotationException();
        head.GiveTo(undo, *added);
    }
}

// The principal lasts as long as the ornament did, from its start.
void CEngraveOrnament::RestorePrincipal(CUndoManager* undo, CEngraveNote& principal)
{
    if (principal.GetLocation() != GetStartLocation())
        return RestoreNotes(undo, { { &principal, GetStartLocation(), GetEndLocation() } });
    principal.SetNotatedEnd(undo, GetEndLocation(), true);
    principal.SetReleaseTick(undo, GetConductor()->LocationToTicks(GetEndLocation()));
    for (int i = GetStartLocation().measure; i <= GetEndLocation().measure; ++i)
        if (CTrackMeasure* measure = GetTrack()->FindTrackMeasure(i))
            measure->RefreshRange(undo, CSlice(), measure->GetLength());
}

void CEngraveOrnament::Remove(CUndoManager* undo, Removal what)
{
    CEngraveNote* principal = GetPrincipalNote();
    const std::vector<CEngraveOrnament*> copies =
        what.copies ? CollectTwins() : std::vector<CEngraveOrnament*>();
    if (what.restoreNotes)
        DeletePerformance(undo, principal);
    if (principal && what.principal)
        principal->DeleteNote(undo);
    else if (principal && what.restoreNotes)
        RestorePrincipal(undo, *principal);
    for (CEngraveOrnament* copy : copies)
        copy->Delete(undo);
    Delete(undo);
}

void CEngraveOrnament::ConvertToNotes(CUndoManager* undo) { Remove(undo, {}); }

void CEngraveOrnament::DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note)
{
    const CEngraveNote* principal = GetPrincipalNote();
    if (!principal || !StandsFor(note))
        return note.DeleteNote(undo);
    CTrack* track = GetTrack();
    const CLocation start = GetStartLocation();
    const int pitch = principal->GetPitch(), voice = principal->GetVoice();
    ConvertToNotes(undo);
    if (CEngraveNote* plain = track->FindNoteAt(start, pitch, voice))
        plain->DeleteNote(undo);
}

bool CEngraveOrnament::IsOrphaned() const
{
    const std::vector<CTrackMeasureSlice*> slices = GetSpanSlices();
    if (slices.empty() || slices.front()->GetLocation() != GetStartLocation())
        return true;
    const auto hasNote = [this](const CTrackMeasureSlice* s) { return HasNoteIn(*s); };
    return PrincipalIsFirst() ? !hasNote(slices.front())
                              : std::none_of(slices.begin() + 1, slices.end(), hasNote);
}

bool CEngraveOrnament::Revalidate(CUndoManager* undo, bool byRemoval)
{
    if (GetStartLocation().measure < 0)
        Delete(undo);
    else if (!IsOrphaned())
        return false;
    else if (byRemoval)
        Remove(undo, { .restoreNotes = false });
    else
        Delete(undo);
    return true;
}

bool CEngraveOrnament::DeleteIfCrossesBarline(CUndoManager* undo)
{
    if (GetStartLocation().measure == GetEndLocation().measure)
        return false;
    Delete(undo);
    return true;
}

void CEngraveOrnament::Serialize(CArchive& ar)
{
    CEngrave::Serialize(ar);
    ar.Ref(m_next);
    ar.UInt16(m_voice);
    if (ar.IsStoring()) {
        GetStartLocation().Serialize(ar);
        GetEndLocation().Serialize(ar);
    } else { // until FinishLoading
        m_start.Serialize(ar);
        m_end.Serialize(ar);
    }
}

// ---- The ornaments of a track -------------------------------------------------------------------
namespace {

bool IsOfClass(const CEngraveOrnament& ornament, const CRuntimeClass* wanted, int voice = AnyVoice)
{
    return (!wanted || ornament.IsExactly(*wanted)) &&
           (voice == AnyVoice || (voice == LowerVoice) == ornament.IsInLowerVoice());
}

bool Reaches(const CEngraveOrnament& ornament, const CLocation& from)
{
    return from < ornament.GetEndLocation() ||
           (from == ornament.GetEndLocation() && ornament.SpanIncludesEnd());
}

// An ornament may have its only copies in the neighbouring measures.
template <class Function>
void ForEachOrnament(const CTrack& track, int firstMeasure, int lastMeasure, Function function)
{
    for (int i = std::max(firstMeasure, 0); i <= lastMeasure; ++i) {
        const CTrackMeasure* measure = track.FindTrackMeasure(i);
        for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
             slice = slice->GetNext())
            for (auto* ornament = slice->GetFirstOrnament(); ornament;
                 ornament = ornament->GetNext())
                function(*ornament);
    }
}
}

CEngraveOrnament* CTrackMeasure::FindOrnamentAt(const CSlice& position, bool exactStart,
                                                const CRuntimeClass* ornamentClass, int voice) const
{
    const CLocation location = GetLocation(position);
    for (auto* slice = m_firstSlice; slice; slice = slice->GetNext())
        for (auto* ornament = slice->GetFirstOrnament(); ornament; ornament = ornament->GetNext())
            if (IsOfClass(*ornament, ornamentClass, voice) &&
                (exactStart ? ornament->GetStartLocation() == location
                            : ornament->CoversLocation(location)))
                return ornament;
    if (position.IsZero())
        return nullptr;
    // Grace notes before the barline belong to the group at the next measure's start.
    const CTrackMeasure* next = GetNextMeasure();
    CEngraveOrnament* ornament =
        next ? next->FindOrnamentAt(CSlice(), false, ornamentClass, voice) : nullptr;
    return ornament && ornament->GetStartLocation() <= location ? ornament : nullptr;
}

CEngraveOrnament* FindEngraveOrnamentAt(const CTrack& track, const CLocation& location,
                                        bool exactStart, const CRuntimeClass* ornamentClass,
                                        int voice)
{
    const CTrackMeasure* measure = track.FindTrackMeasure(location.measure);
    CEngraveOrnament* found =
        measure ? measure->FindOrnamentAt(location.slice, exactStart, ornamentClass, voice)
                : nullptr;
    if (found || exactStart)
        return found;
    if (location.slice.IsZero() && location.measure > 0)
        if (const CTrackMeasure* previous = track.FindTrackMeasure(location.measure - 1)) {
            found = previous->FindOrnamentAt(previous->GetLength(), false, ornamentClass, voice);
            if (found && found->GetStartLocation() <= location &&
                found->GetEndLocation() >= location)
                return found;
        }
    const CTrackMeasure* next = track.FindTrackMeasure(location.measure + 1);
    found = next ? next->FindOrnamentAt(CSlice(), false, ornamentClass, voice) : nullptr;
    if (!found || location < found->GetStartLocation() || location > found->GetEndLocation() ||
        (ornamentClass && location == found->GetEndLocation()))
        return nullptr;
    return found;
}

CEngraveOrnament* FindOverlappingEngraveOrnament(const CTrack& track, const CLocation& start,
                                                 const CLocation& end, bool countTouching,
                                                 const CRuntimeClass* ornamentClass, int voice)
{
    CEngraveOrnament* found = nullptr;
    ForEachOrnament(track, start.measure, end.measure + 1, [&](CEngraveOrnament& ornament) {
        const CLocation& other = ornament.GetStartLocation();
        if (!found && IsOfClass(ornament, ornamentClass, voice) &&
            (end > other || (countTouching && end == other)) &&
            (start < ornament.GetEndLocation() || (countTouching && start == other)))
            found = &ornament;
    });
    return found;
}

CEngraveOrnament* FindEngraveOrnamentStartingAt(const CTrack& track, const CLocation& location,
                                                const CRuntimeClass* ornamentClass)
{
    CEngraveOrnament* found = nullptr;
    ForEachOrnament(track, location.measure, location.measure + 1, [&](CEngraveOrnament& ornament) {
        if (!found && IsOfClass(ornament, ornamentClass) && ornament.GetStartLocation() == location)
            found = &ornament;
    });
    return found;
}

CEngraveOrnament* FindEngraveOrnamentEndingAt(const CTrack& track, const CLocation& location,
                                              const CRuntimeClass* ornamentClass)
{
    CEngraveOrnament* found = nullptr;
    ForEachOrnament(track, location.measure - 1, location.measure, [&](CEngraveOrnament& ornament) {
        if (!found && IsOfClass(ornament, ornamentClass) && ornament.GetEndLocation() == location)
            found = &ornament;
    });
    return found;
}

namespace {

std::vector<CEngraveOrnament*> CollectOverlapping(const CTrack& track, const CLocation& from,
                                                  const CLocation& to)
{
    std::vector<CEngraveOrnament*> ornaments;
    ForEachOrnament(track, from.measure - 1, to.measure + 1, [&](CEngraveOrnament& ornament) {
        if (to > ornament.GetStartLocation() && Reaches(ornament, from))
            ornaments.push_back(&ornament);
    });
    return ornaments;
}
}

void RemoveEngraveOrnamentsInRange(CTrack& track, CUndoManager* undo, const CLocation& from,
                                   const CLocation& to, bool revalidateOnly, bool restoreNotes,
                                   bool removePrincipal)
{
    std::vector<CEngraveOrnament*> ornaments;
    ForEachOrnament(track, from.measure, to.measure + 1,
                    [&](CEngraveOrnament& ornament) { ornaments.push_back(&ornament); });
    std::set<const CEngraveOrnament*> gone; // copies that went with another
    for (CEngraveOrnament* ornament : ornaments) {
        if (gone.contains(ornament))
            continue;
        const std::vector<CEngraveOrnament*> twins = ornament->CollectTwins();
        const bool overlaps = to > ornament->GetStartLocation() && Reaches(*ornament, from);
        const bool revalidated = ornament->Revalidate(undo, restoreNotes);
        if (!revalidated && overlaps && !revalidateOnly)
            ornament->Remove(undo, { restoreNotes, true, removePrincipal });
        else if (!revalidated || !restoreNotes)
            continue;
        gone.insert(twins.begin(), twins.end());
    }
}

bool GetOrnamentPitchRange(const CTrack& track, const CLocation& from, const CLocation& to,
                           int& lowest, int& highest)
{
    lowest = 127;
    highest = 0;
    std::vector<CEngraveOrnament*> ornaments = CollectOverlapping(track, from, to);
    // A long one has a copy in each measure, over the same notes.
    const auto last = std::unique(ornaments.begin(), ornaments.end(), [](auto* a, auto* b) {
        return a->GetStartLocation() == b->GetStartLocation() &&
               a->GetEndLocation() == b->GetEndLocation() &&
               a->IsInLowerVoice() == b->IsInLowerVoice();
    });
    ornaments.erase(last, ornaments.end());
    for (const CEngraveOrnament* ornament : ornaments)
        for (auto* slice = track.GetSliceAtOrAfter(ornament->GetStartLocation());
             slice && slice->GetLocation() < ornament->GetEndLocation();
             slice = track.GetNextSlice(slice))
            for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
                if (ornament->IsInVoiceOf(*note)) {
                    lowest = std::min(lowest, note->GetPitch());
                    highest = std::max(highest, note->GetPitch());
                }
    return !ornaments.empty();
}
}

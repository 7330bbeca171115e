#include "engine/transcribe/PlainTrack.h"

#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/NoteOwners.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/MendMeasures.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <utility>

namespace NE {
namespace {

bool IsOfChord(int type) { return type >= CEngraveOrnament::ArpeggioUp; }

std::vector<CEngraveNote*> GetAttacks(const CTrack& track, const CLocation& from,
                                      const CLocation& to, bool lowerVoice)
{
    std::vector<CEngraveNote*> notes;
    for (auto* slice = track.GetSliceAtOrAfter(from); slice && slice->GetLocation() < to;
         slice = track.GetNextSlice(slice))
        std::ranges::copy(CollectAttacks(slice, GetLowerOrTopVoices(lowerVoice)),
                          std::back_inserter(notes));
    return notes;
}

CTrack::NewNote Describe(const CEngraveNote& note)
{
    CTrack::NewNote described{ .start = note.GetLocation(),
                               .duration = note.GetNotatedDurationTicks(false),
                               .pitch = note.GetPitch(),
                               .velocity = note.GetVelocity(),
                               .releaseVelocity = note.GetReleaseVelocity(),
                               .attackTick = note.GetAttackTick(),
                               .releaseTick = note.GetReleaseTick() };
    if (const CTrackMeasureZone* zone = note.GetZone(); zone && zone->IsTuplet()) {
        described.tupletKind = zone->GetTupletKind();
        described.tuplet = { zone->GetStart().ToUnits(), zone->GetEnd().ToUnits() };
    }
    return described;
}

CEventNoteOn* FindPlayedNote(const CTrack& track, int tick, int pitch)
{
    for (auto* event = track.GetEventStream()->FindAt(tick); event && event->GetTick() == tick;
         event = event->GetNext())
        if (auto* on = As<CEventNoteOn>(event); on && on->GetPitch() == pitch)
            return on;
    return nullptr;
}

int CountPlayedNotes(const CTrack& track, int tick, int pitch)
{
    int count = 0;
    for (auto* event = track.GetEventStream()->FindAt(tick); event && event->GetTick() == tick;
         event = event->GetNext())
        if (const auto* on = As<CEventNoteOn>(event); on && on->GetPitch() == pitch)
            ++count;
    return count;
}

CEngraveNote* FindNote(const CTrack& track, int tick, int pitch)
{
    const CEventNoteOn* played = FindPlayedNote(track, tick, pitch);
    return played ? played->GetEngraveNote() : nullptr;
}

using Attacks = std::multiset<std::pair<int, int>>; // ticks and pitches

// Returns how the notes of these measures are struck, but for those of an ornament.
Attacks GetOtherAttacks(const CTrack& track, int firstMeasure, int lastMeasure,
                        const Attacks& ofOrnament)
{
    Attacks attacks;
    for (const CEventNoteOn* note :
         CollectNoteEvents(track, CLocation(firstMeasure), CLocation(lastMeasure + 1)))
        attacks.emplace(note->GetTick(), note->GetPitch());
    for (const auto& attack : ofOrnament)
        if (const auto found = attacks.find(attack); found != attacks.end())
            attacks.erase(found);
    return attacks;
}

// A recording may have more notes than are written. All that is near tells what they are.
bool HasUnwrittenNotes(const CTrack& track, int firstMeasure, int lastMeasure)
{
    const CConductor& conductor = *track.GetConductor();
    const int end = conductor.LocationToTicks(CLocation(lastMeasure + 1));
    auto* event =
        track.GetEventStream()->FindAt(conductor.LocationToTicks(CLocation(firstMeasure)));
    for (; event && event->GetTick() < end; event = event->GetNext())
        if (const auto* on = As<CEventNoteOn>(event); on && !on->GetFirstEngrave())
            return true;
    // A further stroke of one of these notes may be played in a neighbouring measure.
    return std::ranges::any_of(
        CollectNoteEvents(track, CLocation(firstMeasure), CLocation(lastMeasure + 1)),
        [](const CEventNoteOn* note) { return !note->GetUnwrittenNotes().empty(); });
}

}

CPlainTrack::CPlainTrack(CUndoManager* undo, CTrack& source, const TypeFilter& isKept)
    : m_undo(undo), m_source(source), m_track(&source)
{
    std::vector<CEngraveOrnament*> ornaments =
        CollectOrnaments(source, 0, source.GetMeasureCount());
    std::erase_if(ornaments, [&](const CEngraveOrnament* ornament) {
        return isKept && !isKept(ornament->GetOrnamentType());
    });
    for (const CEngraveOrnament* ornament : ornaments)
        if (const auto* group = As<CEngraveGraceNoteGroup>(ornament))
            Remember(*group);
    std::erase_if(ornaments,
                  [](const auto* ornament) { return As<CEngraveGraceNoteGroup>(ornament); });
    if (ornaments.empty())
        return;
    m_track = source.GetTrackList()->AddTrack(undo, true, nullptr, false);
    if (!m_track)
        ThrowNotationException();
    m_track->CopyTrackFrom(undo, source);
    for (const CEngraveOrnament* ornament : ornaments)
        Take(*ornament);
}

void CPlainTrack::Delete() const
{
    if (m_track != &m_source)
        m_track->GetTrackList()->DeleteTrack(m_undo, m_track);
}

static bool IsLong(std::size_t notes, const OrnamentRequest& request)
{
    constexpr std::size_t Enough = 8;
    return notes >= Enough && request.type != CEngraveOrnament::ArpeggioUp &&
           request.type != CEngraveOrnament::ArpeggioDown;
}

// Would the plain notes be given the same ones?
bool CPlainTrack::IsPlayedAsUsual(CUndoManager* undo, const std::vector<CTrack::NewNote>& notes,
                                  const OrnamentRequest& request) const
{
    const CLocation start = notes.front().start;
    const CNestedEdit trial(undo, "Try Ornament");
    return MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(undo, *m_track, start, request) &&
           std::all_of(notes.begin(), notes.end(), [&](const CTrack::NewNote& note) {
               return m_track->FindNoteAt(note.start, note.pitch, AnyVoice);
           });
}

// The plain notes are found again by attack and pitch, and the ornament's notes by the pitch of their plain
// note, so these must be unique. And no other note may have gone with the ornament.
bool CPlainTrack::CanBeGivenBack(const Ornament& taken, const Attacks& others) const
{
    Attacks plain;
    std::set<int> pitches;
    for (const auto& [tick, pitch] : taken.plain) {
        if (!pitches.insert(pitch).second || others.contains({ tick, pitch }))
            return false;
        plain.emplace(tick, pitch);
    }
    const bool allHavePlainNotes = std::ranges::all_of(
        taken.notes, [&](const CTrack::NewNote& note) { return pitches.contains(note.pitch); });
    return (allHavePlainNotes || !IsOfChord(taken.request.type)) &&
           GetOtherAttacks(*m_track, taken.start.measure, taken.end.measure, plain) == others;
}

// Reduces the ornament to its plain notes, in the copy. Leaves a long one alone unless it is played as the
// program would play it.
void CPlainTrack::Take(const CEngraveOrnament& ornament)
{
    const CConductor& conductor = *m_source.GetConductor();
    const bool lower = ornament.IsInLowerVoice(), ofChord = IsOfChord(ornament.GetOrnamentType());
    Ornament taken{ {}, ornament.GetStartLocation(), ornament.GetEndLocation(), {}, {} };
    const int startTick = conductor.LocationToTicks(taken.start);
    for (const CEngraveNote* note : GetAttacks(m_source, taken.start, taken.end, lower))
        if (ofChord || ornament.OwnsNote(*note))
            taken.notes.push_back(Describe(*note));
    if (taken.notes.empty() || HasUnwrittenNotes(m_source, taken.start.measure, taken.end.measure))
        return;

    Attacks played;
    for (const CTrack::NewNote& note : taken.notes)
        played.emplace(*note.attackTick, note.pitch);
    const Attacks others =
        GetOtherAttacks(*m_track, taken.start.measure, taken.end.measure, played);

    CAtomicEdit edit(m_undo, "Take Ornament");
    CUndoManager* const undo = edit.Undo();
    try {
        const auto request =
            TakeOrnament(undo, *m_track, taken.start, lower ? LowerVoice : SingleVoice);
        std::vector<CEngraveNote*> plain = GetAttacks(*m_track, taken.start, taken.end, lower);
        if (!ofChord)
            plain.resize(std::min<std::size_t>(plain.size(), 1)); // the highest
        if (!request || plain.empty() || plain.back()->GetNotatedEnd() != taken.end ||
            (IsLong(taken.notes.size(), *request) && !IsPlayedAsUsual(undo, taken.notes, *request)))
            return;
        taken.request = *request;
        // It was played a little before or after its place, as all that is near.
        const int late = *taken.notes.front().attackTick - startTick;
        for (CEngraveNote* note : plain) {
            const int tick = conductor.LocationToTicks(note->GetLocation()) + late;
            note->SetAttackTick(undo, std::max(tick, 0));
            note->SetReleaseTick(undo, tick + note->GetNotatedDurationTicks(false));
            taken.plain.push_back({ note->GetAttackTick(), note->GetPitch() });
        }
        if (!CanBeGivenBack(taken, others))
            return;
        edit.Commit();
        m_ornaments.push_back(std::move(taken));
    } catch (const CNotationException&) {
        // The plain note would meet another one.
    }
}

void CPlainTrack::Remember(const CEngraveGraceNoteGroup& group)
{
    const CLocation end = group.GetEndLocation();
    for (const bool lowerVoice : { false, true }) {
        const auto notes = GetAttacks(m_source, group.GetStartLocation(), end, lowerVoice);
        const auto chord =
            CollectAttacks(m_source.GetSliceAtLocation(end), GetLowerOrTopVoices(lowerVoice));
        if (notes.empty() || chord.empty() || notes.front()->GetNotatedEnd() > end)
            continue;
        const CEngraveNote* main = chord.front();
        m_graceNotes.push_back({ { notes.front()->GetAttackTick(), notes.front()->GetPitch() },
                                 { main->GetAttackTick(), main->GetPitch() },
                                 group.IsOnBeat(),
                                 group.HasSlash(),
                                 group.GetStemDirection(),
                                 group.GetFlagCount() });
        return;
    }
}

void CPlainTrack::GiveOrnamentsTo(CTrack& track) const
{
    for (const Ornament& ornament : m_ornaments)
        GiveTo(track, ornament);
    for (const GraceNotes& group : m_graceNotes)
        GiveTo(track, group);
    MendMeasures(m_undo, track);
}

// The voice in which no other note would be taken for one of the ornament's: that of its plain notes, or the
// other one. None where both go on.
static std::optional<int> ChooseVoice(const CTrack& track, const std::vector<CEngraveNote*>& plain,
                                      const CLocation& start, const CLocation& end, bool ofChord)
{
    const int pitch = plain.front()->GetPitch(), own = plain.front()->GetVoice();
    const auto findOther = [&](bool lowerVoice) -> const CEngraveNote* {
        for (const CEngraveNote* note : GetAttacks(track, start, end, lowerVoice))
            if (!std::count(plain.begin(), plain.end(), note) &&
                (ofChord || note->GetLocation() != start || note->GetPitch() > pitch))
                return note;
        return nullptr;
    };
    const CEngraveNote* other = findOther(own == LowerVoice);
    if (!other)
        return own;
    if (!own)
        return other->GetPitch() > pitch ? LowerVoice : UpperVoice;
    return findOther(own != LowerVoice) ? std::nullopt : std::optional(GetOppositeVoice(own));
}

static std::vector<CEngraveNote*> GetWrittenNotes(const std::vector<CEventNoteOn*>& events)
{
    std::vector<CEngraveNote*> notes;
    for (const CEventNoteOn* event : events)
        notes.push_back(event->GetWrittenNote());
    return notes;
}

static bool WriteInPlaceOf(CUndoManager* undo, const std::vector<CEngraveNote*>& plain,
                           const std::vector<CTrack::NewNote>& notes)
{
    CTrack& track = *plain.front()->GetTrack();
    const CLocation start = plain.front()->GetLocation(), end = plain.front()->GetNotatedEnd();
    CAtomicEdit edit(undo, "Keep Ornament");
    std::vector<CEventNoteOn*> strokes; // that fell on the places of the plain notes
    for (CEngraveNote* note : plain) {
        for (CEventNoteOn* stroke : note->GetEventNoteOn()->GetUnwrittenNotes()) {
            stroke->SetOwner(edit.Undo(), nullptr);
            strokes.push_back(stroke);
        }
        note->DeleteNote(edit.Undo());
    }
    for (const CTrack::NewNote& note : notes) {
        const CEngraveNote* added = track.AddNote(edit.Undo(), note);
        if (!added)
            return false;
        added->GetEventNoteOn()->Adopt(edit.Undo(), std::exchange(strokes, {}));
    }
    // Transcription may have taken the plain note and one beside it for grace notes.
    while (CEngraveOrnament* group = FindOverlappingEngraveOrnament(
               track, start, end, false, &CEngraveGraceNoteGroup::Class, notes.front().voice))
        group->Delete(edit.Undo());
    edit.Commit();
    return true;
}

// Where the plain note has got another value, the notes of its ornament share it out. Returns nothing if it is
// too short for them.
static std::optional<std::vector<CTrack::NewNote>>
FitInto(const CEngraveNote& plain, const std::vector<CTrack::NewNote>& notes)
{
    constexpr int PlacesInDivision = 4, Shortest = 15; // units
    const CConductor& conductor = *plain.GetTrack()->GetConductor();
    const CLocation start = plain.GetLocation(), end = plain.GetNotatedEnd();
    const CTrackMeasureZone* zone = plain.GetZone();
    const bool inTuplet = zone && zone->IsTuplet();
    if (inTuplet &&
        end > CLocation(start.measure, zone->GetEnd(), plain.GetTrackMeasure()->GetMeter()))
        return {};
    const int step =
        inTuplet ? std::max(zone->GetTupletDivision() / PlacesInDivision, 1) : Shortest;

    std::map<int, int> places; // from those that the notes had
    for (const CTrack::NewNote& note : notes) {
        const int tick = conductor.LocationToTicks(note.start);
        places[tick] = places[tick + note.duration] = 0;
    }
    const int first = places.begin()->first, span = places.rbegin()->first - first;
    const int steps = conductor.GetTicksBetween(start, end) / step;
    int after = static_cast<int>(places.size()) - 1;
    if (steps < after)
        return {};
    int next = 0;
    for (auto& [tick, place] : places) {
        place = std::clamp((tick - first) * steps / span, next, steps - after--);
        next = place + 1;
    }

    std::vector<CTrack::NewNote> fitted = notes;
    for (CTrack::NewNote& note : fitted) {
        const int tick = conductor.LocationToTicks(note.start);
        note.start = conductor.OffsetLocationByTicks(start, places[tick] * step);
        note.duration = (places[tick + note.duration] - places[tick]) * step;
        note.tupletKind = inTuplet ? zone->GetTupletKind() : 0;
        note.tuplet.reset();
        if (inTuplet)
            note.tuplet = { zone->GetStart().ToUnits(), zone->GetEnd().ToUnits() };
    }
    return fitted;
}

// Where there is no room for the notes of an ornament, the plain notes are written alone and own the
// others, so that all sounds as before. A merged staff may play some of them already.
static void PlayUnwritten(CUndoManager* undo, const CTrack& source,
                          const std::vector<CEventNoteOn*>& plain,
                          const std::vector<CTrack::NewNote>& notes)
{
    CTrack& track = *plain.front()->GetTrack();
    std::vector<CEventNoteOn*> waiting = plain; // for their first stroke
    for (const CTrack::NewNote& note : notes) {
        const auto same = std::find_if(plain.begin(), plain.end(), [&](const auto* other) {
            return other->GetPitch() == note.pitch;
        });
        CEventNoteOn* const event = same == plain.end() ? plain.front() : *same;
        if (same != plain.end() && std::erase(waiting, event)) {
            event->SetStartTime(undo, *note.attackTick, true);
            event->SetNoteOffTime(undo, *note.releaseTick);
            event->SetVelocity(undo, note.velocity);
            event->GetWrittenNote()->SetAsPerformedFlag(undo, true);
        } else if (CountPlayedNotes(track, *note.attackTick, note.pitch) <
                   CountPlayedNotes(source, *note.attackTick, note.pitch)) {
            track
                .AddNoteEvents(undo, note.pitch, *note.attackTick, note.velocity, *note.releaseTick,
                               note.releaseVelocity)
                ->SetOwner(undo, event->GetWrittenNote()->GetEventNoteOn());
        }
    }
}

void CPlainTrack::GiveTo(CTrack& track, const Ornament& ornament) const
{
    constexpr int SamePlace = 60; // ticks
    std::vector<CEventNoteOn*> events;
    for (const Played& played : ornament.plain)
        if (CEventNoteOn* event = FindPlayedNote(track, played.tick, played.pitch))
            events.push_back(event);
    if (events.empty())
        return;
    std::vector<CEngraveNote*> plain = GetWrittenNotes(events);
    const CConductor& conductor = *track.GetConductor();
    const CLocation start = plain.front()->GetLocation();
    int moved = conductor.GetTicksBetween(ornament.start, start);
    moved = std::abs(moved) > SamePlace ? moved : 0;
    const auto getPlace = [&](const CLocation& before) {
        return moved ? conductor.OffsetLocationByTicks(before, moved) : before;
    };
    CLocation from = getPlace(ornament.start), to = getPlace(ornament.end);
    const bool ofChord = IsOfChord(ornament.request.type);
    const auto voice = ChooseVoice(track, plain, from, to, ofChord);
    std::vector<CTrack::NewNote> notes;
    for (CTrack::NewNote note : ornament.notes)
        if (!ofChord || std::any_of(plain.begin(), plain.end(), [&](const auto* other) {
                return other->GetPitch() == note.pitch;
            })) {
            if (moved) {
                note.start = getPlace(note.start);
                note.tupletKind = 0;
                note.tuplet.reset();
            }
            note.voice = voice.value_or(SingleVoice);
            notes.push_back(note);
        }
    // One note of a rolled chord is no ornament, and a second stroke has no place of its own.
    const auto isStroke = [](const CEventNoteOn* event) { return event->GetOwner(); };
    if (notes.size() == 1 || std::any_of(events.begin(), events.end(), isStroke) || !voice)
        return PlayUnwritten(m_undo, m_source, events, notes);
    if (!WriteInPlaceOf(m_undo, plain, notes)) {
        plain = GetWrittenNotes(events);
        from = start;
        to = plain.front()->GetNotatedEnd();
        const auto fitted = FitInto(*plain.front(), notes);
        if (!fitted || !WriteInPlaceOf(m_undo, plain, *fitted))
            return PlayUnwritten(m_undo, m_source, events, notes);
    }
    OrnamentRequest request = ornament.request;
    request.lowerVoice = voice == LowerVoice;
    AddOrnamentPerformance(m_undo, track, from, to, request);
}

void CPlainTrack::GiveTo(CTrack& track, const GraceNotes& group) const
{
    const CEngraveNote* first = FindNote(track, group.first.tick, group.first.pitch);
    const CEngraveNote* main = FindNote(track, group.main.tick, group.main.pitch);
    if (!first || !main || first->GetLocation() >= main->GetLocation())
        return;
    const CLocation start = first->GetLocation(), end = main->GetLocation();
    // Only grace notes that lead to a downbeat may stand before its barline.
    const bool fits =
        start.measure == end.measure || (!group.onBeat && end == CLocation(start.measure + 1));
    if (!fits ||
        FindOverlappingEngraveOrnament(track, start, end, true, &CEngraveGraceNoteGroup::Class) ||
        FindOverlappingEngraveOrnament(track, start, end, false) ||
        !CreateGraceNoteGroup(track, m_undo, start, end, group.onBeat, group.stemDirection,
                              group.slash))
        return;
    track.GetSliceAtLocation(group.onBeat ? start : end)
        ->FindGraceNoteGroup()
        ->SetSizeClass(m_undo, group.flags);
}

}

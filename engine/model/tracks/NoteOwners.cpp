#include "engine/model/tracks/NoteOwners.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventContinuous.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <unordered_map>

namespace NE {
namespace {

using Notes = std::vector<CEventNoteOn*>;

Notes GetNotesPlayedIn(const CTrack& track, const CLocation& from, const CLocation& to)
{
    const CConductor& conductor = *track.GetConductor();
    const int end = conductor.LocationToTicks(to);
    Notes notes;
    for (auto* event = track.GetEventStream()->FindAt(conductor.LocationToTicks(from));
         event && event->GetTick() < end; event = event->GetNext())
        if (event->IsNoteOn())
            notes.push_back(static_cast<CEventNoteOn*>(event));
    return notes;
}

Notes GetAllNotes(const CTrack& track)
{
    Notes notes;
    for (auto* event = track.GetEventStream()->GetFirst(); event; event = event->GetNext())
        if (event->IsNoteOn())
            notes.push_back(static_cast<CEventNoteOn*>(event));
    return notes;
}

bool HasWrittenNotes(const CTrack& track)
{
    const CTrackMeasureSlice* slice = track.GetFirstSlice();
    while (slice && !slice->GetFirstNote())
        slice = track.GetNextSlice(slice);
    return slice != nullptr;
}

// Returns the written note that is nearest in time and pitch. The written notes are in order of time.
// Song files rely on this rule, so it must stay as it is.
CEventNoteOn* GuessOwner(const CEventNoteOn& note, const Notes& written)
{
    constexpr std::ptrdiff_t Candidates = 32; // on either side
    constexpr int TicksPerSemitone = 120;
    const std::int64_t tick = note.GetTick();
    const auto getDistance = [&](const CEventNoteOn* other) {
        const std::int64_t start = other->GetTick();
        const std::int64_t end = start + other->GetEngraveNote()->GetNotatedDurationTicks(false);
        return std::max<std::int64_t>({ start - tick, tick - end, 0 }) +
               TicksPerSemitone * std::abs(other->GetPitch() - note.GetPitch());
    };
    const auto next = std::partition_point(
        written.begin(), written.end(), [&](const auto* other) { return other->GetTick() < tick; });
    return *std::min_element(
        next - std::min(next - written.begin(), Candidates),
        next + std::min(written.end() - next, Candidates),
        [&](const auto* a, const auto* b) { return getDistance(a) < getDistance(b); });
}

// Each note by its number among the notes of its track.
struct Ownership
{
    std::size_t track = 0, note = 0, owner = 0;

    void Serialize(CArchive& ar)
    {
        ar.UInt32(track);
        ar.UInt32(note);
        ar.UInt32(owner);
    }
};

// Only the owners that would not be guessed, so that most files stay as they were.
void StoreOwners(CArchive& ar, std::size_t track, const Notes& notes)
{
    Notes written;
    std::unordered_map<const CEventNoteOn*, std::size_t> numbers;
    for (std::size_t i = 0; i < notes.size(); ++i) {
        if (notes[i]->GetEngraveNote())
            written.push_back(notes[i]);
        if (!notes[i]->GetUnwrittenNotes().empty())
            numbers[notes[i]] = i;
    }
    for (std::size_t i = 0; i < notes.size() && !written.empty(); ++i)
        if (const CEventNoteOn* owner = notes[i]->GetOwner();
            owner && owner != GuessOwner(*notes[i], written))
            Ownership{ track, i, numbers[owner] }.Serialize(ar);
}

void LoadOwner(CArchive& ar, const std::vector<Notes>& tracks)
{
    Ownership read;
    read.Serialize(ar);
    if (read.track >= tracks.size() || std::max(read.note, read.owner) >= tracks[read.track].size())
        return;
    CEventNoteOn* const note = tracks[read.track][read.note];
    CEventNoteOn* const owner = tracks[read.track][read.owner];
    if (!note->GetEngraveNote() && owner->GetEngraveNote())
        note->SetOwner(nullptr, owner);
}

}

Notes CollectNoteEvents(const CTrack& track, const CLocation& from, const CLocation& to)
{
    Notes notes;
    for (auto* slice = track.GetSliceAtOrAfter(from); slice && slice->GetLocation() < to;
         slice = track.GetNextSlice(slice))
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->IsAttack())
                notes.push_back(note->GetEventNoteOn());
    for (CEventNoteOn* note : GetNotesPlayedIn(track, from, to))
        if (!note->GetEngraveNote() && !note->GetOwner())
            notes.push_back(note);
    return notes;
}

Notes WithUnwrittenNotes(Notes notes)
{
    for (std::size_t i = 0, owners = notes.size(); i < owners; ++i)
        for (CEventNoteOn* unwritten : notes[i]->GetUnwrittenNotes())
            notes.push_back(unwritten);
    return notes;
}

void ValidatePlayedNotes(const CTrack& track, int measure)
{
    const Notes notes = GetNotesPlayedIn(track, CLocation(measure), CLocation(measure + 1));
    const auto isWritten = [](const CEventNoteOn* note) { return note->GetWrittenNote(); };
    if (!std::all_of(notes.begin(), notes.end(), isWritten) && HasWrittenNotes(track))
        Refuse("A note would be played that is not written.");
    for (const CEventNoteOn* note : notes)
        if (note->GetDurationOrZero() < 0)
            Refuse("A note would end before it begins.");
}

void AdoptLooseNotes(CUndoManager* undo, const CTrack& track)
{
    Notes written, loose;
    for (CEventNoteOn* note : GetAllNotes(track))
        if (!note->GetOwner())
            (note->GetEngraveNote() ? written : loose).push_back(note);
    if (!written.empty())
        for (CEventNoteOn* note : loose)
            note->SetOwner(undo, GuessOwner(*note, written));
}

// Far behind the last barline there can only be controllers. Anything else is damage, and would make a MIDI
// file of the song endless.
static void BringWithinReach(const CTrack& track)
{
    constexpr int Leeway = 4 * CSlice::Whole;
    const int latest = track.GetConductor()->GetEndTick() + Leeway;
    std::vector<CEvent*> far;
    for (CEvent* event = track.GetEventStream()->GetLast(); event && event->GetTick() > latest;
         event = event->GetPrevious())
        if (!As<CEventContinuous>(event))
            far.push_back(event);
    for (CEvent* event : far)
        event->SetTime(nullptr, latest);
}

void MendLoadedNotes(CTrack& track)
{
    BringWithinReach(track);
    for (CEventNoteOn* note : GetAllNotes(track)) {
        if (CEventNoteOff* release = note->GetNoteOff(); release && !note->IsBefore(*release))
            release->MoveTo(nullptr, note->GetTick() + 1);
        if (CEngraveNote* first = note->GetEngraveNote())
            first->DeletePiecesOutOfOrder(nullptr);
    }
    AdoptLooseNotes(nullptr, track);
}

void SerializeNoteOwners(CArchive& ar, CSong& song)
{
    std::vector<Notes> tracks;
    for (const CTrack* track : song.GetTracks())
        tracks.push_back(GetAllNotes(*track));
    for (std::size_t i = 0; ar.IsStoring() && i < tracks.size(); ++i)
        StoreOwners(ar, i, tracks[i]);
    while (ar.IsLoading() && ar.BytesLeft())
        LoadOwner(ar, tracks);
}
}

#include "engine/transcribe/SpreadChords.h"

#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"

#include <algorithm>
#include <iterator>
#include <vector>

namespace NE {

namespace {

constexpr int WidestSpread = 240; // ticks
constexpr int MostNotes = 64;     // that two players strike within the spread

struct Roll
{
    int widestStep;    // ticks
    int fewestAttacks; // two may as well be hands that are not quite together
    int held;          // for so many times the spread all sound together
    bool strict;       // upwards only, and what is not held is no part of it
};
// Up to 32nd notes it takes more to tell a chord: a longer sound or more notes. Closer than 64th notes
// nothing else is written.
constexpr Roll Rolls[] = { { 60, 4, 2, true }, { 60, 5, 1, true }, { 24, 3, 1, false } };

struct Note
{
    const CEventNoteOn* event;
    int tick;
    bool own; // of the track that is asked for
};
using Notes = std::vector<Note>;

void AddNotesOf(const CTrack& track, bool own, Notes& notes)
{
    const auto present = static_cast<std::ptrdiff_t>(notes.size());
    for (auto* note = track.GetEventStream()->GetFirstOf<CEventNoteOn>(); note;
         note = note->GetNextOf<CEventNoteOn>())
        notes.push_back({ note, note->GetTick(), own });
    std::inplace_merge(notes.begin(), notes.begin() + present, notes.end(),
                       [](const Note& a, const Note& b) { return a.tick < b.tick; });
}

// The notes of a track and of its neighbours that play the same instrument.
Notes CollectNotesOfPlayer(const CTrack& track)
{
    Notes notes;
    AddNotesOf(track, true, notes);
    const CTrack* previous = nullptr;
    for (const CTrack* other : *track.GetTrackList()) {
        const bool neighbours = previous == &track || (previous && other == &track);
        const CTrack* neighbour = previous == &track ? other : previous;
        if (neighbours && !neighbour->IsConductor() && !neighbour->IsPercussion() &&
            neighbour->GetProgram() == track.GetProgram())
            AddNotesOf(*neighbour, false, notes);
        previous = other;
    }
    return notes;
}

int GetStrongestTick(CConductor& conductor, int from, int to)
{
    const CLocation location = conductor.TicksToLocation(to);
    const CConductorMeasure* measure = conductor.GetConductorMeasure(location.measure);
    if (!measure)
        return to;
    const int start = measure->GetStartTick();
    if (start >= from)
        return start;
    for (const int grid :
         { std::max(measure->GetMeter().GetGroupLengthOrQuarter(), 1), 240, 120 }) {
        const int tick = to - (to - start) % grid;
        if (tick >= from)
            return tick;
    }
    return to;
}

// The notes of the chord that begins with the first, or none.
Notes FindChord(const Roll& roll, Notes::const_iterator first, Notes::const_iterator end)
{
    const int last = end[-1].tick;
    const int heldUntil = last + roll.held * (last - first->tick);
    const auto isHeld = [&](const Note& note) { return note.event->GetEndTime() >= heldUntil; };
    if (!isHeld(*first))
        return {};
    Notes held;
    std::copy_if(first, end, std::back_inserter(held), isHeld);
    // A hand that strikes its keys together begins or completes the other's roll, or has no part in it.
    const auto isOwn = [](const Note& note) { return note.own; };
    const auto own = std::find_if(held.begin(), held.end(), isOwn);
    const auto lastOwn = std::find_if(held.rbegin(), held.rend(), isOwn);
    if (own != held.end() && own->tick == lastOwn->tick && own->tick != held.front().tick &&
        own->tick != held.back().tick)
        return {};
    int attacks = 1;
    for (std::size_t i = 1; i < held.size(); ++i) {
        if (held[i].tick == held[i - 1].tick)
            continue;
        ++attacks;
        if (roll.strict && held[i].event->GetPitch() < held[i - 1].event->GetPitch())
            return {};
    }
    if (attacks < roll.fewestAttacks || static_cast<int>(held.size()) * 4 < (end - first) * 3)
        return {};
    // A key that slips off on the way still belongs to the chord, but not what another hand plays.
    return roll.strict || own == held.end() ? held : Notes(first, end);
}

}

std::unordered_map<const CEventNoteOn*, int> FindSpreadChords(const CTrack& track, int lag)
{
    std::unordered_map<const CEventNoteOn*, int> ticks;
    if (track.IsPercussion())
        return ticks;
    const Notes notes = CollectNotesOfPlayer(track);
    for (const Roll& roll : Rolls) {
        for (auto first = notes.begin(); first != notes.end();) {
            auto end = first + 1;
            while (end != notes.end() && end->tick - end[-1].tick <= roll.widestStep)
                ++end;
            // Other notes may lead up to the chord.
            while (end[-1].tick - first->tick > WidestSpread)
                ++first;
            if (end - first > MostNotes)
                first = end;
            for (; end - first >= roll.fewestAttacks; ++first) {
                const Notes chord = FindChord(roll, first, end);
                if (chord.empty())
                    continue;
                const int tick = GetStrongestTick(*track.GetConductor(), first->tick - lag,
                                                  std::max(chord.back().tick - lag, 0));
                for (const Note& note : chord) {
                    if (note.own)
                        ticks.try_emplace(note.event, tick);
                }
                break;
            }
            first = end;
        }
    }
    return ticks;
}

}

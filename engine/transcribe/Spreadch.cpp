#include "engine/transcribe/Spreadch.h"

#include "engine/model/Conductr.h"
#include "engine/model/Evntnote.h"
#include "engine/model/Evntstrm.h"
#include "engine/model/Track.h"
#include "engine/model/Trcklist.h"

#include <algorithm>
#include <vector>

namespace NE {

namespace {

constexpr int WidestStep = 24;    // ticks: less than a 64th note
constexpr int WidestSpread = 240;
constexpr int FewestAttacks = 3;  // two may as well be hands that are not quite together

using Notes = std::vector<const CEventNoteOn*>;

bool StartsEarlier(const CEventNoteOn* a, const CEventNoteOn* b)
{
    return a->GetTick() < b->GetTick();
}

void AddNotesOf(const CTrack& track, Notes& notes)
{
    const auto present = static_cast<std::ptrdiff_t>(notes.size());
    for (auto* note = track.GetEventStream()->GetFirstOf<CEventNoteOn>(); note;
         note = note->GetNextOf<CEventNoteOn>())
        notes.push_back(note);
    std::inplace_merge(notes.begin(), notes.begin() + present, notes.end(), StartsEarlier);
}

// The notes of a track and of its neighbours that play the same instrument.
Notes CollectNotesOfPlayer(const CTrack& track)
{
    Notes notes;
    AddNotesOf(track, notes);
    const CTrack* previous = nullptr;
    for (const CTrack* other : *track.GetTrackList()) {
        const bool neighbours = previous == &track || (previous && other == &track);
        const CTrack* neighbour = previous == &track ? other : previous;
        if (neighbours && !neighbour->IsConductor() && !neighbour->IsPercussion()
            && neighbour->GetProgram() == track.GetProgram())
            AddNotesOf(*neighbour, notes);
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
    for (const int grid : { std::max(measure->GetMeter().GetGroupLengthOrQuarter(), 1), 240, 120 }) {
        const int tick = to - (to - start) % grid;
        if (tick >= from)
            return tick;
    }
    return to;
}

bool IsSpreadChord(Notes::const_iterator first, Notes::const_iterator end)
{
    const int start = (*first)->GetTick();
    const int last = end[-1]->GetTick();
    int attacks = 1;
    for (auto it = first + 1; it != end; ++it)
        attacks += (*it)->GetTick() != it[-1]->GetTick();
    if (attacks < FewestAttacks || last - start > WidestSpread)
        return false;
    // A key that slips off on the way does not undo the chord.
    const auto held = std::count_if(first, end, [&](const CEventNoteOn* note) {
        return note->GetEndTime() >= last + (last - start);
    });
    return held * 4 >= (end - first) * 3;
}

}

std::unordered_map<const CEventNoteOn*, int> FindSpreadChords(const CTrack& track)
{
    std::unordered_map<const CEventNoteOn*, int> ticks;
    const Notes notes = CollectNotesOfPlayer(track);
    for (auto first = notes.begin(); first != notes.end();) {
        auto end = first + 1;
        while (end != notes.end() && (*end)->GetTick() - end[-1]->GetTick() <= WidestStep)
            ++end;
        if (IsSpreadChord(first, end)) {
            const int tick = GetStrongestTick(*track.GetConductor(), (*first)->GetTick(), end[-1]->GetTick());
            for (; first != end; ++first)
                ticks[*first] = tick;
        }
        first = end;
    }
    return ticks;
}

}

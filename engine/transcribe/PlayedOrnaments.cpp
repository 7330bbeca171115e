#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/transcribe/NoteCluster.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_set>

// A MIDI file holds every note of an ornament. Those notes stay in the track and are played; the
// page shows only the main note with a sign.

namespace NE {

using namespace Places;

namespace {

constexpr int LongestOrnamentNote = 62;
constexpr std::size_t FewestTrillNotes = 5, FewestSlowerTrillNotes = 8;
constexpr int LongestTrillNote = 125, LongestTrillTime = 84; // ticks, milliseconds

int GetLength(const CEventNoteOn& note) { return note.GetEndTime() - note.GetTick(); }

bool IsQuick(const CEventNoteOn& note)
{
    return GetLength(note) > StrokeTolerance && GetLength(note) <= LongestOrnamentNote;
}

bool IsStep(int from, int to) { return from != to && std::abs(from - to) <= 2; }

// Each note follows the one before at once, a step away; only the last may be long.
using Chain = std::vector<const CEventNoteOn*>;

// A trill may come to rest on its main note within a beat. Any other long note is the one that the trill
// leads to, and is written.
bool IsNoteAfterTrill(const CConductor& conductor, const CEventNoteOn& first,
                      const CEventNoteOn& last)
{
    const CLocation place = conductor.TicksToLocation(last.GetTick() + StrokeTolerance);
    const int beat = conductor.GetMeter(place.measure).GetGroupLengthOrQuarter();
    return GetLength(last) > 3 * GetLength(first) / 2 && !IsQuick(last) &&
           (last.GetPitch() != first.GetPitch() ||
            place.slice.ToUnits() % beat <= 2 * StrokeTolerance);
}

int ChooseType(const CConductor& conductor, const Chain& chain, std::size_t& count)
{
    const auto pitch = [&](std::size_t i) { return chain[i]->GetPitch(); };
    std::size_t alternating = std::min<std::size_t>(chain.size(), 2);
    while (alternating < chain.size() && pitch(alternating) == pitch(alternating - 2))
        ++alternating;
    count = alternating - IsNoteAfterTrill(conductor, *chain[0], *chain[alternating - 1]);
    if (count >= (IsQuick(*chain[0]) ? FewestTrillNotes : FewestSlowerTrillNotes))
        return CEngraveOrnament::TrillWithWavyLine;
    count = 3;
    if (!IsQuick(*chain[0]))
        return CEngraveOrnament::NoOrnament;
    if (chain.size() == 3 && alternating == 3 &&
        GetLength(*chain[2]) > 3 * GetLength(*chain[0]) / 2)
        return pitch(1) > pitch(0) ? CEngraveOrnament::MordentUp : CEngraveOrnament::MordentDown;
    count = 4;
    if (chain.size() == 4 && pitch(0) > pitch(1) && pitch(1) > pitch(2) && pitch(3) == pitch(1))
        return CEngraveOrnament::TurnAtNote;
    return CEngraveOrnament::NoOrnament;
}

}

// Before grace notes are looked for: those of a turn are none.
void CNoteClusterArray::FindOrnaments()
{
    if (m_track->IsPercussion())
        return; // there neighbouring pitches are different drums
    std::vector<bool> used(m_notes.size());
    for (std::size_t i = 0; i < m_notes.size(); ++i)
        used[i] = m_notes[i].inOrnament;
    const auto isQuick = [&](std::size_t i) {
        return IsQuick(*m_notes[i].event) ||
               (GetLength(*m_notes[i].event) <= LongestTrillNote &&
                m_notes[i].end - m_notes[i].start <= LongestTrillTime);
    };
    const auto findNext = [&](std::size_t from, std::size_t before) {
        const CEventNoteOn& note = *m_notes[from].event;
        const int slip = std::max(StrokeTolerance, GetLength(note) / 8);
        std::size_t found = m_notes.size();
        for (std::size_t i = from + 1;
             i < m_notes.size() && m_notes[i].event->GetTick() <= note.GetEndTime() + slip; ++i) {
            const CEventNoteOn& next = *m_notes[i].event;
            if (used[i] || std::abs(next.GetTick() - note.GetEndTime()) > slip ||
                !IsStep(note.GetPitch(), next.GetPitch()) || GetLength(next) <= StrokeTolerance)
                continue;
            // Back to the note before rather than on.
            if (found == m_notes.size() ||
                (before < m_notes.size() && next.GetPitch() == m_notes[before].event->GetPitch()))
                found = i;
        }
        return found;
    };
    for (std::size_t first = 0; first < m_notes.size(); ++first) {
        if (used[first] || !isQuick(first))
            continue;
        std::vector<std::size_t> indices{ first };
        while (isQuick(indices.back())) {
            const std::size_t next = findNext(
                indices.back(), indices.size() > 1 ? indices[indices.size() - 2] : m_notes.size());
            if (next == m_notes.size())
                break;
            indices.push_back(next);
        }
        Chain chain;
        for (const std::size_t i : indices) {
            used[i] = true;
            chain.push_back(m_notes[i].event);
        }
        const int inMeasure =
            m_conductor.TicksToLocation(m_notes[first].struck + 1).slice.ToUnits();
        std::size_t count = 0;
        const int type = ChooseType(m_conductor, chain, count);
        if (type == CEngraveOrnament::NoOrnament ||
            inMeasure % (type == CEngraveOrnament::TurnAtNote ? Sixteenth : Eighth) >
                StrokeTolerance)
            continue;
        m_ornaments.push_back({ type, chain[0], chain[count - 1] });
        for (std::size_t i = 0; i < count; ++i)
            m_notes[indices[i]].inOrnament = true;
    }
}

namespace {

// The sign stands for all that its voice plays: another line in it would be lost.
bool HasOtherNotes(const CTrack& track, const CEngraveNote& first, const CLocation& end, int type)
{
    const int farthest = type == CEngraveOrnament::TurnAtNote ? 4 : 2;
    for (auto* slice = track.GetNextSlice(first.GetSlice()); slice && slice->GetLocation() < end;
         slice = track.GetNextSlice(slice))
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->IsAttack() && note->GetVoice() == first.GetVoice() &&
                std::abs(note->GetPitch() - first.GetPitch()) > farthest)
                return true;
    return false;
}

}

bool EndsBetweenPlaces(const CTrack& track, const CLocation& end)
{
    const CTrackMeasure* measure = track.FindTrackMeasure(end.measure);
    const CTrackMeasureZone* zone = measure ? measure->FindZonesAt(end.slice).both : nullptr;
    return !end.slice.IsOn128thNoteGrid() ||
           (zone && zone->IsTuplet() && zone->GetStart() < end.slice);
}

void CreatePlayedOrnaments(CUndoManager* undo, CTrack& track,
                           const std::vector<CPlayedOrnament>& ornaments)
{
    std::unordered_set<const CEventNoteOn*> present; // some notes may have gone meanwhile
    for (auto* event = track.GetEventStream()->GetFirstOf<CEventNoteOn>();
         event && !ornaments.empty(); event = event->GetNextOf<CEventNoteOn>())
        present.insert(event);
    for (const CPlayedOrnament& played : ornaments) {
        if (!present.contains(played.first) || !present.contains(played.last))
            continue;
        const CEngraveNote* first = played.first->GetEngraveNote();
        const CEngraveNote* last = played.last->GetEngraveNote();
        if (!first || !last)
            continue;
        // The other voice may end under a trill.
        const bool trill = !played.isTangled && played.type <= CEngraveOrnament::TrillWithWavyLine;
        const bool lower = first->GetVoice() == LowerVoice;
        if (played.isTangled ? lower != (last->GetVoice() == LowerVoice)
                             : lower || last->GetVoice() == LowerVoice ||
                                   (!trill && last->GetVoice() != first->GetVoice()))
            continue;
        // Of notes that are struck together the highest has the sign.
        bool highest = true;
        for (auto* above = first->GetPreviousInSlice(); above; above = above->GetPreviousInSlice())
            highest = highest && (!above->IsAttack() || above->GetVoice() != first->GetVoice());
        if (!highest)
            continue;
        const CLocation start = first->GetLocation();
        CLocation end = last->GetNotatedEnd();
        if (end.measure != start.measure && !trill)
            end = CLocation(start.measure + 1);
        for (const int place : { Eighth, Quarter })
            if (trill && EndsBetweenPlaces(track, end)) // its last notes are written out
                end.slice = CSlice((end.slice.ToUnits() - 1) / place * place);
        if (end > start && !HasOtherNotes(track, *first, end, played.type))
            AddOrnamentPerformance(undo, track, start, end,
                                   { .type = played.type, .lowerVoice = lower });
    }
}

}

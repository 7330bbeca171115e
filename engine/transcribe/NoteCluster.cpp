#include "engine/transcribe/NoteCluster.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/TempoContext.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/SpreadChords.h"
#include "engine/transcribe/SteadyLag.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

namespace NE {

namespace {

constexpr int WidestCluster = 30; // milliseconds
constexpr int SpreadChordTime = 150;
constexpr int LongestGap = 30000;
constexpr int ClosestClusters = 15; // ticks

// Multiples of 3 and 5 may be members of tuplets and stay; the rest goes to the nearest 128th note.
int RoundClusterTime(int tick)
{
    return tick % 3 == 0 || tick % 5 == 0 ? tick : tick - (tick + 7) % 15 + 7;
}

// A note of the last measure may be struck behind the final barline, as after the measures that
// followed were removed. Such a note is read as the last sixteenth, or with the note before it.
int KeepInSong(int tick, int earliest, const CConductor& conductor)
{
    const int end = conductor.GetEndTick();
    return tick + Places::Rounding < end ? tick : std::max(end - Places::Sixteenth, earliest);
}

}

void CNoteCluster::SetNotatedLocation(int measure, int units, const CMeterDef& meter, int kind,
                                      int position, int span)
{
    location = CLocation(measure, CSlice(units), meter);
    tupletKind = kind;
    tupletPosition = position;
    tupletSpan = span;
}

void CNoteCluster::OpenTuplet(int kind, int span)
{
    tupletKind = kind;
    tupletPosition = 0;
    tupletSpan = span;
}

void CNoteClusterArray::CollectNotes(CTrack& track)
{
    m_track = &track;
    m_notes.clear();
    m_clusters.clear();
    CTempoContext attacks(&m_conductor);
    const int lag = FindSteadyLag(track);
    const auto spreadChords = FindSpreadChords(track, lag);
    for (auto* event = track.GetEventStream()->GetFirstOf<CEventNoteOn>(); event;
         event = event->GetNextOf<CEventNoteOn>()) {
        const auto chord = spreadChords.find(event);
        const int earliest = m_notes.empty() ? 0 : m_notes.back().struck;
        const int struck = KeepInSong(std::max(event->GetTick() - lag, 0), earliest, m_conductor);
        const int tick =
            chord == spreadChords.end() ? struck : KeepInSong(chord->second, earliest, m_conductor);
        m_notes.push_back({ event, tick, attacks.TicksToMilliseconds(tick), 0 });
        m_notes.back().struck = struck;
        m_notes.back().release = struck + event->GetEndTime() - event->GetTick();
    }
    // In their order: going back in time costs a walk along all tempo events.
    std::vector<std::pair<int, Note*>> releases;
    releases.reserve(m_notes.size());
    for (Note& note : m_notes)
        releases.emplace_back(note.release, &note);
    std::sort(releases.begin(), releases.end(),
              [](const auto& a, const auto& b) { return a.first < b.first; });
    CTempoContext times(&m_conductor);
    for (auto& [tick, note] : releases)
        note->end = times.TicksToMilliseconds(tick);
}

// Returns whether one key is let go by the time that the next is struck. How long a drum is held tells
// nothing, and a key that is only touched is a slip.
bool CNoteClusterArray::IsOverBefore(const Note& earlier, const Note& later) const
{
    constexpr int LongestTouch = 8; // ticks
    return m_track && !m_track->IsPercussion() && earlier.release - earlier.tick > LongestTouch &&
           earlier.release <= later.tick + 2 * Places::Rounding;
}

// Neighbouring keys that never sound together are a slide or a glissando, however quick.
bool CNoteClusterArray::SlidesTo(const Note& earlier, const Note& later) const
{
    if (!IsOverBefore(earlier, later))
        return false;
    const int interval = std::abs(later.event->GetPitch() - earlier.event->GetPitch());
    return interval == 1 || interval == 2;
}

void CNoteClusterArray::BuildClusters()
{
    const int count = static_cast<int>(m_notes.size());
    int first = 0;
    for (int i = 1; i <= count; ++i) {
        if (i < count && m_notes[i].start - m_notes[i - 1].start <= WidestCluster &&
            !SlidesTo(m_notes[i - 1], m_notes[i]))
            continue;
        if (m_notes[i - 1].start - m_notes[first].start > WidestCluster)
            SplitClusterGroup(first, i - 1);
        else
            AddCluster(first, i - 1);
        first = i;
    }
    ComputeClusterGaps();
}

// Attacks that follow each other closely without a pause between them: cuts where the pause is
// longest, until no piece is too wide.
void CNoteClusterArray::SplitClusterGroup(int first, int last)
{
    while (m_notes[last].start - m_notes[first].start > WidestCluster) {
        int cut = first + 1;
        for (int i = first + 2; i <= last; ++i) {
            if (m_notes[i].start - m_notes[i - 1].start >
                m_notes[cut].start - m_notes[cut - 1].start)
                cut = i;
        }
        SplitClusterGroup(first, cut - 1);
        first = cut;
    }
    AddCluster(first, last);
}

void CNoteClusterArray::AddCluster(int first, int last)
{
    const int attack = (m_notes[first].start + m_notes[last].start) / 2;
    if (!m_clusters.empty() && attack - m_clusters.back().attack < SpreadChordTime &&
        m_notes[first].tick - m_notes[first - 1].tick < CRhythmStyleOptions::SeparateAttacks) {
        // A chord that is rolled: what follows within a third of its shortest note belongs to it.
        CNoteCluster& previous = m_clusters.back();
        int earliestEnd = m_notes[last].end;
        for (int i = previous.firstNote; i <= last; ++i)
            earliestEnd = std::min(earliestEnd, m_notes[i].end);
        if (attack - previous.attack < (earliestEnd - previous.attack) / 3) {
            previous.noteCount = last - previous.firstNote + 1;
            previous.attack = (m_notes[previous.firstNote].start + m_notes[last].start) / 2;
            return;
        }
    }
    CNoteCluster cluster;
    cluster.attack = attack;
    cluster.firstNote = first;
    cluster.noteCount = last - first + 1;
    m_clusters.push_back(cluster);
}

void CNoteClusterArray::ComputeClusterGaps()
{
    if (m_clusters.empty())
        return;
    for (std::size_t i = 0; i + 1 < m_clusters.size(); ++i)
        m_clusters[i].gap = std::min(LongestGap, m_clusters[i + 1].attack - m_clusters[i].attack);
    CNoteCluster& last = m_clusters.back();
    std::int64_t ends = 0;
    for (int i = last.firstNote; i < last.firstNote + last.noteCount; ++i)
        ends += m_notes[i].end;
    last.gap = static_cast<int>(ends / last.noteCount) - last.attack;
}

void CNoteClusterArray::SetClusterTimes()
{
    int previous = -ClosestClusters;
    for (CNoteCluster& cluster : m_clusters) {
        std::int64_t sum = 0;
        for (int i = cluster.firstNote; i < cluster.firstNote + cluster.noteCount; ++i)
            sum += m_notes[i].tick;
        previous = std::max(static_cast<int>(sum / cluster.noteCount), previous + ClosestClusters);
        cluster.time = RoundClusterTime(previous);
    }
}

// The steps that follow rely on this. Grace notes may have been given more room than the note before
// them leaves, and the last notes may have been taken for the downbeat after the end of the song.
void CNoteClusterArray::KeepPlacesInOrderAndInSong()
{
    const CLocation end(m_conductor.GetMeasureCount());
    const CNoteCluster* before = nullptr;
    for (CNoteCluster& cluster : m_clusters) {
        const CLocation wanted = cluster.location;
        if (wanted >= end)
            cluster.location =
                before && before->tupletKind && before->location.measure + 1 == end.measure
                    ? before->location
                    : m_conductor.TicksToLocation(
                          std::max(m_conductor.GetEndTick() - Places::Sixteenth, 0));
        if (before)
            cluster.location = std::max(cluster.location, before->location);
        if (cluster.location != wanted) {
            cluster.grace = false;
            cluster.tupletKind = 0;
        }
        before = &cluster;
    }
}

void CNoteClusterArray::CreateEngraveNotes(CUndoManager* undo)
{
    KeepPlacesInOrderAndInSong();
    ChooseWrittenStrokes(undo);
    for (const CNoteCluster& cluster : m_clusters) {
        for (int i = cluster.firstNote; i < cluster.firstNote + cluster.noteCount; ++i) {
            if (!m_notes[i].event)
                continue;
            CTrackMeasureSlice* slice =
                m_track->MakeSlice(undo, cluster.location, SoundingNotes::LeaveAlone);
            CLocation end;
            end.slice.SetUnset();
            (new CEngraveNote(undo, slice, end, m_notes[i].event, 0))->SplitAtSlices(undo);
        }
    }
}

// One place has one note of a pitch. Of several strokes, as in a flam, the one nearest to the place
// is written, as long as the longest; the others are only played, and it owns them.
void CNoteClusterArray::ChooseWrittenStrokes(CUndoManager* undo)
{
    struct Stroke
    {
        Note* note = nullptr;
        CLocation location;
        int distance = 0;
    };
    std::array<Stroke, 128> latest;
    for (const CNoteCluster& cluster : m_clusters) {
        const int place = m_conductor.LocationToTicks(cluster.location);
        for (int i = cluster.firstNote; i < cluster.firstNote + cluster.noteCount; ++i) {
            Stroke stroke{ &m_notes[i], cluster.location, std::abs(m_notes[i].tick - place) };
            Stroke& before = latest[static_cast<std::size_t>(m_notes[i].event->GetPitch())];
            if (before.note && before.location == cluster.location) {
                if (stroke.distance >= before.distance)
                    std::swap(stroke, before);
                stroke.note->end = std::max(stroke.note->end, before.note->end);
                stroke.note->release = std::max(stroke.note->release, before.note->release);
                before.note->event->SetOwner(undo, stroke.note->event);
                before.note->event = nullptr;
            }
            before = stroke;
        }
    }
}

// Of the strokes of a written note some may be dropped and others kept. Then the written note stays, and
// is played as one of those that are kept. Returns whether it stays.
static bool DropStrokes(CUndoManager* undo, CEventNoteOn& written,
                        const std::unordered_set<const CEvent*>& dropped)
{
    CEventNoteOn* kept = nullptr;
    for (CEventNoteOn* stroke : written.GetUnwrittenNotes()) {
        if (dropped.contains(stroke))
            stroke->Delete(undo);
        else
            kept = stroke;
    }
    if (!dropped.contains(&written))
        return true;
    if (!kept) {
        written.Delete(undo);
        return false;
    }
    written.SetStartTime(undo, kept->GetTick(), true);
    written.SetNoteOffTime(undo, kept->GetEndTime());
    written.SetVelocity(undo, kept->GetVelocity());
    kept->Delete(undo);
    return true;
}

void CNoteClusterArray::DropNotes(CUndoManager* undo,
                                  const std::unordered_set<const CEvent*>& dropped)
{
    std::erase_if(m_ornaments, [&](const CPlayedOrnament& ornament) {
        return dropped.contains(ornament.first) || dropped.contains(ornament.last);
    });
    for (Note& note : m_notes)
        if (note.event && !DropStrokes(undo, *note.event, dropped))
            note.event = nullptr;
    std::vector<CNoteCluster> clusters;
    for (CNoteCluster& cluster : m_clusters) {
        const std::span<Note> notes = GetNotes(cluster);
        const auto end = std::stable_partition(notes.begin(), notes.end(),
                                               [](const Note& note) { return note.event; });
        cluster.noteCount = static_cast<int>(end - notes.begin());
        // Grace notes still lead to their place.
        if (cluster.noteCount || (!clusters.empty() && clusters.back().grace))
            clusters.push_back(cluster);
    }
    m_clusters = std::move(clusters);
}

}

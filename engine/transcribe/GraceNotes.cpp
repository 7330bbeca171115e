#include "engine/engrave/NoteValues.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/Track.h"
#include "engine/transcribe/NoteCluster.h"

#include <algorithm>

// Grace notes take a little time from the note before them, or from their main note, which then comes
// late. On paper the main note stands on its beat and they before it.

namespace NE {

namespace {

constexpr int ThirtySecond = 60;
constexpr int Eighth = 240;
constexpr int Rounding = 1;
constexpr int FinestGrid = 15;
constexpr int LongestQuickNote = 25;
constexpr int atEnd = 4 * 480;
constexpr int MostGraceNotes = 4; // but for cadenzas
constexpr int ShortestWritten = 8;

// Their main note lasts much longer than they do.
bool IsMuchLonger(int length, int grace) { return grace * 33 <= length * 12; }

}

// Marks clusters that are only grace notes, and moves their main notes onto the beat.
void CNoteClusterArray::SeparateGraceNotes()
{
    const auto gapAfter = [&](std::size_t i) {
        return i + 1 < m_clusters.size() ? m_clusters[i + 1].time - m_clusters[i].time : atEnd;
    };
    const auto isShort = [&](const Note& note, int until) {
        return !note.inOrnament && note.release <= until + 2 * Rounding;
    };
    std::vector<CNoteCluster> clusters;
    std::vector<int> sounding; // until when
    int released = 0;          // the last key before
    for (std::size_t first = 0; first < m_clusters.size();) {
        const CNoteCluster& start = m_clusters[first];
        if (first > 0) {
            const auto before = m_notes.begin() + m_clusters[first - 1].firstNote;
            for (auto note = before; note != before + m_clusters[first - 1].noteCount; ++note)
                sounding.push_back(note->release);
        }
        std::erase_if(sounding, [&](int end) {
            const bool ended = end <= start.time + 2 * Rounding;
            if (ended)
                released = std::max(released, end);
            return ended;
        });
        // Of the first cluster some notes may last; all others are grace notes as a whole.
        const auto begin = m_notes.begin() + start.firstNote;
        const auto end = begin + start.noteCount;
        const auto lasting = std::stable_partition(begin, end, [&](const Note& note) {
            return isShort(note, start.time + gapAfter(first));
        });
        std::size_t main = first;
        const auto isSmall = [&](const CNoteCluster& cluster) {
            const CEventNoteOn& note = *m_notes[cluster.firstNote].event;
            return note.GetEndTime() - note.GetTick() <= ShortestWritten;
        };
        while (gapAfter(main) <= LongestQuickNote && lasting == end && isSmall(m_clusters[main]))
            ++main;
        const bool cadenza = main - first > MostGraceNotes;
        if (!cadenza)
            main = first;
        while (!cadenza && main - first < MostGraceNotes &&
               gapAfter(main) <= ThirtySecond + Rounding) {
            const auto notes = m_notes.begin() + m_clusters[main].firstNote;
            if (main > first &&
                !std::all_of(notes, notes + m_clusters[main].noteCount, [&](const Note& note) {
                    return isShort(note, m_clusters[main + 1].time);
                }))
                break;
            ++main;
        }
        const int span = main < m_clusters.size() ? m_clusters[main].time - start.time : 0;
        const int inMeasure = m_conductor.TicksToLocation(start.time + Rounding).slice.ToUnits();
        const bool onBeat = inMeasure % Eighth <= 2 * Rounding;
        // A 32nd note on its place may be one. After a silence, or over a held chord, it leads on. Chords
        // after a short silence are dotted ones that were let go early.
        const int silence =
            start.noteCount == 1 ? ThirtySecond - 2 * Rounding : ThirtySecond + 2 * Rounding;
        const bool leadsOn = sounding.empty() || first == 0
                                 ? released <= start.time - silence
                                 : released <= m_clusters[first - 1].time + 2 * Rounding;
        const int since = clusters.empty() ? atEnd : start.time - clusters.back().time;
        const bool quick = gapAfter(first) <= LongestQuickNote; // nobody writes them out
        const bool before = !onBeat && lasting == end &&
                            (start.time % ThirtySecond > Rounding || quick || leadsOn) &&
                            (quick ? since > span : IsMuchLonger(since, span));
        // Several notes on the places of written ones are no grace notes, nor are the last of a run.
        const bool runsOn =
            since <= span + Rounding && main < m_clusters.size() &&
            isShort(m_notes[m_clusters[main].firstNote], m_clusters[main].time + span + Rounding);
        const bool late = onBeat && start.time > 0 && !runsOn &&
                          (main == first + 1 || span < static_cast<int>(main - first) * 55);
        const bool separable = lasting == end || main == first + 1;
        if (!cadenza && (main == first || lasting == begin || !separable ||
                         !IsMuchLonger(gapAfter(main), span) || !(before || late))) {
            clusters.push_back(start);
            ++first;
            continue;
        }
        CNoteCluster grace = start;
        grace.grace = true;
        grace.noteCount = static_cast<int>(lasting - begin);
        CNoteCluster target = m_clusters[main];
        if (late)
            target.time = start.time;
        clusters.push_back(grace);
        if (lasting != end) { // the others are struck on the beat, as the main note should be
            target.firstNote = grace.firstNote + grace.noteCount;
            target.noteCount += start.noteCount - grace.noteCount;
        }
        for (std::size_t i = first + 1; i < main; ++i) {
            clusters.push_back(m_clusters[i]);
            clusters.back().grace = true;
        }
        clusters.push_back(target);
        first = main + 1;
    }
    m_clusters = std::move(clusters);
}

static int GetRestOfTuplet(const CNoteCluster& cluster)
{
    return cluster.tupletSpan -
           cluster.tupletPosition * GetTupletNormalCount(cluster.tupletKind) / cluster.tupletKind;
}

void CNoteClusterArray::PlaceGraceNotes()
{
    for (std::size_t main = m_clusters.size(); main-- > 0;) {
        std::size_t before = main;
        while (before > 0 && m_clusters[before - 1].grace)
            --before;
        const auto count = static_cast<int>(main - before);
        int tick = count ? m_conductor.LocationToTicks(m_clusters[main].location) : 0;
        int step = ThirtySecond / 2;
        // In a tuplet they stand on its finer places: of that one which reaches up to the main note.
        const auto useTuplet = [&](const CNoteCluster& cluster) {
            if (cluster.tupletKind)
                step = cluster.tupletSpan / cluster.tupletKind / 4;
        };
        if (count && m_clusters[main].tupletPosition > 0)
            useTuplet(m_clusters[main]);
        if (count && before > 0) {
            // A cadenza has what the last note leaves.
            const CNoteCluster& last = m_clusters[before - 1];
            const int lastTick = m_conductor.LocationToTicks(last.location);
            const int room = tick - lastTick - ThirtySecond;
            if (last.tupletKind && lastTick + GetRestOfTuplet(last) >= tick)
                useTuplet(last);
            if (count > MostGraceNotes)
                step = std::min(std::max(room / count / FinestGrid, 1) * FinestGrid, step);
        }
        for (; main > before; --main) {
            tick = std::max(tick - step, 0);
            if (main - 1 == before && count > MostGraceNotes)
                tick -= tick % FinestGrid; // there the note before them ends
            m_clusters[main - 1].location = m_conductor.TicksToLocation(tick);
        }
    }
}

void CNoteClusterArray::CreateGraceNotes(CUndoManager* undo)
{
    for (std::size_t first = 0; first < m_clusters.size(); ++first) {
        if (!m_clusters[first].grace)
            continue;
        std::size_t main = first;
        while (m_clusters[main].grace)
            ++main;
        CreateGraceNoteGroup(*m_track, undo, m_clusters[first].location, m_clusters[main].location,
                             false, CEngraveGraceNoteGroup::AutomaticStem, true);
        first = main;
    }
}

}

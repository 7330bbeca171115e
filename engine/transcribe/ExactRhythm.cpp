#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/transcribe/NoteCluster.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>

// What a program or a quantised recording plays stands exactly on the places of the written notes,
// whatever the tempo. It is read off them: nothing is tidied up.

namespace NE {

namespace {

constexpr int Quarter = 480;
constexpr int Eighth = 240;
constexpr int Sixteenth = 120;
constexpr int ThirtySecond = 60;
constexpr int FinestGrid = 15;

// Files with another division than ours are rounded.
constexpr int Rounding = 1;

// A key may be let go so much after the next one is struck: up to half the time between the two.
constexpr int ShortestSlip = Quarter / 12, LongestSlip = Quarter / 6;

// Attacks that stand so close together are one chord.
constexpr int ClosestAttacks = 20;

bool IsOn(int tick, int grid, int tolerance = Rounding)
{
    return (tick + tolerance) % grid <= 2 * tolerance;
}

// Four or eight in the time of a dotted beat.
bool IsOfFourInThree(const std::vector<int>& attacks, std::size_t i, const CMeterDef& meter)
{
    constexpr int step = 3 * Eighth / 8;
    const auto follows = [&](std::size_t a) { return attacks[a + 1] - attacks[a] == step; };
    return meter.denominator == 8 && IsOn(attacks[i], step) &&
           ((i > 0 && follows(i - 1)) || (i + 1 < attacks.size() && follows(i)));
}

int RoundTo(int tick, int grid) { return (tick + grid / 2) / grid * grid; }
int RoundUpTo(int tick, int grid) { return (tick + grid - 1) / grid * grid; }

bool IsOnWrittenPlace(int tick)
{
    return IsOn(tick, ThirtySecond) || IsOn(tick, Quarter / 12) || IsOn(tick, Quarter / 10);
}

using Ticks = std::vector<int>;

struct Tuplet
{
    int kind = 0; // 0: none
    int start = 0, length = 0;
    int grid = length / std::max(kind, 1) / 4; // its attacks stand on multiples

    bool Holds(int position) const { return position >= start && position < start + length; }
};

// Finds the tuplets of one measure in its attacks, which are counted from its start.
class CTupletFinder
{
public:
    CTupletFinder(const Ticks& attacks, const CMeterDef& meter) : m_attacks(attacks)
    {
        const int measure = meter.GetMeasureLength();
        const int beat = meter.denominator > 4 ? Eighth : Quarter;
        for (int start = 0; start < measure;) {
            int length = measure % Quarter == 0 ? 4 * beat : beat;
            while (length > beat &&
                   (start % length || start + length > measure || !IsOneLongTuplet(start, length)))
                length /= 2;
            Find(start, std::min(length, measure - start));
            start += length;
        }
    }

    const std::vector<Tuplet>& GetTuplets() const { return m_tuplets; }

private:
    template <class Function>
    bool All(int start, int length, Function function) const
    {
        const auto first = std::lower_bound(m_attacks.begin(), m_attacks.end(), start - Rounding);
        const auto end = std::lower_bound(first, m_attacks.end(), start + length - Rounding);
        return std::all_of(first, end, [&](int attack) { return function(attack - start); });
    }
    bool AllOn(int start, int length, int parts, int tolerance = Rounding) const
    {
        constexpr int finest = 20;
        return length % parts == 0 && length / parts >= finest &&
               All(start, length, [&](int at) { return IsOn(at, length / parts, tolerance); });
    }
    int CountAttacks(int start, int length) const
    {
        return static_cast<int>(std::count_if(m_attacks.begin(), m_attacks.end(), [&](int attack) {
            return attack >= start - Rounding && attack < start + length - Rounding;
        }));
    }
    bool HasAttackAt(int tick) const
    {
        const auto found = std::lower_bound(m_attacks.begin(), m_attacks.end(), tick - Rounding);
        return found != m_attacks.end() && *found <= tick + Rounding;
    }

    // Three notes in the time of two beats or more: none of the beats is struck. Two equal beats that
    // begin with a rest look alike, but for the notes between.
    bool IsOneLongTuplet(int start, int length) const
    {
        const int sixth = length / 6;
        return HasAttackAt(start + 2 * sixth) && HasAttackAt(start + 4 * sixth) &&
               !HasAttackAt(start + 3 * sixth) && AllOn(start, length, 6) &&
               !(HasAttackAt(start + sixth) && HasAttackAt(start + 5 * sixth));
    }

    bool IsPlain(int start, int length) const
    {
        return All(start, length, [](int at) { return IsOn(at, FinestGrid); });
    }

    void Find(int start, int length)
    {
        if (IsPlain(start, length))
            return;
        const bool divides = length >= Sixteenth;
        if (AllOn(start, length, 3))
            m_tuplets.push_back({ 3, start, length });
        else if (AllOn(start, length, 5))
            m_tuplets.push_back({ 5, start, length });
        else if (divides && HasAttackAt(start + length / 2) &&
                 (!AllOn(start, length, 6) || IsPlain(start, length / 2) ||
                  IsPlain(start + length / 2, length / 2)))
            Halve(start, length);
        else if (length > Eighth && HasAttackAt(start + length * 3 / 4) &&
                 IsPlain(start, length * 3 / 4))
            Halve(start, length); // quick notes after a dotted one
        else if (AllOn(start, length, 6) || AllOn(start, length, 12))
            m_tuplets.push_back({ 3, start, length });
        else if (CountAttacks(start, length) > 1 && AllOn(start, length, 10))
            m_tuplets.push_back({ 5, start, length });
        else if (AllOn(start, length, 3, length / 60))
            m_tuplets.push_back({ 3, start, length });
        else if (divides && length > Eighth)
            Halve(start, length);
        else if (const int count = CountAttacks(start, length); count == 3 || count == 5)
            // What can't be written as it is, as seven in a beat, is dealt out evenly.
            m_tuplets.push_back({ count, start, length, length / count });
    }
    void Halve(int start, int length)
    {
        Find(start, length / 2);
        Find(start + length / 2, length - length / 2);
    }

    const Ticks& m_attacks;
    std::vector<Tuplet> m_tuplets;
};

}

bool CNoteClusterArray::IsPlayedExactly() const
{
    constexpr int EnoughPercent = 75;
    const auto exact = std::count_if(m_notes.begin(), m_notes.end(), [](const Note& note) {
        return IsOnWrittenPlace(note.event->GetTick());
    });
    return exact * 100 >= EnoughPercent * static_cast<std::ptrdiff_t>(m_notes.size());
}

// How strong the place is on which a note is struck: 3 for eighths and beats, 0 between written places.
int CNoteClusterArray::GetPlaceStrength(int tick) const
{
    const CLocation location = m_conductor.TicksToLocation(tick + Rounding);
    const int position = location.slice.ToUnits() - Rounding;
    const CMeterDef& meter = m_conductor.GetMeter(location.measure);
    const int group = std::max(meter.GetGroupLengthOrQuarter(), 1);
    return IsOn(position, Eighth) || IsOn(position, group) ? 3
           : IsOn(position, Sixteenth)                     ? 2
                                                           : IsOnWrittenPlace(position);
}

// Notes that are struck one after the other, between written places, and let go together are a chord.
// It stands where they begin or where all are there, whichever is stronger.
void CNoteClusterArray::GatherNotesLetGoTogether()
{
    constexpr int WidestStep = 90;
    constexpr int MostNotes = 64; // to look at
    std::vector<Note*> chord;
    for (auto first = m_notes.begin(); first != m_notes.end(); ++first) {
        const int release = first->event->GetEndTime();
        chord = { &*first };
        const auto last = first + std::min<std::ptrdiff_t>(MostNotes, m_notes.end() - first);
        for (auto note = first + 1; note != last && note->tick - chord.back()->tick <= WidestStep;
             ++note)
            if (std::abs(note->event->GetEndTime() - release) <= Rounding &&
                note->tick + ThirtySecond <= release)
                chord.push_back(&*note);
        const int start = first->tick, end = chord.back()->tick;
        if (start == end || std::all_of(chord.begin(), chord.end(), [&](const Note* note) {
                return GetPlaceStrength(note->tick) > 0;
            }))
            continue;
        const int atStart = GetPlaceStrength(start), atEnd = GetPlaceStrength(end);
        // Nobody begins to roll a chord a 32nd note before the beat but to be there on it.
        const int beat = start + ThirtySecond;
        const bool leadsToBeat = atStart < 2 && atEnd < 2 && end < beat &&
                                 GetPlaceStrength(beat) == 3 && release > beat + Sixteenth &&
                                 std::none_of(first, last, [&](const Note& note) {
                                     return note.tick > end && note.tick <= beat;
                                 });
        if (leadsToBeat)
            for (Note* note : chord)
                note->tick = beat;
        else if (atStart || atEnd)
            for (Note* note : chord)
                note->tick = atStart >= atEnd ? start : end;
    }
}

// Nobody writes a very short note that is tied into the beat: what is struck just before a chord and
// held with it belongs to it.
void CNoteClusterArray::GatherRolledChords()
{
    constexpr int Widest = 90;
    int beat = -1; // struck, as seen from the end
    for (auto note = m_notes.rbegin(); note != m_notes.rend(); ++note) {
        const int strength = GetPlaceStrength(note->tick);
        if (strength == 3)
            beat = note->tick;
        else if (strength < 2 && beat >= 0 && beat - note->tick <= Widest &&
                 note->event->GetEndTime() >= beat + Sixteenth)
            note->tick = beat;
    }
}

// Small notes are played in no time by programs that do not know what to do with them: one after the
// other, a few ticks each.
bool CNoteClusterArray::IsSmallNote(int index) const
{
    constexpr int Longest = 8;
    const auto getLength = [](const CEventNoteOn& n) { return n.GetEndTime() - n.GetTick(); };
    const CEventNoteOn& note = *m_notes[index].event;
    if (m_track->IsPercussion() || getLength(note) > Longest ||
        m_notes[index].tick != note.GetTick())
        return false;
    const CEventNoteOn* before = index > 0 ? m_notes[index - 1].event : nullptr;
    return !before ||
           (before->GetTick() < note.GetTick() &&
            (before->GetEndTime() <= note.GetTick() || getLength(*before) > ThirtySecond));
}

// Gathers the notes in clusters and gives each its place.
void CNoteClusterArray::ReadExactRhythm(const CRhythmStyleOptions& options)
{
    m_exact = true;
    const auto sort = [&] {
        std::stable_sort(m_notes.begin(), m_notes.end(),
                         [](const Note& a, const Note& b) { return a.tick < b.tick; });
    };
    sort();
    GatherNotesLetGoTogether();
    sort();
    GatherRolledChords();
    sort();
    if (options.trills) {
        OrderTangledTrills();
        sort();
    }
    for (int i = 0; i < static_cast<int>(m_notes.size()); ++i) {
        const Note& note = m_notes[i];
        const bool together =
            !m_clusters.empty() && note.tick - m_clusters.back().time < ClosestAttacks &&
            !(IsOn(note.tick, FinestGrid) && note.tick > m_clusters.back().time &&
              (note.writtenEnd || note.event->GetEndTime() - note.tick <= ThirtySecond)) &&
            !(IsSmallNote(i - 1) && (IsSmallNote(i) || (i > 1 && IsSmallNote(i - 2))));
        if (!together) {
            CNoteCluster cluster;
            cluster.time = note.tick;
            cluster.attack = note.start;
            cluster.firstNote = i;
            m_clusters.push_back(cluster);
        }
        ++m_clusters.back().noteCount;
    }

    if (options.trills)
        FindOrnaments();
    if (options.graceNotes)
        SeparateGraceNotes();

    std::vector<CNoteCluster*> written;
    int measure = -1;
    for (CNoteCluster& cluster : m_clusters) {
        const int next = m_conductor.TicksToLocation(cluster.time + Rounding).measure;
        if (cluster.grace)
            continue;
        if (next != measure && !written.empty()) {
            PlaceExactly(written, measure);
            written.clear();
        }
        measure = next;
        written.push_back(&cluster);
    }
    if (!written.empty())
        PlaceExactly(written, measure);
    PlaceGraceNotes();
}

// Clusters of one measure.
void CNoteClusterArray::PlaceExactly(const std::vector<CNoteCluster*>& clusters, int measure)
{
    const CConductorMeasure* conductorMeasure =
        m_conductor.GetConductorMeasure(measure, nullptr, true);
    const CMeterDef& meter = conductorMeasure->GetMeter();
    Ticks attacks;
    for (const CNoteCluster* cluster : clusters)
        attacks.push_back(std::max(cluster->time - conductorMeasure->GetStartTick(), 0));
    const CTupletFinder finder(attacks, meter);
    int previous = -1;
    for (std::size_t i = 0; i < attacks.size(); ++i) {
        const int attack = attacks[i];
        CNoteCluster& cluster = *clusters[i];
        const auto& tuplets = finder.GetTuplets();
        const auto tuplet = std::find_if(tuplets.begin(), tuplets.end(), [&](const Tuplet& t) {
            return t.Holds(attack + Rounding);
        });
        if (tuplet != tuplets.end()) {
            const int offset = RoundTo(attack - tuplet->start, tuplet->grid);
            if (offset < tuplet->length) {
                const int normal = tuplet->kind == 3 ? 2 : 4;
                cluster.SetNotatedLocation(measure, tuplet->start + offset, meter, tuplet->kind,
                                           tuplet->kind * offset / normal, tuplet->length);
                previous = tuplet->start + offset;
                continue;
            }
        }
        // Ornaments may be played between the places: each attack gets the nearest that is free. What
        // is struck at the very end of a tuplet belongs to the beat after it.
        int position = attack;
        if (tuplet != tuplets.end()) {
            previous = tuplet->start + tuplet->length;
            cluster.SetNotatedLocation(measure, previous, meter);
            continue;
        }
        const int next = i + 1 < attacks.size() ? attacks[i + 1] : meter.GetMeasureLength();
        const bool even = IsOfFourInThree(attacks, i, meter);
        for (const int grid : { ThirtySecond, ThirtySecond / 2, FinestGrid }) {
            position = RoundTo(attack, grid);
            if (position > previous && !(even && grid == ThirtySecond) &&
                (IsOn(attack, grid) || position < RoundTo(next, grid)))
                break;
        }
        position = std::max(position, previous);
        cluster.SetNotatedLocation(measure, position, meter);
        previous = position;
    }
}

namespace {

// Where a note ends on paper. Everything is counted from the place that its values are measured from:
// the start of the measure, or of a tuplet whose members are eighths.
struct Sound
{
    int start, release;
    int next;   // the next attack, or the measure's end
    bool exact; // let go on a written place
    int eighth;
    int beat; // whose end short notes do not pass

    int GetLength() const { return release - start; }
};

// A short note with silence after it is struck briefly, and written with the value that fills its
// place. Exact playing halves it, players let go earlier.
std::optional<int> FillBriefNote(const Sound& sound)
{
    const int length = std::max(sound.GetLength(), FinestGrid) + Rounding;
    for (int value = sound.eighth; value > length; value /= 2)
        if (sound.start % value == 0 && sound.start % sound.beat + value <= sound.beat &&
            value <= (sound.exact ? 2 : 4) * length && sound.start + value <= sound.next)
            return sound.start + value;
    return {};
}

bool IsPlainValue(int length)
{
    for (int value = Eighth; value <= 8 * Quarter; value *= 2)
        if (std::abs(length - value) <= Rounding ||
            (value >= Quarter && std::abs(length - value * 3 / 2) <= Rounding))
            return true;
    return false;
}

int ChooseEnd(const Sound& sound)
{
    if (sound.start >= 0 && sound.GetLength() < sound.eighth - Rounding)
        if (const auto filled = FillBriefNote(sound))
            return *filled;
    if (sound.eighth != Eighth) // in a tuplet
        return RoundUpTo(sound.release - Rounding, sound.exact ? sound.eighth / 2 : sound.eighth);
    const int length = sound.GetLength();
    const bool dottedEighth = std::abs(length - Eighth * 3 / 2) <= Rounding &&
                              sound.next > sound.start + Quarter + Rounding;
    if (sound.exact && (length < Eighth || IsPlainValue(length) || dottedEighth))
        return RoundTo(sound.release,
                       IsOn(sound.release, ThirtySecond) ? ThirtySecond : FinestGrid);

    // Nobody writes a short rest after a dotted or tied note that was only let go a little early.
    for (int value = Eighth; value <= Quarter; value *= 2)
        if (length < value && sound.start + value <= sound.next)
            return sound.start + value;
    return RoundUpTo(sound.release - ThirtySecond, length < Quarter ? Sixteenth : Eighth);
}

}

CLocation CNoteClusterArray::ChooseExactEnd(std::size_t cluster, const Note& note) const
{
    const CNoteCluster& own = m_clusters[cluster];
    if (own.grace) { // up to their main note
        while (m_clusters[cluster].grace)
            ++cluster;
        return m_clusters[cluster].location;
    }
    const auto after = std::upper_bound(
        m_clusters.begin() + static_cast<std::ptrdiff_t>(cluster), m_clusters.end(), own.location,
        [](const CLocation& location, const CNoteCluster& c) { return location < c.location; });
    int release = note.writtenEnd ? note.writtenEnd : note.event->GetEndTime();

    // The next notes are struck as this one is let go. Grace notes belong to those that they lead to.
    auto next = std::lower_bound(after, m_clusters.end(), release - Rounding,
                                 [](const CNoteCluster& c, int t) { return c.time < t; });
    if (next != m_clusters.end() && next->grace && next->time <= release + Rounding) {
        while (next->grace)
            ++next;
        release = next->time;
    }
    while (next != m_clusters.end() && next->grace)
        ++next;
    const int inMeasure =
        m_conductor.TicksToLocation(release + Rounding).slice.ToUnits() - Rounding;
    const bool exact = IsOnWrittenPlace(inMeasure);
    const int length = release - own.time;
    const int tolerance = std::max(
        exact ? std::min(FinestGrid, length / 12) : std::min(ThirtySecond, length / 3), Rounding);
    if (!exact && next != after && !next[-1].grace && release - next[-1].time <= tolerance)
        return next[-1].location;
    if (next != after && !after->grace) {
        // A finger may leave its key a little after the next one is struck, also on a written place. In
        // three against four another note follows there.
        const auto hasOtherKey = [&](const CNoteCluster& c) {
            const auto notes = m_notes.begin() + c.firstNote;
            return std::any_of(notes, notes + c.noteCount, [&](const Note& other) {
                return other.event && other.event->GetPitch() != note.event->GetPitch();
            });
        };
        // No long note of another voice ends between sixteenths.
        const bool slips =
            length > Quarter && IsOn(release, ThirtySecond) && !IsOn(release, Sixteenth);
        const bool leadsOn = !slips && next != m_clusters.end() &&
                             next->time <= release + Rounding && hasOtherKey(*next);
        const int step = after->time - own.time, overlap = release - after->time;
        const int half = (step + Rounding) / 2;
        if (!leadsOn && overlap <= std::clamp(half, ShortestSlip, LongestSlip) + Rounding)
            return after->location;
        // No voice begins between sixteenths to last past the next one.
        if (!own.tupletKind && !IsOn(own.location.slice.ToUnits(), Sixteenth) &&
            step <= ThirtySecond + Rounding && length <= Sixteenth + Rounding)
            return after->location;
        // In a legato run of 32nd notes all slip.
        const auto allSlipOver = [&](const CNoteCluster& c, int time) {
            const auto notes = m_notes.begin() + c.firstNote;
            return time - c.time >= ClosestAttacks &&
                   std::all_of(notes, notes + c.noteCount, [&](const Note& other) {
                       const int late = other.event ? other.event->GetEndTime() - time : 0;
                       return late > Rounding && late <= ThirtySecond + Rounding;
                   });
        };
        const auto follower = std::find_if(after, m_clusters.end(), [&](const CNoteCluster& c) {
            return c.time >= after->time + ClosestAttacks;
        });
        if (step <= ThirtySecond + Rounding && overlap <= ThirtySecond + Rounding &&
            ((follower != m_clusters.end() && allSlipOver(*after, follower->time)) ||
             (cluster > 0 && allSlipOver(m_clusters[cluster - 1], own.time))))
            return after->location;
    }
    // Nobody writes a 64th rest either, but for a note as short.
    const int silence = next == m_clusters.end() ? Quarter : next->time - release;
    const bool dotted = !own.tupletKind && next != m_clusters.end() &&
                        std::abs(next->time - own.time - Sixteenth * 3 / 2) <= Rounding;
    if (silence <= tolerance || (dotted && 2 * silence <= length + Rounding) ||
        (silence <= ThirtySecond / 2 + Rounding && 2 * silence <= length))
        return next->location;

    const int measure = m_conductor.TicksToLocation(release + Rounding).measure;
    if (measure >= m_conductor.GetMeasureCount())
        return CLocation(m_conductor.GetMeasureCount());
    const int measureStart = m_conductor.LocationToTicks(CLocation(measure));
    const CMeterDef& meter = m_conductor.GetConductorMeasure(measure)->GetMeter();
    const CTrackMeasure* written = m_track->FindTrackMeasure(measure);
    const CTrackMeasureZone* zone =
        written ? written->FindZone(CTrackMeasureZone::AnyVoice,
                                    CSlice(std::max(release - measureStart - Rounding, 0)))
                : nullptr;
    const bool inTuplet = zone && zone->IsTuplet();
    const int from = measureStart + (inTuplet ? zone->GetStart().ToUnits() : 0);
    const int barline = measureStart + meter.GetMeasureLength();
    const int group = meter.GetGroupLengthOrQuarter();
    const bool hasBeats = !inTuplet && group > Eighth && meter.GetMeasureLength() % group == 0;
    const Sound sound{ m_conductor.LocationToTicks(own.location) - from,
                       release - from,
                       (next == m_clusters.end() ? barline : std::min(next->time, barline)) - from,
                       exact,
                       inTuplet ? zone->GetTupletDivision() : Eighth,
                       hasBeats ? group : meter.GetMeasureLength() };
    int end = std::min(ChooseEnd(sound), sound.next);
    if (sound.start >= 0)
        end = std::max(end, sound.start + FinestGrid);
    return LimitToSong(CLocation(measure, CSlice(std::max(from + end - measureStart, 0)), meter));
}

}

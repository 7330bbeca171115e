#include "engine/engrave/NoteValues.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/DrumPlaces.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/NoteCluster.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>

namespace NE {

using namespace Places;

namespace {

// Milliseconds. A player lets a key go a little early, or late when the next note follows at once.
constexpr int EarlyRelease = 150;
constexpr int LateRelease = 200;
// A short note may be written longer than it sounds, by just less than an eighth.
constexpr int MostLengthening = Eighth - 1;

// What a note lasts beyond a beat or barline counts only when it is more than about a third.
int Third(int length) { return length * 21 / 64; }

bool IsMetricallyStronger(const CLocation& a, const CLocation& b, CConductor& conductor)
{
    if (a.slice.IsZero() || b.slice.IsZero())
        return a.slice.IsZero() && !b.slice.IsZero();
    return a.slice.CompareMetricStrength(b.slice,
                                         conductor.GetConductorMeasure(a.measure)->GetMeter()) > 0;
}

}

// The notes that sound on at the place that has been reached, by their last pieces: one for each
// pitch, the highest first.
class CNoteClusterArray::CIncompleteNotes
{
public:
    explicit CIncompleteNotes(CTrack& track) : m_track(track) {}

    bool IsEmpty() const { return m_notes.empty(); }
    // Whoever shortens notes hands this on, so that deleted pieces leave the list.
    std::vector<CEngraveNote*>* GetList() { return &m_notes; }

    void Add(CUndoManager* undo, CEngraveNote* note)
    {
        const auto place = std::find_if(m_notes.begin(), m_notes.end(), [&](CEngraveNote* other) {
            return other->GetPitch() <= note->GetPitch();
        });
        if (place == m_notes.end() || (*place)->GetPitch() != note->GetPitch()) {
            m_notes.insert(place, note);
            return;
        }
        CEngraveNote* earlier = *place;
        *place = note;
        if (earlier->GetFirstPieceOfEvent()->GetLocation() < note->GetLocation())
            earlier->SetNotatedEnd(undo, note->GetLocation(), false);
    }

    void DropThoseEndedAt(const CLocation& location)
    {
        std::erase_if(m_notes,
                      [&](CEngraveNote* note) { return note->GetNotatedEnd() <= location; });
    }

    // Ties what sounds on to a new piece there. A new attack of the same pitch ends it instead.
    void ContinueAt(CUndoManager* undo, const CLocation& location)
    {
        DropThoseEndedAt(location);
        if (m_notes.empty())
            return;
        CTrackMeasureSlice* slice = m_track.MakeSlice(undo, location, SoundingNotes::LeaveAlone);
        const std::vector<CEngraveNote*> notes = m_notes;
        for (CEngraveNote* note : notes) {
            if (note->GetLocation() == location)
                continue;
            CEngraveNote* there = slice->FindNote(note->GetPitch(), AnyVoice);
            CEngraveNote* next = there;
            if (!there) {
                next = note->ContinueInSlice(undo, slice, note->GetVoice());
            } else if (there->GetEventNoteOn() != note->GetEventNoteOn()) {
                note->SetNotatedEnd(undo, location, false, &m_notes);
                std::erase(m_notes, note);
                continue;
            }
            std::replace(m_notes.begin(), m_notes.end(), note, next);
        }
    }

private:
    CTrack& m_track;
    std::vector<CEngraveNote*> m_notes;
};

// Makes a tuplet of each group that the rhythm found. One of which only notes on plain places are left
// was the other hand's.
void CNoteClusterArray::CreateTupletZones(CUndoManager* undo)
{
    CLocation lastEnd;
    for (const CNoteCluster& cluster : m_clusters) {
        if (!cluster.tupletKind || cluster.location < lastEnd ||
            cluster.location.slice.ToUnits() % FinestGrid == 0)
            continue;
        const CMeterDef& meter =
            m_conductor.GetConductorMeasure(cluster.location.measure)->GetMeter();
        CLocation start = cluster.location;
        start.SubtractUnits(cluster.tupletPosition * GetTupletNormalCount(cluster.tupletKind) /
                                cluster.tupletKind,
                            meter);
        const CSlice end = start.slice.AddUnits(cluster.tupletSpan);
        CTrackMeasure* measure = m_track->GetTrackMeasure(start.measure, undo, true);
        measure->SetZoneTuplet(undo, SingleVoice, cluster.tupletKind, start.slice, end, false,
                               false);
        lastEnd = CLocation(start.measure, end, meter);
    }
}

// A key that got stuck, or many that are held through a long piece, would fill it with ties: each note
// is written once a measure. Real music stays far below what a song has room for.
int CNoteClusterArray::FindMostMeasures() const
{
    constexpr std::int64_t PiecesOfSong = 100000, PiecesOfNote = 16;
    std::vector<int> lengths;
    for (const Note& note : m_notes)
        if (note.event)
            lengths.push_back(m_conductor.TicksToLocation(note.event->GetEndTime()).measure -
                              m_conductor.TicksToLocation(note.event->GetTick()).measure);
    std::sort(lengths.begin(), lengths.end());
    const auto count = static_cast<std::int64_t>(lengths.size());
    std::int64_t room = PiecesOfSong / std::max<std::int64_t>(m_track->GetTrackList()->Size(), 1) +
                        PiecesOfNote * count;
    for (std::int64_t i = 0; i < count; room -= lengths[i++])
        if (lengths[i] * (count - i) > room)
            return static_cast<int>(room / (count - i));
    return m_conductor.GetMeasureCount();
}

void CNoteClusterArray::AssignNotatedDurations(CUndoManager* undo)
{
    m_mostMeasures = FindMostMeasures();
    CIncompleteNotes sounding(*m_track);
    std::size_t cursor = 0;
    const int measures = m_conductor.GetMeasureCount();
    for (int i = 0; i < measures && (cursor < m_clusters.size() || !sounding.IsEmpty()); ++i) {
        AssignMeasureDurations(undo, i, cursor, sounding);
        sounding.DropThoseEndedAt(CLocation(i + 1));
    }
}

namespace {

// The slice begins a note rather than only continuing some.
bool HasAttack(const CTrackMeasureSlice& slice) { return slice.HasNoteInVoice(AnyVoice, true); }

bool AnyEarlierNoteEndsBefore(const CEngraveNote& tail)
{
    for (const CEngraveNote* piece = tail.GetPreviousPiece(); piece;
         piece = piece->GetPreviousPiece()) {
        for (const CEngraveNote* note = piece->GetSlice()->GetFirstNote(); note;
             note = note->GetNextInSlice()) {
            if (note->IsAttack() && note->HasNotatedEnd() &&
                note->GetNotatedEnd() < tail.GetNotatedEnd())
                return true;
        }
    }
    return false;
}

std::vector<CEngraveNote*> NotesOf(const CTrackMeasureSlice& slice)
{
    std::vector<CEngraveNote*> notes;
    for (CEngraveNote* note = slice.GetFirstNote(); note; note = note->GetNextInSlice())
        notes.push_back(note);
    return notes;
}

// A note held a little into the next attacks is written only up to them: no tie to a short tail.
void RemoveShortTiedTails(CUndoManager* undo, const CTrackMeasure& measure,
                          std::vector<CEngraveNote*>* sounding)
{
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        if (!HasAttack(*slice))
            continue;
        const CLocation here = slice->GetLocation();
        CLocation latest = here;
        latest.AddUnits(Quarter, measure.GetMeter());
        // All are chosen before the first is cut: a chord keeps together.
        std::vector<CEngraveNote*> tails = NotesOf(*slice);
        std::erase_if(tails, [&](const CEngraveNote* note) {
            return note->IsAttack() || note->GetNextPiece() || !note->HasNotatedEnd() ||
                   note->GetNotatedEnd() > latest || AnyEarlierNoteEndsBefore(*note);
        });
        for (CEngraveNote* tail : tails)
            tail->GetPreviousPiece()->SetNotatedEnd(undo, here, false, sounding);
    }
}

bool HasAttackBetween(const CTrackMeasure& measure, const CSlice& from, const CSlice& to)
{
    for (auto* slice = measure.FindFirstSliceAtOrAfter(from); slice && slice->GetPosition() < to;
         slice = slice->GetNext()) {
        if (HasAttack(*slice))
            return true;
    }
    return false;
}

// Returns where the member of a tuplet ends that lasts there; outside of tuplets the position itself.
int FindEndOfTupletMember(const CTrackMeasure& measure, int position)
{
    const CTrackMeasureZone* zone = measure.FindZone(AnyVoice, CSlice(position));
    if (!zone || !zone->IsTuplet())
        return position;
    const int start = zone->GetStart().ToUnits();
    const int length = zone->GetEnd().ToUnits() - start;
    const int kind = zone->GetTupletKind();
    const int members = ((position - start) * kind + length - 1) / length;
    return start + members * length / kind;
}

// Notes struck together and let go at about the same time are one chord of one length.
void AlignChordEnds(CUndoManager* undo, const CTrackMeasure& measure,
                    std::vector<CEngraveNote*>* sounding)
{
    const int index = measure.GetMeasureIndex();
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        CLocation earliest(index + 1);
        CLocation latest = slice->GetLocation();
        const std::vector<CEngraveNote*> notes = NotesOf(*slice);
        for (CEngraveNote* note : notes) {
            if (note->HasNotatedEnd()) {
                latest = std::max(latest, note->GetNotatedEnd());
                earliest = std::min(earliest, note->GetNotatedEnd());
            }
        }
        if (latest.measure != index || earliest.measure != index || latest == earliest ||
            HasAttackBetween(measure, earliest.slice, latest.slice))
            continue;
        const int a = earliest.slice.ToUnits();
        const int b = latest.slice.ToUnits();
        const CMeterDef& meter = measure.GetMeter();
        const bool apart = b - a > Quarter;
        const int strongest = meter.GetStrongestPositionBetween(apart ? (a + b) / 2 : a, b);
        const CLocation common(index, std::min(FindEndOfTupletMember(measure, strongest), b));
        for (CEngraveNote* note : notes) {
            if (note->HasNotatedEnd())
                note->SetNotatedEnd(undo,
                                    apart && note->GetNotatedEnd() <= earliest ? earliest : common,
                                    false, sounding);
        }
    }
}

}

void CNoteClusterArray::AssignMeasureDurations(CUndoManager* undo, int measure, std::size_t& cursor,
                                               CIncompleteNotes& sounding)
{
    while (cursor < m_clusters.size() && m_clusters[cursor].location.measure <= measure) {
        if (!m_clusters[cursor].location.slice.IsZero())
            sounding.ContinueAt(undo, m_clusters[cursor].location);
        cursor = AssignClusterEnds(undo, cursor, sounding);
    }
    if (const CTrackMeasure* written = m_track->FindTrackMeasure(measure); written && !m_exact) {
        RemoveShortTiedTails(undo, *written, sounding.GetList());
        AlignChordEnds(undo, *written, sounding.GetList());
    }
    if (measure + 1 < m_conductor.GetMeasureCount())
        sounding.ContinueAt(undo, CLocation(measure + 1));
}

// Ends the notes of the cluster and of those at the same place; returns the next one.
std::size_t CNoteClusterArray::AssignClusterEnds(CUndoManager* undo, std::size_t cluster,
                                                 CIncompleteNotes& sounding)
{
    const CLocation location = m_clusters[cluster].location;
    for (; cluster < m_clusters.size() && m_clusters[cluster].location == location; ++cluster) {
        const CNoteCluster& c = m_clusters[cluster];
        for (int i = c.firstNote; i < c.firstNote + c.noteCount; ++i) {
            if (!m_notes[i].event)
                continue;
            CEngraveNote* note = m_notes[i].event->GetEngraveNote();
            ENGINE_ASSERT(note, "Duration");
            const bool exact = m_exact || c.grace || m_notes[i].inOrnament;
            const CLocation end = m_track->IsPercussion() ? ChooseDrumEnd(cluster, m_notes[i])
                                  : exact                 ? ChooseExactEnd(cluster, m_notes[i])
                                                          : ChooseNotatedEnd(cluster, m_notes[i]);
            const CLocation latest(location.measure + 1 + m_mostMeasures);
            note->SetNotatedEnd(undo, std::min(end, latest), false);
            sounding.Add(undo, note);
        }
    }
    return cluster;
}

// However long a drum sounds, it is written up to the next stroke, or to the next beat. Hands and feet
// have lengths of their own where they stand apart.
CLocation CNoteClusterArray::ChooseDrumEnd(std::size_t cluster, const Note& note) const
{
    const CLocation start = m_clusters[cluster].location;
    const CMeterDef& meter = m_conductor.GetConductorMeasure(start.measure)->GetMeter();
    const int beat = std::max(meter.GetGroupLengthOrQuarter(), 1);
    CLocation end(start.measure, CSlice((start.slice.ToUnits() / beat + 1) * beat), meter);
    const bool apart = HasDrumPlaces(*m_track);
    const bool foot = GetDrumPlace(note.event->GetPitch()).foot;
    for (std::size_t i = cluster + 1; i < m_clusters.size() && m_clusters[i].location < end; ++i) {
        const auto notes = m_notes.begin() + m_clusters[i].firstNote;
        if (m_clusters[i].location > start &&
            std::any_of(notes, notes + m_clusters[i].noteCount, [&](const Note& other) {
                return other.event &&
                       (!apart || GetDrumPlace(other.event->GetPitch()).foot == foot);
            }))
            end = m_clusters[i].location;
    }
    return LimitToSong(end);
}

CLocation CNoteClusterArray::LimitToSong(const CLocation& location) const
{
    return std::min(location, CLocation(m_conductor.GetMeasureCount()));
}

// Where the next notes are struck as this one is let go, it ends there. Otherwise it ends at the
// strongest place of the meter about its release.
CLocation CNoteClusterArray::ChooseNotatedEnd(std::size_t cluster, const Note& note) const
{
    const int duration = std::max(note.end - note.start, 0);
    const int shortened = std::max(duration - EarlyRelease, 1);
    const int tolerance = std::min(LateRelease, duration * 2);
    CLocation end;
    if (FindReleaseAttack(cluster, note, note.start + shortened, note.start + duration + tolerance,
                          end))
        return end;

    const Tempo tempo = GetLocalTempo(cluster);
    const auto lengthening =
        static_cast<int>(std::int64_t{ MostLengthening } * tempo.milliseconds / tempo.ticks);
    const int extended = duration + std::max(tolerance, lengthening);
    const CLocation release = WorkTimeToLocation(note.end, cluster);
    CLocation earliest = m_clusters[cluster].location;
    earliest.AddUnits(1, m_conductor.GetConductorMeasure(earliest.measure)->GetMeter());
    return LimitToSong(ChooseEndInWindow(cluster, earliest, release, tempo, shortened, extended));
}

bool CNoteClusterArray::FindReleaseAttack(std::size_t cluster, const Note& note, int from, int to,
                                          CLocation& end) const
{
    const CLocation start = m_clusters[cluster].location;
    bool overlapped = false;
    bool found = false;
    for (std::size_t i = cluster + 1; i < m_clusters.size(); ++i) {
        const CNoteCluster& next = m_clusters[i];
        if (next.location <= start)
            continue;
        if (next.attack < from) {
            overlapped = true;
            continue;
        }
        if (next.attack > to)
            break;
        if (!found) {
            found = true;
            end = next.location;
            // In a plain line the first attack decides; a note that others moved under may last until
            // a later one.
            if (!overlapped)
                to = next.attack + Third(note.end - next.attack);
        } else if (IsMetricallyStronger(next.location, end, m_conductor)) {
            end = next.location;
        }
    }
    return found;
}

CLocation CNoteClusterArray::ChooseEndInWindow(std::size_t cluster, const CLocation& earliest,
                                               const CLocation& release, const Tempo& tempo,
                                               int shortened, int extended) const
{
    const auto toTicks = [&](int milliseconds) {
        return static_cast<int>(std::int64_t{ milliseconds } * tempo.ticks / tempo.milliseconds);
    };
    const int shortest = std::max(toTicks(shortened), 1);
    const int longest = std::max(toTicks(extended), shortest);
    const CLocation latest = m_conductor.TicksToLocation(m_clusters[cluster].time + longest);
    if (latest.measure >= m_conductor.GetMeasureCount())
        return CLocation(m_conductor.GetMeasureCount());
    const CMeterDef& meter = m_conductor.GetConductorMeasure(latest.measure)->GetMeter();
    int to = latest.slice.ToUnits();
    int from = std::max(to - (longest - shortest), 0);

    if (earliest.measure < latest.measure) {
        // Over the barline only when a good part of the note lies there.
        const int releaseUnits = release.slice.ToUnits();
        if (release.measure != latest.measure || releaseUnits < Eighth)
            return CLocation(latest.measure);
        int length = releaseUnits;
        if (earliest.measure == latest.measure - 1)
            length += m_conductor.GetConductorMeasure(earliest.measure)->GetMeterLength() -
                      earliest.slice.ToUnits();
        if (Third(length) > releaseUnits)
            return CLocation(latest.measure);
    } else {
        from = std::max(from, earliest.slice.ToUnits() + 1);
        to = std::max(to, earliest.slice.ToUnits() + 15);
    }

    int end = meter.GetStrongestPositionBetween(from, to);
    const CTrackMeasure* written = m_track->FindTrackMeasure(latest.measure);
    const CTrackMeasureZone* zone = written ? written->FindZone(AnyVoice, CSlice(end)) : nullptr;
    if (zone && zone->IsTuplet()) {
        // In a tuplet notes end between its members, or where it begins if they hardly last into it.
        const int kind = zone->GetTupletKind();
        const int start = zone->GetStart().ToUnits();
        const int zoneEnd = zone->GetEnd().ToUnits();
        const int member = (zoneEnd - start) / kind;
        const int middle = (std::max(from, start) + std::min(to, zoneEnd)) / 2;
        const int boundary = (middle - start) / std::max(member, 1) + 1;
        if (end > start || release > CLocation(latest.measure, CSlice(start + member / 4), meter))
            end = boundary >= kind ? zoneEnd : start + boundary * member;
    }
    CLocation result(latest.measure, CSlice(end), meter);
    if (result < earliest)
        result = CLocation(latest.measure, CSlice(earliest.slice.ToUnits() + 14), meter);
    return result;
}

// Where in the written music a moment of the performance lies.
CLocation CNoteClusterArray::WorkTimeToLocation(int time, std::size_t from) const
{
    if (m_clusters.size() == 1) {
        const Tempo tempo = GetLocalTempo(0);
        const int ticks =
            static_cast<int>(std::int64_t{ m_clusters[0].gap } * tempo.ticks / tempo.milliseconds);
        return m_conductor.OffsetLocationByTicks(m_clusters[0].location, std::max(ticks, 1));
    }
    std::size_t before = from;
    while (before > 0 && m_clusters[before].attack >= time)
        --before;
    std::size_t after = from;
    while (after < m_clusters.size() && m_clusters[after].attack <= time)
        ++after;
    if (after == m_clusters.size()) {
        --after;
        if (before >= after)
            before = after - 1;
    }
    const CNoteCluster& a = m_clusters[before];
    const CNoteCluster& b = m_clusters[after];
    const std::int64_t ticks =
        std::int64_t{ b.time - a.time } * (time - a.attack) / std::max(b.attack - a.attack, 1);
    return m_conductor.OffsetLocationByTicks(a.location,
                                             static_cast<int>(std::max<std::int64_t>(ticks, 1)));
}

CNoteClusterArray::Tempo CNoteClusterArray::GetLocalTempo(std::size_t cluster) const
{
    if (m_clusters.size() == 1)
        return { std::max(m_conductor.GetTempoAt(0).tempo / 1000, 80), Quarter };
    const std::size_t next = std::min(cluster + 1, m_clusters.size() - 1);
    const CNoteCluster& a = m_clusters[next - 1];
    const CNoteCluster& b = m_clusters[next];
    return { std::max(b.attack - a.attack, 1), std::max(b.time - a.time, 1) };
}

}

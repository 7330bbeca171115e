#include "engine/transcribe/TranscribeGraceNotes.h"
#include "engine/transcribe/WrittenPlaces.h"

#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace NE {

using namespace Places;

namespace {

constexpr int Longest = 120, FarAway = 1920;
constexpr int LongestShort = 90; // ticks, as played

// Grace notes take little of the time beside them.
bool IsVeryMuchLonger(int length, int grace) { return grace <= length / 7; }
bool IsGraceBefore(int length, int grace)
{
    return grace <= ThirtySecond ? IsMuchLonger(length, grace) : IsVeryMuchLonger(length, grace);
}

struct Attack
{
    CLocation location;
    int tick;
};

std::vector<Attack> CollectAttacks(const CTrack& track, const CLocation& from, const CLocation& to)
{
    std::vector<Attack> attacks;
    for (const CTrackMeasureSlice* slice = track.GetSliceAtOrAfter(from);
         slice && slice->GetLocation() <= to; slice = track.GetNextSlice(slice)) {
        const CLocation location = slice->GetLocation();
        const CZonesAt zones =
            track.FindTrackMeasure(location.measure)->FindZonesAt(location.slice);
        const bool inTuplet =
            (zones.both && zones.both->IsTuplet()) || (zones.upper && zones.upper->IsTuplet());
        if (!inTuplet && slice->HasNoteInVoice(AnyVoice, true))
            attacks.push_back({ location, track.GetConductor()->LocationToTicks(location) });
    }
    return attacks;
}

// A note that is held under the next one, or a sixteenth that sounds for its whole value, is meant as
// it is written.
bool IsFleeting(const CEngraveNote& note, const CLocation& main)
{
    return note.GetNotatedEnd() <= main && (note.GetNotatedDurationTicks(false) < Longest ||
                                            note.GetPerformedDuration() < LongestShort);
}

// Does one voice strike only fleeting notes in the slice, and go on with the main note? What the other
// voice strikes meanwhile must last beyond it.
bool LeadsTo(const CTrackMeasureSlice& slice, const CTrackMeasureSlice& main)
{
    const CEngraveNote* grace = slice.GetFirstNote();
    while (grace && !(grace->IsAttack() && IsFleeting(*grace, main.GetLocation())))
        grace = grace->GetNextInSlice();
    if (!grace)
        return false;
    const int voice = grace->GetVoice();
    for (auto* note = slice.GetFirstNote(); note; note = note->GetNextInSlice())
        if (note->IsAttack() && !IsFleeting(*note, main.GetLocation()) &&
            (note->GetVoice() == voice || note->GetNotatedEnd() <= main.GetLocation()))
            return false;
    // A sixteenth before a note that is hardly longer is part of the melody, whatever silence follows.
    const int length = grace->GetNotatedDurationTicks(false);
    for (auto* note = main.GetFirstNote(); note; note = note->GetNextInSlice())
        if (note->IsAttack() &&
            (voice == SingleVoice || note->GetVoice() == SingleVoice ||
             note->GetVoice() == voice) &&
            (length < Longest || IsVeryMuchLonger(note->GetNotatedDurationTicks(false), length)))
            return true;
    return false;
}

// The notes of a short chord are never let go quite together. A grace note is much shorter than the chord,
// and a step beside one of its notes unless the chord is long.
bool IsCrushedInto(const CEngraveNote& grace, const std::vector<CEngraveNote*>& chord)
{
    return std::ranges::any_of(chord, [&](const CEngraveNote* note) {
        const int held = note->GetPerformedDuration();
        return std::abs(note->GetPitch() - grace.GetPitch()) <= 2
                   ? IsMuchLonger(held, grace.GetPerformedDuration())
                   : IsVeryMuchLonger(held, LongestShort);
    });
}

class CGraceNoteFinder
{
public:
    CGraceNoteFinder(CTrack& track, CUndoManager* undo, std::vector<Attack> attacks)
        : m_track(track), m_undo(undo), m_attacks(std::move(attacks))
    {
    }

    void Run()
    {
        for (std::size_t i = 0; i < m_attacks.size(); ++i) {
            if (m_attacks[i].location.slice.ToUnits() % Eighth == 0 && !MakeBefore(i) &&
                !MakeOnBeat(i))
                MakeInChord(i);
        }
    }

private:
    int Between(std::size_t first, std::size_t second) const
    {
        return second < m_attacks.size() ? m_attacks[second].tick - m_attacks[first].tick : FarAway;
    }
    bool Make(std::size_t first, std::size_t end, bool onBeat)
    {
        const CLocation from = m_attacks[first].location, to = m_attacks[end].location;
        for (std::size_t i = first; i < end; ++i) {
            const CTrackMeasureSlice* slice = m_track.GetSliceAtLocation(m_attacks[i].location);
            if (!slice || !LeadsTo(*slice, *m_track.GetSliceAtLocation(to)))
                return false;
        }
        return !FindOverlappingEngraveOrnament(m_track, from, to, false) &&
               CreateGraceNoteGroup(m_track, m_undo, from, to, onBeat,
                                    CEngraveGraceNoteGroup::AutomaticStem, true);
    }

    // They lead to the note on the beat.
    bool MakeBefore(std::size_t main)
    {
        std::size_t first = main;
        while (first > 0) {
            const int distance = Between(first - 1, main);
            const bool fits =
                distance <= Longest && ((distance > ThirtySecond && first < main) ||
                                        IsGraceBefore(Between(main, main + 1), distance));
            if (!fits)
                break;
            --first;
        }
        if (first == main)
            return false;
        const int span = Between(first, main);
        const int before = first > 0 ? Between(first - 1, first) : FarAway;
        const bool several = span <= ThirtySecond || main - first >= 2;
        return ((span > ThirtySecond && IsVeryMuchLonger(before, span)) ||
                (several && IsMuchLonger(before, span))) &&
               Make(first, main, false);
    }

    // They take the beat, and the note that is meant comes late.
    bool MakeOnBeat(std::size_t first)
    {
        const int before = first > 0 ? Between(first - 1, first) : FarAway;
        for (std::size_t main = first + 1; main < m_attacks.size(); ++main) {
            const int span = Between(first, main);
            if (span > Longest)
                return false;
            if (IsGraceBefore(Between(main, main + 1), span) &&
                (m_attacks[first].location.slice.IsZero() || span <= before / 3))
                return Make(first, main, true);
        }
        return false;
    }

    // They are struck with the chord that is meant and let go at once: the others come after them.
    void MakeInChord(std::size_t index)
    {
        const CLocation start = m_attacks[index].location;
        const CTrackMeasureSlice* slice = m_track.GetSliceAtLocation(start);
        // How long a drum is held tells nothing.
        if (!slice || m_track.IsPercussion() ||
            (index + 1 < m_attacks.size() &&
             m_attacks[index + 1].location.measure == start.measure &&
             Between(index, index + 1) < Longest))
            return;
        for (const bool lower : { false, true }) {
            std::vector<CEngraveNote*> grace, chord;
            int length = ThirtySecond;
            for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
                if (!note->IsAttack() || !GetLowerOrTopVoices(lower).Contains(note->GetVoice()))
                    continue;
                const bool isShort = note->GetPerformedDuration() < LongestShort;
                (isShort ? grace : chord).push_back(note);
                if (isShort)
                    length = std::min(length, note->GetPieceLength());
            }
            const CLocation main(start.measure, start.slice.ToUnits() + length);
            if (grace.empty() || chord.empty() || length <= 0 ||
                !std::ranges::all_of(grace,
                                     [&](auto* note) { return IsCrushedInto(*note, chord); }) ||
                std::any_of(chord.begin(), chord.end(),
                            [&](auto* note) { return note->GetNotatedEnd() <= main; }))
                continue;
            CAtomicEdit edit(m_undo, "Transcribe Grace Notes");
            try {
                for (CEngraveNote* note : grace)
                    note->SetNotatedEnd(edit.Undo(), main, false);
                for (CEngraveNote* note : chord) {
                    const int attack = note->GetAttackTick();
                    CEngraveNote* moved = note->ReplaceAtNewStart(edit.Undo(), main, {}, false);
                    if (!moved)
                        ThrowNotationException();
                    moved->SetAttackTick(edit.Undo(), attack);
                }
                if (CreateGraceNoteGroup(m_track, edit.Undo(), start, main, true,
                                         CEngraveGraceNoteGroup::AutomaticStem, true))
                    edit.Commit();
            } catch (const CNotationException&) {
                continue; // they stay as they are
            }
            return;
        }
    }

    CTrack& m_track;
    CUndoManager* const m_undo;
    const std::vector<Attack> m_attacks;
};

// Returns whether a note sounds on while another begins. In one voice it would be cut into tied pieces.
bool HasNoteHeldOverAttack(const CTrack& track, const CLocation& start, const CLocation& end)
{
    const CGraceNoteGroups groups(*track.FindTrackMeasure(start.measure));
    const std::vector<CEngraveNote*> notes = CollectNotesInRange(track, start, end);
    for (const CEngraveNote* struck : notes)
        for (const CEngraveNote* held : notes)
            if (held->GetLocation() < struck->GetLocation() &&
                held->GetNotatedEnd() > struck->GetLocation() && !groups.IsGraceNote(*struck))
                return true;
    return false;
}

// Voices that were parted only by the grace notes come together again.
void JoinVoices(CTrack& track, CUndoManager* undo, int measure)
{
    const CTrackMeasure* written = track.FindTrackMeasure(measure);
    std::vector<CTrack::Range> ranges;
    for (auto* zone = written ? written->GetFirstZone() : nullptr; zone; zone = zone->GetNext()) {
        if (zone->GetVoiceKind() == UpperVoice && zone->VoicesDifferOnlyByGraceNotes())
            ranges.push_back({ written->GetLocation(zone->GetStart()),
                               written->GetLocation(zone->GetSplitEnd()) });
    }
    for (const auto& [start, end] : ranges)
        if (!HasNoteHeldOverAttack(track, start, end))
            SetVoiceOfRange(track, undo, start, end, SingleVoice, 0, false);
}
}

void TranscribeGraceNotes(CTrack& track, CUndoManager* undo, const CLocation& from,
                          const CLocation& to)
{
    CGraceNoteFinder(track, undo, CollectAttacks(track, from, to)).Run();
    for (int i = from.measure; i <= std::min(to.measure, track.GetMeasureCount() - 1); ++i) {
        if (CTrackMeasure* measure = track.FindTrackMeasure(i))
            measure->PruneVoiceEngravesInRange(undo, CSlice(), measure->GetLength());
        if (!track.IsPercussion()) // hands and feet keep their voices
            JoinVoices(track, undo, i);
    }
}
}

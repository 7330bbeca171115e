#include "engine/transcribe/SplitVoices.h"

#include "engine/engrave/TrackMeasureZone.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/MusicDefinitions.h"
#include "engine/model/TrackMeasure.h"
#include "engine/model/TrackMeasureSlice.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace NE {

namespace {

enum Voice { Single, Upper, Lower, Undecided };

using Notes = std::vector<CEngraveNote*>;

Notes NotesOf(const CTrackMeasureSlice& slice)
{
    Notes notes;
    for (CEngraveNote* note = slice.GetFirstNote(); note; note = note->GetNextInSlice())
        notes.push_back(note);
    return notes;
}

Voice VoiceOf(const CTrackMeasureSlice& slice)
{
    return static_cast<Voice>(slice.GetFirstNote()->GetVoice());
}

bool IsSplit(const CTrackMeasureSlice& slice)
{
    return VoiceOf(slice) == Upper || VoiceOf(slice) == Lower;
}

void SetVoices(CUndoManager* undo, const CTrackMeasureSlice& slice, Voice voice)
{
    for (CEngraveNote* note : NotesOf(slice))
        note->SetVoice(undo, voice);
}

class CVoiceSplitter
{
public:
    CVoiceSplitter(CUndoManager* undo, CTrackMeasure& measure) : m_undo(undo), m_measure(measure) {}

    void Run()
    {
        CollectSlices();
        if (m_slices.size() < 2) // nothing moves beside anything
            return;
        for (CTrackMeasureSlice* slice : m_slices)
            SetVoices(m_undo, *slice, Undecided);
        for (CTrackMeasureSlice* slice : ByWeight())
            SplitAtTies(*slice);
        MakeVoiceZones();
        CollectSlices();
        SplitTupletZones();
        CollectSlices();
        SetSingleVoiceBeats();
        AssignRemainingVoices();
    }

    void Join()
    {
        CollectSlices();
        JoinVoicesThatMoveAsOne();
    }

private:
    struct Range
    {
        CSlice start, end;
    };

    void CollectSlices();
    std::vector<CTrackMeasureSlice*> ByWeight() const;
    void SplitAtTies(CTrackMeasureSlice& slice);
    void Propagate(CEngraveNote* note, bool above, bool forward, bool assign);
    void MakeVoiceZones();
    void SplitTupletZones();
    void SetSingleVoiceBeats();
    void AssignRemainingVoices();
    void DecideByNeighbours(std::size_t first, std::size_t end, std::size_t from, std::size_t to);
    Voice ChooseByNeighbours(const CEngraveNote& note, std::size_t first, std::size_t end,
                             std::size_t from, std::size_t to) const;
    void WriteInTwoVoices(const Range& range);
    void JoinVoicesThatMoveAsOne();
    void JoinAtEdges(const Range& range);

    CUndoManager* m_undo;
    CTrackMeasure& m_measure;
    std::vector<CTrackMeasureSlice*> m_slices; // those with notes
    std::vector<Range> m_decided;              // two voices, as their neighbours have
};

void CVoiceSplitter::CollectSlices()
{
    // Again after zones were made: that drops tied pieces that are not needed any more.
    m_slices.clear();
    for (auto* slice = m_measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        if (slice->GetFirstNote())
            m_slices.push_back(slice);
    }
}

// Strong places first: what is decided there holds for the weaker ones that it reaches.
std::vector<CTrackMeasureSlice*> CVoiceSplitter::ByWeight() const
{
    const auto [group, pulse] = m_measure.GetMeter().GetMetricLengths();
    const int groups = m_measure.GetMeter().GetMeasureLength() / group;
    std::vector<std::pair<int, CTrackMeasureSlice*>> weighted;
    for (CTrackMeasureSlice* slice : m_slices)
        weighted.emplace_back(
            slice->GetPosition().GetRhythmicLevelCode(CSlice(group), CSlice(pulse), groups), slice);
    std::stable_sort(weighted.begin(), weighted.end(),
                     [](const auto& a, const auto& b) { return a.first > b.first; });
    std::vector<CTrackMeasureSlice*> slices;
    for (const auto& [weight, slice] : weighted)
        slices.push_back(slice);
    return slices;
}

// Notes that are struck belong to another voice than notes that sound on, or will. Of several such
// boundaries in a chord the one nearest its middle counts.
void CVoiceSplitter::SplitAtTies(CTrackMeasureSlice& slice)
{
    const Notes notes = NotesOf(slice);
    if (notes.size() < 2 || notes[0]->GetVoice() != Undecided)
        return;
    const auto ties = [](const CEngraveNote& note) {
        return std::pair(note.GetPreviousPiece() != nullptr, note.GetNextPiece() != nullptr);
    };
    const int middle = (static_cast<int>(notes.size()) - 1) / 2;
    auto last = ties(*notes[0]);
    int nearest = 100;
    CEngraveNote* split = nullptr;
    for (std::size_t i = 1; i < notes.size(); ++i) {
        if (ties(*notes[i]) == last)
            continue;
        last = ties(*notes[i]);
        const int distance = std::abs(static_cast<int>(i) - middle);
        if (distance < nearest) {
            nearest = distance;
            split = notes[i];
        }
    }
    if (split) {
        Propagate(split, false, false, false);
        Propagate(split, false, true, true);
    }
}

// Gives the slice of a note its voices, divided above the note or below it, and follows the notes
// that are held to the slices where they sound on.
void CVoiceSplitter::Propagate(CEngraveNote* note, bool above, bool forward, bool assign)
{
    while (note && note->GetVoice() == Undecided) {
        const Notes notes = NotesOf(*note->GetSlice());
        if (assign) {
            bool passed = false;
            for (CEngraveNote* other : notes) {
                passed = passed || other == note;
                const bool upper = other == note ? above : !passed;
                other->SetVoice(m_undo, upper ? Upper : Lower);
            }
        }
        assign = true;

        // The note that is held longest; of a chord the one that is next to the other voice.
        CEngraveNote* carrier = note;
        for (CEngraveNote* other : notes) {
            const auto longer = forward ? other->GetNotatedEnd() <=> carrier->GetNotatedEnd()
                                        : carrier->GetFirstPieceOfEvent()->GetLocation() <=>
                                              other->GetFirstPieceOfEvent()->GetLocation();
            if (longer > 0 ||
                (longer == 0 && carrier != note && other->GetPitch() > note->GetPitch()))
                carrier = other;
        }
        above = note->GetPitch() < carrier->GetPitch() ||
                (above && note->GetPitch() == carrier->GetPitch());
        CEngraveNote* next = forward ? carrier->GetNextPiece() : carrier->GetPreviousPiece();
        note = next && next->GetTrackMeasure() == &m_measure ? next : nullptr;
    }
}

void CVoiceSplitter::WriteInTwoVoices(const Range& range)
{
    if (range.start < range.end)
        m_measure.SplitVoicesInRange(m_undo, range.start, range.end, false, 0, false, false, true,
                                     true);
}

void CVoiceSplitter::MakeVoiceZones()
{
    std::vector<Range> ranges;
    bool open = false;
    for (CTrackMeasureSlice* slice : m_slices) {
        const CSlice position = slice->GetPosition();
        const CTrackMeasureZone* zone = m_measure.FindZone(CTrackMeasureZone::BothVoices, position);
        const bool onGrid = position.IsOn128thNoteGrid();
        if (onGrid && zone && !zone->IsTuplet() && IsSplit(*slice)) {
            if (!open)
                ranges.push_back({ position, m_measure.GetLength() });
            open = true;
        } else if (open) {
            ranges.back().end = onGrid || !zone ? position : zone->GetStart();
            open = false;
        }
    }
    for (const Range& range : ranges)
        WriteInTwoVoices(range);
}

// The notes have their voices before the zone is split.
int GetPitchBetweenVoices(const CTrackMeasureSlice& slice)
{
    int upper = 127, lower = 0;
    for (const CEngraveNote* note = slice.GetFirstNote(); note; note = note->GetNextInSlice()) {
        if (note->GetVoice() == Upper)
            upper = std::min(upper, note->GetPitch());
        else if (note->GetVoice() == Lower)
            lower = std::max(lower, note->GetPitch());
    }
    return (upper + lower) / 2;
}

// A tuplet is written in two voices as a whole, or not at all.
void CVoiceSplitter::SplitTupletZones()
{
    for (CTrackMeasureZone* zone = m_measure.GetFirstZone(); zone;) {
        CTrackMeasureZone* next = zone->GetNext();
        if (zone->GetVoiceKind() == CTrackMeasureZone::BothVoices && zone->IsTuplet()) {
            std::vector<CTrackMeasureSlice*> slices;
            for (CTrackMeasureSlice* slice : m_slices) {
                if (zone->Contains(slice->GetPosition()))
                    slices.push_back(slice);
            }
            const bool split = std::any_of(slices.begin(), slices.end(),
                                           [](auto* slice) { return IsSplit(*slice); });
            int pitch = 0;
            for (CTrackMeasureSlice* slice : slices) {
                if (!split) {
                    SetVoices(m_undo, *slice, Single);
                    continue;
                }
                if (IsSplit(*slice))
                    pitch = GetPitchBetweenVoices(*slice);
                for (CEngraveNote* note : NotesOf(*slice)) {
                    if (note->GetVoice() == Undecided)
                        note->SetVoice(m_undo, note->GetPitch() < pitch ? Lower : Upper);
                }
            }
            if (split)
                zone->SplitIntoVoices(m_undo, false);
        }
        zone = next;
    }
    m_measure.RemoveRedundantZones(m_undo);
}

void CVoiceSplitter::SetSingleVoiceBeats()
{
    const int beat = std::max(m_measure.GetMeter().GetGroupLengthOrQuarter(), 1);
    for (auto first = m_slices.begin(); first != m_slices.end();) {
        const int index = (*first)->GetPosition().ToUnits() / beat;
        const auto end = std::find_if(first, m_slices.end(), [&](CTrackMeasureSlice* slice) {
            return slice->GetPosition().ToUnits() / beat != index;
        });
        const bool split = std::any_of(first, end, [&](CTrackMeasureSlice* slice) {
            return IsSplit(*slice) || m_measure.IsVoiceSplitAt(slice->GetPosition());
        });
        if (!split)
            std::for_each(first, end, [&](auto* slice) { SetVoices(m_undo, *slice, Single); });
        first = end;
    }
}

void CVoiceSplitter::AssignRemainingVoices()
{
    std::size_t from = 0; // the end of the run before
    for (std::size_t first = 0; first < m_slices.size();) {
        if (VoiceOf(*m_slices[first]) != Undecided) {
            ++first;
            continue;
        }
        std::size_t end = first;
        while (end < m_slices.size() && VoiceOf(*m_slices[end]) == Undecided)
            ++end;
        const bool splitNear = (end < m_slices.size() && IsSplit(*m_slices[end])) ||
                               (first > 0 && IsSplit(*m_slices[first - 1]));
        if (splitNear) {
            std::size_t to = end;
            while (to < m_slices.size() && VoiceOf(*m_slices[to]) != Undecided)
                ++to;
            DecideByNeighbours(first, end, from, to);
        } else {
            for (std::size_t i = first; i < end; ++i)
                SetVoices(m_undo, *m_slices[i], Single);
        }
        from = first = end;
    }
    for (const Range& range : m_decided)
        WriteInTwoVoices(range);
}

void CVoiceSplitter::DecideByNeighbours(std::size_t first, std::size_t end, std::size_t from,
                                        std::size_t to)
{
    for (std::size_t i = first; i < end; ++i) {
        Voice voice = Upper;
        for (CEngraveNote* note : NotesOf(*m_slices[i])) {
            if (voice == Upper)
                voice = ChooseByNeighbours(*note, first, end, from, to);
            note->SetVoice(m_undo, voice);
        }
    }

    // Tuplets beside the run keep their own zones.
    const auto tupletAt = [&](std::size_t index) -> const CTrackMeasureZone* {
        const auto* zone =
            m_measure.FindZone(CTrackMeasureZone::AnyVoice, m_slices[index]->GetPosition());
        return zone && zone->IsTuplet() ? zone : nullptr;
    };
    Range range{ m_slices[first]->GetPosition(), m_measure.GetLength() };
    if (first > 0) {
        if (const auto* tuplet = tupletAt(first - 1))
            range.start = std::max(range.start, tuplet->GetEnd());
    }
    if (end < m_slices.size()) {
        range.end = m_slices[end]->GetPosition();
        if (const auto* tuplet = tupletAt(end))
            range.end = std::min(range.end, tuplet->GetStart());
    }
    m_decided.push_back(range);
}

// The voice whose notes near by lie nearer; notes of the same length count as nearer still.
Voice CVoiceSplitter::ChooseByNeighbours(const CEngraveNote& note, std::size_t first,
                                         std::size_t end, std::size_t from, std::size_t to) const
{
    const auto lengthOf = [&](const CEngraveNote& n) {
        return n.GetNotatedEnd().measure == m_measure.GetMeasureIndex() ? n.GetPieceLength() : 0;
    };
    const int length = lengthOf(note);
    std::int64_t cost[3] = {};
    std::int64_t count[3] = {};
    for (std::size_t i = from; i < to; ++i) {
        if (i >= first && i < end)
            continue;
        for (const Voice voice : { Upper, Lower }) {
            const CEngraveNote* nearest = nullptr;
            int distance = 24;
            for (const CEngraveNote* other : NotesOf(*m_slices[i])) {
                if (other->GetVoice() == voice &&
                    std::abs(other->GetPitch() - note.GetPitch()) < distance) {
                    distance = std::abs(other->GetPitch() - note.GetPitch());
                    nearest = other;
                }
            }
            if (!nearest)
                continue;
            std::int64_t c = length ? (distance + 2) * (distance + 2) : distance * distance;
            if (length && lengthOf(*nearest) == length)
                c /= 2;
            cost[voice] += c;
            ++count[voice];
        }
    }
    const std::int64_t lower = cost[Lower] * count[Upper];
    const std::int64_t upper = cost[Upper] * count[Lower];
    return lower < 1 || (upper != 0 && upper < lower) ? Upper : Lower;
}

// A written note within its measure.
struct Extent
{
    int start, end;
    int length; // as far as it is written with one head
    Voice voice;
    bool attack;
    bool continues; // an earlier piece in the measure has the same end
};

// Beamed notes on both sides belong together, unless a beat parts them.
bool MayChangeVoicesAt(int position, int beat, const std::vector<Extent>& notes)
{
    constexpr int Quarter = 480, Eighth = 240;
    if (position % beat == 0)
        return true;
    // What begins between eighths is tied over the next beat, from a beamed note.
    const auto isShort = [&](const Extent& note) {
        const int untilBeat = beat - note.start % beat;
        return (note.start % Eighth ? std::min(note.length, untilBeat) : note.length) < Quarter;
    };
    return std::none_of(notes.begin(), notes.end(), [&](const Extent& before) {
        return before.end == position && isShort(before) &&
               std::any_of(notes.begin(), notes.end(), [&](const Extent& after) {
                   return after.start == position && isShort(after) && after.voice == before.voice;
               });
    });
}

// Two voices are for notes that move against each other. Up to where they begin to, and from where
// they have stopped, chords of one voice say the same without rests and double stems.
void CVoiceSplitter::JoinAtEdges(const Range& range)
{
    const int start = range.start.ToUnits();
    const int end = range.end.ToUnits();
    std::vector<Extent> notes;
    std::vector<int> times = { start, end };
    for (const CTrackMeasureSlice* slice : m_slices) {
        for (const CEngraveNote* note : NotesOf(*slice)) {
            const CLocation until = note->GetNotatedEnd();
            const CEngraveNote* previous = note->GetPreviousPiece();
            const bool inside = until.measure == m_measure.GetMeasureIndex();
            const Extent extent{ slice->GetPosition().ToUnits(),
                                 inside ? until.slice.ToUnits() : m_measure.GetLength().ToUnits(),
                                 note->GetPieceLength(),
                                 static_cast<Voice>(note->GetVoice()),
                                 note->IsAttack(),
                                 previous && previous->GetTrackMeasure() == &m_measure };
            if (extent.end <= start || extent.start >= end)
                continue;
            notes.push_back(extent);
            if (!extent.continues)
                times.push_back(std::clamp(extent.start, start, end));
            times.push_back(std::clamp(extent.end, start, end));
        }
    }
    std::sort(times.begin(), times.end());
    times.erase(std::unique(times.begin(), times.end()), times.end());

    const auto together = [&](std::size_t i) {
        const auto* zone = m_measure.FindZone(CTrackMeasureZone::AnyVoice, CSlice(times[i]));
        if (zone && zone->IsTuplet())
            return false;
        const Extent* first = nullptr;
        for (const Extent& note : notes) {
            if (note.continues || note.end <= times[i] || note.start >= times[i + 1])
                continue;
            if (note.start != times[i] || note.end != times[i + 1] ||
                (first && first->attack != note.attack))
                return false;
            first = &note;
        }
        return true;
    };
    const int beat = std::max(m_measure.GetMeter().GetGroupLengthOrQuarter(), 1);
    std::size_t first = 0;
    std::size_t last = times.size() - 1;
    while (first < last && together(first))
        ++first;
    while (last > first && together(last - 1))
        --last;
    if (first < last) {
        while (first > 0 && !MayChangeVoicesAt(times[first], beat, notes))
            --first;
        while (last < times.size() - 1 && !MayChangeVoicesAt(times[last], beat, notes))
            ++last;
    }
    if (first > 0)
        m_measure.CombineVoicesInRange(m_undo, range.start, CSlice(times[first]), true);
    if (first < last && last < times.size() - 1)
        m_measure.CombineVoicesInRange(m_undo, CSlice(times[last]), range.end, true);
}

void CVoiceSplitter::JoinVoicesThatMoveAsOne()
{
    std::vector<Range> ranges;
    bool open = false;
    for (const CTrackMeasureSlice* slice : m_slices) {
        const bool split = m_measure.IsVoiceSplitAt(slice->GetPosition());
        if (split && !open)
            ranges.push_back({ slice->GetPosition(), m_measure.GetLength() });
        else if (!split && open)
            ranges.back().end = slice->GetPosition();
        open = split;
    }
    for (const Range& range : ranges)
        JoinAtEdges(range);
}

}

void SplitVoices(CUndoManager* undo, CTrackMeasure& measure)
{
    CVoiceSplitter(undo, measure).Run();
}

void JoinVoices(CUndoManager* undo, CTrackMeasure& measure)
{
    CVoiceSplitter(undo, measure).Join();
}

}

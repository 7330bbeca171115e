#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/DrumPlaces.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/transcribe/SplitVoices.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>
#include <vector>

// Two voices are needed only where notes move against each other. Before and after such a passage,
// and where one voice is silent for a while, a single voice says the same without rests and double
// stems.

namespace NE {

using namespace Places;

namespace {

class CVoiceJoiner
{
public:
    CVoiceJoiner(CUndoManager* undo, CTrackMeasure& measure, const MergedStaves& staves)
        : m_staves(staves), m_undo(undo), m_measure(measure), m_graceNotes(measure),
          m_beat(std::max(measure.GetMeter().GetGroupLengthOrQuarter(), 1))
    {
    }

    void Run();

private:
    // A written note within its measure.
    struct Extent
    {
        int start, end;
        int length; // as far as it is written with one head
        int voice;
        bool isOfLowerStaff;
        bool attack;
        bool continues; // an earlier piece in the measure has the same end
    };

    void JoinIn(const CSlice& start, const CSlice& end);
    void CollectNotes(int start, int end);
    bool MoveTogether(std::size_t time) const;
    bool IsOneVoice(std::size_t from, std::size_t to) const;
    bool AreVoicesStaves() const;
    CSlice GetStartOfTuplets(CSlice position) const;
    bool IsInTuplet(int position) const
    {
        return GetStartOfTuplets(CSlice(position)) < CSlice(position);
    }
    bool PartsBeam(int position) const;
    bool MayChangeAt(std::size_t time) const
    {
        return !IsInTuplet(m_times[time]) && !PartsBeam(m_times[time]);
    }
    void JoinWhereOneIsSilent(std::size_t first, std::size_t last);
    void Join(std::size_t from, std::size_t to)
    {
        if (from < to)
            m_measure.CombineVoicesInRange(m_undo, CSlice(m_times[from]), CSlice(m_times[to]),
                                           true);
    }

    const MergedStaves& m_staves;
    CUndoManager* m_undo;
    CTrackMeasure& m_measure;
    const CGraceNoteGroups m_graceNotes;
    const int m_beat;
    // Of the range that is looked at, and where any of its notes begins or ends.
    std::vector<Extent> m_notes;
    std::vector<int> m_times;
};

void CVoiceJoiner::CollectNotes(int start, int end)
{
    m_notes.clear();
    m_times = { start, end };
    for (auto* slice = m_measure.GetFirstSlice(); slice; slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            if (m_graceNotes.IsGraceNote(*note->GetFirstPieceOfEvent()))
                continue;
            const CLocation until = note->GetNotatedEnd();
            const CEngraveNote* previous = note->GetPreviousPiece();
            const bool inside = until.measure == m_measure.GetMeasureIndex();
            const Extent extent{ slice->GetPosition().ToUnits(),
                                 inside ? until.slice.ToUnits() : m_measure.GetLength().ToUnits(),
                                 note->GetPieceLength(),
                                 note->GetVoice(),
                                 !m_staves.upper.contains(note->GetEventNoteOn()),
                                 note->IsAttack(),
                                 previous && previous->GetTrackMeasure() == &m_measure };
            if (extent.end <= start || extent.start >= end)
                continue;
            m_notes.push_back(extent);
            if (!extent.continues)
                m_times.push_back(std::clamp(extent.start, start, end));
            m_times.push_back(std::clamp(extent.end, start, end));
        }
    std::sort(m_times.begin(), m_times.end());
    m_times.erase(std::unique(m_times.begin(), m_times.end()), m_times.end());
}

// Returns whether one chord, or silence, fills the time up to the next one.
bool CVoiceJoiner::MoveTogether(std::size_t time) const
{
    const int start = m_times[time], end = m_times[time + 1];
    const Extent* first = nullptr;
    for (const Extent& note : m_notes) {
        if (note.continues || note.end <= start || note.start >= end)
            continue;
        if (note.start != start || note.end != end || (first && first->attack != note.attack))
            return false;
        first = &note;
    }
    return true;
}

bool CVoiceJoiner::IsOneVoice(std::size_t from, std::size_t to) const
{
    const auto sounds = [&](int voice) {
        return std::any_of(m_notes.begin(), m_notes.end(), [&](const Extent& note) {
            return note.voice == voice && note.end > m_times[from] && note.start < m_times[to];
        });
    };
    return !sounds(UpperVoice) || !sounds(LowerVoice);
}

// Returns whether each voice is one of the merged staves. Then each keeps its stems, also where both play the
// same rhythm for a while.
bool CVoiceJoiner::AreVoicesStaves() const
{
    return !m_staves.lower.empty() &&
           std::all_of(m_notes.begin(), m_notes.end(), [](const Extent& note) {
               return note.isOfLowerStaff == (note.voice == LowerVoice);
           });
}

// Where the voices can change: a tuplet is of one kind from its start to its end.
CSlice CVoiceJoiner::GetStartOfTuplets(CSlice position) const
{
    for (CSlice start = position;; position = start) {
        const auto [both, upper, lower] = m_measure.FindZonesAt(position);
        for (const CTrackMeasureZone* zone : { both, upper, lower }) {
            if (zone && zone->IsTuplet())
                start = std::min(start, zone->GetStart());
        }
        if (start == position)
            return start;
    }
}

// Between beats, with beamed notes of one voice on both sides.
bool CVoiceJoiner::PartsBeam(int position) const
{
    if (position % m_beat == 0)
        return false;
    // What begins between eighths is tied over the next beat, from a beamed note.
    const auto isShort = [&](const Extent& note) {
        const int untilBeat = m_beat - note.start % m_beat;
        return (note.start % Eighth ? std::min(note.length, untilBeat) : note.length) < Quarter;
    };
    return std::any_of(m_notes.begin(), m_notes.end(), [&](const Extent& before) {
        return before.end == position && isShort(before) &&
               std::any_of(m_notes.begin(), m_notes.end(), [&](const Extent& after) {
                   return after.start == position && isShort(after) && after.voice == before.voice;
               });
    });
}

void CVoiceJoiner::JoinWhereOneIsSilent(std::size_t first, std::size_t last)
{
    const int shortest = AreVoicesStaves() ? Eighth : Quarter;
    const auto getLength = [&](std::size_t from, std::size_t to) {
        return m_times[to] - m_times[from];
    };
    for (std::size_t from = first, to; from < last; from = std::max(to, from + 1)) {
        for (to = from; to < last && MoveTogether(to) && IsOneVoice(from, to + 1);)
            ++to;
        std::size_t start = from, end = to;
        while (start < end && !MayChangeAt(start))
            ++start;
        while (end > start && !MayChangeAt(end))
            --end;
        // Rather than that one voice rests all the time, a beam is parted.
        if (getLength(start, end) < Quarter && getLength(from, to) >= 2 * Quarter &&
            !IsInTuplet(m_times[from]) && !IsInTuplet(m_times[to])) {
            start = from;
            end = to;
        }
        if (getLength(start, end) >= shortest)
            Join(start, end);
    }
}

void CVoiceJoiner::JoinIn(const CSlice& start, const CSlice& end)
{
    CollectNotes(start.ToUnits(), end.ToUnits());
    std::size_t first = 0;
    std::size_t last = m_times.size() - 1;
    if (AreVoicesStaves())
        return JoinWhereOneIsSilent(first, last);
    while (first < last && MoveTogether(first))
        ++first;
    while (last > first && MoveTogether(last - 1))
        --last;
    if (first < last) {
        while (first > 0 && !MayChangeAt(first))
            --first;
        while (last < m_times.size() - 1 && !MayChangeAt(last))
            ++last;
    }
    Join(0, first);
    if (first < last) {
        Join(last, m_times.size() - 1);
        JoinWhereOneIsSilent(first, last);
    }
}

void CVoiceJoiner::Run()
{
    struct Range
    {
        CSlice start, end;
    };
    std::vector<Range> ranges;
    bool open = false;
    for (auto* slice = m_measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        if (!slice->GetFirstNote())
            continue;
        const bool split = m_measure.IsVoiceSplitAt(slice->GetPosition());
        if (split && !open)
            ranges.push_back({ GetStartOfTuplets(slice->GetPosition()), m_measure.GetLength() });
        else if (!split && open)
            ranges.back().end = slice->GetPosition();
        open = split;
    }
    for (const Range& range : ranges)
        JoinIn(range.start, range.end);
}

}

void JoinVoices(CUndoManager* undo, CTrackMeasure& measure, const MergedStaves& staves)
{
    if (!HasDrumPlaces(*measure.GetTrack())) // hands and feet stay apart
        CVoiceJoiner(undo, measure, staves).Run();
}

}

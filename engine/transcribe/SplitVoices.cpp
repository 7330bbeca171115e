#include "engine/transcribe/SplitVoices.h"

#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/DrumPlaces.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/MusicDefinitions.h"

#include <algorithm>
#include <cstdlib>
#include <set>
#include <vector>

namespace NE {

namespace {

using Notes = std::vector<CEngraveNote*>;

Notes NotesOf(const CTrackMeasureSlice& slice)
{
    Notes notes;
    for (CEngraveNote* note = slice.GetFirstNote(); note; note = note->GetNextInSlice())
        notes.push_back(note);
    return notes;
}

// ---- Which note belongs to which voice ----------------------------------------------------------

// A note as far as it sounds in the measure.
struct Sounding
{
    int start, end;
    int pitch;
    CEngraveNote* first; // its first piece there; the later ones come and go with the zones
    Voice voice = SingleVoice;

    bool IsTogetherWith(const Sounding& other) const
    {
        return start == other.start && end == other.end;
    }
};

// Deals the notes of a measure out to an upper and a lower voice, so that as many as possible keep
// their length: in one voice a new note ends those that still sound. Goes through the measure once
// and keeps the best ways to reach each place.
class CVoiceAssignment
{
public:
    // In order of their start, from the highest down.
    explicit CVoiceAssignment(std::vector<Sounding>& notes) : m_notes(notes) {}

    void Run();

private:
    // What makes a page hard to read. A note that loses its length weighs most.
    static constexpr int Cut = 60, Unequal = 30, Crossing = 22, Around = 8, Rest = 8,
                         SplitChord = 8;
    static constexpr int BeginsLater = 2, LowerAlone = 12, PerSemitone = 1;
    static constexpr std::size_t MostWays = 12;

    struct VoiceState
    {
        std::vector<int> sounding; // indices of notes
        int lastEnd = 0;
        int lastPitch = -1;
    };
    struct Way
    {
        int cost = 0;
        VoiceState voices[2];
        int lastChoice = -1;
    };
    // Of the notes that begin at one place the lower voice has a part: all from some note down, or those
    // between the outer ones.
    struct Choice
    {
        int previous = -1; // of the way
        int first, end;
        int lower, lowerEnd;

        bool IsLower(int note) const { return lower <= note && note < lowerEnd; }
        int GetLastUpper() const { return lowerEnd < end ? end - 1 : lower - 1; }
    };

    void Strike(Way& way, int voice, const Choice& choice) const;
    int GetCrossingCost(const Way& way, const Choice& choice) const;
    bool DiffersInside(const Choice& choice) const;
    void AddWay(const Way& way, Choice choice);
    static void Prune(std::vector<Way>& ways);

    std::vector<Sounding>& m_notes;
    std::vector<Choice> m_choices;
    std::vector<Way> m_next;
};

// The voice begins its part of the notes.
void CVoiceAssignment::Strike(Way& way, int voice, const Choice& choice) const
{
    std::vector<int> notes;
    for (int i = choice.first; i < choice.end; ++i)
        if (choice.IsLower(i) == (voice == 1))
            notes.push_back(i);
    if (notes.empty())
        return;
    VoiceState& own = way.voices[voice];
    const VoiceState& other = way.voices[1 - voice];
    const int start = m_notes[choice.first].start;
    way.cost += Cut * static_cast<int>(own.sounding.size());
    // While nothing sounds a rest is written in any case: one voice has it too.
    const bool alone = other.sounding.empty();
    if (own.sounding.empty() &&
        (alone ? std::max(own.lastEnd, other.lastEnd) : own.lastEnd) < start)
        way.cost += alone || m_notes[other.sounding.front()].start < start ? Rest : BeginsLater;
    int shortest = m_notes[notes.front()].end;
    for (const int i : notes)
        shortest = std::min(shortest, m_notes[i].end);
    own.lastEnd = start; // what still sounded is cut
    for (const int i : notes) {
        if (m_notes[i].end != shortest)
            way.cost += Unequal;
        own.lastEnd = std::max(own.lastEnd, m_notes[i].end);
    }
    const int pitch = m_notes[voice == 0 ? notes.front() : notes.back()].pitch;
    if (own.lastPitch >= 0)
        way.cost += PerSemitone * std::min(std::abs(pitch - own.lastPitch), 12) / 3;
    own.lastPitch = pitch;
    own.sounding = std::move(notes);
}

int CVoiceAssignment::GetCrossingCost(const Way& way, const Choice& choice) const
{
    int cost = choice.lowerEnd < choice.end ? Crossing : 0;
    // The upper voice may strike an octave around a held note.
    if (choice.lower > choice.first)
        for (const int i : way.voices[1].sounding)
            if (m_notes[choice.GetLastUpper()].pitch < m_notes[i].pitch)
                cost += m_notes[choice.first].pitch > m_notes[i].pitch ? Around : Crossing;
    for (const int i : way.voices[0].sounding)
        if (choice.lower < choice.end && m_notes[choice.lower].pitch > m_notes[i].pitch)
            cost += Crossing;
    return cost;
}

// Between notes of one length stand others of another length.
bool CVoiceAssignment::DiffersInside(const Choice& choice) const
{
    const Sounding& outer = m_notes[choice.first];
    const Sounding& inner = m_notes[choice.lower];
    for (int i = choice.first; i < choice.end; ++i)
        if (m_notes[i].end != (choice.IsLower(i) ? inner.end : outer.end))
            return false;
    return inner.end != outer.end;
}

void CVoiceAssignment::AddWay(const Way& way, Choice choice)
{
    Way next = way;
    next.cost += GetCrossingCost(way, choice);
    if (choice.first < choice.lower && choice.lower < choice.end &&
        m_notes[choice.lower - 1].IsTogetherWith(m_notes[choice.lower]))
        next.cost += SplitChord;
    if (choice.lower == choice.first && way.voices[0].sounding.empty())
        next.cost += LowerAlone;
    Strike(next, 0, choice);
    Strike(next, 1, choice);
    choice.previous = way.lastChoice;
    next.lastChoice = static_cast<int>(m_choices.size());
    m_choices.push_back(choice);
    m_next.push_back(std::move(next));
}

void CVoiceAssignment::Prune(std::vector<Way>& ways)
{
    std::stable_sort(ways.begin(), ways.end(),
                     [](const Way& a, const Way& b) { return a.cost < b.cost; });
    std::vector<Way> best;
    for (Way& way : ways) {
        const bool known = std::any_of(best.begin(), best.end(), [&](const Way& b) {
            return b.voices[0].sounding == way.voices[0].sounding &&
                   b.voices[1].sounding == way.voices[1].sounding;
        });
        if (!known && best.size() < MostWays)
            best.push_back(std::move(way));
    }
    ways = std::move(best);
}

void CVoiceAssignment::Run()
{
    std::vector<Way> ways(1);
    const int count = static_cast<int>(m_notes.size());
    for (int first = 0; first < count;) {
        const int start = m_notes[first].start;
        int end = first;
        while (end < count && m_notes[end].start == start)
            ++end;
        m_next.clear();
        m_next.reserve(ways.size() * static_cast<std::size_t>(end - first + 2));
        for (Way& way : ways) {
            for (VoiceState& voice : way.voices)
                std::erase_if(voice.sounding, [&](int i) { return m_notes[i].end <= start; });
            for (int lower = first; lower <= end; ++lower)
                AddWay(way, { .first = first, .end = end, .lower = lower, .lowerEnd = end });
            int inner = first, innerEnd = end - 1;
            while (inner < innerEnd && m_notes[inner].end == m_notes[first].end)
                ++inner;
            while (innerEnd > inner && m_notes[innerEnd - 1].end == m_notes[first].end)
                --innerEnd;
            const Choice between{
                .first = first, .end = end, .lower = inner, .lowerEnd = innerEnd
            };
            if (inner < innerEnd && DiffersInside(between))
                AddWay(way, between);
        }
        Prune(m_next);
        ways = std::move(m_next);
        first = end;
    }
    for (int i = ways[0].lastChoice; i >= 0; i = m_choices[i].previous)
        for (int note = m_choices[i].first; note < m_choices[i].end; ++note)
            m_notes[note].voice = m_choices[i].IsLower(note) ? LowerVoice : UpperVoice;
}

// ---- Writing them -------------------------------------------------------------------------------

class CVoiceSplitter
{
public:
    CVoiceSplitter(CUndoManager* undo, CTrackMeasure& measure, const MergedStaves& staves)
        : m_undo(undo), m_measure(measure), m_staves(staves), m_graceNotes(measure)
    {
    }

    void Run();

private:
    struct Range
    {
        CSlice start, end;
    };

    // With the pieces by which it sounds on under later ones.
    bool IsGraceNote(const CEngraveNote& note) const
    {
        return m_graceNotes.IsGraceNote(*note.GetFirstPieceOfEvent());
    }
    void CollectSlices();
    std::vector<Sounding> CollectNotes() const;
    bool TakeVoicesFromStaves(std::vector<Sounding>& notes) const;
    void ChooseVoices(std::vector<Sounding>& notes) const;
    void DissolveIdleTuplets(const std::vector<Sounding>& notes);
    void PlaceGraceNotes(const std::vector<Sounding>& notes);
    std::vector<Range> FindRangesOfTwoVoices(const std::vector<Sounding>& notes) const;

    CUndoManager* m_undo;
    CTrackMeasure& m_measure;
    const MergedStaves& m_staves;
    const CGraceNoteGroups m_graceNotes;       // they follow their main notes
    std::vector<CTrackMeasureSlice*> m_slices; // those with notes
};

void CVoiceSplitter::CollectSlices()
{
    m_slices.clear();
    for (auto* slice = m_measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        if (slice->GetFirstNote())
            m_slices.push_back(slice);
    }
}

std::vector<Sounding> CVoiceSplitter::CollectNotes() const
{
    std::vector<Sounding> notes;
    const int length = m_measure.GetLength().ToUnits();
    for (const CTrackMeasureSlice* slice : m_slices) {
        for (CEngraveNote* note : NotesOf(*slice)) {
            const CEngraveNote* before = note->GetPreviousPiece();
            if ((before && before->GetTrackMeasure() == &m_measure) || IsGraceNote(*note))
                continue;
            const CLocation end = note->GetNotatedEnd();
            notes.push_back(
                { slice->GetPosition().ToUnits(),
                  end.measure == m_measure.GetMeasureIndex() ? end.slice.ToUnits() : length,
                  note->GetPitch(), note });
        }
    }
    return notes;
}

// They have the voice of the note that is nearest to them, and end what sounds in it.
void CVoiceSplitter::PlaceGraceNotes(const std::vector<Sounding>& notes)
{
    Notes graceNotes; // all of them first: what they end is deleted
    for (const CTrackMeasureSlice* slice : m_slices)
        for (CEngraveNote* note : NotesOf(*slice))
            if (m_graceNotes.IsGraceNote(*note))
                graceNotes.push_back(note);
    for (CEngraveNote* grace : graceNotes) {
        const CTrackMeasureSlice* slice = grace->GetSlice();
        const int position = slice->GetPosition().ToUnits();
        const Sounding* nearest = nullptr;
        const auto distance = [&](const Sounding& note) {
            return std::abs(note.pitch - grace->GetPitch()) + std::abs(note.start - position) / 16;
        };
        for (const Sounding& note : notes)
            if (!nearest || distance(note) < distance(*nearest))
                nearest = &note;
        const bool split = m_measure.IsVoiceSplitAt(slice->GetPosition());
        const int voice = !split ? SingleVoice : nearest ? nearest->first->GetVoice() : UpperVoice;
        for (CEngraveNote* piece = grace; piece && piece->GetTrackMeasure() == &m_measure;
             piece = piece->GetNextPiece())
            piece->SetVoice(m_undo, split && voice == SingleVoice ? UpperVoice : voice);
        const CLocation main = m_graceNotes.Find(grace->GetLocation())->GetEndLocation();
        for (const Sounding& note : notes) {
            CEngraveNote* first = note.first;
            if (note.start < position && first->GetVoice() == grace->GetVoice() &&
                first->GetNotatedEnd() == main)
                first->SetNotatedEnd(m_undo, slice->GetLocation(), false);
        }
    }
}

// Whole beats, as far as no note reaches over their ends.
std::vector<CVoiceSplitter::Range>
CVoiceSplitter::FindRangesOfTwoVoices(const std::vector<Sounding>& notes) const
{
    const int length = m_measure.GetLength().ToUnits();
    const int beat = std::max(m_measure.GetMeter().GetGroupLengthOrQuarter(), 1);
    const auto isFree = [&](int position) {
        const auto* zone = m_measure.FindZone(AnyVoice, CSlice(position));
        return (!zone || !zone->IsTuplet() || zone->GetStart().ToUnits() == position) &&
               std::none_of(notes.begin(), notes.end(), [&](const Sounding& note) {
                   return note.start < position && position < note.end;
               });
    };
    std::vector<Range> ranges;
    for (int start = 0; start < length;) {
        int end = start + beat;
        while (end < length && !isFree(end))
            end += beat;
        end = std::min(end, length);
        const bool split = std::any_of(notes.begin(), notes.end(), [&](const Sounding& note) {
            return note.voice == LowerVoice && start <= note.start && note.start < end;
        });
        if (split && !ranges.empty() && ranges.back().end == CSlice(start))
            ranges.back().end = CSlice(end);
        else if (split)
            ranges.push_back({ CSlice(start), CSlice(end) });
        start = end;
    }
    return ranges;
}

// One after the other, as in most measures.
static bool AreChords(const std::vector<Sounding>& notes)
{
    for (std::size_t i = 1; i < notes.size(); ++i)
        if (notes[i].start < notes[i - 1].end && !notes[i].IsTogetherWith(notes[i - 1]))
            return false;
    return true;
}

// Unless a staff has several voices itself.
bool CVoiceSplitter::TakeVoicesFromStaves(std::vector<Sounding>& notes) const
{
    constexpr int Apart = 3; // semitones between chords whose heads do not touch
    if (m_staves.lower.empty())
        return false;
    std::vector<Sounding> upper, lower;
    for (Sounding& note : notes) {
        const CEvent* event = note.first->GetEventNoteOn();
        note.voice = m_staves.upper.contains(event) ? UpperVoice : LowerVoice;
        if (note.voice == UpperVoice)
            upper.push_back(note);
        if (m_staves.lower.contains(event))
            lower.push_back(note);
    }
    if (!AreChords(upper) || !AreChords(lower))
        return false;
    if (m_staves.stayApart || !AreChords(notes))
        return true;
    // Notes that begin together are no chord when only one staff goes on, unless they lie too close.
    std::set<int> upperStarts, lowerStarts;
    int distance = Apart;
    for (const Sounding& high : upper) {
        upperStarts.insert(high.start);
        for (const Sounding& low : lower)
            if (low.start == high.start && low.first != high.first)
                distance = std::min(distance, high.pitch - low.pitch);
    }
    for (const Sounding& low : lower)
        lowerStarts.insert(low.start);
    const bool meet = std::any_of(lowerStarts.begin(), lowerStarts.end(),
                                  [&](int start) { return upperStarts.contains(start); });
    if (!meet || upperStarts == lowerStarts || distance < Apart)
        for (Sounding& note : notes)
            note.voice = SingleVoice;
    return true;
}

void CVoiceSplitter::ChooseVoices(std::vector<Sounding>& notes) const
{
    if (!TakeVoicesFromStaves(notes) && !AreChords(notes))
        CVoiceAssignment(notes).Run();
}

void CVoiceSplitter::Run()
{
    CollectSlices();
    std::vector<Sounding> notes = CollectNotes();
    std::vector<Range> ranges;
    if (HasDrumPlaces(*m_measure.GetTrack())) {
        bool hasFeet = false;
        for (Sounding& note : notes) {
            note.voice = GetDrumPlace(note.pitch).foot ? LowerVoice : UpperVoice;
            hasFeet = hasFeet || note.voice == LowerVoice;
        }
        if (hasFeet)
            ranges.push_back({ CSlice(), m_measure.GetLength() });
    } else {
        ChooseVoices(notes);
        ranges = FindRangesOfTwoVoices(notes);
    }
    const auto setVoices = [&](const Range& range, bool split) {
        for (const Sounding& note : notes)
            if (range.start.ToUnits() <= note.start && note.start < range.end.ToUnits())
                for (CEngraveNote* piece = note.first;
                     piece && piece->GetTrackMeasure() == &m_measure; piece = piece->GetNextPiece())
                    piece->SetVoice(m_undo, split ? note.voice : SingleVoice);
    };
    // One range after the other: a tuplet in which no note has the zone's voice would be dissolved.
    setVoices({ CSlice(), m_measure.GetLength() }, false);
    for (const Range& range : ranges) {
        setVoices(range, true);
        m_measure.SplitVoicesInRange(m_undo, range.start, range.end);
    }
    DissolveIdleTuplets(notes);
    PlaceGraceNotes(notes);
}

// Beside a voice in triplets the other may go on in plain values.
void CVoiceSplitter::DissolveIdleTuplets(const std::vector<Sounding>& notes)
{
    constexpr int PlainGrid = 60;
    bool changed = false;
    for (auto* zone = m_measure.GetFirstZone(); zone; zone = zone->GetNext()) {
        if (!zone->IsTuplet() || zone->GetVoiceKind() == SingleVoice)
            continue;
        const int start = zone->GetStart().ToUnits(), end = zone->GetEnd().ToUnits();
        const auto isTuplet = [&](int position) {
            return start < position && position < end && (position - start) % PlainGrid;
        };
        const auto isOwn = [&](const Sounding& note) { return note.voice == zone->GetVoiceKind(); };
        if (std::any_of(notes.begin(), notes.end(), [&](const Sounding& note) {
                return isOwn(note) && (isTuplet(note.start) || isTuplet(note.end));
            }))
            continue;
        zone->SetTupletKind(m_undo, 0);
        changed = true;
        // Held notes were tied from one note of the tuplet to the next.
        for (auto* slice = zone->FindStartSlice(); slice && slice->GetPosition() < zone->GetEnd();
             slice = slice->GetNext())
            for (CEngraveNote* note : NotesOf(*slice))
                if (!note->IsAttack() && note->GetVoice() == zone->GetVoiceKind() &&
                    isTuplet(slice->GetPosition().ToUnits()))
                    note->Delete(m_undo);
    }
    if (changed)
        m_measure.RemoveRedundantZones(m_undo);
}
}

void SplitVoices(CUndoManager* undo, CTrackMeasure& measure, const MergedStaves& staves)
{
    CVoiceSplitter(undo, measure, staves).Run();
}

}

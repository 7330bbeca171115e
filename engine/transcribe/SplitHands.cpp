#include "engine/engrave/marks/EngraveFingering.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOctave.h"
#include "engine/engrave/marks/EngravePedal.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/engrave/marks/EngraveSpelling.h"
#include "engine/engrave/marks/EngraveTie.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/TempoContext.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMarks.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/PlainTrack.h"
#include "engine/transcribe/TrackSplits.h"
#include "engine/transcribe/Transcribe.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_set>

namespace NE {

namespace {

constexpr int SplittingAborted = 10778;

// Each chord is cut into a part for the right hand, above, and one for the left. Every way to do so
// costs something: leaps, hands that are near each other, stretches, notes that change hands. Of all
// ways through the piece the cheapest are kept at each chord, and the cheapest at the end wins.
class CHandSplitter
{
public:
    explicit CHandSplitter(const CTrack& track);

    void Run(const AbortQuery& abort);
    std::unordered_set<const CEvent*> GetNotesOfRightHand() const;

private:
    static constexpr int Kept = 20;
    static constexpr int MostCuts = 15; // within a chord
    static constexpr int Memory = 2000; // milliseconds that a hand's place matters

    struct Note
    {
        int pitch;
        bool attack; // else held from before
        const CEventNoteOn* event;
    };
    // What was kept: how many notes the right hand has, and which way through the chord before.
    struct Choice
    {
        std::uint8_t cut = 0, before = 0;
    };
    struct Chord
    {
        int time = 0;            // milliseconds
        std::vector<Note> notes; // from the highest
        std::array<Choice, Kept> choices{};

        int Size() const { return static_cast<int>(notes.size()); }
    };
    struct Way
    {
        std::int64_t cost;
        Choice choice;
        bool cheapestOfCut = false;
    };

    std::vector<int> GetCuts(const Chord& chord) const;
    void BeginAtMiddleC();
    void Extend(std::size_t index);
    void AddNearness(std::size_t index, int way, std::vector<std::int64_t>& right,
                     std::vector<std::int64_t>& left) const;
    static int GetStretch(const Chord& chord, int first, int end);
    static int GetHandCost(const Chord& chord, int cut);
    static int GetChangeCost(const Chord& chord, int cut, const Chord& before, int cutBefore);

    std::vector<Chord> m_chords;
    std::vector<Way> m_ways; // up to the last chord that was looked at
};

CHandSplitter::CHandSplitter(const CTrack& track)
{
    const CConductor& conductor = *track.GetConductor();
    struct Written
    {
        int start, end;
        const CEventNoteOn* event;
    };
    std::vector<Written> notes;
    for (const CEngraveNote* note : CollectNotesInRange(track, CLocation(), track.GetEndLocation()))
        notes.push_back({ conductor.LocationToTicks(note->GetLocation()),
                          conductor.LocationToTicks(note->GetNotatedEnd()),
                          note->GetEventNoteOn() });
    std::stable_sort(notes.begin(), notes.end(),
                     [](const Written& a, const Written& b) { return a.start < b.start; });

    CTempoContext tempo(&conductor);
    std::vector<Written> sounding;
    for (auto note = notes.begin(); note != notes.end();) {
        const int tick = note->start;
        std::erase_if(sounding, [&](const Written& held) { return held.end <= tick; });
        for (; note != notes.end() && note->start == tick; ++note)
            sounding.push_back(*note);
        Chord chord{ .time = tempo.TicksToMilliseconds(tick), .notes = {} };
        for (const Written& one : sounding)
            chord.notes.push_back({ one.event->GetPitch(), one.start == tick, one.event });
        std::stable_sort(chord.notes.begin(), chord.notes.end(),
                         [](const Note& a, const Note& b) { return a.pitch > b.pitch; });
        m_chords.push_back(std::move(chord));
    }
}

// All left, some, all right.
std::vector<int> CHandSplitter::GetCuts(const Chord& chord) const
{
    std::vector<int> cuts;
    for (int cut = 0; cut <= std::min(chord.Size() - 1, MostCuts); ++cut)
        cuts.push_back(cut);
    cuts.push_back(std::min(chord.Size(), 255));
    return cuts;
}

// Before the first chord the hands lie on both sides of middle C: they hold a chord like it, a second
// earlier.
void CHandSplitter::BeginAtMiddleC()
{
    constexpr int MiddleC = 60;
    Chord before = m_chords.front();
    before.time -= 1000;
    for (const int cut : GetCuts(before)) {
        std::int64_t cost = 0;
        for (int i = 0; i < before.Size(); ++i) {
            const int above = before.notes[static_cast<std::size_t>(i)].pitch - MiddleC;
            cost += std::max(0, i < cut ? -above : above);
        }
        before.choices[m_ways.size()] = { static_cast<std::uint8_t>(cut), 0 };
        m_ways.push_back({ cost, before.choices[m_ways.size()] });
    }
    m_chords.insert(m_chords.begin(), std::move(before));
}

// What it costs each note to be played by either hand, from where the hands were lately.
void CHandSplitter::AddNearness(std::size_t index, int way, std::vector<std::int64_t>& right,
                                std::vector<std::int64_t>& left) const
{
    constexpr int Apart = 9; // semitones between the hands that never disturb
    const Chord& chord = m_chords[index];
    for (std::size_t i = index; i-- > 0;) {
        const Chord& before = m_chords[i];
        const Choice choice = before.choices[static_cast<std::size_t>(way)];
        way = choice.before;
        const int time = chord.time - before.time;
        if (time > Memory)
            break;
        if (time <= 0)
            continue;
        for (std::size_t n = 0; n < chord.notes.size(); ++n)
            for (std::size_t m = 0; m < before.notes.size(); ++m) {
                const Note &note = chord.notes[n], &other = before.notes[m];
                const int above = note.pitch - other.pitch;
                const int leap = (std::abs(above) + Apart) * 3500 / time;
                const auto crowd = [&](int distance) {
                    return note.attack && other.attack && distance < Apart
                               ? (Apart - distance) * 5000 / time
                               : 0;
                };
                const bool otherIsRight = static_cast<int>(m) < choice.cut;
                right[n] += otherIsRight ? leap : crowd(above);
                left[n] += otherIsRight ? crowd(-above) : leap;
            }
    }
}

int CHandSplitter::GetStretch(const Chord& chord, int first, int end)
{
    const auto begin = chord.notes.begin();
    if (end - first < 2 ||
        std::none_of(begin + first, begin + end, [](const Note& note) { return note.attack; }))
        return 0;
    const int span = begin[first].pitch - begin[end - 1].pitch;
    return span > 14 ? 50000 : span > 12 ? 400 : 0;
}

int CHandSplitter::GetHandCost(const Chord& chord, int cut)
{
    constexpr int HoldsWhileStriking = 250;
    const auto begin = chord.notes.begin();
    const auto strikes = [](const Note& note) { return note.attack; };
    const auto attacksRight = std::count_if(begin, begin + cut, strikes);
    const auto attacksLeft = std::count_if(begin + cut, chord.notes.end(), strikes);
    int cost = GetStretch(chord, 0, cut) + GetStretch(chord, cut, chord.Size());
    if (attacksRight > 0 && attacksRight < cut)
        cost += HoldsWhileStriking;
    if (attacksLeft < chord.Size() - cut)
        cost += HoldsWhileStriking;
    return cost;
}

int CHandSplitter::GetChangeCost(const Chord& chord, int cut, const Chord& before, int cutBefore)
{
    int cost = 0;
    for (int i = 0; i < chord.Size(); ++i) {
        const Note& note = chord.notes[static_cast<std::size_t>(i)];
        if (note.attack)
            continue;
        const bool wasRight =
            cutBefore > 0 &&
            note.pitch >= before.notes[static_cast<std::size_t>(cutBefore - 1)].pitch;
        const bool wasLeft = cutBefore < before.Size() &&
                             note.pitch <= before.notes[static_cast<std::size_t>(cutBefore)].pitch;
        if (i < cut ? wasLeft : wasRight)
            cost += 10000;
    }
    const bool onlyRight = cut == chord.Size(), onlyLeft = cut == 0;
    if ((onlyRight && cutBefore == 0) || (onlyLeft && cutBefore == before.Size()))
        cost += 150;
    return cost;
}

void CHandSplitter::Extend(std::size_t index)
{
    Chord& chord = m_chords[index];
    const Chord& before = m_chords[index - 1];
    const std::vector<int> cuts = GetCuts(chord);
    std::vector<int> handCosts;
    for (const int cut : cuts)
        handCosts.push_back(GetHandCost(chord, cut));

    std::vector<Way> ways;
    for (std::size_t way = 0; way < m_ways.size(); ++way) {
        std::vector<std::int64_t> right(chord.notes.size()), left(chord.notes.size());
        AddNearness(index, static_cast<int>(way), right, left);
        for (std::size_t i = 0; i < cuts.size(); ++i) {
            const int cut = cuts[i], cutBefore = m_ways[way].choice.cut;
            std::int64_t cost =
                m_ways[way].cost + handCosts[i] + GetChangeCost(chord, cut, before, cutBefore);
            for (int n = 0; n < chord.Size(); ++n)
                cost += (n < cut ? right : left)[static_cast<std::size_t>(n)];
            ways.push_back(
                { cost, { static_cast<std::uint8_t>(cut), static_cast<std::uint8_t>(way) } });
        }
    }
    // The cheapest way to each cut stays, however dear: later chords may prove it right.
    for (std::size_t i = 0; i < cuts.size(); ++i) {
        std::size_t cheapest = i;
        for (std::size_t way = i; way < ways.size(); way += cuts.size())
            if (ways[way].cost < ways[cheapest].cost)
                cheapest = way;
        ways[cheapest].cheapestOfCut = true;
    }
    std::stable_sort(ways.begin(), ways.end(), [](const Way& a, const Way& b) {
        return a.cheapestOfCut != b.cheapestOfCut ? a.cheapestOfCut : a.cost < b.cost;
    });
    ways.resize(std::min<std::size_t>(ways.size(), Kept));
    for (std::size_t i = 0; i < ways.size(); ++i)
        chord.choices[i] = ways[i].choice;
    m_ways = std::move(ways);
}

void CHandSplitter::Run(const AbortQuery& abort)
{
    if (m_chords.empty())
        return;
    BeginAtMiddleC();
    for (std::size_t i = 1; i < m_chords.size(); ++i) {
        if (abort && i % 256 == 0 && abort())
            ThrowNotationWarning(SplittingAborted, "Hand splitting aborted at user request");
        Extend(i);
    }
}

std::unordered_set<const CEvent*> CHandSplitter::GetNotesOfRightHand() const
{
    std::unordered_set<const CEvent*> notes;
    auto way = std::min_element(m_ways.begin(), m_ways.end(),
                                [](const Way& a, const Way& b) { return a.cost < b.cost; }) -
               m_ways.begin();
    for (std::size_t i = m_chords.size(); i-- > 1;) {
        const Chord& chord = m_chords[i];
        const Choice choice = chord.choices[static_cast<std::size_t>(way)];
        for (int n = 0; n < choice.cut; ++n)
            if (const Note& note = chord.notes[static_cast<std::size_t>(n)]; note.attack)
                notes.insert(note.event);
        way = choice.before;
    }
    return notes;
}

CTrack* AddHand(CUndoManager* undo, CTrack& source, CTrack* neighbour, const char* name)
{
    CTrack* hand = source.GetTrackList()->AddTrack(undo, true, neighbour, false);
    if (!hand)
        ThrowNotationException();
    hand->EnsureMeasureCount(undo, source.GetMeasureCount());
    hand->CopyInstrumentSettingsFrom(undo, source, false);
    hand->SetTransposition(undo, source.GetTransposition());
    hand->SetName(undo, source.GetName() + ' ' + name);
    hand->SetShortName(undo, name);
    return hand;
}

// What belongs to notes stands with the hand that plays them, pedal marks stand under both, and the others
// between them.
bool IsForLeftHand(const CEngrave& mark, const CLocation& where, const CTrack& right,
                   const CTrack& left)
{
    const auto begins = [](const CTrack& hand, const CLocation& location) {
        const auto* slice = hand.GetSliceAtLocation(location);
        return slice && slice->CountNotes().attacks > 0;
    };
    if (const auto* slur = As<CEngraveSlur>(&mark))
        return !HasEndsOf(right, *slur);
    return As<CEngravePedal>(&mark) ||
           ((As<CEngraveFingering>(&mark) || As<CEngraveOctave>(&mark) ||
             As<CEngraveSpelling>(&mark) || As<CEngraveTie>(&mark)) &&
            begins(left, where) && !begins(right, where));
}

// Grace notes are played by the hand that has the nearest note of the chord to which they lead.
void KeepGraceNotesTogether(const CTrack& track, std::unordered_set<const CEvent*>& right)
{
    for (const CEngraveOrnament* ornament : CollectOrnaments(track, 0, track.GetMeasureCount())) {
        const CLocation start = ornament->GetStartLocation(), main = ornament->GetEndLocation();
        const CTrackMeasureSlice* chord =
            As<CEngraveGraceNoteGroup>(ornament) ? track.GetSliceAtLocation(main) : nullptr;
        if (!chord || !chord->GetFirstNote())
            continue;
        for (const CEngraveNote* note : CollectNotesInRange(track, start, main)) {
            if (note->GetLocation() < start || note->GetLocation() >= main ||
                note->GetNotatedEnd() > main)
                continue;
            const CEngraveNote* nearest = chord->GetFirstNote();
            for (auto* other = nearest; other; other = other->GetNextInSlice())
                if (std::abs(other->GetPitch() - note->GetPitch()) <
                    std::abs(nearest->GetPitch() - note->GetPitch()))
                    nearest = other;
            if (right.contains(nearest->GetEventNoteOn()))
                right.insert(note->GetEventNoteOn());
            else
                right.erase(note->GetEventNoteOn());
        }
    }
}

}

std::optional<TrackPair> SplitHands(CTrack& track, CUndoManager* undo,
                                    const CRhythmStyleOptions& options, const AbortQuery& abort)
{
    try {
        const CPlainTrack plain(undo, track);
        CHandSplitter splitter(*plain);
        splitter.Run(abort);
        std::unordered_set<const CEvent*> right = splitter.GetNotesOfRightHand();
        KeepGraceNotesTogether(*plain, right);
        const auto isOfRightHand = [&](const CEventNoteOn& note) {
            return right.contains(note.GetOwner() ? note.GetOwner() : &note);
        };

        CTrack* rightHand = AddHand(undo, track, &track, "RH");
        CTrack* leftHand = AddHand(undo, track, rightHand, "LH");
        for (CTrack* hand : { rightHand, leftHand }) {
            EventCopyMap copies;
            hand->GetEventStream()->ReplaceWithCopyOf(undo, *plain->GetEventStream(), false,
                                                      &copies);
            // What both play together tells the places better than either alone.
            std::unordered_set<const CEvent*> ofOtherHand;
            for (const auto& [event, copy] : copies)
                if (const auto* note = As<CEventNoteOn>(event);
                    note && isOfRightHand(*note) != (hand == rightHand))
                    ofOtherHand.insert(copy);
            if (!TranscribeTrack(undo, options, *hand, abort, { .dropped = ofOtherHand }))
                ThrowNotationWarning(SplittingAborted, "Hand splitting aborted at user request");
            plain.GiveOrnamentsTo(*hand);
            hand->CopyKeySignaturesFrom(undo, track);
            hand->MarkAllMeasuresForEngraving(undo);
        }
        plain.Delete();
        for (CTrack* hand : { rightHand, leftHand })
            CopyMarks(undo, { &track }, *hand, [&](const CEngrave& mark, const CLocation& where) {
                return hand ==
                       (IsForLeftHand(mark, where, *rightHand, *leftHand) ? leftHand : rightHand);
            });
        return TrackPair{ rightHand, leftHand };
    } catch (const CNotationException&) {
        SetLastWarning(GetLastWarning().number, "Cannot split hands. " + GetLastWarning().text);
        return {};
    }
}

}

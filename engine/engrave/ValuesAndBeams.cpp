#include "engine/engrave/NoteValues.h"
#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/model/conductor/ConductorMeasure.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"
#include "engine/notation/Tuplet.h"
#include "engine/notation/VerticalMeasure.h"

#include <algorithm>

namespace NE {
namespace {

constexpr int ShortestTied = 30; // what is left over and shorter is not written
constexpr int To256ths(int units) { return units * 2 / 15; }
constexpr int ToUnits(int in256ths) { return in256ths * 15 / 2; }

// ---- The meter ----------------------------------------------------------------------------------

// Where beams may begin anew. Short measures of short beats, as 3/8, are one beam.
class CBeamGroups
{
public:
    explicit CBeamGroups(const CConductorMeasure& measure)
    {
        constexpr int Quarter = 480, DottedQuarter = 720;
        const CMeterDef& grouping = measure.GetBeamGrouping();
        const bool chosen = !(grouping == measure.GetMeter().GetBeamGroupingMeter());
        if (!chosen && grouping.GetMeasureLength() <= DottedQuarter)
            return;
        int end = 0;
        for (int i = 0; i < grouping.GetNumeratorPartCount(); ++i) {
            end += grouping.numeratorParts[i] * grouping.GetBeatUnitLength();
            if (chosen || end - (m_count ? m_ends[m_count - 1] : 0) >= Quarter)
                m_ends[m_count++] = end;
        }
    }
    int Find(int position) const
    {
        return static_cast<int>(std::upper_bound(m_ends, m_ends + m_count, position) - m_ends);
    }

private:
    int m_ends[4] = {};
    int m_count = 0;
};

// ---- One voice ----------------------------------------------------------------------------------

// A chord on its way into a beam: how many beams it can share with its neighbours.
struct Value
{
    CChord* chord;
    int start;
    int left, right;
    int group;             // of beats
    const CTuplet* tuplet; // or null

    int End() const { return start + chord->duration - chord->leadIn; }
    int Beams() const { return chord->durationClass; }
    bool IsTremolo() const { return chord->ornamentType >= CEngraveOrnament::SingleTremolo; }
    bool IsTremoloOfTwo() const
    {
        return chord->ornamentType == CEngraveOrnament::TremoloBetweenChords;
    }
};

class CVoiceValues
{
public:
    CVoiceValues(CMeasure& measure, const CTrackMeasure& source, int voice)
        : m_measure(measure), m_source(source), m_conductor(*measure.GetConductorMeasure()),
          m_groups(m_conductor), m_voice(voice)
    {
        for (CChordCell* cell : ChordCells(measure))
            if (CChord* chord = cell->GetChords()[voice])
                (chord->IsGrace() ? m_graceChords : m_chords).push_back(chord);
        for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext())
            if (const auto* of = slice->GetVoice(voice); of && of->GetCollapsedTieLength())
                m_collapsed.push_back({ slice->GetPosition(), of->GetCollapsedTieLength() });
    }

    void Notate();
    void Beam();
    void NotateGraceNotes();

private:
    struct TupletPlace
    {
        CTuplet* tuplet = nullptr;
        int start = 0, length = 0, kind = 0;
        bool Holds(int position) const { return position >= start && position < start + length; }
    };

    const TupletPlace& FindTuplet(const CChord& chord);
    int GetCollapsedLength(const CChord& chord, int duration) const;
    int NotateChord(CChord& chord);
    CChord* Continue(CChord& chord, int length);
    bool BelongTogether(const Value& a, const Value& b) const;
    void MakeBeam(Value* first, Value* last);
    void JoinEqualFours(CBeam& beam) const;

    CMeasure& m_measure;
    const CTrackMeasure& m_source;
    const CConductorMeasure& m_conductor;
    NotatedValue NotatePlain(bool isRest, int position, int length) const
    {
        return NotateInMeasure(isRest, To256ths(position), To256ths(length), m_conductor.GetMeter(),
                               m_conductor.GetBeamGrouping());
    }

    const CBeamGroups m_groups;
    const int m_voice;
    TupletPlace m_tuplet;
    std::vector<CChord*> m_chords, m_graceChords;
    // Where the user wants one value instead of two that are tied, and how long it is.
    std::vector<std::pair<CSlice, int>> m_collapsed;
    std::vector<Value> m_values;
};

const CVoiceValues::TupletPlace& CVoiceValues::FindTuplet(const CChord& chord)
{
    const int position = chord.GetSlice().ToUnits();
    if (!m_tuplet.Holds(position)) {
        m_tuplet = {};
        const CTrackMeasureZone* zone = m_source.FindZone(m_voice, chord.GetSlice());
        if (zone && !(zone->IsIdle() && m_measure.GetScore()->filter.showsOrnamentsAsSigns)) {
            m_tuplet.start = zone->GetStart().ToUnits();
            m_tuplet.length = zone->GetEnd().ToUnits() - m_tuplet.start;
            m_tuplet.kind = zone->GetTupletKind();
        }
        if (m_tuplet.kind)
            m_tuplet.tuplet = new CTuplet(m_measure, zone->GetStart(), m_tuplet.kind);
    }
    return m_tuplet;
}

// Returns how much of the duration the user wants as one value; 0 without such a wish.
int CVoiceValues::GetCollapsedLength(const CChord& chord, int duration) const
{
    for (const auto& [position, length] : m_collapsed)
        if (position == chord.GetSlice())
            return std::min(length, duration);
    return 0;
}

// Gives the chord its value and returns the units that the value does not hold.
int CVoiceValues::NotateChord(CChord& chord)
{
    const TupletPlace& place = FindTuplet(chord);
    // Grace notes on the beat have taken the chord's place and some of its time.
    const int position = chord.GetSlice().ToUnits() + chord.leadIn;
    // Two chords that alternate are each written as long as both together.
    const int share = chord.ornamentType == CEngraveOrnament::TremoloBetweenChords ? 2 : 1;
    const int duration = (chord.duration - chord.leadIn) * share;
    Value entry{ &chord, position, 0, 0, m_groups.Find(position), place.tuplet };
    const int whole = share > 1 ? duration : GetCollapsedLength(chord, duration);
    NotatedValue value;
    int rest;
    if (place.tuplet) {
        // As written: a triplet's eighth has two thirds of the time of an eighth.
        const int kind = place.kind, normal = GetTupletNormalCount(kind);
        const auto written = [&](int units) { return units * kind * 2 / (normal * 15); };
        value = NotateTupletDuration(chord.IsRest(), written(position - place.start),
                                     written(duration), kind, To256ths(place.length) / normal);
        rest = value.remainder * normal * 15 / (kind * 2);
        place.tuplet->AddChord(chord);

        // To the notes around, the tuplet is one value.
        entry.group = m_groups.Find(place.start);
        const NotatedValue all = NotatePlain(false, place.start, place.length);
        if (position == place.start)
            value.left = std::min(value.left, std::max(all.left, 1));
        if (position + duration >= place.start + place.length)
            value.right = std::min(value.right, std::max(all.right, 1));
    } else if (const NoteValue one = whole ? DecomposeDuration(whole) : NoteValue();
               whole && one.plain && !one.tuplet && !chord.IsRest()) {
        value = { one.valueClass, one.valueClass, one.dots, 0 };
        rest = duration - whole;
    } else {
        value = NotatePlain(chord.IsRest(), position, duration);
        rest = ToUnits(value.remainder);
    }
    rest = share > 1 ? 0 : std::clamp(rest, 0, std::max(chord.duration - 1, 0));
    chord.durationClass = static_cast<std::int8_t>(std::max(value.left, value.right));
    chord.dots = static_cast<std::uint8_t>(value.dots);
    chord.duration -= rest;
    entry.left = value.left;
    entry.right = value.right;
    m_values.push_back(entry);
    return rest;
}

CChord* CVoiceValues::Continue(CChord& chord, int length)
{
    CSlice position = chord.GetSlice().AddUnits(chord.duration);
    while (std::any_of(m_graceChords.begin(), m_graceChords.end(),
                       [&](const CChord* grace) { return grace->GetSlice() == position; }))
        position = position.SubtractUnits(1); // in front of the grace notes
    CChord* next;
    if (chord.IsRest()) {
        next = &m_measure.GetRest(position, m_voice);
    } else {
        next = &m_measure.GetChord(position, m_voice);
        next->kind = CChord::Notes;
        if (chord.ornamentType == CEngraveOrnament::SingleTremolo) {
            next->ornamentType = chord.ornamentType;
            next->tremoloStrokes = chord.tremoloStrokes;
        }
        for (CNoteHead* head : CChain(chord.GetFirstNoteHead())) {
            auto* tied = new CNoteHead(*next, head->step, head->GetPitch(), nullptr);
            if (CTie* on = head->GetOutgoingTie())
                on->SplitAt(*tied);
            else
                new CTie(*head, *tied);
        }
    }
    next->duration = length;
    return next;
}

void CVoiceValues::Notate()
{
    for (CChord* chord : m_chords)
        while (chord) {
            const int rest = NotateChord(*chord);
            chord = rest >= ShortestTied ? Continue(*chord, rest) : nullptr;
        }
}

// The values of a group are the same, whatever is played.
void CVoiceValues::NotateGraceNotes()
{
    for (auto first = m_graceChords.begin(), end = first; first != m_graceChords.end();
         first = end) {
        const CEngraveGraceNoteGroup* group = (*first)->graceGroup;
        end = std::find_if(first, m_graceChords.end(),
                           [&](const CChord* chord) { return chord->graceGroup != group; });
        const int beams = group->GetFlagCount();
        auto* beam = beams && end - first > 1 ? new CBeam(m_measure) : nullptr;
        for (auto chord = first; chord != end; ++chord) {
            (*chord)->durationClass = static_cast<std::int8_t>(beams);
            if (beam)
                beam->AddNode(**chord, beams, chord + 1 == end ? 0 : beams);
        }
    }
}

// ---- Beams --------------------------------------------------------------------------------------

// A beam may lead over a short rest between two eighths, not over one that takes an eighth's place.
bool EndsBeam(const Value& value)
{
    return value.chord->IsRest() && !value.tuplet && value.start % 240 == 0;
}

bool CVoiceValues::BelongTogether(const Value& a, const Value& b) const
{
    if (a.IsTremolo() || b.IsTremolo())
        return a.IsTremoloOfTwo() && !a.chord->isTremoloPartner && b.chord->isTremoloPartner;
    return !EndsBeam(a) && !EndsBeam(b) && a.Beams() > 0 && b.Beams() > 0 &&
           b.start - a.End() < ShortestTied && !(a.chord->IsRest() && b.chord->IsRest()) &&
           (a.group == b.group || (a.tuplet && a.tuplet == b.tuplet));
}

void CVoiceValues::Beam()
{
    for (auto first = m_values.begin(); first != m_values.end();) {
        auto last = first;
        while (last + 1 != m_values.end() && BelongTogether(*last, *(last + 1)))
            ++last;
        MakeBeam(&*first, &*last);
        first = last + 1;
    }
}

void CVoiceValues::MakeBeam(Value* first, Value* last)
{
    // Only in a tuplet a rest is the first or last under a beam.
    while (first < last && first->chord->IsRest() && !first->tuplet)
        ++first;
    while (first < last && last->chord->IsRest() && !last->tuplet)
        --last;
    if (std::count_if(first, last + 1, [](const Value& v) { return !v.chord->IsRest(); }) < 2)
        return;

    if (first->IsTremoloOfTwo()) {
        const int beams = std::max<int>(first->chord->tremoloStrokes, 1);
        auto* strokes = new CBeam(m_measure);
        strokes->AddNode(*first->chord, 0, beams);
        strokes->AddNode(*last->chord, beams, 0);
        return;
    }

    // Sixteenths of a beat of three eighths stay together; in other meters each eighth's do.
    const bool byThree = m_conductor.GetMeter().denominator >= 8;
    const auto shared = [&](const Value& value, const Value& neighbour, int byPosition) {
        return std::max(byPosition,
                        byThree ? std::min({ value.Beams(), neighbour.Beams(), 2 }) : 1);
    };
    auto* beam = new CBeam(m_measure);
    for (Value* value = first; value <= last; ++value) {
        const int left = value == last    ? value->Beams()
                         : value == first ? 0
                                          : shared(*value, value[-1], value->left);
        const int right = value == first  ? value->Beams()
                          : value == last ? 0
                                          : shared(*value, value[1], value->right);
        beam->AddNode(*value->chord, left, right);
    }
    if (m_conductor.GetMeter().denominator <= 4)
        JoinEqualFours(*beam);
}

// Four equal notes that make up a beat, or half of one, share all their beams.
void CVoiceValues::JoinEqualFours(CBeam& beam) const
{
    for (CBeamNode* node = beam.GetFirstNode(); node;) {
        const CChord& chord = node->GetChord();
        const int length = chord.duration;
        CBeamNode* four[4] = { node };
        int count = 1;
        while (count < 4 && (four[count] = four[count - 1]->GetNext()) &&
               four[count]->GetChord().duration == length)
            ++count;
        const bool onGrid = length > 0 && length < 240 && length % 15 == 0 &&
                            chord.GetSlice().ToUnits() % (4 * length) == 0;
        if (count < 4 || !onGrid) {
            node = node->GetNext();
            continue;
        }
        const std::int8_t beams = chord.durationClass;
        for (int i = 0; i < 4; ++i) {
            if (i > 0)
                four[i]->joinedLeft = four[i]->left = beams;
            if (i < 3)
                four[i]->right = four[i]->own = beams;
        }
        node = four[3]->GetNext();
    }
}
}

void NotateValuesAndBeams(CMeasure& measure, const CTrackMeasure& source)
{
    for (const int voice : AllVoices) {
        CVoiceValues values(measure, source, voice);
        values.Notate();
        values.Beam();
        values.NotateGraceNotes();
    }
}
}

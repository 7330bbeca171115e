#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngravingFilter.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/StaffRow.h"

#include <algorithm>

namespace NE {
namespace {

// By value, from the whole rest to the one of a 256th.
constexpr int DefaultSteps[] = { 3, 3, 3, 3, 3, 3, 5, 7, 7 };
// A whole rest hangs from the line, a half rest lies on it, and the others have it in their middle.
constexpr int DefaultStepsOnOneLine[] = { 1, -1, -1, -1, -1, -1, 1, 3, 3 };
constexpr int Heights[] = { -1, -1, 2, 2, 4, 6, 8, 10, 12 };
int ValueIndex(const CChord& rest) { return std::clamp(rest.durationClass + 2, 0, 8); }

// How far the sign reaches above and below its step, in thirds of a step.
struct Reach
{
    int above, below;
};
constexpr Reach Reaches[] = { { 3, 2 },  { 1, 4 },  { 7, 12 },  { 2, 10 }, { 2, 16 },
                              { 8, 16 }, { 8, 22 }, { 14, 22 }, { 14, 28 } };

constexpr int OfVoice[] = { 0, -4, 4 }; // the upper voice's rests stand higher

// The head that is nearest to where the voice's rests go.
int GetReferenceStep(const CChord& chord)
{
    const bool lowest =
        chord.GetVoice() == UpperVoice || (chord.GetVoice() == SingleVoice && chord.IsStemUp());
    return (lowest ? chord.GetLastNoteHead() : chord.GetFirstNoteHead())->step;
}

// Rests wait until the next chord of their voice is known: they stand between the two.
class CRestQueue
{
public:
    void Add(CRest& rest) { m_rests.push_back(&rest); }
    void SettleBefore(const CChord& next)
    {
        Settle(&next);
        m_previous = &next;
    }
    void SettleAlone()
    {
        Settle(nullptr);
        m_previous = nullptr;
    }

private:
    void Settle(const CChord* next)
    {
        for (CRest* rest : m_rests)
            rest->step = static_cast<std::int16_t>(
                rest->GetBeamNode() || !rest->GetVoice()
                    ? OnSpace(*rest, ClearOfOtherVoice(*rest, FindStep(*rest, next)))
                    : FindStepInVoice(*rest, next));
        m_rests.clear();
    }

    // In its voice's half of the staff, on the side where its voice goes on, clear of what the other
    // voice has there.
    int FindStepInVoice(const CRest& rest, const CChord* next) const
    {
        const bool upper = rest.GetVoice() == UpperVoice;
        const CChord* other = rest.GetCell().GetChords()[GetOppositeVoice(rest.GetVoice())];
        const CChord* own = next ? next : m_previous;
        int middle = upper ? 1 : 7;
        if (other && other->IsRest() && !other->IsHidden())
            middle = upper ? -1 : 9;
        else if (own)
            middle = upper ? std::clamp(GetReferenceStep(*own), -1, 3)
                           : std::clamp(GetReferenceStep(*own), 5, 9);

        const Reach reach = Reaches[ValueIndex(rest)];
        int step = middle - (reach.below - reach.above) / 6;
        step -= step % 2 == 0; // hooks and dots stand in spaces
        if (!other || !other->GetFirstNoteHead())
            return step;
        constexpr int Distance = 5; // from the middle of the head, in thirds
        if (upper) {
            while (3 * step + reach.below > 3 * other->GetFirstNoteHead()->step - Distance)
                step -= 2;
        } else {
            while (3 * step - reach.above < 3 * other->GetLastNoteHead()->step + Distance)
                step += 2;
        }
        return step;
    }

    int FindStep(const CRest& rest, const CChord* next) const
    {
        if (!m_previous && !next)
            return DefaultSteps[ValueIndex(rest)] + OfVoice[rest.GetVoice()];
        const int after = GetReferenceStep(next ? *next : *m_previous);
        const int before = m_previous ? GetReferenceStep(*m_previous) : after;
        if (!m_previous || !next)
            return after;
        const int start = m_previous->GetSlice().ToUnits(), end = next->GetSlice().ToUnits();
        return before + (rest.GetSlice().ToUnits() - start) * (after - before) / (end - start);
    }

    static int ClearOfOtherVoice(const CRest& rest, int step)
    {
        constexpr int Distance = 3;
        if (rest.GetVoice() == SingleVoice)
            return step;
        const CChord* other = rest.GetCell().GetChords()[GetOppositeVoice(rest.GetVoice())];
        if (!other || !other->GetFirstNoteHead())
            return step;
        return rest.GetVoice() == UpperVoice
                   ? std::min(step, other->GetFirstNoteHead()->step - Distance)
                   : std::max(step, other->GetLastNoteHead()->step + Distance);
    }

    static int OnSpace(const CRest& rest, int step)
    {
        const bool up =
            rest.GetVoice() == UpperVoice || (rest.GetVoice() == SingleVoice && rest.IsStemUp());
        if (!up)
            return step % 2 ? step : step + 1;
        step -= Heights[ValueIndex(rest)];
        return step % 2 ? step : step - 1;
    }

    const CChord* m_previous = nullptr;
    std::vector<CRest*> m_rests;
};

void PlaceRestsOnOneLine(CMeasure& measure)
{
    ForEachChord(measure, [](CChord& chord) {
        if (chord.IsRest())
            static_cast<CRest&>(chord).step = static_cast<std::int16_t>(
                DefaultStepsOnOneLine[ValueIndex(chord)] + OfVoice[chord.GetVoice()]);
    });
}
}

namespace {

// One rest stands for both: in the middle of the staff, or between the notes that are beamed with it.
void JoinRests(CRest& upper, CRest& lower)
{
    const int middle = (upper.step + lower.step) / 2;
    if (upper.GetBeamNode() || lower.GetBeamNode())
        upper.step = lower.step = static_cast<std::int16_t>(middle - (middle % 2 == 0));
    else
        upper.step = static_cast<std::int16_t>(DefaultSteps[ValueIndex(upper)]);
    lower.ModifyStateFlags(CNotation::HiddenByLayout, true);
}

// The upper one wholly above the lower one. A beam would have to move with its rest.
void KeepApart(CRest& upper, CRest& lower)
{
    constexpr int Gap = 1; // in thirds of a step
    const bool moveUpper = !upper.GetBeamNode() || lower.GetBeamNode();
    const bool moveLower = !lower.GetBeamNode() || upper.GetBeamNode();
    while (3 * upper.step + Reaches[ValueIndex(upper)].below + Gap >
           3 * lower.step - Reaches[ValueIndex(lower)].above) {
        if (moveUpper)
            upper.step -= 2;
        if (moveLower)
            lower.step += 2;
    }
}

void PlaceRestsOfBothVoices(const CChordCell& cell)
{
    CRest* upper = As<CRest>(cell.GetChords()[UpperVoice]);
    CRest* lower = As<CRest>(cell.GetChords()[LowerVoice]);
    const auto isGrey = [](const CRest& rest) {
        return (rest.GetStateFlags() & CNotation::HiddenRest) != 0;
    };
    if (!upper || !lower || upper->IsHidden() || lower->IsHidden() ||
        isGrey(*upper) != isGrey(*lower))
        return;
    if (upper->durationClass == lower->durationClass && upper->dots == lower->dots)
        JoinRests(*upper, *lower);
    else
        KeepApart(*upper, *lower);
}
}

// Rests stand in the middle of the staff while one voice sounds, or under their beam; with two
// voices each follows the notes of its own, clear of the other's.
void PlaceRests(CMeasure& measure)
{
    if (measure.GetRow().GetLineCount() == 1)
        return PlaceRestsOnOneLine(measure);

    CRestQueue queues[3];
    for (CChordCell* cell : ChordCells(measure)) {
        auto& chords = cell->GetChords();
        if (chords[SingleVoice]) {
            queues[1].SettleAlone();
            queues[2].SettleAlone();
        } else {
            queues[0].SettleAlone();
        }
        for (CChord* chord : chords) {
            if (!chord)
                continue;
            CRestQueue& queue = queues[chord->GetVoice()];
            if (!chord->IsRest()) {
                queue.SettleBefore(*chord);
            } else if (chord->GetVoice() != SingleVoice || chord->GetBeamNode()) {
                queue.Add(static_cast<CRest&>(*chord));
            } else {
                static_cast<CRest&>(*chord).step =
                    static_cast<std::int16_t>(DefaultSteps[ValueIndex(*chord)]);
                queue.SettleAlone();
            }
        }
    }
    for (CRestQueue& queue : queues)
        queue.SettleAlone();
    for (CChordCell* cell : ChordCells(measure))
        PlaceRestsOfBothVoices(*cell);
}

void HideRests(CMeasure& measure, const CTrackMeasure& source, const CEngravingFilter& filter)
{
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext())
        for (const int voice : AllVoices) {
            const CTrackMeasureSliceVoice* record = slice->GetVoice(voice);
            if (!record || !record->GetRestPlacement())
                continue;
            const CChordCell* cell = measure.FindChordCell(slice->GetPosition());
            CChord* chord = cell ? cell->GetChords()[voice] : nullptr;
            if (chord && chord->IsRest())
                chord->ModifyStateFlags(filter.showsHiddenRests ? CNotation::HiddenRest
                                                                : CNotation::HiddenByLayout,
                                        true);
        }
}
}

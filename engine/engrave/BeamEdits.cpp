#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"

#include <algorithm>

namespace NE {
namespace {

bool CanJoin(const CChord& first, const CChord& second)
{
    const bool rests = first.IsRest() || second.IsRest();
    // Grace notes on the beat stand where their main note would.
    const int start = second.GetSlice().ToUnits() + second.leadIn;
    return first.durationClass > 0 && second.durationClass > 0 &&
           (!rests || (first.GetTuplet() && first.GetTuplet() == second.GetTuplet())) &&
           first.GetSlice().ToUnits() + first.duration == start;
}

// Between two neighbours. What they have more than that are short pieces.
void Share(CBeamNode& first, CBeamNode& second, int beams)
{
    const std::int8_t ofFirst = first.GetChord().durationClass,
                      ofSecond = second.GetChord().durationClass;
    const auto shared = static_cast<std::int8_t>(std::min<int>({ beams, ofFirst, ofSecond }));
    first.right = second.joinedLeft = shared;
    first.own = first.left < ofFirst ? ofFirst : shared;
    second.left = second.own < ofSecond ? ofSecond : shared;
}

void Join(CMeasure& measure, CChord& first, CChord& second)
{
    CBeam *left = first.GetBeam(), *right = second.GetBeam();
    if (left && left == right)
        return;
    if (left && right)
        left->Merge(*right);
    else if (left)
        left->AddNode(second, second.durationClass, 0);
    else if (right)
        right->PrependChord(first);
    else {
        auto* beam = new CBeam(measure);
        beam->AddNode(first, 0, first.durationClass);
        beam->AddNode(second, second.durationClass, 0);
    }
    Share(*first.GetBeamNode(), *second.GetBeamNode(),
          left && right ? 1 : std::min(first.durationClass, second.durationClass));
}

void ApplyEdit(CMeasure& measure, const CEngraveBeamGroup& edit, CChord& first, CChord& second)
{
    const int kind = edit.GetKind();
    if (kind != CEngraveBeamGroup::Break)
        Join(measure, first, second); // also where the meter asks for none
    CBeamNode *left = first.GetBeamNode(), *right = second.GetBeamNode();
    if (!left || !right || left->GetNext() != right)
        return;
    if (kind == CEngraveBeamGroup::Break)
        left->GetBeam().BreakBefore(*right);
    else if (kind == CEngraveBeamGroup::Connect)
        Share(*left, *right, std::max(first.durationClass, second.durationClass));
    else if (kind == CEngraveBeamGroup::TakeAway)
        Share(*left, *right, std::max(left->right - edit.GetRepeatCount(), 1));
}
}

CChord* FindBeamNeighbour(const CChord& chord, bool after)
{
    CChord* before = nullptr;
    bool passed = false;
    for (const CChordCell* cell : ChordCells(*chord.GetMeasure())) {
        CChord* other = cell->GetChords()[chord.GetVoice()];
        if (other == &chord) {
            if (!after)
                return before && CanJoin(*before, chord) ? before : nullptr;
            passed = true;
        } else if (other && !other->IsGrace()) {
            if (passed)
                return CanJoin(chord, *other) ? other : nullptr;
            before = other;
        }
    }
    return nullptr;
}

// An edit whose chords no longer follow each other waits until they do again.
void ApplyBeamEdits(CMeasure& measure, const CTrackMeasure& source)
{
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext())
        for (const int voice : AllVoices) {
            const CTrackMeasureSliceVoice* record = slice->GetVoice(voice);
            const CEngraveBeamGroup* edit = record ? record->GetBeamGroup() : nullptr;
            const CChordCell* from = edit ? measure.FindChordCell(slice->GetPosition()) : nullptr;
            CChord* first = from ? from->FindChord(voice) : nullptr;
            CChord* second = first ? FindBeamNeighbour(*first, true) : nullptr;
            if (second && second->GetSlice() == edit->GetSecondChord().slice)
                ApplyEdit(measure, *edit, *first, *second);
        }
}
}

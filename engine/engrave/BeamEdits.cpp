#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/model/TrackMeasure.h"
#include "engine/model/TrackMeasureSliceVoice.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"

#include <algorithm>

namespace NE {
namespace {

// Only short notes that follow each other can have a beam in common; with rests, only in a tuplet.
bool CanJoin(const CChord& first, const CChord& second)
{
    const bool rests = first.IsRest() || second.IsRest();
    return first.durationClass > 0 && second.durationClass > 0 &&
           (!rests || (first.GetTuplet() && first.GetTuplet() == second.GetTuplet())) &&
           first.GetSlice().ToUnits() + first.duration == second.GetSlice().ToUnits();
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
    if (edit.GetKind() == CEngraveBeamGroup::Join)
        return Join(measure, first, second);
    CBeamNode *left = first.GetBeamNode(), *right = second.GetBeamNode();
    if (!left || !right || left->GetNext() != right)
        return;
    if (edit.GetKind() == CEngraveBeamGroup::Break)
        left->GetBeam().BreakBefore(*right);
    else if (edit.GetKind() == CEngraveBeamGroup::Connect)
        Share(*left, *right, std::max(first.durationClass, second.durationClass));
    else if (edit.GetKind() == CEngraveBeamGroup::TakeAway)
        Share(*left, *right, std::max(left->right - edit.GetRepeatCount(), 1));
}
}

// An edit whose chords no longer follow each other waits until they do again.
void ApplyBeamEdits(CMeasure& measure, const CTrackMeasure& source)
{
    for (auto* slice = source.GetFirstSlice(); slice; slice = slice->GetNext())
        for (int voice = 0; voice <= 2; ++voice) {
            const CTrackMeasureSliceVoice* record = slice->GetVoice(voice);
            const CEngraveBeamGroup* edit = record ? record->GetBeamGroup() : nullptr;
            const CChordCell* from = edit ? measure.FindChordCell(slice->GetPosition()) : nullptr;
            const CChordCell* to =
                from ? measure.FindChordCell(edit->GetSecondChord().slice) : nullptr;
            CChord* first = from ? from->FindChord(voice) : nullptr;
            CChord* second = to ? to->FindChord(voice) : nullptr;
            if (first && second && CanJoin(*first, *second))
                ApplyEdit(measure, *edit, *first, *second);
        }
}
}

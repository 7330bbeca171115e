#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveTie.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Tie.h"

#include <algorithm>

namespace NE {
namespace {

constexpr int MiddleStep = 4;

// The ties that leave one cell, from the top.
struct TiesOfCell
{
    std::vector<CNoteHead*> heads; // all, also without ties
    std::vector<CNoteHead*> tied;
    bool voiced = false;                  // one of two voices, here or where a tie leads
    const CNoteHead* displaced = nullptr; // when only one stands on the unusual side of its stem

    explicit TiesOfCell(const CChordCell& cell) : heads(cell.GetNoteHeads())
    {
        int displacedHeads = 0;
        for (CNoteHead* head : heads) {
            voiced |= head->GetVoice() != SingleVoice;
            if (const CNoteHead* next = head->GetNextTiedNoteHead()) {
                voiced |= next->GetVoice() != SingleVoice;
                tied.push_back(head);
                if (head->flipped) {
                    displaced = head;
                    ++displacedHeads;
                }
            }
        }
        if (displacedHeads != 1)
            displaced = nullptr;
    }
};

// The user's choice is kept with the note that the tie leaves.
std::optional<bool> GetForcedDirection(const CNoteHead& head)
{
    const CTrackMeasureSlice* slice = head.GetChord().GetTrackSlice();
    const CEngraveTie* choice = slice ? slice->FindMark<CEngraveTie>() : nullptr;
    const auto direction = choice ? choice->GetTieDirection(head.GetPitch()) : std::nullopt;
    if (!direction)
        return {};
    return *direction == CEngraveTie::Direction::Up;
}

// A single tie bows away from the stems, and outwards from a chord.
bool IsSingleTieUp(const CNoteHead& head, const TiesOfCell& cell)
{
    const bool chord = cell.heads.size() > 1;
    if (chord && &head == cell.heads.front())
        return true;
    if (chord && &head == cell.heads.back())
        return false;
    const CChord &from = head.GetChord(), &to = head.GetNextTiedNoteHead()->GetChord();
    return from.IsStemUp() == to.IsStemUp() ? !from.IsStemUp() : head.step <= MiddleStep;
}

// Of several, the upper ones bow up and the lower ones down. A head on the unusual side of its stem
// sends its tie away from its neighbour's.
bool IsUpAmongSeveral(const CNoteHead& head, const TiesOfCell& cell)
{
    if (const CNoteHead* displaced = cell.displaced) {
        const bool up = displaced->GetChord().IsStemUp();
        if (&head == displaced)
            return up;
        if (head.step == displaced->step + (up ? 1 : -1))
            return !up;
    }
    return &head == cell.tied.front() || (&head != cell.tied.back() && head.step <= MiddleStep);
}
}

void SetTieDirections(CMeasure& measure, CNotateDC& dc)
{
    constexpr int Height = 64;
    if (measure.GetTies().IsEmpty())
        return;
    for (CChordCell* chords : ChordCells(measure)) {
        const TiesOfCell cell(*chords);
        bool wentDown = false;
        for (const CNoteHead* head : cell.tied) {
            bool up = cell.voiced            ? head->GetVoice() == UpperVoice
                      : wentDown             ? false
                      : cell.tied.size() > 1 ? IsUpAmongSeveral(*head, cell)
                                             : IsSingleTieUp(*head, cell);
            up = GetForcedDirection(*head).value_or(up);
            wentDown |= !up;
            head->GetOutgoingTie()->SetCurvature(up ? -Height : Height);
        }
    }
}
}

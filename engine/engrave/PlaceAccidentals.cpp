#include "engine/engrave/ChordSides.h"
#include "engine/engrave/Stages.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"

#include <algorithm>
#include <cstdlib>

namespace NE {
namespace {

// The first to take their place are heads that stand nearest to it: those right of an upward stem
// keep the others' accidentals away from them.
int GetTurn(const CNoteHead& head)
{
    const bool up = head.GetChord().IsStemUp();
    return !head.flipped ? 1 : up ? 0 : 2;
}

// In turns, and in each from the top: then the octave of the last one, which can stand above or
// below it, else the farthest, so that neighbours do not push each other outwards.
std::vector<CNoteHead*> ChooseOrder(const CChordCell& cell)
{
    std::vector<CNoteHead*> order;
    ForEachNoteHead(cell, [&](CNoteHead& head) {
        if (IsAccidentalCode(head.accidental))
            order.push_back(&head);
    });
    std::stable_sort(order.begin(), order.end(), [](const CNoteHead* a, const CNoteHead* b) {
        return GetTurn(*a) != GetTurn(*b) ? GetTurn(*a) < GetTurn(*b) : a->step < b->step;
    });
    for (std::size_t i = 1; i < order.size(); ++i) {
        const CNoteHead& last = *order[i - 1];
        const auto turnEnd =
            std::find_if(order.begin() + i, order.end(), [&](const CNoteHead* head) {
                return GetTurn(*head) != GetTurn(*order[i]);
            });
        const auto suits = [&](const CNoteHead* head) {
            const int distance = std::abs(head->step - last.step);
            return distance && distance % 7 == 0 ? 1000 : distance;
        };
        const auto next = std::max_element(
            order.begin() + i, turnEnd,
            [&](const CNoteHead* a, const CNoteHead* b) { return suits(a) < suits(b); });
        std::rotate(order.begin() + i, next, next + 1);
    }
    return order;
}
}

void PlaceAccidentals(CMeasure& measure, CNotateDC& dc)
{
    for (CChordCell* cell : ChordCells(measure)) {
        const std::vector<CNoteHead*> heads = ChooseOrder(*cell);
        if (heads.empty())
            continue;
        CBlockRegion taken = GetCellSide(*cell, Side::Left, dc);
        for (CNoteHead* head : heads) {
            const CRect sign =
                dc.GetAccidentalRect(head->accidental, head->GetChord().IsGrace(), head->step, 0);
            const int left =
                taken.GetMaxHeightBetween(sign.top, sign.bottom) + dc.AccidentalGap + sign.right;
            head->accidentalOffset = static_cast<std::int16_t>(-left);
            taken.MergeMax(CBlock{ sign.top, sign.bottom, left });
        }
    }
}
}

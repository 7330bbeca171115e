#include "engine/engrave/ChordSides.h"
#include "engine/engrave/Stages.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"

#include <algorithm>
#include <climits>

namespace NE {
namespace {

bool HasDots(const CChordCell& cell)
{
    return std::any_of(
        std::begin(cell.GetChords()), std::end(cell.GetChords()),
        [](const CChord* chord) { return chord && chord->dots && chord->GetFirstNoteHead(); });
}

// The dot of a note on a line stands in the space above, or below when that is taken.
int ChooseSpace(int step, int previousSpace)
{
    if (step % 2)
        return step;
    return previousSpace == step - 1 ? step + 1 : step - 1;
}
}

// Dots of one voice stand under each other, right of everything at their height.
void PlaceDots(CMeasure& measure, CNotateDC& dc)
{
    constexpr int StepHeight = 32, Gap = 12;
    for (CChordCell* cell : ChordCells(measure)) {
        if (!HasDots(*cell))
            continue;
        const CBlockRegion heads = GetCellSide(*cell, Side::Right, dc);
        int x = 0, space = INT_MIN;
        for (CChord* chord : cell->GetChords()) {
            if (!chord || !chord->dots)
                continue;
            x = std::max(x, dc.NoteHeadRightHalf + (chord->IsStemUp() ? dc.StemWidth : 0));
            for (CNoteHead* head : CChain(chord->GetFirstNoteHead())) {
                space = ChooseSpace(head->step, space);
                head->dotY = static_cast<std::int16_t>((space - head->step) * StepHeight);
                const CRect dot = dc.GetDotRect(space, 0, 0);
                x = std::max(
                    x, heads.GetMaxHeightBetween(dot.top - StepHeight, dot.bottom + StepHeight));
            }
            for (CNoteHead* head : CChain(chord->GetFirstNoteHead()))
                head->dotX = static_cast<std::int16_t>(x + Gap);
        }
    }
}
}

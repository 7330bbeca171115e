#include "engine/engrave/ChordSides.h"

#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"

namespace NE {
namespace {

void AddRect(CBlockRegion& region, Side side, const CRect& rect)
{
    if (!rect.IsEmpty())
        region.MergeMax(
            CBlock{ rect.top, rect.bottom, side == Side::Left ? -rect.left : rect.right });
}
}

void AddChordSide(const CChord& chord, Side side, CNotateDC& dc, CBlockRegion& region)
{
    if (chord.IsRest())
        return;
    std::vector<CRect> pieces;
    MeasureDrawing(chord, dc, &pieces); // stem, flags and ledger lines
    for (const CRect& piece : pieces)
        AddRect(region, side, piece);
    // Without the head's accidental, which has no place yet.
    for (const CNoteHead* head : CChain(chord.GetFirstNoteHead()))
        AddRect(region, side, head->GetRect(dc, true));
}

CBlockRegion GetCellSide(const CChordCell& cell, Side side, CNotateDC& dc)
{
    CBlockRegion region;
    for (const CChord* chord : cell.GetChords())
        if (chord)
            AddChordSide(*chord, side, dc, region);
    return region;
}
}

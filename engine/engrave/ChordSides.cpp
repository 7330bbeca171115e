#include "engine/engrave/ChordSides.h"

#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/StaffRow.h"

namespace NE {
namespace {

void AddRect(CBlockRegion& region, Side side, const CRect& rect)
{
    if (!rect.IsEmpty())
        region.MergeMax(
            CBlockRegion(rect.top, rect.bottom, side == Side::Left ? -rect.left : rect.right));
}

bool NeedsLedgerLine(const CNoteHead& head, int staffLines)
{
    return head.step <= -2 || head.step >= 2 * staffLines;
}
}

void AddChordSide(const CChord& chord, Side side, CNotateDC& dc, CBlockRegion& region)
{
    const bool up = chord.IsStemUp(), cue = chord.IsGrace();
    const int x = chord.xOffset, lines = chord.GetCell().GetMeasure()->GetRow().GetLineCount();
    for (CNoteHead* head : CChain(chord.GetFirstNoteHead())) {
        AddRect(
            region, side,
            dc.GetNoteHeadRect(head->GetHeadGlyph(), cue, head->step, x, up, head->IsLeftOfStem()));
        if (NeedsLedgerLine(*head, lines))
            AddRect(region, side,
                    dc.GetLedgerLineRect(head->step / 2 * 2, cue, x, up, head->flipped));
    }
    if (chord.IsRest() || chord.durationClass < -1)
        return;
    const int end = chord.GetStemEnd();
    const int step = (up ? chord.GetLastNoteHead() : chord.GetFirstNoteHead())->step;
    AddRect(region, side, dc.GetStemRect(up, cue, x, step, end));
    if (!chord.GetBeamNode() && chord.durationClass > 0)
        AddRect(region, side, dc.GetFlagsRect(chord.durationClass, up, cue, x, end));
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

#pragma once
#include "engine/layout/BlockRegion.h"

namespace NE {
class CChord;
class CChordCell;
class CNotateDC;

// How far the heads, stem, flags and ledger lines of a chord reach to the left or right of their
// position, at each height: what accidentals, dots and the other voice keep clear of. Blocks run
// from top to bottom; their heights are the distances.
enum class Side { Left, Right };
void AddChordSide(const CChord& chord, Side side, CNotateDC& dc, CBlockRegion& region);
CBlockRegion GetCellSide(const CChordCell& cell, Side side, CNotateDC& dc);
}

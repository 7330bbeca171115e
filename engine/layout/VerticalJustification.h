#pragma once
#include "engine/layout/BlockRegion.h"

namespace NE {
class CPage;
class CStaffArrangement;
class CSystem;

// Vertical justification: how the systems of a page, and their staves, share its height.

// Returns the minimum distance from the first staff of one system to the first staff of the next.
int GetSystemDistance(const CSystem& upper, CBlockRegion lowerTop, int lowerLeft);
// Returns how much lower the systems can be, with their staves as near to each other as they stay clear.
int GetSpareHeight(const CPage& page);
// Places the systems. Free height is spread over all gaps, so that all pages end at the same
// height. The last page is stretched no more than the page before it.
void JustifyPage(CPage& page, const CPage* before);

// For parts whose systems all have one height: puts the staves at the places that the user gave
// them.
void PlaceFixedStaves(CSystem& system, const CStaffArrangement& part);
}

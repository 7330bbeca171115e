#pragma once
#include "engine/layout/BlockRegion.h"

namespace NE {
class CPage;
class CStaffArrangement;
class CSystem;

// Vertical justification: how the systems of a page, and their staves, share its height.

// From the first staff of one system to the first of the next, at the least.
int GetSystemDistance(const CSystem& upper, CBlockRegion lowerTop, int lowerLeft);
// Puts the systems at their places. Free height is spread over all gaps, so that pages end alike;
// the last page looks as the one before it.
void JustifyPage(CPage& page, const CPage* before);

// For parts whose systems all have one height: puts the staves at the places that the user gave
// them.
void PlaceFixedStaves(CSystem& system, const CStaffArrangement& part);
}

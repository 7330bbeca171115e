#pragma once
#include "platform/graphics/Geometry.h"

namespace NE {
class CBlockRegion;
class CNotateDC;
class CSystem;

// Vertical stacking. The body of a staff is its notes and signatures. Above and below it lie the
// layers of marks (CCell::Layer). Each layer stands as close as it can without collisions, at one
// height through the whole system. The staves are then placed one under the other.
//
// Measures must have their places in the system.
void StackSystem(CSystem& system, CNotateDC& dc, int staffDistance);
// Centres the signs that stand between two staves. Call it when the staves have their final places.
void CentreBetweenStaves(CSystem& system);

// Returns how far above the highest staff a new object must stand to clear all that is there.
// `added` is the area that it covers: x in the system, y relative to its baseline.
int FindRiseOverSystem(const CSystem& system, CNotateDC& dc, const CRect& added);

// How far apart two outlines that face each other must stand so that they touch but do not overlap;
// 0 when they share no x.
int GetClearance(const CBlockRegion& upper, const CBlockRegion& lower);
}

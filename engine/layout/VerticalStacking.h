#pragma once
#include "platform/graphics/Geometry.h"

namespace NE {
class CBlockRegion;
class CNotateDC;
class CSystem;

// Vertical stacking. Around the body of each staff, its notes and signatures, lie the layers of
// what is written above and below it (CCell::Layer): each as near as nothing collides, and on one
// line through the whole system. The staves then stand one under the other.
//
// Measures must have their places in the system.
void StackSystem(CSystem& system, CNotateDC& dc, int staffDistance);
// Moves what hangs between two staves into the middle, when the staves stand where they will.
void CentreBetweenStaves(CSystem& system);

// How far above the line of the highest staff something new would stand, over all that is there. Its
// rectangle is what it covers, in the system and from its own line.
int FindRiseOverSystem(const CSystem& system, CNotateDC& dc, const CRect& added);

// How far apart two outlines that face each other must stand so that they touch but do not overlap;
// 0 when they share no x.
int GetClearance(const CBlockRegion& upper, const CBlockRegion& lower);
}

#pragma once
#include "engine/layout/HorizontalSpacing.h"

namespace NE {
class CEngraveBracketList;
class CNotateDC;
class CSystem;

// Which measures and staves a system shows.
struct CSystemFill
{
    int limit;     // the last measure there is
    int width;     // that measures can take
    bool pageView; // breaks and marks of the user count
    bool showsEmptyStaves;
    const CEngraveBracketList* brackets;
    CSpacingOptions spacing;
};
// Takes measures in while they fit, at least one, and gives them their natural widths. Collapsed
// rests stay whole.
void FillWithMeasures(CSystem& system, CNotateDC& dc, const CSystemFill& fill);

// Which staves barlines run through: all, but for groups with a bracket of their own.
void GroupBarlines(CSystem& system, const CEngraveBracketList* brackets);
}

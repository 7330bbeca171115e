#pragma once
#include "engine/layout/HorizontalSpacing.h"

namespace NE {
class CEngraveBracketList;
class CNotateDC;
class CScore;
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
    bool takesAll = false; // up to the limit, also a little closer than usual
};
// Takes measures in while they fit, at least one, and gives them their natural widths. Collapsed
// rests stay whole.
void FillWithMeasures(CSystem& system, CNotateDC& dc, const CSystemFill& fill);

// Of the measure or the collapsed rest that begins there. For a measure outside the range that the
// score shows, the nearest one inside counts.
int FindDrawnMeasure(const CScore& score, int measure);

// Does a line begin with that measure only because it did not fit on the one before?
bool BreaksOnlyWhenFull(const CScore& score, int measure);

// Which staves barlines run through: all, but for groups with a bracket of their own.
void GroupBarlines(CSystem& system, const CEngraveBracketList* brackets);
}

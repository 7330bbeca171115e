#pragma once

namespace NE {
class CNotateDC;
class CSystem;
class CVerticalMeasure;

// Horizontal spacing: how far apart the notes of a measure stand.
struct CSpacingOptions
{
    int percent = 100;
    int rulerSpacing = 0; // a whole note takes at least this; 0: as the music needs
};

// Returns the room between notes that are so many ticks apart.
int GetSpaceForDuration(int ticks, const CSpacingOptions& options);

// Gives every slice its natural width, and returns the width of the measure. Staves that the system
// leaves out take no room.
int SpaceMeasure(CVerticalMeasure& column, const CSystem& system, CNotateDC& dc,
                 const CSpacingOptions& options);

// Spreads the measures of the system over the width, and gives measures and slices their places.
// The last system of a score may stay shorter.
void JustifyMeasures(CSystem& system, int width, bool isLast);
}

#pragma once
#include <span>
#include <string>

namespace NE {
class CEngraveBracketList;
class CNotateDC;
class CScore;
class CStaff;
class CTrack;

// The names of the instruments at the left of a system. The staves that a brace joins are one
// instrument, with one name between them: "Piano right" and "Piano left" are a "Piano".

// Returns the whole words that the names of these tracks all begin with; empty if there are none.
std::string GetCommonName(std::span<const CTrack* const> tracks, bool fullNames);

struct CStaffLabel
{
    std::string text;   // empty: the staff has none
    const CStaff* last; // the lowest staff that it is for
};
CStaffLabel GetStaffLabel(const CStaff& staff, bool fullNames);

// The widths of the instrument names, over all staves that the score shows. Systems are indented by
// them.
struct CLabelWidths
{
    int full = 0, abbreviated = 0;   // 0 without names
    bool severalInstruments = false; // a single one need not be named again in each system

    bool operator==(const CLabelWidths&) const = default;
};
CLabelWidths MeasureLabels(const CScore& score, const CEngraveBracketList* brackets, CNotateDC& dc);
}

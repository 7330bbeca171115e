#pragma once
#include "platform/graphics/Geometry.h"

#include <span>

namespace NE {
class CStaffArrangement;

// Papers by the numbers that song files have.
struct CPaper
{
    int number;
    const char* name;
    CSize size; // portrait, tenths of a millimetre
};
std::span<const CPaper> GetPapers();

enum Orientation { Portrait = 1, Landscape = 2 }; // of CStaffArrangement

// Returns the sheet that a part is printed on, in tenths of a millimetre and in the part's
// orientation.
CSize GetSheetSize(const CStaffArrangement& part);
CSize GetSheetSize(int paper, bool isLandscape);
}

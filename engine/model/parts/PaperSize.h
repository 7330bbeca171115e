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
    CSize size; // upright, tenths of a millimetre
};
std::span<const CPaper> GetPapers();

enum Orientation { Portrait = 1, Landscape = 2 }; // of CStaffArrangement

// The sheet that a part is printed on, in tenths of a millimetre; lying if the part wants it so.
CSize GetSheetSize(const CStaffArrangement& part);
CSize GetSheetSize(int paper, bool isLandscape);
}

#pragma once
#include "platform/graphics/Geometry.h"

namespace NE {
class CStaffArrangement;

// The sheet that a part is printed on, in tenths of a millimetre; lying if the part wants it so.
CSize GetSheetSize(const CStaffArrangement& part);
// The number, for CStaffArrangement::SetPaperSize, of the paper that comes nearest to a size.
int FindPaperNumber(CSize tenthsOfMillimetre);
}

#include "engine/model/parts/PaperSize.h"

#include "engine/model/parts/StaffArrangement.h"

#include <algorithm>
#include <iterator>

namespace NE {

static constexpr CPaper Papers[] = {
    { 1, "Letter", { 2159, 2794 } },    { 3, "Tabloid", { 2794, 4318 } },
    { 5, "Legal", { 2159, 3556 } },     { 6, "Statement", { 1397, 2159 } },
    { 7, "Executive", { 1842, 2667 } }, { 8, "A3", { 2970, 4200 } },
    { 9, "A4", { 2100, 2970 } },        { 11, "A5", { 1480, 2100 } },
    { 12, "B4", { 2500, 3540 } },       { 13, "B5", { 1820, 2570 } },
    { 14, "Folio", { 2159, 3302 } },
};

std::span<const CPaper> GetPapers() { return Papers; }

CSize GetSheetSize(int number, bool isLandscape)
{
    const CPaper* paper = std::find_if(std::begin(Papers), std::end(Papers),
                                       [&](const CPaper& p) { return p.number == number; });
    const CSize size = paper == std::end(Papers) ? Papers[0].size : paper->size;
    return isLandscape ? CSize{ size.cy, size.cx } : size;
}

CSize GetSheetSize(const CStaffArrangement& part)
{
    return GetSheetSize(part.GetPaperSize(), part.GetOrientation() == Landscape);
}
}

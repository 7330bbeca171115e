#include "engine/layout/PaperSize.h"

#include "engine/model/StaffArrangement.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace NE {
namespace {

// Paper sizes by the numbers that song files have.
struct Paper
{
    int number;
    CSize size; // upright, tenths of a millimetre
};
constexpr Paper Papers[] = {
    { 1, { 2159, 2794 } },  // Letter
    { 3, { 2794, 4318 } },  // Tabloid
    { 5, { 2159, 3556 } },  // Legal
    { 6, { 1397, 2159 } },  // Statement
    { 7, { 1842, 2667 } },  // Executive
    { 8, { 2970, 4200 } },  // A3
    { 9, { 2100, 2970 } },  // A4
    { 11, { 1480, 2100 } }, // A5
    { 12, { 2500, 3540 } }, // B4
    { 13, { 1820, 2570 } }, // B5
    { 14, { 2159, 3302 } }, // Folio
};
}

CSize GetSheetSize(const CStaffArrangement& part)
{
    const Paper* paper = std::find_if(std::begin(Papers), std::end(Papers), [&](const Paper& p) {
        return p.number == part.GetPaperSize();
    });
    const CSize size = paper == std::end(Papers) ? Papers[0].size : paper->size;
    constexpr int Landscape = 2;
    return part.GetOrientation() == Landscape ? CSize{ size.cy, size.cx } : size;
}

int FindPaperNumber(CSize sheet)
{
    const CSize upright{ std::min(sheet.cx, sheet.cy), std::max(sheet.cx, sheet.cy) };
    const auto difference = [&](const Paper& paper) {
        return std::abs(paper.size.cx - upright.cx) + std::abs(paper.size.cy - upright.cy);
    };
    return std::min_element(
               std::begin(Papers), std::end(Papers),
               [&](const Paper& a, const Paper& b) { return difference(a) < difference(b); })
        ->number;
}
}

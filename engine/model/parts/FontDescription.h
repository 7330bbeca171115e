#pragma once
#include "platform/graphics/Font.h"

#include <cstdint>
#include <string>

class CArchive;

namespace NE {

// What the user says about a font of the score. Fields left at 0 or empty are taken from the part's
// default font.
class CFontDescription
{
public:
    std::string face = {};
    std::int32_t size = 0;   // tenths of a point
    std::int32_t weight = 0; // 400 normal, 700 bold
    bool italic = false;
    std::int32_t pitchAndFamily = 0; // stands in where the face is missing: see FontPitch

    bool IsBold() const { return weight >= 600; }
    void InheritUnsetFields(const CFontDescription& from);

    // The font beside music of a size, in logical units: 64 to a staff space.
    LOGFONT GetLogFont(int musicFontSize) const;

    // Equal in what one sees: the exact weight and the family do not count.
    friend bool operator==(const CFontDescription& a, const CFontDescription& b)
    {
        return a.size == b.size && (a.weight == 0) == (b.weight == 0) && a.IsBold() == b.IsBold() &&
               a.italic == b.italic && a.face == b.face;
    }

    void Serialize(CArchive& archive);
};
}

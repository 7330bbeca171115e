#include "engine/model/parts/FontDescription.h"

#include "platform/core/Archive.h"

namespace NE {

void CFontDescription::InheritUnsetFields(const CFontDescription& from)
{
    if (face.empty())
        face = from.face;
    if (!size)
        size = from.size;
    if (!weight)
        weight = from.weight;
    if (!pitchAndFamily)
        pitchAndFamily = from.pitchAndFamily;
}

LOGFONT CFontDescription::GetLogFont(int musicFontSize) const
{
    // The music font's em is two staff spaces, or 128 units, high.
    constexpr double MusicEm = 128;
    return { .height = -MusicEm * size / musicFontSize,
             .face = face,
             .weight = weight,
             .italic = italic,
             .pitchAndFamily = pitchAndFamily };
}

void CFontDescription::Serialize(CArchive& ar)
{
    // Fields that are marked as unset may still hold what they once inherited.
    std::uint8_t unset[] = { pitchAndFamily == 0, face.empty(), size == 0, weight == 0 };
    for (std::uint8_t& flag : unset)
        ar.UInt8(flag);
    ar.UInt16(pitchAndFamily);
    ar.Text(face);
    const int unit = ar.Before(509) ? 10 : 1; // points, then tenths
    int storedSize = size / unit;
    ar.UInt16(storedSize);
    ar.UInt16(weight);
    ar.UInt8(italic);
    if (ar.IsStoring())
        return;
    size = unset[2] ? 0 : storedSize * unit;
    if (unset[0])
        pitchAndFamily = 0;
    if (unset[1])
        face.clear();
    if (unset[3])
        weight = 0;
}
}

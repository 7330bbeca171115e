#include "engine/model/values/NoteDurationAdjustmentTable.h"

#include "engine/model/values/MusicDefinitions.h"
#include "platform/core/Archive.h"

namespace NE {

int CNoteDurationAdjustmentTable::Classify(std::int32_t duration)
{
    // Plain values at even places, the triplets of the next longer value between them.
    static constexpr std::int32_t Longest[Classes] = { 30,  40,  60,  80,  120,  160, 240,
                                                       320, 480, 640, 960, 1280, 1920 };
    const NoteValue value = DecomposeDuration(duration);
    const bool plainOnly = !value.plain && value.dots == 0;
    for (int i = 0; i < Classes; i += plainOnly ? 2 : 1) {
        if (duration <= Longest[i])
            return i;
    }
    return Classes - 1;
}

void CNoteDurationAdjustmentTable::Serialize(CArchive& ar)
{
    for (std::int32_t& ticks : m_adjustments)
        ar.Int32(ticks);
}

}

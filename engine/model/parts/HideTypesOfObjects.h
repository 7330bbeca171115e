#pragma once
#include "platform/core/Object.h"

#include <cstdint>

namespace NE {

// The kinds of objects that a part does not show. A plain value: copy and compare it as a whole.
class CHideTypesOfObjects
{
public:
    bool lyrics = false;
    bool chordNames = false;
    bool rehearsalMarks = false;
    bool instrumentSoundChanges = false;
    bool ornaments = false;
    bool brackets = false;
    bool revealHiddenRests = false; // the other way round: shows what is hidden by itself

    bool operator==(const CHideTypesOfObjects&) const = default;
    void Serialize(CArchive& archive);
};
}

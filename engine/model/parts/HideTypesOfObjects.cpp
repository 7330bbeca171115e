#include "engine/model/parts/HideTypesOfObjects.h"

#include "platform/core/Archive.h"

namespace NE {

void CHideTypesOfObjects::Serialize(CArchive& ar)
{
    ar.UInt8(lyrics);
    ar.UInt8(chordNames);
    ar.UInt8(rehearsalMarks);
    ar.UInt8(instrumentSoundChanges);
    if (ar.From(474))
        ar.UInt8(ornaments);
    if (ar.From(494))
        ar.UInt8(brackets);
    if (ar.From(512))
        ar.UInt8(revealHiddenRests);
}

}

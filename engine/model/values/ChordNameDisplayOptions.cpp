#include "engine/model/values/ChordNameDisplayOptions.h"

#include "platform/core/Archive.h"

namespace NE {

void CChordNameDisplayOptions::Serialize(CArchive& ar)
{
    ar.UInt16(diminished);
    ar.UInt16(diminishedSeventh);
    ar.UInt16(halfDiminished);
    ar.UInt16(augmented);
    ar.UInt16(majorSeventh);
}

}

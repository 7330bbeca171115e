#pragma once
#include "engine/model/parts/FontDescription.h"

namespace NE {

// The fonts that texts are drawn with, complete in every field and known by number to all songs,
// views and threads. Entries are never taken away.
class CGlobalFontArray
{
public:
    static int FindOrAdd(const CFontDescription& description);
    static CFontDescription GetDescription(int index); // an internal error for an unknown index
    // The font beside music of a size, in logical units.
    static CFont GetFont(int index, int musicFontSize);
};
}

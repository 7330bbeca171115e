#pragma once
#include "engine/model/parts/HideTypesOfObjects.h"
#include "engine/model/values/Location.h"

#include <optional>

namespace NE {

// What one run of engraving leaves out, and where it ends.
class CEngravingFilter
{
public:
    bool barlinesHidden = false;
    bool lyricsHidden = false;
    bool soundChangesHidden = false;
    bool spellingsHidden = false;
    bool fingeringsHidden = false;
    bool rehearsalMarksHidden = false;
    bool chordNamesHidden = false;
    bool showsHiddenRests = false; // grey
    bool showsOrnamentsAsSigns = true;
    bool makesMeters = true;      // the cells of time signatures
    std::optional<CLocation> end; // in place of the range's own

    CEngravingFilter() = default;
    explicit CEngravingFilter(const CHideTypesOfObjects& hidden)
        : lyricsHidden(hidden.lyrics), soundChangesHidden(hidden.instrumentSoundChanges),
          rehearsalMarksHidden(hidden.rehearsalMarks), chordNamesHidden(hidden.chordNames),
          showsHiddenRests(hidden.revealHiddenRests), showsOrnamentsAsSigns(!hidden.ornaments)
    {
    }
};
}

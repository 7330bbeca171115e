#pragma once
#include "engine/engrave/marks/EngravingFilter.h"
#include "engine/model/Song.h"

#include <functional>
#include <optional>

namespace NE {
class CNotateDC;
class CScore;

// Brings the notation of a score in line with its song: staves as the current part has them, and
// everything in the measures that are marked for engraving or new to the score. Returns the first
// measure that is new to layout; all such measures are marked for it. None: nothing changed, or the
// part shows no staff with notes.
//
// The song itself stays as it is: printing it, or showing it in a second view, leaves nothing to undo.
// Its marks stay too, for its other scores: call song.ClearEngravingMarks() when all have run.
// With `onDemand`, each measure is engraved when somebody asks the score for it: that is layout, as it goes on.
//
// An exception leaves the score empty, so that the next run makes it anew.
struct EngraveRequest
{
    int firstMeasure = 0;
    int lastMeasure = CSong::ToTheEnd;
    CEngravingFilter filter = {};
    std::function<void(int percent)> progress = {}; // may throw, to end the work
    bool onDemand = false;
};
std::optional<int> EngraveSong(CScore& score, CNotateDC& dc, const EngraveRequest& request = {});
}

#pragma once
#include "engine/engrave/marks/EngravingFilter.h"
#include "engine/model/Song.h"

#include <functional>
#include <optional>

namespace NE {
class CNotateDC;
class CScore;

// Brings the notation of a score in line with its song: the staves of the current part, and the
// content of the measures that are marked for engraving or new to the score. Marks the measures
// that need layout, and returns the first of them. Returns nothing if nothing changed, or if the
// part shows no staff with notes.
//
// Engraving does not change the song, so printing it or showing it in a second view leaves nothing
// to undo. The song's dirty flags also stay set, for its other scores: call
// song.ClearEngravingMarks() when all have been engraved. With `onDemand`, measures are only marked
// as due, and each is engraved when the score is asked for it, usually by layout.
//
// An exception leaves the score empty, so that the next call rebuilds it.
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

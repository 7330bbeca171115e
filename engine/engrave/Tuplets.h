#pragma once
#include "engine/model/values/Location.h"

#include <optional>

class CUndoManager;

// Tuplets over a range of a track. How a measure keeps them: TrackMeasureZone.h.

namespace NE {
class CTrack;

struct TupletRequest
{
    int measure;
    CLocation start, end;
    int count; // 3 or 5
    int voice;
    bool adjustLengths = true;
    bool useAverageAttack = false; // when notes were played, not where they are written
};
// The notes of the range are written as one tuplet. Throws when they cannot be.
void ConvertToTuplet(CTrack& track, CUndoManager* undo, const TupletRequest& request);
// The tuplet kind that all zones of the voice share in the range; none when they differ.
std::optional<int> HasUniformTupletsInRange(const CTrack& track, const CLocation& from,
                                            const CLocation& to, bool lowerVoice);
std::optional<int> FindShortestTupletInRange(const CTrack& track, const CLocation& from,
                                             const CLocation& to, bool lowerVoice);
}

#pragma once
#include "engine/transcribe/BeatCluster.h"

#include <vector>

namespace NE {

// Finds the path of beats through at least two clusters whose priorities are known, and gives every
// cluster its tick, beginning with 0.
void TrackBeats(std::vector<CBeatCluster>& clusters);

// Returns whether that many ticks are a plain note value or a triplet value.
bool IsValidBeatLength(int ticks);

}

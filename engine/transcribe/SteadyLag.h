#pragma once

namespace NE {

class CTrack;

// Returns the ticks by which a track plays behind the beat throughout: negative where the track plays
// ahead, and 0 where it plays on the beat or follows no beat at all. Such a lag is no part of the
// rhythm and is not written.
int FindSteadyLag(const CTrack& track);

}

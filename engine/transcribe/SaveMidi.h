#pragma once
#include <cstdint>
#include <vector>

namespace NE {

class CSong;

// The song as a Standard MIDI File: the conductor's track, then one for each staff of the current
// part. The song is as it was afterwards. Without a channel of their own, tracks get the free ones;
// when there are too few, the rest share the first, and tooManyTracks tells.
std::vector<std::uint8_t> SaveSongAsMidiFile(CSong& song, bool& tooManyTracks);

}

#pragma once
#include <unordered_map>

namespace NE {

class CEventNoteOn;
class CTrack;

// Chords that are rolled, over both hands of a player: their notes follow each other more closely than
// any written ones and then sound together. Returns for each such note the tick of the whole chord,
// which is the strongest place of the measure that the roll touches once the lag is taken off.
std::unordered_map<const CEventNoteOn*, int> FindSpreadChords(const CTrack& track, int lag);

}

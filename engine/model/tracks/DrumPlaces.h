#pragma once
#include <optional>

namespace NE {
class CTrack;

// Where a drummer looks for each part of the kit on five lines: hands above, feet below, cymbals with
// crosses.
struct CDrumPlace
{
    int step; // from the top line down, two to a staff space
    int head; // of the music font; 4 an ordinary one
    bool foot = false;
};
CDrumPlace GetDrumPlace(int key);            // keys outside General MIDI share one place
std::optional<int> FindDrumAtStep(int step); // No command uses this.

// Returns whether the track is written with these places. On a one-line staff all drums have the
// same place.
bool HasDrumPlaces(const CTrack& track);
}

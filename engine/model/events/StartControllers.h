#pragma once
#include <optional>

class CUndoManager;

// Volume and pan as a track begins with them: what a mixer shows and sets.

namespace NE {
class CTrack;

struct StartValue
{
    int value;
    bool found;    // an event sets it
    bool constant; // and no later one sets another value
};
inline constexpr int DefaultVolume = 96;

StartValue GetStartVolume(const CTrack& track); // No command uses this.
std::optional<int> FindFirstVolumeTick(const CTrack& track);
// No command uses these three.
StartValue GetStartPan(const CTrack& track);
void SetStartVolume(CTrack& track, CUndoManager* undo, int value);
void SetStartPan(CTrack& track, CUndoManager* undo, int value);
// Makes sure that an event at the very start of the track sets the volume.
void EnsureStartVolume(CTrack& track, CUndoManager* undo, int value);
void EnsureStartPan(CTrack& track, CUndoManager* undo);
void EnsureStartController(CTrack& track, CUndoManager* undo, int controller);
}

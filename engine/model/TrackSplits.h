#pragma once
#include <optional>
#include <vector>

class CUndoManager;

// One track made of several, and several of one.

namespace NE {
class CMidiDeviceConfig;
class CRhythmStyleOptions;
class CTrack;

struct TrackPair
{
    CTrack* first = nullptr;
    CTrack* last = nullptr;
};

// One track for each sound; existing one-line tracks of that sound are used. None without a device.
std::optional<TrackPair> SplitDrumTrack(CTrack& drums, CUndoManager* undo,
                                        CMidiDeviceConfig* config,
                                        const CRhythmStyleOptions& options,
                                        const std::vector<CTrack*>* existing);
// Melody first; no accompaniment when the melody is all there is and empty tracks are dropped.
TrackPair SplitMelodyAndNonMelody(CTrack& source, CUndoManager* undo, bool dropEmpty);
// Into a new track that is still empty.
void MergeTracks(CTrack& merged, CUndoManager* undo, const CRhythmStyleOptions& options,
                 const std::vector<CTrack*>& tracks);
}

#pragma once
#include <functional>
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
// Piano music that stands in one track: a new track for each hand, the right one first. None when it
// failed or was ended; the last warning says why, and the caller takes the edit back. It asks now and
// then whether to end.
std::optional<TrackPair> SplitHands(CTrack& track, CUndoManager* undo,
                                    const CRhythmStyleOptions& options,
                                    const std::function<bool()>& abort = {});
// Into a new track that is still empty.
void MergeTracks(CTrack& merged, CUndoManager* undo, const CRhythmStyleOptions& options,
                 const std::vector<CTrack*>& tracks);
// One brace for both, unless they are under one already.
void JoinHands(CUndoManager* undo, const TrackPair& hands);
// The new tracks take the place of the old ones in all parts and under their brackets, and the old ones
// are deleted.
void ReplaceTracks(CUndoManager* undo, const std::vector<CTrack*>& old,
                   const std::vector<CTrack*>& now);
}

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
// Splits piano music in one track into a new track for each hand, the right hand first. Returns
// nothing if it failed or was aborted; the last warning says why, and the caller rolls the edit
// back.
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

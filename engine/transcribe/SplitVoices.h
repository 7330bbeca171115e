#pragma once
#include <unordered_set>

class CUndoManager;

namespace NE {
class CEvent;
class CTrackMeasure;

// Divides the notes of a measure into an upper and a lower voice where some are held while others
// move, and makes the zones that write them so. Plain chords stay in one voice. The
// notes of a lower staff, where two were merged, are the lower voice.
void SplitVoices(CUndoManager* undo, CTrackMeasure& measure,
                 const std::unordered_set<const CEvent*>& lowerStaff = {});

// Once the notes have their final lengths: writes in one voice what does not need two after all.
void JoinVoices(CUndoManager* undo, CTrackMeasure& measure,
                const std::unordered_set<const CEvent*>& lowerStaff = {});

}

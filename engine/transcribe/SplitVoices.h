#pragma once

class CUndoManager;

namespace NE {
class CTrackMeasure;

// Divides the notes of a measure into an upper and a lower voice where some are held while others
// move, and makes the zones that write them so. Plain chords stay in one voice.
void SplitVoices(CUndoManager* undo, CTrackMeasure& measure);

// Once the notes have their final lengths: writes in one voice what does not need two after all.
void JoinVoices(CUndoManager* undo, CTrackMeasure& measure);

}

#pragma once

class CUndoManager;

namespace NE {
class CTrackMeasure;

// Divides the notes of a measure into an upper and a lower voice where some are held while others
// move, and makes the zones that write them so. Plain chords stay in one voice.
void SplitVoices(CUndoManager* undo, CTrackMeasure& measure);

}

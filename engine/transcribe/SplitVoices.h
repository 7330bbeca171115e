#pragma once
#include "engine/transcribe/Transcribe.h"

class CUndoManager;

namespace NE {
class CTrackMeasure;

// Divides the notes of a measure into an upper and a lower voice where some are held while others
// move, and creates the zones for them. Plain chords stay in one voice. If two staves were merged,
// each becomes a voice.
void SplitVoices(CUndoManager* undo, CTrackMeasure& measure, const MergedStaves& staves = {});

// Once the notes have their final lengths: writes in one voice what does not need two after all.
void JoinVoices(CUndoManager* undo, CTrackMeasure& measure, const MergedStaves& staves = {});

}

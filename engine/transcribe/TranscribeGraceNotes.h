#pragma once
#include "engine/model/values/Location.h"

class CUndoManager;

namespace NE {
class CTrack;

// Very short notes right before or after a beat, which have been written as they are played, become grace
// notes. Those in tuplets stay.
void TranscribeGraceNotes(CTrack& track, CUndoManager* undo, const CLocation& from,
                          const CLocation& to);
}

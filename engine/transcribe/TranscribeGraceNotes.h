#pragma once
#include "engine/model/values/Location.h"

class CUndoManager;

namespace NE {
class CTrack;

// Turns very short notes right before or after a beat, so far written as they are played, into
// grace notes. Notes in tuplets are left alone.
void TranscribeGraceNotes(CTrack& track, CUndoManager* undo, const CLocation& from,
                          const CLocation& to);
}

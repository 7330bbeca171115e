#pragma once

class CUndoManager;

namespace NE {
class CTrack;

// The last step of a transcription: afterwards every measure passes the checks of a commit, so that no
// later command is refused for it. Nothing sounds differently.
void MendMeasures(CUndoManager* undo, CTrack& track);
}

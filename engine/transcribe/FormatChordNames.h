#pragma once

class CUndoManager;

namespace NE {
class CSong;

// Writes all chord names of the song as its display options have them: "Cmaj7" becomes "Cma7". New
// names that are not adjusted yet also get the sharp or flat root that fits the notes below them:
// "G#" over Ab, C and Eb becomes "Ab". What is no chord name stays as it is.
//
//     song.SetChordNameDisplayOptions(undo, options);
//     FormatChordNames(undo, song);
void FormatChordNames(CUndoManager* undo, CSong& song);

// The same for the measures that are about to be engraved. Every edit ends with it, so that typed names
// look like the others.
void FormatChangedChordNames(CUndoManager* undo, CSong& song);

}

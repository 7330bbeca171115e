#pragma once

namespace NE {
class CSong;

// The last step of opening a MIDI file, after ImportMidiFile and TranscribeSong: the song gets its
// staves, their size and braces, and the volumes at its start. Tracks without notes are hidden, and are
// heard all the same. Every program that opens a MIDI file calls this, so that all show and play the same.
void FinishImport(CSong& song);

}

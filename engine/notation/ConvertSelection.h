#pragma once
#include "engine/notation/SelectedNotationList.h"

#include <vector>

namespace NE {
class CBeam;
class CChord;

// What the selected objects can be converted to for another tool: their notes, their chords, or the
// signs on them.
enum class SelectionOf { NoteHeads, Chords, Articulations, Ties };

// Chords without an articulation stay as chords; of ties only those that exist are
// selected, and where there is none nothing happens. False when nothing changed.
bool ConvertSelection(CSelectedNotationList& selection, SelectionOf wanted);

// The chords that a note head, chord, articulation, beam or tie belongs to; none for other objects.
std::vector<CChord*> GetChordsOf(CNotation& object);
// Of all that is selected, each once; rests too when asked for.
std::vector<CChord*> GetSelectedChords(const CSelectedNotationList& selection,
                                       bool withRests = false);
}

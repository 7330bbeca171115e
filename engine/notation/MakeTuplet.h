#pragma once

class CUndoManager;

namespace NE {
class CSelectedNotationList;

// Writes the selected notes and rests as a triplet (3) or quintuplet (5). The tuplet takes the shortest
// stretch of the meter that holds them all, with the other notes that their voice has there. A single
// note keeps its written value and begins a tuplet of its own length. Throws when that cannot be done.
void MakeTuplet(CUndoManager* undo, const CSelectedNotationList& selection, int count);
}

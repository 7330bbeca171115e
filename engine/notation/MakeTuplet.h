#pragma once
#include <set>

class CUndoManager;

namespace NE {
class CSelectedNotationList;
class CTrackMeasureZone;

// Writes the selected notes and rests as a triplet (3) or quintuplet (5). The tuplet takes the shortest
// stretch of the meter that holds them all, with the other notes that their voice has there. A single
// note keeps its written value and begins a tuplet of its own length. Throws when that cannot be done.
void MakeTuplet(CUndoManager* undo, const CSelectedNotationList& selection, int count);
// The notes of the tuplets get plain values. Throws when an ornament does not fit then.
void RemoveTuplets(CUndoManager* undo, const std::set<CTrackMeasureZone*>& tuplets);
}

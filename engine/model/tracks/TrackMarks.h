#pragma once
#include <functional>
#include <vector>

class CUndoManager;

namespace NE {
class CEngrave;
class CEngraveSlur;
class CLocation;
class CTrack;
class CTrackMeasureSlice;

// Music of some tracks that is written anew in another one takes along what the user wrote around the notes:
// dynamics, accents, fingerings, texts, slurs and lines. They stand at the same places; a mark that is
// there already stays. Slurs need the notes at their ends.
using MarkFilter = std::function<bool(const CEngrave& mark, const CLocation& where)>;
void CopyMarks(CUndoManager* undo, const std::vector<CTrack*>& sources, CTrack& track,
               const MarkFilter& isCopied = {});
// To another place of the song. Of each kind there is one: a mark that is there already stays.
void MoveMarks(CUndoManager* undo, const CTrackMeasureSlice& from, CTrackMeasureSlice& to);
// Those of the slur's voice.
bool HasEndsOf(const CTrack& track, const CEngraveSlur& slur);
// The new tracks take the place of the old ones: lines from their staves to others, or from there, lead to
// those that have the notes now.
void MoveLinesBetweenStaves(CUndoManager* undo, const std::vector<CTrack*>& old,
                            const std::vector<CTrack*>& now);
}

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

// When the music of some tracks is rewritten in another track, the user's marks are copied along:
// dynamics, accents, fingerings, texts, slurs and lines. They keep their locations; a mark that is
// there already stays. A slur is copied only if the notes at its ends are there.
using MarkFilter = std::function<bool(const CEngrave& mark, const CLocation& where)>;
void CopyMarks(CUndoManager* undo, const std::vector<CTrack*>& sources, CTrack& track,
               const MarkFilter& isCopied = {});
// Moves the marks to another slice. A slice has one mark of each kind: a mark that is there already
// stays.
void MoveMarks(CUndoManager* undo, const CTrackMeasureSlice& from, CTrackMeasureSlice& to);
// Returns whether the track has the notes at both ends of the slur, in the slur's voice.
bool HasEndsOf(const CTrack& track, const CEngraveSlur& slur);
// When new tracks replace old ones: lines between an old staff and another staff are reattached to
// the new staff that has the note.
void MoveLinesBetweenStaves(CUndoManager* undo, const std::vector<CTrack*>& old,
                            const std::vector<CTrack*>& now);
}

#pragma once
#include <functional>

class CUndoManager;

namespace NE {
class CEngrave;
class CLocation;
class CTrack;

// Music that is written anew in another track takes along what the user wrote around the notes: dynamics,
// accents, fingerings, texts, slurs and lines. They stand at the same places; a mark that is there already
// stays. Words and ornaments depend on how the notes were written, and slurs need the notes at their ends.
using MarkFilter = std::function<bool(const CEngrave& mark, const CLocation& where)>;
void CopyMarksFrom(CTrack& track, CUndoManager* undo, const CTrack& source,
                   const MarkFilter& isCopied = {});
}

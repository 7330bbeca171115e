#pragma once
#include "engine/model/values/Location.h"

#include <vector>

class CArchive;
class CUndoManager;

// What sounds and what is written stay one. In a track that has been transcribed, every played note is
// written or has a written owner (EventNote.h), and no note ends before it begins.

namespace NE {
class CEventNoteOn;
class CSong;
class CTrack;

// Returns the notes that begin in a range, without the unwritten notes that these own. The written place
// decides, not whether a note was played a little before or after the barline. In a track that has not
// been transcribed, the attack decides.
std::vector<CEventNoteOn*> CollectNoteEvents(const CTrack& track, const CLocation& from,
                                             const CLocation& to);
std::vector<CEventNoteOn*> WithUnwrittenNotes(std::vector<CEventNoteOn*> notes);

// Gives each note that is neither written nor owned to the nearest written note.
void AdoptLooseNotes(CUndoManager* undo, const CTrack& track);

// For the commit of an edit: throws when a note that is played in the measure breaks the rules above.
void ValidatePlayedNotes(const CTrack& track, int measure);

// Makes a track that was just read keep the rules, which earlier versions of the program did not know.
void MendLoadedNotes(CTrack& track);
// The owners of unwritten notes, for the table of additions to the song file.
void SerializeNoteOwners(CArchive& archive, CSong& song);
}

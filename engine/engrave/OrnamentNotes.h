#pragma once
#include "engine/model/values/Location.h"

#include <functional>
#include <optional>
#include <vector>

class CUndoManager;

namespace NE {
class CEngraveOrnament;
class CTrack;

// Describes an ornament to be created. Types and accidentals are those of CEngraveOrnament.
struct OrnamentRequest
{
    int type;
    int upperAccidental = 16; // none
    int lowerAccidental = 16;
    int resolution = 60; // ticks of its shortest notes, at most a sixteenth
    // If two voices begin a note there, the lower voice gets the ornament. If only one does, that
    // voice gets it.
    bool lowerVoice = false;
    // Semitones from the main note to its neighbours; 0 leaves them to the accidentals and the key.
    int upperInterval = 0, lowerInterval = 0;
};

// An ornament is made in two steps: what it plays is written out in notes of the track, and the
// ornament is laid over them, so that the score shows the plain note with a sign.

// Does both steps, on the note or chord at the location. Returns false if that is not possible: the
// last warning says why, and the track is unchanged.
bool MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(CUndoManager* undo, CTrack& track,
                                                            const CLocation& location,
                                                            const OrnamentRequest& request);

// The second step alone, for a performance that holds such notes already. An ornament that no
// single note value can hold is made in equal copies, one for each tied piece.
bool AddOrnamentPerformance(CUndoManager* undo, CTrack& track, const CLocation& start,
                            const CLocation& end, const OrnamentRequest& request);

// Removes the ornament, leaving the plain note or chord, and returns the request that would
// recreate it. Returns nothing if there is no ornament, or only grace notes.
std::optional<OrnamentRequest> TakeOrnament(CUndoManager* undo, CTrack& track,
                                            const CLocation& start, int voice);

// Takes the ornaments of one voice off the notes in a range of one measure, lets the change move the
// plain notes, and makes the ornaments again where those notes are then. Throws when one does not fit.
void ChangeWithoutOrnaments(CUndoManager* undo, CTrack& track, const CLocation& from,
                            const CLocation& to, int voice, const std::function<void()>& change);

// Halves the resolution until it is no longer than the limit, but not below a 128th note.
int ClampResolution(int resolution, int limit);

// Returns each ornament that begins in these measures, including grace notes. With `withCopies`,
// also the copies that continue an ornament there.
std::vector<CEngraveOrnament*> CollectOrnaments(const CTrack& track, int firstMeasure,
                                                int lastMeasure, bool withCopies = false);

// After barlines have moved: recreates the copies of each ornament that begins in these measures,
// and splits a tremolo between two chords at a barline. An ornament that no sign can stand for any
// more is written out. Returns the start of an ornament that could not be recreated, if there is
// one.
std::optional<CLocation> RetieOrnamentsInMeasures(CTrack& track, CUndoManager* undo,
                                                  int firstMeasure, int lastMeasure);

// After a range has been copied: copies the ornaments in it onto the copied notes.
void CopyOrnamentsInRange(CTrack& track, CUndoManager* undo, CTrack& source, const CLocation& from,
                          const CLocation& to, const CLocation& destination);
}

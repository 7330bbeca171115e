#pragma once
#include "engine/model/values/Location.h"

#include <functional>
#include <optional>
#include <vector>

class CUndoManager;

namespace NE {
class CEngraveOrnament;
class CTrack;

// An ornament as it is asked for. Types and accidentals are those of CEngraveOrnament.
struct OrnamentRequest
{
    int type;
    int upperAccidental = 16; // none
    int lowerAccidental = 16;
    int resolution = 60; // ticks of its shortest notes, at most a sixteenth
    // Of two voices that begin there, the lower one gets it. One that begins alone gets it anyway.
    bool lowerVoice = false;
    // Semitones from the main note to its neighbours; 0 leaves them to the accidentals and the key.
    int upperInterval = 0, lowerInterval = 0;
};

// An ornament is made in two steps: what it plays is written out in notes of the track, and the
// ornament is laid over them, so that the score shows the plain note with a sign.

// Both steps, on the note or chord at the location. False when it cannot be: the last warning says
// why, and the track is as before.
bool MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(CUndoManager* undo, CTrack& track,
                                                            const CLocation& location,
                                                            const OrnamentRequest& request);

// The second step alone, for a performance that holds such notes already. An ornament that no
// single note value can hold is made in equal copies, one for each tied piece.
bool AddOrnamentPerformance(CUndoManager* undo, CTrack& track, const CLocation& start,
                            const CLocation& end, const OrnamentRequest& request);

// Leaves the plain note or chord, and returns what makes its ornament again. None: it has none, or grace
// notes.
std::optional<OrnamentRequest> TakeOrnament(CUndoManager* undo, CTrack& track,
                                            const CLocation& start, int voice);

// Takes the ornaments of one voice off the notes in a range of one measure, lets the change move the
// plain notes, and makes the ornaments again where those notes are then. Throws when one does not fit.
void ChangeWithoutOrnaments(CUndoManager* undo, CTrack& track, const CLocation& from,
                            const CLocation& to, int voice, const std::function<void()>& change);

// Halves the resolution until it is no longer than the limit, but not below a 128th note.
int ClampResolution(int resolution, int limit);

// Each once that begins in these measures, grace notes too; or also the copies that go on there.
std::vector<CEngraveOrnament*> CollectOrnaments(const CTrack& track, int firstMeasure,
                                                int lastMeasure, bool withCopies = false);

// Barlines may stand elsewhere now: each ornament that begins in these measures gets its copies anew, and
// a tremolo between two chords is parted at a barline. What no sign can stand for any more is written out.
// Returns the start of an ornament that could not be made again, if there is one.
std::optional<CLocation> RetieOrnamentsInMeasures(CTrack& track, CUndoManager* undo,
                                                  int firstMeasure, int lastMeasure);

// For copies of a range: the ornaments that lie in it go along, over the notes that were copied.
void CopyOrnamentsInRange(CTrack& track, CUndoManager* undo, CTrack& source, const CLocation& from,
                          const CLocation& to, const CLocation& destination);
}

#pragma once
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"

#include <optional>
#include <vector>

class CUndoManager;

// Where notes of a track begin, and edits of all notes in a range. Voice 3 stands for any.

namespace NE {
class CEngraveNote;
class CTrack;
class CTrackMeasureSlice;

// Returns the notes that begin there, the highest first; none without a slice.
std::vector<CEngraveNote*> CollectAttacks(const CTrackMeasureSlice* slice, VoiceSet voices);
// Returns each note that begins in the range or sounds into it, once.
std::vector<CEngraveNote*> CollectNotesInRange(const CTrack& track, const CLocation& from,
                                               const CLocation& to);
// Returns `limit` if there is no attack before it. With `inclusive`, a note right at the location
// counts.
CLocation FindNextAttackInVoice(const CTrack& track, const CLocation& location, bool inclusive,
                                const CLocation& limit, int voice);
CLocation FindPrevAttackInVoice(const CTrack& track, const CLocation& location, bool inclusive,
                                const CLocation& limit, int voice);
// No command uses this.
CLocation FindNearestAttack(const CTrack& track, const CLocation& location,
                            const CLocation& previousLimit, const CLocation& nextLimit, int voice);
// Returns the location one step forward or back on the grid (in a tuplet, one of its notes), but
// not past the next attack or release of the voice. Returns nothing at the ends of the song.
std::optional<CLocation> AdvanceLocToNextOrPrevAttackOrRelease(const CTrack& track,
                                                               const CLocation& location, int step,
                                                               int voice, bool forward);

// Writes a range in one voice (0), or splits it at a pitch: the notes from there on up to the
// upper voice (1), or those below to the lower (2).
void SetVoiceOfRange(CTrack& track, CUndoManager* undo, const CLocation& start,
                     const CLocation& end, int splitPitch, int voice, bool keepOtherVoice);
struct LengthAdjustment;
void AdjustNotatedLengthsInRange(CTrack& track, CUndoManager* undo, const CLocation& from,
                                 const CLocation& to, int voice, const LengthAdjustment& how);
void RemoveInaudibleNotes(CTrack& track, CUndoManager* undo, const CLocation& from,
                          const CLocation& to, std::optional<int> minimumLength,
                          std::optional<int> minimumVelocity);
}

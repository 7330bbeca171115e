#pragma once
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/transcribe/RhythmStyle.h"

#include <functional>
#include <optional>
#include <unordered_set>

class CUndoManager;

namespace NE {
class CEvent;
class CSong;
class CTrack;
class CTrackList;

// Asked now and then during long work; true ends it.
using AbortQuery = std::function<bool()>;
using ProgressQuery = std::function<bool(int percent)>;

// The last warning's number when the user ended the transcription.
constexpr int TranscriptionAborted = 10777;

// Where a song's meters and key come from. Opening a file uses the defaults; no command changes them.
struct CTranscriptionMode
{
    bool metersFromFile = true; // false: they are detected in the performance, see AnalyzeMeters.h
    bool keepTicks =
        false; // detection takes the ticks as milliseconds and ignores the tempo events
    std::optional<CKeyDef> key = {}; // for a song without key events; absent: it is detected
    bool showsKey = false;           // that key is marked as a key change
};

// Writes a song down that has only been performed: rhythm, voices, clefs and keys of every track that
// is not written yet. False when it failed or was ended; the last warning says why.
bool TranscribeSong(CSong& song, const CRhythmStyleOptions& options,
                    const ProgressQuery& abort = {}, const CTranscriptionMode& mode = {});

// Which notes came from which of two staves. What both play is in both sets.
struct MergedStaves
{
    std::unordered_set<const CEvent*> upper = {}, lower = {};
    bool stayApart = false; // also where both have the same rhythm, as singers read it
};
struct ClefRules
{
    bool ofInstrument = true; // as its players read, else as suits the notes
    bool fewChanges = false;  // for music of several staves
    int transposition = 0;    // semitones from the pitches that are read to those that sound
};
struct KnownNotes
{
    std::unordered_set<const CEvent*> dropped = {}; // once they have told the rhythm of the others
    MergedStaves staves = {};                       // a voice for each, where two are needed
    ClefRules clefs = {};
};
// One track, without keys. False when it was ended.
bool TranscribeTrack(CUndoManager* undo, const CRhythmStyleOptions& options, CTrack& track,
                     const AbortQuery& abort = {}, const KnownNotes& known = {});

// Writes what was played between two places anew. Throws when it was ended.
void RetranscribeRange(CUndoManager* undo, const CRhythmStyleOptions& options, CTrack& track,
                       const CLocation& from, const CLocation& to, const AbortQuery& abort = {});

// ---- Steps that others use by themselves --------------------------------------------------------
void TranscribeClefs(CUndoManager* undo, CTrack& track, const ClefRules& rules = {});
// Writes a track for an instrument that sounds so many semitones above what is written, and chooses
// the clefs anew for the written pitches.
void TransposeInstrumentKey(CUndoManager* undo, CTrack& track, int semitones);
// One key for the whole song, or for one track.
void DetectKeySignatures(CUndoManager* undo, const CTrackList& tracks, const CTrack* only,
                         bool showsKey);
// As the song's key events say; without any, or when they cannot be meant, as detected.
void SetKeySignaturesFromEvents(CSong& song, const CTranscriptionMode& mode);
// 7/8 and its like have the groups that the notes begin with: 2+2+3 or 3+2+2.
void GroupBeatsByAttacks(CSong& song);

}

#pragma once
#include "engine/model/values/Location.h"

#include <functional>
#include <vector>

class CUndoManager;

// The edits that users make to written notes. Each keeps the spelling of the heads and the
// ornaments of the notes. An edit that is not possible throws, with a sentence for the user: run
// these functions inside EditSong.

namespace NE {
class CEngraveNote;
class CTrack;
class CTrackMeasure;

// Moving a note replaces it by a new object. So each step is given the note as it is at that
// moment, without its ornament, and returns the note that results.
using NoteStep = std::function<CEngraveNote&(CEngraveNote&)>;
// Choose the order so that no note runs into the next.
enum class NoteOrder { FromFirst, FromLast };
void ChangeNoteTimes(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, NoteOrder order,
                     const NoteStep& step);

// The written start and end of a note, or of its whole ornament if it has one.
struct CWrittenSpan
{
    CLocation start, end;
};
CWrittenSpan GetWrittenSpan(const CEngraveNote& note);
int GetWrittenLength(const CEngraveNote& note); // in ticks

// ---- Steps --------------------------------------------------------------------------------------
// The note may last beyond the next ones of its voice, and is then tied into their chords. Where there
// are two voices it goes on in its own.
void SetWrittenLength(CUndoManager* undo, CEngraveNote& note, int ticks);
// Moves the note's written start; the end moves along only with `withEnd`. Notes of the voice that
// lasted up to this note still do, and this note does not grow past the next one.
CEngraveNote& MoveWrittenStart(CUndoManager* undo, CEngraveNote& note, const CLocation& start,
                               bool withEnd);

// ---- Staves and voices --------------------------------------------------------------------------
// Where the other staff has two voices, or sounds across the notes, they join the voice that their
// pitch gives them, or else the one that is nearer to where they come from.
void MoveNotesToTrack(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, CTrack& track,
                      bool upwards);
// Voice 0 is single, 1 upper, 2 lower. In each staff, the music from the first to the last of these
// notes is rewritten in one voice or in two, accordingly.
void SetVoiceOfNotes(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, int voice);
// Where an edit removes all notes of one of two voices, this rewrites the other as a single voice,
// so that no voice of mere rests is left.
class CTwoVoices
{
public:
    // Construct it before the notes are removed.
    explicit CTwoVoices(const std::vector<CEngraveNote*>& notes);
    void JoinWhereOneIsLeft(CUndoManager* undo) const;

private:
    struct Stretch
    {
        CTrackMeasure* measure;
        CSlice start, end;
    };
    std::vector<Stretch> m_stretches;
};
// Moves all notes to `start`, in the voice of the first note; they all end where the last one ends.
void MakeChord(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, const CLocation& start);
}

#pragma once
#include "engine/model/values/Location.h"

#include <functional>
#include <vector>

class CUndoManager;

// What users do to written notes. Each keeps how the heads are spelled, and the ornaments of the notes.
// What cannot be done is thrown, as a sentence for the user: run them inside EditSong.

namespace NE {
class CEngraveNote;
class CTrack;
class CTrackMeasure;

// Notes are written anew when they move, so each step is given the note as it is then, without its
// ornament, and returns it as it has become.
using NoteStep = std::function<CEngraveNote&(CEngraveNote&)>;
enum class NoteOrder { FromFirst, FromLast }; // so that none runs into the next
void ChangeNoteTimes(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, NoteOrder order,
                     const NoteStep& step);

// As it is written: that of the whole ornament, if it has one.
struct CWrittenSpan
{
    CLocation start, end;
};
CWrittenSpan GetWrittenSpan(const CEngraveNote& note);
int GetWrittenLength(const CEngraveNote& note); // in ticks

// ---- Steps --------------------------------------------------------------------------------------
// The note may last beyond the next ones of its voice, and is then tied into their chords.
void SetWrittenLength(CUndoManager* undo, CEngraveNote& note, int ticks);
// To another start; the end stays unless it goes along. Notes of the voice that lasted until it still do,
// and it ends where the next one begins.
CEngraveNote& MoveWrittenStart(CUndoManager* undo, CEngraveNote& note, const CLocation& start,
                               bool withEnd);

// ---- Staves and voices --------------------------------------------------------------------------
// Where the other staff has two voices, or sounds across the notes, they join the voice that their
// pitch gives them, or else the one that is nearer to where they come from.
void MoveNotesToTrack(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, CTrack& track,
                      bool upwards);
// 0 single, 1 upper, 2 lower. From the first to the last note of each staff the music is written in as
// many voices.
void SetVoiceOfNotes(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, int voice);
// Where two voices sound until an edit takes one of them away, the other is written as the only one: rests
// alone say nothing.
class CTwoVoices
{
public:
    explicit CTwoVoices(const std::vector<CEngraveNote*>& notes); // before they go
    void JoinWhereOneIsLeft(CUndoManager* undo) const;

private:
    struct Stretch
    {
        CTrackMeasure* measure;
        CSlice start, end;
    };
    std::vector<Stretch> m_stretches;
};
// All are written at the start, in the voice of the first, and end with the last of them.
void MakeChord(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, const CLocation& start);
}

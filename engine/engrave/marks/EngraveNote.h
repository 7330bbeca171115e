#pragma once
#include "engine/engrave/marks/Engrave.h"
#include "engine/engrave/marks/EngraveNoteHead.h"
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"
#include "platform/core/Prefetch.h"

#include <vector>

namespace NE {
class CEventNoteOn;
class CTrackMeasureZone;

// A written note. It starts at a slice; where it sounds on across other notes or a barline, it is
// continued there by tied pieces, which are CEngraveNotes too. All pieces show the same note-on
// event, in order of time, and all carry the voice and the written end of the whole note.
//
//     new CEngraveNote(undo, slice, end, voice, { .pitch = 60, ... })    the note with its events
//     note->SplitAtSlices(undo)                                          its tied pieces
//
// Attack, release and velocity are those of the performance; the written end is not.
class CEngraveNote : public CEngraveManyToOneEvent
{
    OBJECT_CLASS(CEngraveNote)

public:
    struct Performance
    {
        int pitch;
        int attackTick;
        int velocity;
        int releaseTick;
        int releaseVelocity = 64;
    };

    explicit CEngraveNote(CUndoManager* undo = nullptr) : CEngraveManyToOneEvent(undo) {}
    // One more piece, or the first, of an existing event.
    CEngraveNote(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& notatedEnd,
                 CEventNoteOn* event, int voice);
    // A new note, with its note-on and note-off in the track.
    CEngraveNote(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& notatedEnd,
                 int voice, const Performance& performance);
    // A copy at another slice, for the given event or, without one, for the source's. The end
    // stays, or moves by ticks when an offset is given.
    CEngraveNote(CUndoManager* undo, const CEngraveNote& source, CTrackMeasureSlice* slice,
                 std::optional<int> tickOffset, CEventNoteOn* event);

    // ---- The performance ------------------------------------------------------------------------
    CEventNoteOn* GetEventNoteOn() const; // null for a note without event
    int GetPitch() const;
    int GetAttackTick() const;
    int GetReleaseTick() const;
    int GetPerformedDuration() const;
    int GetVelocity() const;
    int GetReleaseVelocity() const;
    void SetAttackTick(CUndoManager* undo, int tick, bool reorder = true);
    void SetReleaseTick(CUndoManager* undo, int tick);
    CTrack* GetTrack() const;

    // ---- Where it stands ------------------------------------------------------------------------
    CTrackMeasureSlice* GetSlice() const;
    CLocation GetLocation() const;
    int GetVoice() const { return m_voice; }
    void SetVoice(CUndoManager* undo, int voice);
    // Sets the voice of this piece and of the other pieces in the same zone.
    void SetVoiceInZone(CUndoManager* undo, int voice);
    CTrackMeasureZone* GetZone() const;
    void MoveToSlice(CUndoManager* undo, CTrackMeasureSlice* slice, bool checkOverlap);
    // The notes of the slice, from the highest down.
    CEngraveNote* GetNextInSlice() const { return m_nextInSlice; }
    CEngraveNote* GetPreviousInSlice() const { return m_previousInSlice; }
    void SetNextInSlice(CEngraveNote* note) { m_nextInSlice = note; }
    void SetPreviousInSlice(CEngraveNote* note) { m_previousInSlice = note; }

    // ---- Its pieces -----------------------------------------------------------------------------
    CEngraveNote* GetNextPiece() const;
    CEngraveNote* GetPreviousPiece() const;
    CEngraveNote* GetFirstPieceOfEvent() const;
    CEngraveNote* GetLastPieceOfEvent() const;
    CEngraveNote* FindPieceAt(const CLocation& location) const;
    // Begins its event here; the other pieces continue it.
    bool IsAttack() const { return !m_previousPiece; }
    CNotation* GetFirstNoteHead() const;
    CNotation* GetLastNoteHead() const; // No command uses this.
    // The first later slice of the measure with another note of the same pitch.
    CTrackMeasureSlice* FindLaterAttackOfSamePitch() const; // No command uses this.
    bool GetTieFlag() const { return m_tied; }
    void SetTieFlag(CUndoManager* undo, bool tied);

    // ---- Written length -------------------------------------------------------------------------
    CLocation GetNotatedEnd() const;
    bool HasNotatedEnd() const { return m_end.slice.IsSet(); }
    // Sets the written end of the whole note. Pieces beyond it are deleted, and taken out of the
    // list if one is given. With `create`, a longer note gets the pieces that it needs at the
    // starts of measures.
    void SetNotatedEnd(CUndoManager* undo, const CLocation& end, bool create,
                       std::vector<CEngraveNote*>* deleted = nullptr);
    // Sets the end on this piece only; the caller must update the other pieces.
    void SetNotatedEndOfPiece(CUndoManager* undo, const CLocation& end);
    // Swaps the end in its stored form, relative to the note's measure, without recording. For bulk
    // changes that handle undo themselves.
    void SwapEnd(CLocation& end) { std::swap(m_end, end); }
    void PrefetchEnd() const { Prefetch(&m_end, sizeof m_end); }
    // Returns where the first later piece in another voice begins, else the note's end. The search
    // stops at the first piece at or after `limit`, since long notes have thousands of pieces.
    CLocation GetEndInSameVoice(const CLocation& limit) const;
    int GetNotatedDurationTicks(bool fromThisPiece) const;
    int GetPieceLength() const; // units, at most to the end of its measure
    enum class Release { Keep, FollowUnlessAsPerformed, Follow };
    // The song grows by the measures that a long note needs. Call it on the first piece.
    void SetNotatedDuration(CUndoManager* undo, int ticks, Release release);
    // Continues the note with a tied piece at each slice and measure start that it crosses.
    void SplitAtSlices(CUndoManager* undo);
    // Continues the note with one tied piece in that later slice.
    CEngraveNote* ContinueInSlice(CUndoManager* undo, CTrackMeasureSlice* slice, int voice,
                                  bool checkOverlap = false);

    // ---- Joining and cutting --------------------------------------------------------------------
    // Makes one note of this note and the one before it, when that ends here on the same pitch.
    void TieToPreviousNote(CUndoManager* undo, CEngraveNote* lastPieceBefore, bool markTie);
    // Splits the note so that this piece begins a note of its own.
    void SplitEventBeforePiece(CUndoManager* undo, int attackTick, int releaseTickBefore);
    // False when the location lies outside the note, from this piece on.
    bool SplitAtLocation(CUndoManager* undo, const CLocation& location, int attackTick,
                         int releaseTickBefore);
    void AbsorbFollowingNote(CUndoManager* undo, CEngraveNote* following); // No command uses this.
    void DeleteNote(CUndoManager* undo); // with its event and all pieces
    // Reorders the notes in its slices by pitch, so collect the notes of a slice before changing
    // several.
    void SetPitch(CUndoManager* undo, int pitch);

    // Recreates the note at another start; the end stays unless the release moves. Its ornament
    // follows. Returns the new note, or null if the move is refused: the last warning says why.
    struct NewStart
    {
        int releaseChange = 0; // ticks, of the written end
        Release release = Release::Keep;
        bool keepPerformedLength = false;
        bool moveArticulation = false;
        bool moveMarks = false;
        CTrack* track = nullptr; // another staff
        int voice = -1;          // another voice
    };
    CEngraveNote* ReplaceAtNewStart(CUndoManager* undo, const CLocation& start,
                                    const NewStart& options, bool keepOrnament = true);

    // As-performed notes keep their played attack and release when notation changes.
    bool GetAsPerformedFlag() const { return m_asPerformed; }
    void SetAsPerformedFlag(CUndoManager* undo, bool asPerformed);

    // ---- What the user set about the note head: see CEngraveNoteHead ----------------------------
    const CEngraveNoteHead* GetNoteHead() const { return m_noteHead; }
    std::optional<CEngraveNoteHead::Spelling> GetSpellingChoice() const;
    void SetSpellingChoice(CUndoManager* undo, int choice, bool allPieces);
    void ClearSpellingChoice(CUndoManager* undo, bool allPieces);
    bool HasCourtesyAccidental() const;
    void SetCourtesyAccidental(CUndoManager* undo, bool on);
    std::optional<CEngraveNoteHead::FingerPosition> GetFingerPosition() const;
    void SetFingerPosition(CUndoManager* undo, CEngraveNoteHead::FingerPosition position);
    bool HasTieMark() const;
    void SetTieMark(CUndoManager* undo);
    void ClearTieMark(CUndoManager* undo); // No command uses this.
    int GetNoteHeadShape() const;
    void SetNoteHeadShape(CUndoManager* undo, int shape); // on all pieces

    // ---- Tuplets --------------------------------------------------------------------------------
    // May this note stand in the zone, or, without one, outside any? The last warning says why not.
    bool CheckFitsZone(const CTrackMeasureZone* zone, const CSlice& position,
                       const CLocation& zoneEnd, bool checkEnd, bool checkChain) const;

    void AttachToEvent(CUndoManager* undo, CEventOneToManyEngrave* event) override;
    void PrepareToModify(CUndoManager* undo) override;
    void ScaleMeasurePosition(CUndoManager* undo, int a, int b) override;
    void Serialize(CArchive& archive) override;
    // After loading: these throw if the links between event, note and pieces are inconsistent.
    void CheckLoaded();
    static void CheckLoadedPieces(const CEventNoteOn& event);
    // Earlier versions of the program saved notes with pieces that do not follow each other in time.
    void DeletePiecesOutOfOrder(CUndoManager* undo);
    void OnUndoableDelete(CUndoManager* undo) override;

private:
    CEventNoteOn& GetRequiredEvent() const;
    void JoinSlice(CUndoManager* undo, CTrackMeasureSlice* slice, bool checkOverlap);
    CEngraveNoteHead& EnsureNoteHead(CUndoManager* undo);
    void DeleteNoteHeadIfEmpty(CUndoManager* undo);
    void FollowSpellingOfPreviousPiece(CUndoManager* undo);
    void KeepSliceOrder(CUndoManager* undo);
    CEngraveNote* ContinueThroughMeasure(CUndoManager* undo);
    CEngraveNote* ContinueAtMeasureStart(CUndoManager* undo, int measure);
    CEngraveNote* WriteAt(CUndoManager* undo, const CLocation& start, const NewStart& options);
    void ExtendTo(CUndoManager* undo, const CLocation& end);
    CEventNoteOn* CreateLaterNote(CUndoManager* undo, int attackTick, int releaseTickBefore);
    void MovePiecesTo(CUndoManager* undo, CEventNoteOn* event, CEngraveNote* after);

    void NoteEnd(const CLocation& end);

    CLocation m_end; // its measure is relative to the note's
    CEngraveNote* m_previousInSlice = nullptr;
    CEngraveNote* m_nextInSlice = nullptr;
    CEngraveNoteHead* m_noteHead = nullptr;
    std::uint8_t m_voice = SingleVoice;
    bool m_tied = false;
    bool m_asPerformed = true;

    UNDO_STATE(CEngraveNote, CEngraveManyToOneEvent, m_end, m_previousInSlice, m_nextInSlice,
               m_noteHead, m_voice, m_tied, m_asPerformed)
};
}

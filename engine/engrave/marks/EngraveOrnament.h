#pragma once
#include "engine/engrave/marks/Engrave.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"

#include <optional>
#include <vector>

namespace NE {
class CEngraveNote;
class CTrackMeasureZone;

// Says that a run of performed notes is written as one ornament. The notes stay in the track, as
// ordinary notes between start (the note with the sign) and end; the ornament decides which of them
// get note heads, and puts a plain note back when it goes.
//
// An ornament that is longer than any single note value exists several times: one copy at the
// start, and one at each later slice where a tied piece continues it. All copies have the same
// start and end.
class CEngraveOrnament : public CEngrave
{
    OBJECT_CLASS(CEngraveOrnament)

public:
    enum Type {
        NoOrnament = 0,
        Trill = 2,
        TrillWithWavyLine,
        TurnAtNote,
        TurnAfterNote,
        MordentUp,
        MordentDown,
        ArpeggioUp,
        ArpeggioDown,
        SingleTremolo,
        TremoloBetweenChords,
        GraceNotesBeforeBeat,
        GraceNotesOnBeat
    };

    explicit CEngraveOrnament(CUndoManager* undo = nullptr) : CEngrave(undo) {}

    virtual int GetOrnamentType() const { return NoOrnament; }
    virtual void SetOrnamentType(CUndoManager* undo, int type) {}

    // Where a staff has two voices, an ornament belongs to the upper one, or to the lower.
    virtual bool IsInLowerVoice() const { return m_voice == LowerVoice; }
    void SetInLowerVoice(CUndoManager* undo, bool lower);
    bool IsInVoiceOf(const CEngraveNote& note) const;
    bool HasNoteIn(const CTrackMeasureSlice& slice) const; // a note of its voice that begins there

    // ---- Its span -------------------------------------------------------------------------------
    CLocation GetStartLocation() const { return FromOwnMeasure(m_start); }
    CLocation GetEndLocation() const { return FromOwnMeasure(m_end); }
    // Does the note at the end belong to it? Grace notes: yes.
    virtual bool SpanIncludesEnd() const { return false; }
    bool CoversLocation(const CLocation& location) const;
    void SetSpan(CUndoManager* undo, const CLocation& start, const CLocation& end);
    void SetStartLocation(CUndoManager* undo, const CLocation& start)
    {
        SetSpan(undo, start, GetEndLocation());
    }
    void SetEndLocation(CUndoManager* undo, const CLocation& end)
    {
        SetSpan(undo, GetStartLocation(), end);
    }
    void MarkSpanForEngraving(CUndoManager* undo);
    int GetSpanTicks() const;
    CLocation GetMidpointLocation() const;

    // The owner's chain, kept by the slice.
    CTrackMeasureSlice* GetSlice() const;
    CEngraveOrnament* GetNext() const { return m_next; }
    void SetNext(CEngraveOrnament* next) { m_next = next; }

    // ---- Copies ---------------------------------------------------------------------------------
    virtual bool IsAwayFromStart() const;                 // a copy, not the one at the start
    virtual bool HasCopyInSpan() const;                   // No command uses this.
    std::vector<CEngraveOrnament*> CollectCopies() const; // those after the start
    // A copy on another track, moved by ticks.
    CEngraveOrnament* CopyShifted(CUndoManager* undo, CTrack& track, const CLocation& owner,
                                  int ticks) const;
    // Two ornaments in place of this one; false for kinds that cannot be cut.
    virtual bool SplitAt(CUndoManager* undo, const CLocation& location) { return false; }

    // ---- Its notes ------------------------------------------------------------------------------
    // Returns the highest attack in the first (or second) slice that has an attack.
    CEngraveNote* FindSpanNote(bool second) const;
    virtual bool PrincipalIsFirst() const { return true; }
    virtual CEngraveNote* GetPrincipalNote() const { return FindSpanNote(false); }
    virtual int GetPrincipalPitch() const { return 0; }
    CTrackMeasureSlice* FindSecondChordSlice() const;
    int GetResolution() const; // ticks of its shortest notes
    bool OwnsNote(const CEngraveNote& note) const;
    // Would a note of that pitch be part of the ornament?
    virtual bool AcceptsPitch(int pitch) const { return true; }
    // Is the note hidden behind the sign of a trill, turn or mordent, or is it the note with the sign?
    bool StandsFor(const CEngraveNote& note) const;
    // Returns how many semitones from the main note the neighbour above (1) or below (-1) is played, 1 or
    // 2. Returns 0 when no such neighbour is played.
    int GetPlayedInterval(int direction) const;
    // No command uses this. Is a head of that pitch written for the ornament at the location?
    virtual bool IsOrnamentNoteAt(const CLocation& location, int pitch) const;
    // No command uses this. Notes of one pitch get another, and the ornament moves along.
    virtual void TransposeNotes(CUndoManager* undo, int fromPitch, int toPitch);

    // ---- Taking it away -------------------------------------------------------------------------
    struct Removal
    {
        bool restoreNotes = true; // delete the written-out notes; the main note takes their span
        bool copies = true;
        bool principal = false; // delete the main note as well
    };
    virtual void Remove(CUndoManager* undo, Removal what);
    // The tool's "Convert Ornament to Normal Notes".
    virtual void ConvertToNotes(CUndoManager* undo);
    // Deletes a note as the user sees it, with all the notes that the ornament plays for it.
    virtual void DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note);
    // Returns whether the ornament has lost its notes.
    virtual bool IsOrphaned() const;
    // Removes an orphan; true when it did.
    virtual bool Revalidate(CUndoManager* undo, bool byRemoval);
    virtual bool DeleteIfCrossesBarline(CUndoManager* undo);
    void Delete(CUndoManager* undo, bool removeFromOwner = true) override;

    // ---- Accidentals of its sign ----------------------------------------------------------------
    struct AccidentalOptions
    {
        bool hasUpper = true, hasLower = true;
        int upper = 16, lower = 16; // accidental codes; 16 is none
    };
    // Returns the accidentals that the user chose. Those that the sign shows are COrnament's.
    virtual std::optional<AccidentalOptions> GetAccidentalOptions() const { return {}; }
    // With `apply`, the played pitches are changed to match the accidentals.
    virtual void SetAccidentals(CUndoManager* undo, int upper, int lower, bool apply) {}
    void ApplyAccidentals(CUndoManager* undo);
    // Lets the sign's accidentals follow the played notes again. Call it when the key or the
    // spelling of the main note has changed.
    void ForgetChosenAccidentals(CUndoManager* undo);

    // Returns all other copies of this ornament, including the one at the start.
    std::vector<CEngraveOrnament*> CollectTwins() const;

    void Serialize(CArchive& archive) override;
    void FinishLoading() { NoteSpan(m_start, m_end); } // once the measure is known
    void OnUndoStateChange(UndoneTo) override;

protected:
    CEngraveOrnament(CUndoManager* undo, const CLocation& start, const CLocation& end)
        : CEngrave(undo), m_start(start), m_end(end)
    {
    }
    // For constructors of derived classes: adds the ornament to the slice and marks its span for
    // engraving.
    void JoinSlice(CUndoManager* undo, CTrackMeasureSlice* slice);
    virtual bool DeletePerformanceNote(CUndoManager* undo, CEngraveNote& note,
                                       const CEngraveNote* principal);
    void DeletePerformance(CUndoManager* undo, const CEngraveNote* principal);
    void RestorePrincipal(CUndoManager* undo, CEngraveNote& principal);
    struct PlainNote
    {
        CEngraveNote* played; // gives the plain note its pitch, voice and head
        CLocation start, end;
    };
    // Deletes the played notes and writes the plain ones in their place.
    void RestoreNotes(CUndoManager* undo, const std::vector<PlainNote>& notes);
    void ChangePitches(CUndoManager* undo, const std::vector<CEngraveNote*>& notes, int interval);
    // The notes of its voice that begin in the span.
    std::vector<CEngraveNote*> GetSpanNotes() const;
    // The slices of the span in order of time, the end's too where it belongs to it.
    std::vector<CTrackMeasureSlice*> GetSpanSlices() const;

private:
    CLocation FromOwnMeasure(CLocation place) const
    {
        place.measure += GetMeasureIndex();
        return place;
    }
    void NoteSpan(const CLocation& start, const CLocation& end);

    CEngraveOrnament* m_next = nullptr;
    std::uint16_t m_voice = AnyVoice; // LowerVoice, or AnyVoice for the two others
    CLocation m_start, m_end;         // measures are relative to the ornament's own

    UNDO_STATE(CEngraveOrnament, CEngrave, m_next, m_voice, m_start, m_end)
};

// The class whose objects have the type: CEngraveTrill::Class for Trill.
const CRuntimeClass& GetEngraveOrnamentClass(int type);

// Returns the zone in which the lower or the upper voice is written at the location; null without one.
CTrackMeasureZone* FindZoneOfVoice(const CTrack& track, const CLocation& location, bool lowerVoice);

// ---- The ornaments of a track -------------------------------------------------------------------
// Null when there is none. Without a class, any ornament counts; with a voice, only its own.
CEngraveOrnament* FindEngraveOrnamentAt(const CTrack& track, const CLocation& location,
                                        bool exactStart,
                                        const CRuntimeClass* ornamentClass = nullptr,
                                        int voice = AnyVoice);
CEngraveOrnament* FindOverlappingEngraveOrnament(const CTrack& track, const CLocation& start,
                                                 const CLocation& end, bool countTouching,
                                                 const CRuntimeClass* ornamentClass = nullptr,
                                                 int voice = AnyVoice);
// No command uses FindEngraveOrnamentStartingAt.
CEngraveOrnament* FindEngraveOrnamentStartingAt(const CTrack& track, const CLocation& location,
                                                const CRuntimeClass* ornamentClass);
CEngraveOrnament* FindEngraveOrnamentEndingAt(const CTrack& track, const CLocation& location,
                                              const CRuntimeClass* ornamentClass);
void RemoveEngraveOrnamentsInRange(CTrack& track, CUndoManager* undo, const CLocation& from,
                                   const CLocation& to, bool revalidateOnly, bool restoreNotes,
                                   bool removePrincipal);
bool GetOrnamentPitchRange(const CTrack& track, const CLocation& from, const CLocation& to,
                           int& lowest, int& highest);
}

#pragma once
#include "Undo/src/UndoableList.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/model/tracks/TrackPosition.h"
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"
#include "platform/core/Prefetch.h"

#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace NE {
class CEngraveGraceNoteGroup;
class CEngraveLyric;
class CEngraveNote;
class CEngraveOrnament;
class CEvent;
class CListTieReConnect;
class CLoadedParts;
class CTrackMeasureSliceEngrave;
class CTrackMeasureZone;

// What a new slice does to the notes from earlier slices that still sound at its position.
enum class SoundingNotes {
    Continue, // Each gets a tied piece in the new slice.
    LeaveAlone
};

// Two consecutive pieces of a note, as they were before the note was cut between them.
struct NotePair
{
    CEngraveNote *earlier, *later;
    int releaseTick; // of the note before it was cut
};
using NotePairs = std::vector<NotePair>;
using EventCopyMap = std::unordered_map<const CEvent*, CEvent*>;

// One instant of a track's measure with all that is written there: notes from the highest down,
// ornaments, marks such as lyrics and dynamics, and a record for each voice that needs one.
//
//     CTrackMeasureSlice* slice = track->MakeSlice(undo, location);
//     for (CEngraveNote* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) ...
//     for (CTrackMeasureSliceEngrave* mark : slice->GetMarks()) ...
class CTrackMeasureSlice : public CTrackPosition
{
    OBJECT_CLASS(CTrackMeasureSlice)

public:
    CTrackMeasureSlice() = default;
    // The measure links the slice in; notes that sound on are not continued here. Use
    // CTrackMeasure::MakeSlice.
    CTrackMeasureSlice(CUndoManager* undo, const CSlice& position, CTrackMeasure* measure);
    void Serialize(CArchive& archive) override;

    const CSlice& GetPosition() const { return m_position; }
    CLocation GetLocation() const;
    CTrackMeasureSlice* GetNext() const { return m_next; } // in its measure
    CTrackMeasureSlice* GetPrevious() const { return m_previous; }
    // For the measure. Does not record: call RecordChange first.
    void SetNext(CTrackMeasureSlice* slice) { m_next = slice; }
    void SetPrevious(CTrackMeasureSlice* slice) { m_previous = slice; }
    bool IsEmpty() const;

    // ---- Notes ----------------------------------------------------------------------------------
    CEngraveNote* GetFirstNote() const { return m_firstNote; } // the highest
    // Adds a note, ornament or mark. With `checkOverlap`, a second note of the same pitch and voice
    // is refused.
    void LinkEngrave(CUndoManager* undo, CEngrave* engrave, bool checkOverlap);
    CEngraveNote* AddNewNote(CUndoManager* undo, const CLocation& notatedEnd, int voice, int pitch,
                             int attackTick, int velocity, int releaseTick, int releaseVelocity);
    CEngraveNote* FindNote(int pitch, int voice) const;
    // Attacks begin their note event here; the others continue one.
    bool HasNoteInVoice(int voice, bool attacksOnly) const;
    bool HasNoteInVoices(VoiceSet voices, bool attacksOnly) const;
    struct NoteCount
    {
        int notes, attacks;
    };
    NoteCount CountNotes() const;
    CSlice GetAverageAttackSlice() const;
    CLocation GetLatestNoteEnd() const; // No command uses this.
    // A note of this or an earlier slice of the measure that sounds on after this instant.
    CEngraveNote* FindSoundingNote(int pitch, int voice) const;
    bool IsVoiceSounding(int voice) const;
    // The next slice of the measure in which a note of that pitch and voice begins.
    CTrackMeasureSlice* FindNextSliceWithNote(int pitch, int voice) const;
    void SetVoiceOfAllNotes(CUndoManager* undo, int voice);
    // No command uses this.
    void AssignVoicesAroundNote(CUndoManager* undo, bool noteIsUpper, const CEngraveNote& note);
    // Adds a tied piece for every note that sounds on from before, or only for those of that voice.
    void ContinueSoundingNotes(CUndoManager* undo, int voice = AnyVoice);
    // Cuts the notes that sound on from before: those here begin notes of their own.
    void RestartContinuedNotes(CUndoManager* undo, NotePairs* pairs, CListTieReConnect* ties);

    // ---- Voices ---------------------------------------------------------------------------------
    // Returns the voice's record, or null.
    CTrackMeasureSliceVoice* GetVoice(int voice) const;
    // The same, made when it is missing. The single and the upper voice share one place, so a record
    // for one of them replaces that of the other.
    CTrackMeasureSliceVoice* MakeVoice(CUndoManager* undo, int voice);
    bool HasSplitVoices() const;
    CTrackMeasureZone* FindZoneOfVoice(int voiceKind) const;
    // The pitch that parts the upper voice from the lower; 71 without notes. Upper: the lowest of
    // the upper voice; lower: the highest of the lower one; both or none: between them.
    int GetSplitPitch(bool upper, bool lower) const;
    // The voice in which a note from before sounds on here.
    int ChooseVoice(const CEngraveNote& note) const;
    // 0 for a voice that the measure does not use here.
    int GetVoiceOccupied(int voice) const;
    void SetVoiceOccupied(CUndoManager* undo, int voice, int occupied);
    // After notes have changed their voice: their accents and the like go with them.
    void MoveArticulationsToNotes(CUndoManager* undo);

    // ---- Marks and ornaments --------------------------------------------------------------------
    using MarkIterator = CUndoableList<CTrackMeasureSliceEngrave>::Iterator;
    struct Marks
    {
        const CUndoableObList* list;
        MarkIterator begin() const
        {
            return MarkIterator(list ? list->GetElements().data() : nullptr);
        }
        MarkIterator end() const
        {
            return MarkIterator(list ? list->GetElements().data() + list->Size() : nullptr);
        }
    };
    Marks GetMarks() const { return { m_marks }; }
    CTrackMeasureSliceEngrave* FindEngraveOfClass(const CRuntimeClass& markClass) const; // exactly
    // The mark of that kind, as slice->FindMark<CEngraveLyric>(), or null: a slice has at most one.
    template <class T>
    T* FindMark() const
    {
        return static_cast<T*>(FindEngraveOfClass(T::Class));
    }
    // The same, made when it is missing.
    template <class T>
    T* MakeMark(CUndoManager* undo)
    {
        T* mark = FindMark<T>();
        return mark ? mark : new T(undo, this);
    }
    void MoveLyricTo(CUndoManager* undo, CTrackMeasureSlice& destination); // No command uses this.

    CEngraveOrnament* GetFirstOrnament() const { return m_ornaments; }               // the newest
    CEngraveOrnament* FindOrnamentOfClass(const CRuntimeClass& ornamentClass) const; // or derived
    CEngraveGraceNoteGroup* FindGraceNoteGroup() const;

    // ---- Copying --------------------------------------------------------------------------------
    struct CopyOptions
    {
        bool keepNotatedEnds = false; // else they move along with the ticks
        int tickOffset = 0;
        int voice = AnyVoice;
        bool skipContinuations = false;
        // Lyrics: which verse is copied, counted from 0 (-1: all), and how many verses of the
        // source stand for it when it is empty.
        int verse = -1;
        int fallbackVerses = 0;
    };
    void CopyContentsFrom(CUndoManager* undo, const CTrackMeasureSlice& source,
                          const CopyOptions& options, EventCopyMap& copies);

    CTrackMeasure* FindTrackMeasure() const override;
    void CheckLoaded(CLoadedParts& parts) const; // throws if what was read is inconsistent
    void AddChild(CUndoManager* undo, CTrackPosition* child) override;
    void RemoveChild(CUndoManager* undo, CTrackPosition* child) override;
    void AddEngrave(CUndoManager* undo, CEngrave* engrave) override
    {
        LinkEngrave(undo, engrave, true);
    }
    bool RemoveEngrave(CUndoManager* undo, CEngrave* engrave) override;
    // The notes' events stay.
    bool OwnsRecordedObjects() const override { return true; }
    void DeleteContents(CUndoManager* undo) override;
    void ScaleMeasurePositions(CUndoManager* undo, int a, int b) override;
    void MoveToMeasure(CUndoManager* undo, CTrackMeasure* measure, const CSlice& position);
    void RecordChange(CUndoManager* undo); // does nothing in measures that are being filled
    // The whole state of a slice. For code that moves very many slices at once; that code must
    // update the measures and handle undo itself.
    struct State
    {
        CTrackPosition* parent = nullptr;
        CTrackMeasureSlice* next = nullptr;
        CTrackMeasureSlice* previous = nullptr;
        CSlice position;
        CEngraveNote* firstNote = nullptr;
        CEngraveNote* lastNote = nullptr;
        CTrackMeasureSliceVoice* voice = nullptr;
        CTrackMeasureSliceVoice* lowerVoice = nullptr;
        CEngraveOrnament* ornaments = nullptr;
        CUndoableObList* marks = nullptr;
    };
    void SwapState(State& state)
    {
        std::swap(m_parent, state.parent);
        std::swap(m_next, state.next);
        std::swap(m_previous, state.previous);
        std::swap(m_position, state.position);
        std::swap(m_firstNote, state.firstNote);
        std::swap(m_lastNote, state.lastNote);
        std::swap(m_voice, state.voice);
        std::swap(m_lowerVoice, state.lowerVoice);
        std::swap(m_ornaments, state.ornaments);
        std::swap(m_marks, state.marks);
    }
    void PrefetchState() const { Prefetch(&m_parent, sizeof(State)); }
    // Detaches the slice without telling its measure. Returns the former state.
    State Lift()
    {
        const State before{ m_parent,   m_next,  m_previous,   m_position,  m_firstNote,
                            m_lastNote, m_voice, m_lowerVoice, m_ornaments, m_marks };
        m_parent = nullptr;
        m_next = m_previous = nullptr;
        return before;
    }

private:
    void LinkNote(CUndoManager* undo, CEngraveNote* note, bool checkOverlap);
    void UnlinkNote(CUndoManager* undo, CEngraveNote* note);
    void UnlinkOrnament(CUndoManager* undo, CEngraveOrnament* ornament);
    void StoreMarks(CArchive& archive) const;
    void ContinueNote(CUndoManager* undo, CEngraveNote& note, const CTrackMeasureSlice& from,
                      int wanted);

    CTrackMeasureSlice* m_next = nullptr;
    CTrackMeasureSlice* m_previous = nullptr;
    CSlice m_position = CSlice::Unset();
    CEngraveNote* m_firstNote = nullptr;
    CEngraveNote* m_lastNote = nullptr;
    CTrackMeasureSliceVoice* m_voice = nullptr; // of voice 0 or 1
    CTrackMeasureSliceVoice* m_lowerVoice = nullptr;
    CEngraveOrnament* m_ornaments = nullptr;
    CUndoableObList* m_marks = nullptr; // made with the first mark

    UNDO_STATE(CTrackMeasureSlice, CTrackPosition, m_next, m_previous, m_firstNote, m_lastNote,
               m_voice, m_lowerVoice, m_ornaments, m_marks, m_position)
};
}

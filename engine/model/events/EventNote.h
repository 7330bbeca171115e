#pragma once
#include "engine/model/events/Event.h"

#include <memory>
#include <vector>

namespace NE {
class CEngraveNote;
class CEventNoteOff;

// Times of a performed note, in ticks or milliseconds. No command uses this; transcription has its own notes.
struct CWorkNote
{
    int start = 0;
    int end = 0;
};

// The attack of a performed note, and the note's identity: the engraved pieces, the note head and the
// row of the event list all belong to it. The release is an event of its own, later in the stream.
//
//     auto* on = new CEventNoteOn(undo, stream, nullptr, track, 60, 480, 80);
//     new CEventNoteOff(undo, on, stream, 960);
//
// The release never lies before the attack: the setters of both times see to that.
//
// Some notes are played but not written: the second stroke of a key at one place, or the notes of an
// ornament for which the staff has no room. Such a note has a written note as its owner, and is
// transposed, moved, copied and deleted with the owner.
class CEventNoteOn : public CEventOneToManyEngrave
{
    OBJECT_CLASS(CEventNoteOn)
    UNDO_STATE(CEventNoteOn, CEventOneToManyEngrave, m_track, m_noteOff, m_owner, m_firstUnwritten,
               m_nextUnwritten, m_pitch, m_velocity)

public:
    static constexpr int DefaultReleaseVelocity = 64;

    CEventNoteOn() = default;
    CEventNoteOn(CUndoManager* undo, CEventStream* stream, CEngraveManyToOneEvent* engrave,
                 CTrack* track, int pitch, int tick, int velocity,
                 InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    int GetPitch() const { return m_pitch; }
    void SetPitch(CUndoManager* undo, int pitch);
    int GetVelocity() const { return m_velocity; } // 0 is silent
    void SetVelocity(CUndoManager* undo, int velocity);
    int GetReleaseVelocity() const;
    void SetReleaseVelocity(CUndoManager* undo, int velocity);

    int GetStartTime() const { return GetTick(); }
    // An attack that reaches the release takes the release along, so that the note keeps its length.
    void SetStartTime(CUndoManager* undo, int tick, bool reorder);
    int GetEndTime() const; // one tick after the attack when there is no release
    int GetNoteOffTime() const;
    void SetNoteOffTime(CUndoManager* undo, int tick, bool reorder = true);
    int GetDuration() const; // a note without release is an internal error
    int GetDurationOrZero() const;

    CEventNoteOff* GetNoteOff() const { return m_noteOff; }
    // Joins the two both ways, without recording.
    void LinkNoteOff(CEventNoteOff* noteOff);
    void SetNoteOff(CEventNoteOff* noteOff) { m_noteOff = noteOff; }
    CEngraveNote* GetEngraveNote() const; // the first piece
    int GetVoice() const;                 // of the written note; 0 without one

    // ---- Notes that are played but not written --------------------------------------------------
    CEventNoteOn* GetOwner() const { return m_owner; } // null for a written note
    // The notes that this note owns go to the new owner as well.
    void SetOwner(CUndoManager* undo, CEventNoteOn* owner);
    // Returns the note's own first piece, or that of its owner; null when there is neither.
    CEngraveNote* GetWrittenNote() const { return (m_owner ? m_owner : this)->GetEngraveNote(); }
    std::vector<CEventNoteOn*> GetUnwrittenNotes() const;
    // The copies have no owner until a note adopts them.
    std::vector<CEventNoteOn*> CopyUnwrittenNotes(CUndoManager* undo, CEventStream* stream,
                                                  int offset) const;
    void Adopt(CUndoManager* undo, const std::vector<CEventNoteOn*>& unwritten);

    // Made at first use, never saved.
    CWorkNote& GetWorkNote();
    void ClearWorkNote() { m_workNote.reset(); }
    int GetWorkStart() { return GetWorkNote().start; }
    int GetWorkEnd() { return GetWorkNote().end; }
    void SetWorkStart(int time) { GetWorkNote().start = time; }
    void SetWorkEnd(int time) { GetWorkNote().end = time; }

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    CEventNoteOn* CopyWithRelease(CUndoManager* undo, CEventStream* stream, int offset) const;
    // With its release, its engraved pieces and the notes that it owns.
    void Delete(CUndoManager* undo) override;
    void DeleteWithoutUnlink(CUndoManager* undo) override;
    CTrack* GetTrack() const override { return m_track; }
    CNotation* GetNotation() const override;
    bool StartsInMeasure(int measure) const override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool IsNoteEvent() const override { return true; }
    bool IsNoteOn() const override { return true; }
    void SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                          int channel) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    bool PassesFilter(const CEventListFilter& filter) const override;
    std::optional<std::string> GetListCellText(int column, NumberMode mode) const override;
    std::optional<std::uint32_t> GetListRowColour(bool marked) const override;
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

private:
    friend class CEventNoteOff;
    void ScheduleHighlights(CTrack* track, int offset, CPlaybackSchedule& schedule);
    void LeaveOwner(CUndoManager* undo);

    CTrack* m_track = nullptr;
    CEventNoteOff* m_noteOff = nullptr;
    CEventNoteOn* m_owner = nullptr;
    CEventNoteOn* m_firstUnwritten = nullptr;
    CEventNoteOn* m_nextUnwritten = nullptr; // of the same owner
    std::unique_ptr<CWorkNote> m_workNote;
    std::uint8_t m_pitch = 0;
    std::uint8_t m_velocity = 0;
};

class CEventNoteOff : public CEvent
{
    OBJECT_CLASS(CEventNoteOff)
    UNDO_STATE(CEventNoteOff, CEvent, m_noteOn, m_velocity)

public:
    CEventNoteOff() = default;
    // The note-on, when there is one, is joined with the new event.
    CEventNoteOff(CUndoManager* undo, CEventNoteOn* noteOn, CEventStream* stream, int tick,
                  InsertHint hint = SearchFromLast,
                  int releaseVelocity = CEventNoteOn::DefaultReleaseVelocity);
    void Serialize(CArchive& archive) override;

    CEventNoteOn* GetNoteOn() const { return m_noteOn; }
    void SetNoteOn(CEventNoteOn* noteOn) { m_noteOn = noteOn; }
    int GetReleaseVelocity() const { return m_velocity; }
    void SetReleaseVelocity(CUndoManager* undo, int velocity);

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    void Delete(CUndoManager* undo) override; // its note-on then has none
    bool IsDuplicateOf(const CEvent& other) const override;
    bool IsNoteEvent() const override { return true; }
    bool IsPrimaryEvent() const override { return false; }
    bool IsNoteOff() const override { return true; }
    bool HasLinksToRemap() const override { return true; }
    void SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                          int channel) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    bool PassesFilter(const CEventListFilter& filter) const override;

private:
    CEventNoteOn* m_noteOn = nullptr;
    std::uint8_t m_velocity = CEventNoteOn::DefaultReleaseVelocity;
};
}

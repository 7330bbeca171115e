#pragma once
#include "Undo/src/UndoObj.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

class CUndoManager;

namespace NE {
class CEngraveManyToOneEvent;
class CEventListFilter;
class CEventStream;
class CMidiFile;
class CNotation;
class CPlaybackSchedule;
class CSong;
class CTrack;

// Where the search for a new event's place begins. When appending in time order, search from the
// last event, so that each insertion takes constant time.
enum InsertHint { SearchFromFirst = 0, SearchFromLast = 1 };

// How the event list writes numbers.
enum class NumberMode { Decimal, Hexadecimal, Musical };

// What a lane of continuous events shows: all events of one class and subtype (the controller
// number, the pressure kind) and, for key pressure, of one key.
struct EventLane
{
    const CRuntimeClass* eventClass = nullptr;
    int subtype = 0;
    int pitch = 0;
};

// One performed item of a track at an absolute tick, 480 to the quarter note. It lives in its track's
// stream, which owns it:
//
//     new CEventTempo(undo, stream, 960, 500000);     makes it and puts it in its place
//     event->SetTime(undo, 1440);                     moves it
//     event->Delete(undo);
class CEvent : public CUndoObj
{
    OBJECT_CLASS(CEvent)
    UNDO_STATE(CEvent, CUndoObj, m_stream, m_next, m_previous, m_tick)

public:
    CEvent() = default;
    CEvent(CUndoManager* undo, int tick) : CUndoObj(undo), m_tick(tick) {}
    void Serialize(CArchive& archive) override;

    int GetTick() const { return m_tick; }
    CEvent* GetNext() const { return m_next; }
    CEvent* GetPrevious() const { return m_previous; }
    CEventStream* GetStream() const { return m_stream; }
    // The first event after this one that is of the class or derived from it.
    CEvent* GetNextEventOfClass(const CRuntimeClass& eventClass) const;
    template <class T>
    T* GetNextOf() const
    {
        return static_cast<T*>(GetNextEventOfClass(T::Class));
    }
    // By tick, and by place in the stream at the same tick.
    bool IsBefore(const CEvent& other) const;

    // Sets the tick and puts the event in order. Callers that pass false must restore the order.
    // Returns the event that followed.
    CEvent* SetTime(CUndoManager* undo, int tick, bool reorder = true);
    // Takes the event out and puts it in at the tick, as if it were new there.
    void MoveTo(CUndoManager* undo, int tick) { MoveToNear(undo, tick, m_next); }
    void MoveToNear(CUndoManager* undo, int tick, CEvent* start);
    // Changes the tick to tick * multiplier / divisor, in place.
    virtual void ScaleTime(CUndoManager* undo, int divisor, int multiplier);

    // ---- What each kind says about itself -------------------------------------------------------
    // The same event at tick + offset in that stream.
    virtual CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const;
    virtual void Delete(CUndoManager* undo);
    // For a stream that empties itself: neighbours keep their links.
    virtual void DeleteWithoutUnlink(CUndoManager* undo);
    // Leaves the engraved objects that show the event without it.
    virtual void DetachEngraves(CUndoManager*) {}
    void OnUndoStateChange(UndoneTo state) override;
    virtual void ResetValue(CUndoManager*) {}

    virtual int GetTime() const { return m_tick; } // when it sounds
    virtual CTrack* GetTrack() const;
    virtual CNotation* GetNotation() const { return nullptr; }
    virtual bool StartsInMeasure(int) const { return false; }

    virtual bool IsDuplicateOf(const CEvent&) const { return false; }
    virtual bool IsStateEvent() const { return false; } // sets something that holds until the next
    virtual bool Supersedes(const CEvent&) const { return false; } // sets the same thing
    virtual bool IsChasedEvent() const { return false; } // is sent again when playing starts later
    virtual bool IsPrimaryEvent() const { return true; }
    virtual bool IsCopiedWithNotation() const { return false; }
    virtual bool HasLinksToRemap() const { return false; }
    virtual bool MatchesLane(const EventLane&) const { return false; }

    virtual bool IsNoteEvent() const { return false; }
    virtual bool IsNoteOn() const { return false; }
    virtual bool IsNoteOff() const { return false; }
    virtual bool IsTempo() const { return false; }
    virtual bool IsLyric() const { return false; }
    virtual bool IsChordName() const { return false; }
    virtual bool IsMarker() const { return false; }
    virtual bool IsControlChange() const { return false; }
    virtual bool IsPassThrough() const { return false; }

    // Queues the event's messages; the offset leads from the song's ticks to those of the run.
    virtual void SchedulePlayback(CTrack*, int offset, CPlaybackSchedule&, int channel) {}
    virtual void WriteToMidiFile(CMidiFile& file, int channel);

    // ---- Rows of the event list -----------------------------------------------------------------
    // Columns: 1 track, 3 location, 4 type, 5 to 10 as the kind has them.
    virtual bool PassesFilter(const CEventListFilter&) const { return false; }
    virtual std::optional<std::string> GetListCellText(int column, NumberMode mode) const;
    // 0xRRGGBB for the whole row; none: the list's own.
    virtual std::optional<std::uint32_t> GetListRowColour(bool marked) const { return {}; }
    // Texts to choose from, each ended by a line feed. Column 4 always has them: the event types.
    virtual bool HasValueChoices() const { return false; }
    virtual std::optional<std::string> GetValueChoices(int column, NumberMode mode) const;
    // Returns what is subtracted from the stored number to get the number that the cell shows.
    virtual int GetValueOffset(int column, NumberMode mode) const { return 0; }
    // Takes over what the user typed, as a transaction of its own. False when it is refused: the
    // error then says why, where there is something to say.
    virtual bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                              const std::string& text, std::string& error);

protected:
    // Inserts the event into the stream. Each constructor calls this last.
    void Insert(CUndoManager* undo, CEventStream* stream, InsertHint hint);
    // "3 / 1 / 0": measure, beat and tick.
    std::string FormatLocation(int tick) const;
    // Runs an accepted edit as a transaction of that name. False when the edit returns false or the
    // song refuses it; it is taken back then. The event may be gone afterwards.
    static bool EditSong(CSong& song, const std::string& name, std::string& error,
                         const std::function<bool()>& edit);

private:
    friend class CEventStream;
    friend class CShiftStep;
    bool EditTime(CSong& song, CUndoManager* undo, const std::string& text, std::string& error);

    CEventStream* m_stream = nullptr;
    CEvent* m_next = nullptr;
    CEvent* m_previous = nullptr;
    int m_tick = 0;
};

// An event that several engraved objects show: a note that is written as tied pieces. The event
// holds the first; the others follow by the engraved objects' own links.
class CEventOneToManyEngrave : public CEvent
{
    OBJECT_CLASS(CEventOneToManyEngrave)
    UNDO_STATE(CEventOneToManyEngrave, CEvent, m_firstEngrave)

public:
    CEventOneToManyEngrave() = default;
    // The engraved object points back by itself.
    CEventOneToManyEngrave(CUndoManager* undo, int tick, CEngraveManyToOneEvent* engrave)
        : CEvent(undo, tick), m_firstEngrave(engrave)
    {
    }
    void Serialize(CArchive& archive) override;

    CEngraveManyToOneEvent* GetFirstEngrave() const { return m_firstEngrave; }
    // Does not record: call RecordChange first. The engraved objects maintain the list.
    void SetFirstEngrave(CEngraveManyToOneEvent* engrave) { m_firstEngrave = engrave; }

    void Delete(CUndoManager* undo) override; // with its engraved objects
    void DeleteEngraves(CUndoManager* undo);
    void DetachEngraves(CUndoManager* undo) override;
    bool HasLinksToRemap() const override { return true; }

private:
    CEngraveManyToOneEvent* m_firstEngrave = nullptr;
};
}

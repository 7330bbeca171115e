#pragma once
#include "engine/model/events/Event.h"

#include <unordered_map>
#include <vector>

namespace NE {
class CEventInstrumentSoundChange;

// From an event to its copy in another stream.
using EventCopyMap = std::unordered_map<const CEvent*, CEvent*>;

// What a MIDI import drops again from a track.
struct EventImportFilter
{
    bool shortNotes = false; // drop notes shorter than the minimum, if they are few
    int minimumDuration = 0; // in ticks, over the whole stream
    int minimumInRange = 0;  // the same in a range
    int percentage = 0;      // few: fewer than this share of all notes
    // Drop the events of this lane; otherwise drop all events that are neither notes nor in a lane.
    bool continuous = false;
    const CRuntimeClass* eventClass = nullptr;
    int subtype = 0;
};

// All events of one track, in the order of their ticks; at one tick the notes follow the others.
//
//     for (CEvent* event = stream->GetFirst(); event; event = event->GetNext()) ...
//     for (auto* tempo = stream->GetFirstOf<CEventTempo>(); tempo; tempo = tempo->GetNextOf<CEventTempo>())
//     for (CEvent* event = stream->FindAt(tick); event && event->GetTick() < end; ...)
class CEventStream : public CUndoObj
{
    OBJECT_CLASS(CEventStream)
    UNDO_STATE(CEventStream, CUndoObj, m_track, m_first, m_last)

public:
    CEventStream() = default;
    CEventStream(CUndoManager* undo, CTrack* track) : CUndoObj(undo), m_track(track) {}
    ~CEventStream() override;
    void Serialize(CArchive& archive) override;
    void OnUndoableDelete(CUndoManager* undo) override;
    void OnUndoStateChange(UndoneTo state) override;
    // Once the whole file is read: mends the order and half pairs of notes, throws when streams share
    // events.
    void FinishLoading();

    CTrack* GetTrack() const { return m_track; }
    CEvent* GetFirst() const { return m_first; }
    CEvent* GetLast() const { return m_last; }
    bool IsEmpty() const { return !m_first; }
    // Incremented whenever events are added, removed or moved, so that caches can tell that they
    // are stale.
    unsigned GetRevision() const { return m_revision; }

    // ---- Looking up -----------------------------------------------------------------------------
    // The first event at or after the tick. Starts where the last look-up ended, so that looking up
    // one place after the other costs next to nothing.
    CEvent* FindAt(int tick) const;
    CEvent* GetFirstEventOfClass(const CRuntimeClass& eventClass) const;
    template <class T>
    T* GetFirstOf() const
    {
        return static_cast<T*>(GetFirstEventOfClass(T::Class));
    }
    // The first event of the class at or after the tick, searched from the start event on.
    // No command uses this.
    CEvent* FindEventOfClassFrom(const CRuntimeClass& eventClass, int tick,
                                 CEvent* start = nullptr) const;
    // The last event of exactly that class and subtype at or before the tick.
    CEvent* FindLastContinuousEventAtOrBefore(const CRuntimeClass& eventClass, int subtype,
                                              int tick) const;

    // ---- Single events --------------------------------------------------------------------------
    void InsertEvent(CUndoManager* undo, CEvent* event, InsertHint hint = SearchFromLast);
    // Searches from the start event, in the direction in which the place lies.
    void InsertNear(CUndoManager* undo, CEvent* event, CEvent* start);
    void InsertOrdered(CUndoManager* undo, CEvent* event, CEvent* start, bool forward);
    void RemoveEvent(CUndoManager* undo, CEvent* event);
    // With keepEngraves the engraved objects go on pointing at the deleted events.
    void DeleteAllEvents(CUndoManager* undo, bool keepEngraves = false);

    // ---- Ranges: from the first tick up to, without, the end tick, unless "last" says otherwise -
    void ReplaceWithCopyOf(CUndoManager* undo, const CEventStream& source, bool skipNotes = false,
                           EventCopyMap* copies = nullptr);
    void CopyEventsInRange(CUndoManager* undo, const CEventStream& source, bool skipNotes,
                           int firstTick, int endTick, int destinationTick,
                           EventCopyMap* copies = nullptr);
    // How one lane is copied: moved, and changed on the way.
    struct LaneCopy
    {
        int firstTick = 0, lastTick = 0;
        int destinationTick = 0;
        // If not 0, nothing is copied beyond this tick, and the last value is set there.
        int destinationEnd = 0;
        int stretch = 0;      // percent added to all distances
        int scale = 0;        // percent added to the values' distances from the neutral value
        int offsetSteps = 0;  // added to the values, in steps of the lane
        bool addStart = true; // set the value in force at the start
    };
    void CopyContinuousRange(CUndoManager* undo, const CRuntimeClass& eventClass, int subtype,
                             const CEventStream& source, const LaneCopy& how);
    // Moves everything at and after the tick. Costs one undo record, however many events there are.
    void ShiftEvents(CUndoManager* undo, int fromTick, int delta, bool skipNotes = false);
    // Deletes all events except notes, which the track deletes by where they are written. With
    // `keepStates`, the last value of each setting in the range survives at the first tick.
    void DeleteEventsInRange(CUndoManager* undo, int firstTick, int endTick, bool keepStates);
    // Everything but notes and continuous events; a last tick of 0 stands for the stream's end.
    // No command uses this.
    void DeleteOtherEventsInRange(CUndoManager* undo, int firstTick, int lastTick);
    // No class: all continuous events; subtype 0: any.
    void DeleteContinuousEventsInRange(CUndoManager* undo, const CRuntimeClass* eventClass,
                                       int subtype, int firstTick, int lastTick);
    // Sets a controller from start to end and restores its former value there.
    // No command uses SetControllerInRange.
    void SetControllerInRange(CUndoManager* undo, int controller, int value, int startTick,
                              int endTick, int margin);
    void MoveStateEventsToStart(CUndoManager* undo, int tick);
    void MoveStartStateEventsTo(CUndoManager* undo, int tick); // No command uses this.

    // ---- Clean-ups ------------------------------------------------------------------------------
    // Without a filter everything but notes and continuous events goes. No command uses this.
    void FilterImportedEvents(CUndoManager* undo, const EventImportFilter* filter, bool wholeStream,
                              int firstTick, int lastTick);
    // Copies the events of all sources into this empty stream, leaving out duplicates; pedals stay
    // down until no source holds them. Returns the map from the notes to their copies.
    EventCopyMap MergeFrom(CUndoManager* undo, const std::vector<CEventStream*>& sources);
    // Notes end before the next one of their pitch begins. For after a merge.
    void PartOverlappingNotes(CUndoManager* undo);
    // Notes that end where they start, or before, get a length of 15 ticks.
    void RepairZeroLengthNotes(CUndoManager* undo); // No command uses this.
    void DeleteUnpairedNotes(CUndoManager* undo);
    // Replaces bank and program events by sound changes. Returns the first of them.
    CEventInstrumentSoundChange* ConvertProgramChangesToSoundChanges(CUndoManager* undo);

private:
    friend class CEvent;
    friend class CShiftStep;
    void PutInOrder();
    void Link(CUndoManager* undo, CEvent* event, CEvent* previous, CEvent* next);
    int LastTickOr(int tick) const { return tick || !m_last ? tick : m_last->GetTick(); }
    CEvent* CopyLaneEvent(CUndoManager* undo, const CEvent& event, int tick, const int* value);
    void DeleteShortNotes(CUndoManager* undo, const EventImportFilter& filter, bool wholeStream,
                          int firstTick, int lastTick);

    CTrack* m_track = nullptr;
    CEvent* m_first = nullptr;
    CEvent* m_last = nullptr;
    mutable CEvent* m_found = nullptr; // where the last look-up or insertion ended
    unsigned m_revision = 0;
};
}

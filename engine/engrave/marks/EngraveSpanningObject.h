#pragma once
#include "engine/engrave/marks/Engrave.h"
#include "engine/model/values/Location.h"

#include <span>
#include <vector>

namespace NE {
class CSystem;

// Something drawn from one place to another: a slur, a hairpin, a pedal mark, an octave line. The
// measure where it starts owns it; it may end on another track's staff. Each change marks all
// measures that it covers for engraving, on every staff from its start staff to its end staff.
class CEngraveSpanningObject : public CEngrave
{
    OBJECT_CLASS(CEngraveSpanningObject)

public:
    explicit CEngraveSpanningObject(CUndoManager* undo = nullptr) : CEngrave(undo) {}

    CTrackMeasure* GetStartTrackMeasure() const;
    CLocation GetStartLocation() const;
    const CSlice& GetStartPosition() const { return m_start; } // in the owner
    const CLocation& GetEndLocation() const { return m_end; }
    int GetEndMeasureNumber() const { return m_end.measure; }
    CTrack* GetEndTrack() const { return m_endTrack; }
    void SetStart(CUndoManager* undo, CTrack& track, const CLocation& location);
    void SetEnd(CUndoManager* undo, const CLocation& location); // never before the start
    void SetEndTrack(CUndoManager* undo, CTrack* track);

    // Heights and horizontal offsets of the two ends, 64 to a staff space, downwards.
    int GetStartHeight() const { return m_startHeight; }
    int GetEndHeight() const { return m_endHeight; }
    int GetStartOffset() const { return m_startOffset; }
    int GetEndOffset() const { return m_endOffset; }
    void SetStartHeight(CUndoManager* undo, int height);
    void SetEndHeight(CUndoManager* undo, int height);
    void SetStartOffset(CUndoManager* undo, int offset);
    void SetEndOffset(CUndoManager* undo, int offset);

    // Layout: the segment that a system shows.
    virtual void CreateNotation(CSystem& system) {}
    // Does it lead to what stands at its end, as a slur does, or last until then?
    virtual bool LeadsToItsEnd() const { return false; }

    // Call before changing a field directly: records the state and marks the span for engraving.
    void InvalidateSpan(CUndoManager* undo);
    void MarkSpanForEngraving(CUndoManager* undo);

    // Measures were inserted or deleted between start and end, or before both.
    virtual void ShiftMeasures(CUndoManager* undo, int delta, int firstMoved);
    // Exchanges the ends when the end lies before the start; true when it did.
    virtual bool NormalizeDirection(CUndoManager* undo);
    // Returns a copy on that track, moved by `tickOffset`; null if there is no measure at the new
    // start.
    CEngraveSpanningObject* CloneToTrack(CUndoManager* undo, CTrack& track, int tickOffset) const;

    // The owner's list, kept by the measure.
    CEngraveSpanningObject* GetNext() const { return m_next; }
    CEngraveSpanningObject* GetPrevious() const { return m_previous; }
    void SetNext(CEngraveSpanningObject* span) { m_next = span; }
    void SetPrevious(CEngraveSpanningObject* span) { m_previous = span; }
    // No command uses this.
    CEngraveSpanningObject* GetNextOfClass(const CRuntimeClass& exactClass) const;

    void Delete(CUndoManager* undo, bool removeFromOwner = true) override;
    void Serialize(CArchive& archive) override;

protected:
    // The span initially runs to the end of its measure. Constructors of derived classes call Join
    // once their fields are set.
    CEngraveSpanningObject(CUndoManager* undo, CTrackMeasure* measure, const CSlice& start,
                           int startOffset);
    void Join(CUndoManager* undo);

    std::int16_t m_startHeight = 0;
    std::int16_t m_endHeight = 0;
    std::int16_t m_startOffset = 0;
    std::int16_t m_endOffset = 0;

private:
    void SetMember(CUndoManager* undo, std::int16_t& member, int value);

    CSlice m_start = CSlice::Unset();
    CLocation m_end;
    CTrack* m_endTrack = nullptr;
    CEngraveSpanningObject* m_next = nullptr;
    CEngraveSpanningObject* m_previous = nullptr;

    UNDO_STATE(CEngraveSpanningObject, CEngrave, m_start, m_end, m_endTrack, m_startHeight,
               m_endHeight, m_startOffset, m_endOffset, m_next, m_previous)
};

// The classes whose spans go on in the systems after the one where they start.
std::span<const CRuntimeClass* const> GetContinuingSpanClasses(); // No command uses this.

// ---- The spans of a track -----------------------------------------------------------------------
// The last one that begins before that measure's end, and reaches it. Null when there is none.
// No command uses FindEarlierSpanningEngrave.
CEngraveSpanningObject* FindEarlierSpanningEngrave(const CTrack& track,
                                                   const CRuntimeClass& spanClass, int measure);
std::vector<CEngraveSpanningObject*> GetSpansStartingIn(const CTrack& track, int firstMeasure,
                                                        int lastMeasure);
void CollectSpansCrossing(const CTrack& track, std::vector<CEngraveSpanningObject*>& spans,
                          int lastMeasure, const CRuntimeClass* spanClass);
std::vector<CEngraveSpanningObject*> CollectSpansToOtherTracks(const CTrack& track);
// Copies the spans that lie within the range. A span that ends on another staff is copied only if
// the source and the target track are the same.
void CopySpansInRange(CTrack& track, CUndoManager* undo, CTrack& source, const CLocation& start,
                      const CLocation& end, int tickOffset);
}

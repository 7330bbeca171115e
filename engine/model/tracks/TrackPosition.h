#pragma once
#include "Undo/src/UndoObj.h"

namespace NE {
class CEngrave;
class CSong;
class CTrack;
class CTrackMeasure;

// What lies inside a measure of a track: slices, their voice records, zones, mid-measure clefs, and
// the measure itself. Each knows its owner; the measure is the top. Owners take and give up
// children and engraved objects through AddChild, AddEngrave and their counterparts.
class CTrackPosition : public CUndoObj
{
    OBJECT_CLASS(CTrackPosition)

public:
    CTrackPosition() = default;
    explicit CTrackPosition(CUndoManager* undo, CTrackPosition* parent = nullptr)
        : CUndoObj(undo), m_parent(parent)
    {
    }
    void Serialize(CArchive& archive) override;

    CTrackPosition* GetParent() const { return m_parent; }
    // Null while the object stands in no measure.
    virtual CTrackMeasure* FindTrackMeasure() const
    {
        return m_parent ? m_parent->FindTrackMeasure() : nullptr;
    }
    // An internal error when there is none.
    CTrackMeasure* GetTrackMeasure() const;
    CTrack* GetTrack() const; // null if there is none; so are the next two
    CSong* GetSong() const;
    // No command uses this.
    CUndoManager* GetUndoManager() const; // the song's, while it records

    // Deletes the object with all that it holds. With `detach`, it is also removed from its owner.
    virtual void DeletePosition(CUndoManager* undo, bool detach = true);
    void DetachFromParent(CUndoManager* undo); // No command uses this.
    virtual void DeleteContents(CUndoManager*) {}

    virtual void AddChild(CUndoManager* undo, CTrackPosition* child);
    virtual void RemoveChild(CUndoManager* undo, CTrackPosition* child);
    virtual void AddEngrave(CUndoManager* undo, CEngrave* engrave);
    // False when the object holds no engraved objects of that kind.
    virtual bool RemoveEngrave(CUndoManager* undo, CEngrave* engrave);

    // Gives up engraved objects that engraving can make again.
    virtual void ReleaseEngraving(CUndoManager*, int /*scope*/) {}
    // The measure becomes b / a times as long, and so do all positions in it.
    virtual void ScaleMeasurePositions(CUndoManager*, int /*a*/, int /*b*/) {}

    // The measure, if there is one, is engraved anew. Records nothing: undo and redo call this for
    // every object they change.
    void InvalidateMeasure() const;
    void OnUndoStateChange(UndoneTo) override { InvalidateMeasure(); }

protected:
    CTrackPosition* m_parent = nullptr;

    UNDO_STATE(CTrackPosition, CUndoObj, m_parent)
};
}

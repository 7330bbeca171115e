#pragma once
#include "Undo/src/UndoObj.h"
#include "platform/core/Object.h"

namespace NE {
class CConductor;
class CEventOneToManyEngrave;
class CNotation;
class CScore;
class CSlice;
class CSong;
class CStaffDescription;
class CTrack;
class CTrackMeasure;
class CTrackMeasureSlice;
class CTrackPosition;
class CEngravingFilter;

// The written form of something in the song: a note, a lyric, a slur, a barline. It is saved with
// the song, can be undone, and never draws: engraving builds the notation object that does, and
// links the two. Its owner is the place in a track that holds it; page texts have none.
//
// Setters take the undo manager first; null records nothing. To change a field in another way, call
// PrepareToModify before.
class CEngrave : public CUndoObj
{
    OBJECT_CLASS(CEngrave)

public:
    explicit CEngrave(CUndoManager* undo = nullptr) : CUndoObj(undo) {}

    CTrackPosition* GetParent() const { return m_parent; }
    // Moves the object to another owner: the old one lets it go, the new one takes it.
    void SetParent(CUndoManager* undo, CTrackPosition* parent);
    // Only sets the pointer: for owners that put the object into their lists themselves.
    void SetParentPointer(CUndoManager* undo, CTrackPosition* parent);

    // Null in an owner that lies in no measure; an internal error without an owner.
    virtual CTrackMeasure* GetTrackMeasure() const;
    CTrack* GetTrack() const;
    CSong* GetSong() const;
    CConductor* GetConductor() const;

    // Deletes the object and unlinks it from its notation and, with `removeFromOwner`, from its
    // owner. Undo brings it back.
    virtual void Delete(CUndoManager* undo, bool removeFromOwner = true);

    // Call before a change: records the present state and marks the measure for engraving.
    virtual void PrepareToModify(CUndoManager* undo);
    void InvalidateTrackMeasure(CUndoManager* undo = nullptr);

    // The measure becomes b / a times as long, and so do positions in it.
    virtual void ScaleMeasurePosition(CUndoManager* undo, int a, int b) {}

    // The notation object that draws this one; set anew by each engraving, never saved.
    CNotation* GetNotation() const { return m_notation; }
    void SetNotation(CNotation* notation) { m_notation = notation; }

    // For texts copied from another song: the index of the same font in this song's table, where it
    // is added when missing. 0, the default font, stays 0.
    int TranslateFontIndex(const CEngrave& source, int index) const;

    void Serialize(CArchive& archive) override;

    void OnUndoStateChange(UndoneTo) override;

protected:
    void DeleteThis() override;
    void UnlinkNotation();
    // Returns the index of the object's measure, or 0 if it is in none. Objects store locations
    // relative to this index, so that they stay right when measures are inserted or removed earlier
    // in the song.
    int GetMeasureIndex() const;

    CTrackPosition* m_parent = nullptr;

private:
    CNotation* m_notation = nullptr;

    UNDO_STATE(CEngrave, CUndoObj, m_parent)
};

// Defined in engine/notation. Makes the notation object, and all others that show the same engraved
// object, forget that object.
void UnlinkFromEngrave(CNotation& notation);

// A piece of notation that shows an event. One event may be shown by several pieces, as a note is
// that was written as tied notes; the event knows the first, each piece its neighbours.
class CEngraveManyToOneEvent : public CEngrave
{
    OBJECT_CLASS(CEngraveManyToOneEvent)

public:
    explicit CEngraveManyToOneEvent(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    CEngraveManyToOneEvent(CUndoManager* undo, CEventOneToManyEngrave* event);

    CEventOneToManyEngrave* GetEvent() const { return m_event; }
    CEngraveManyToOneEvent* GetNextPiece() const { return m_nextPiece; }
    CEngraveManyToOneEvent* GetPreviousPiece() const { return m_previousPiece; }

    // Becomes the event's first piece; notes find their place in time.
    virtual void AttachToEvent(CUndoManager* undo, CEventOneToManyEngrave* event);
    // With `deleteEmptyEvent`, an event that is no longer shown by any piece is deleted.
    void DetachFromEvent(CUndoManager* undo, bool deleteEmptyEvent);

    // Deleting the last piece also deletes the event.
    void Delete(CUndoManager* undo, bool removeFromOwner = true) override;
    void Serialize(CArchive& archive) override;

protected:
    // Puts this piece between two neighbours of the event's chain, either of which may be null.
    void LinkBetween(CUndoManager* undo, CEventOneToManyEngrave* event,
                     CEngraveManyToOneEvent* previous, CEngraveManyToOneEvent* next);

    CEventOneToManyEngrave* m_event = nullptr;
    CEngraveManyToOneEvent* m_nextPiece = nullptr;
    CEngraveManyToOneEvent* m_previousPiece = nullptr;

    UNDO_STATE(CEngraveManyToOneEvent, CEngrave, m_event, m_nextPiece, m_previousPiece)
};

// A mark that sits at one slice of a track: a lyric, a chord name, a dynamic.
class CTrackMeasureSliceEngrave : public CEngrave
{
    OBJECT_CLASS(CTrackMeasureSliceEngrave)

public:
    explicit CTrackMeasureSliceEngrave(CUndoManager* undo = nullptr) : CEngrave(undo) {}

    // The slice that owns the mark, or null.
    CTrackMeasureSlice* GetSlice() const;
    const CSlice& GetPosition() const; // of that slice

    // Reads or writes fields that were added to the mark after its record in Serialize was frozen.
    // Use plain values only, and write nothing while they have their defaults:
    //
    //     if (ar.IsLoading() || m_isBracketed)
    //         ar.UInt8(m_isBracketed);
    //
    // Classes that are additions themselves write all they have in Serialize.
    virtual void SerializeAddition(CArchive&) {}

    // A copy at another slice, also of another track or song, with all fields that undo knows.
    virtual CTrackMeasureSliceEngrave* CloneToSlice(CUndoManager* undo, CTrackMeasureSlice* slice);
    // Does the part, or the whole view, leave out marks of this kind?
    virtual bool IsHidden(const CStaffDescription& staff, const CEngravingFilter& filter) const
    {
        return false;
    }
    // Builds the notation object that shows the mark in its staff.
    virtual void CreateNotation(CUndoManager* undo, CScore* score);

protected:
    // For copies in other songs, which have fonts of their own.
    virtual void TranslateFontsOf(const CTrackMeasureSliceEngrave& source) {}
    // For constructors: adds the mark to the slice and marks the measure for engraving.
    void JoinSlice(CUndoManager* undo, CTrackMeasureSlice* slice);
};
}

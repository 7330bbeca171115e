#pragma once
#include "engine/model/values/Location.h"
#include "engine/notation/Notation.h"

#include <optional>

namespace NE {
class CEngraveSpanningObject;

// What runs from one place of the music to another: a slur, a hairpin, a pedal mark. The song keeps
// it once (CEngraveSpanningObject); each system that it crosses shows a segment of it. Segments
// belong to their system and are made with it.
//
// A segment's origin is on the top line of the staff where the span starts, at the system's left
// edge. A derived class draws between GetSegmentEnds; its rectangle, its hit test and its outline
// for stacking all follow from that drawing.
class CSpanningObject : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(CSpanningObject)

public:
    ~CSpanningObject() override;

    CEngraveSpanningObject* GetSpan() const;
    CSystem& GetParentSystem() const { return m_system; }
    CStaff* GetStartStaff() const; // in this system
    CStaff* GetEndStaff() const;

    struct Ends
    {
        CPoint start, end;
        bool starts, ends; // the span really starts or ends in this segment
    };
    // Where a span is cut at a line's end, its height is in proportion to the time that went by.
    Ends GetSegmentEnds() const;
    // The locations at which the ends are shown. For a slur on grace notes that may be after the
    // barline.
    struct Locations
    {
        CLocation start, end;
    };
    Locations GetShownLocations() const;
    // The part of the span's time that went by when this segment starts and ends, in 4096ths.
    static constexpr int WholeShare = 4096;
    struct Shares
    {
        int from, to;
    };
    Shares GetShares() const;
    // The ticks under both ends as they are drawn.
    struct Ticks
    {
        int start, end;
    };
    Ticks GetSpanTicks() const; // No command uses this.

    // ---- Edits ----------------------------------------------------------------------------------
    // One end moves by a measure: to the next one's first beat, or the last beat of the one before.
    // False at the ends of the song.
    virtual bool ExtendByMeasure(CUndoManager* undo, bool end, bool backwards);
    // The end goes to the place of the start, or to its height.
    void AlignEnds(CUndoManager* undo, bool vertical);
    bool IsMoreHorizontal() const;

    // ---- As a notation object -------------------------------------------------------------------
    CNotation* GetParent() const override;
    CTrack* GetTrack() const override;
    int GetMeasureNumber() const override; // of the span's start
    int GetEndMeasureNumber() const override;
    CPoint GetOffset() const override;
    CRect GetInvalidateRect(CNotateDC& dc) const override;       // of all segments on the page
    void ModifyStateFlags(std::uint32_t bits, bool on) override; // for all segments
    CNotation* GetFirstSegment() override;
    CNotation* GetNextSegment() override;
    bool GetKey(CNotationKey& key) const override;

    // The layer of the staff that it is stacked in; in the staff body it keeps its own height.
    virtual int GetLayer() const;
    // Vertical stacking, when all cells of the staff are in their layers.
    virtual void PlaceInLayer(CStaff& staff, CNotateDC& dc) {}
    // Keeps two spans in line that the user has put at one height beside a staff: both move away
    // from the notes as far as either of them must.
    void MoveTogetherWith(CSpanningObject& other);

    bool IsMovable() const override { return true; }
    int GetHandleCount() const override { return 2; }
    CPoint GetHandlePosition(CNotateDC& dc, int handle) const override;
    int MoveHandle(CUndoManager* undo, CNotateDC& dc, int handle, CPoint from, CPoint to) override;
    void OnEndDrawing(CUndoManager* undo) override;

protected:
    CSpanningObject(CSystem& system, CEngraveSpanningObject& span);

    struct Heights
    {
        int start, end; // each from the top line of its staff
    };
    virtual Heights GetHeights() const;
    struct Offsets
    {
        int start, end; // each to the right of its location
    };
    virtual Offsets GetEndOffsets() const;
    // Which side of the staff it keeps to: -1 wholly above the lines, 1 below them, 0 neither.
    int GetSideOfStaff(const CStaff& staff) const;
    // Both ends at one height, or nearly.
    bool IsLevel() const;
    // Layout moves a line that stands beside the staff off the notes, as far as it must.
    void KeepOffNotes(const CStaff& staff, CNotateDC& dc);
    // Shortens the span to leave room for the marks at its ends, if it stands in one line with
    // them. Returns false if no room is left for the span.
    bool EndAtMarks(const CStaff& staff);
    // Before a drag: the song gets the heights that layout has given it.
    virtual void StoreShownHeights(CUndoManager* undo);
    // What is painted when it is selected, absolute.
    virtual CRect GetMarkedRect(CNotateDC& dc) const { return GetAbsoluteRect(dc); }

    // The point that a handle moves, from the origin, and how many halves of the square stand left
    // of it and above it.
    struct Handle
    {
        CPoint point;
        int left = 1, above = 1;
    };
    // None when this segment does not have it. In the base class 0 is the start and 1 the end.
    virtual std::optional<Handle> GetHandle(CNotateDC& dc, int handle) const;
    // A point in terms of the music: the nearest note or rest of a staff, and the offset from it.
    struct Place
    {
        CTrack* track;
        CLocation location;
        int offset, height;
        bool operator<(const Place& other) const
        {
            return location == other.location ? offset < other.offset : location < other.location;
        }
    };
    std::optional<Place> FindPlace(CNotateDC& dc, CPoint point) const; // from the origin
    // Called when the handle has been dragged there. Returns which handle it is now.
    virtual int OnHandleMoved(CUndoManager* undo, int handle, const Place& place, CPoint point);
    // Moves one end, with its height and staff. Returns true if the ends passed each other and were
    // exchanged.
    bool MoveEnd(CUndoManager* undo, bool end, const Place& place);

private:
    CSpanningObject* FindSegmentIn(CSystem* system) const;
    void ShowOnPage(); // in the systems that it now reaches, while it is dragged

    CSystem& m_system;
    int m_movedOffNotes = 0;
    int m_cutAtStart = 0, m_cutAtEnd = 0; // shortened by this for the marks there
};

// Layout: makes the segments of a system when its measures and staves are known. `previous`: the
// system before it, null for the score's first one.
void ShowSpans(CSystem& system, CSystem* previous);
// Shows a new span at once, before the next layout. Returns its first segment, or null if no page
// is ready.
CSpanningObject* ShowSpan(const CScore& score, CEngraveSpanningObject& span);
}

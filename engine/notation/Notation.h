#pragma once
#include "engine/layout/drawing/StateFlags.h"
#include "platform/core/Object.h"
#include "platform/graphics/Geometry.h"

#include <algorithm>
#include <climits>
#include <cstdint>
#include <string>
#include <vector>

class CUndoManager;

namespace NE {
class CAccumulateSide;
class CBlockRegion;
class CEngrave;
class CEvent;
class CMeasure;
class CNotateDC;
class CPage;
class CScore;
class CSong;
class CSongFontManager;
class CStaff;
class CStaffArrangement;
class CSystem;
class CTrack;
struct CNotationKey;

// Options for a walk over the children of an object. ForEachChild honours them.
struct CListDescendentInfo
{
    enum Kind { Iterate, Draw, FindAtPoint, Highlight, MeasureSides, Select };

    Kind kind = Iterate;
    bool forward = true; // in drawing order
    // A cell has two owners: a measure of a staff, and a slice of the column. This chooses through
    // which of them the walk reaches the cells.
    bool throughSlices = true;
    bool overhangOnly = false; // only children that can reach out of their parent's rectangle
    bool skipArticulations = false;
    // The range of rows to visit in a system.
    int firstStaff = 0, lastStaff = INT_MAX;
    const CRuntimeClass* wanted = nullptr; // if set, the walk looks only for this class
};

// Everything that a score draws: pages, staves, measures, chords, note heads, ties. These objects
// are made from the song by engraving and layout, are never saved, and are deleted by the next
// engraving of their measure. To keep a reference to one, use a CNotationPtr.
//
// A constructor adds the object to its parent; `delete` removes it and deletes its children.
//
// Positions are logical units, 64 to a staff space, y growing downwards. GetOffset is relative to
// the parent, GetRect to the object's own origin.
class CNotation : public CObject
{
    OBJECT_CLASS(CNotation)

public:
    CNotation(const CNotation&) = delete;
    CNotation& operator=(const CNotation&) = delete;
    ~CNotation() override { ++s_deletions; }

    // What users call it: "Move Note".
    virtual std::string GetTypeName() const { return "Notation Object"; }

    // ---- Where it belongs -----------------------------------------------------------------------
    virtual CNotation* GetParent() const { return nullptr; }
    virtual CScore* GetScore() const;
    virtual CTrack* GetTrack() const;
    virtual CMeasure* GetMeasure() const; // of a staff
    virtual int GetMeasureNumber() const; // counted from 0; -1 without one
    virtual int GetEndMeasureNumber() const { return GetMeasureNumber(); }
    // Null while the measure is not laid out.
    CStaff* GetStaff() const;
    CSystem* GetSystem() const;
    CPage* GetPage() const;
    CSong* GetSong() const;
    CUndoManager* GetUndoManager() const; // null while the song records nothing
    CSongFontManager* GetFontManager() const;
    CStaffArrangement* GetStaffArrangement() const;
    template <class T>
    T* GetAncestorOfClass() const // or the object itself
    {
        for (const CNotation* object = this; object; object = object->GetParent())
            if (object->IsKindOf(T::Class))
                return static_cast<T*>(const_cast<CNotation*>(object));
        return nullptr;
    }

    // ---- Geometry -------------------------------------------------------------------------------
    virtual CPoint GetOffset() const { return {}; }
    // Returns the area that Draw and the children cover. With `hit`, it returns the rectangle for
    // clicks, clipping and rubber bands instead.
    virtual CRect GetRect(CNotateDC& dc, bool hit = false) const;
    CPoint GetAbsolutePosition() const;
    CPoint GetParentAbsolutePosition() const;
    CPoint GetOffsetFromAncestor(const CNotation& ancestor) const; // No command uses this.
    CRect GetAbsoluteRect(CNotateDC& dc, bool hit = false) const
    {
        return GetRect(dc, hit) + GetAbsolutePosition();
    }
    // What must be painted again when the object changes its colour.
    virtual CRect GetInvalidateRect(CNotateDC& dc) const { return GetAbsoluteRect(dc); }
    // Does its rectangle cover all that is in it?
    virtual bool ContainsDescendents() const { return true; }
    // False for curves, which a rubber band selects only if it touches the curve itself.
    virtual bool IsRectangular() const { return true; }
    // `position` is the object's absolute position, which a walk already knows.
    virtual bool HitTest(CNotateDC& dc, CPoint point, CSize tolerance, CPoint position) const;
    virtual bool IntersectsRect(CNotateDC& dc, const CRect& rect, bool hit, CPoint position) const;
    // Adds what Draw covers, without the children, to a profile (NotationWalk.h). Classes that need
    // room beside their ink override this.
    virtual void AccumulateSide(CAccumulateSide& sides) const;

    // ---- Children -------------------------------------------------------------------------------
    // A visitor returns false to end the walk.
    using ChildVisitor = bool (*)(CNotation& child, CListDescendentInfo& walk);
    virtual bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) { return true; }

    // ---- Drawing --------------------------------------------------------------------------------
    // In own coordinates. DrawObjectAndDescendents (NotationWalk.h) draws a whole tree.
    virtual void Draw(CNotateDC& dc) {}
    virtual bool DrawsAfterDescendents() const { return false; }

    using enum StateFlags::Flag;
    std::uint32_t GetStateFlags() const { return m_state; }
    bool IsHidden() const { return m_state & Hidden; }
    bool IsSelected() const { return m_state & Selected; }
    virtual void ModifyStateFlags(std::uint32_t bits, bool on)
    {
        m_state = on ? m_state | bits : m_state & ~bits;
    }

    // ---- The song behind it ---------------------------------------------------------------------
    virtual CEngrave* GetEngrave() const { return nullptr; }
    virtual CEvent* GetEvent() const { return nullptr; }
    // For texts, returns the FontRole of their font. CMIText (MIText.h) reads and changes texts.
    static constexpr int NoText = -1;
    virtual int GetFontRole() const { return NoText; }
    // Deletes from the song what this object shows, and deselects the object. Call it inside an
    // edit; it refuses (Error.h) if the deletion is not possible. The object itself stays until the
    // next engraving.
    virtual void DeleteModelObject();
    // Fills in the key by which a CNotationPtr finds the object. Returns false for classes that
    // have no key.
    virtual bool GetKey(CNotationKey& key) const { return false; }

    // ---- Dragging (NotationDrag.h) --------------------------------------------------------------
    // A movable object needs a key, and overrides MoveBy. If it has several handles, or its handle
    // is not at its upper left corner, it overrides the other handle functions too.
    virtual bool IsMovable() const { return false; }
    virtual int GetHandleCount() const { return IsMovable() ? 1 : 0; }
    // Returns the handle's top left corner, relative to the object.
    virtual CPoint GetHandlePosition(CNotateDC& dc, int handle) const;
    virtual void MoveBy(CUndoManager* undo, CNotateDC& dc, CSize distance, int handle) {}
    // Like MoveBy, with the handle's absolute positions, for objects that snap to the music.
    // Returns which handle is being dragged now.
    virtual int MoveHandle(CUndoManager* undo, CNotateDC& dc, int handle, CPoint from, CPoint to);
    // Called while Shift is held: makes a line horizontal or vertical.
    virtual void Straighten(CUndoManager* undo) {}
    virtual void OnEndMove(CUndoManager* undo, CNotateDC& dc, int handle) {}
    virtual void OnCancelMove() {} // the song has already been rolled back
    // Called before OnEndMove if one mouse press both created the object and dragged it to its
    // length.
    virtual void OnEndDrawing(CUndoManager* undo) {}

    // Objects that go on in the next system are several segments.
    virtual CNotation* GetFirstSegment() { return this; }
    virtual CNotation* GetNextSegment() { return nullptr; }

    // Counts the deleted notation objects of all scores.
    static std::uint64_t GetDeletionCount() { return s_deletions; }
    static void ForgetFound() { ++s_deletions; } // makes each CNotationPtr search again

protected:
    CNotation() = default;

private:
    std::uint32_t m_state = 0;
    static inline std::uint64_t s_deletions = 0;
};

// An object that shows one engraved object of the song. Several may show the same one, in two views
// or on two systems. They form a linked list: the engraved object points to the newest, and each to
// the next.
class CNotationLinkedToEngrave : public CNotation
{
    OBJECT_CLASS(CNotationLinkedToEngrave)

public:
    ~CNotationLinkedToEngrave() override { UnlinkFromEngrave(); }

    CEngrave* GetEngrave() const override { return m_engrave; }
    CNotationLinkedToEngrave* GetNextShown() const { return m_nextShown; }
    virtual void LinkToEngrave(CEngrave* engrave); // null: unlinks
    void UnlinkFromEngrave();
    void DeleteModelObject() override;

private:
    friend void UnlinkFromEngrave(CNotation& notation);

    CEngrave* m_engrave = nullptr;
    CNotationLinkedToEngrave* m_nextShown = nullptr;
};

// The object that shows the engraved one in that score, or null.
CNotation* FindNotationOf(const CEngrave& engrave, const CScore& score);
std::vector<CScore*> GetScoresShowing(const CEngrave& engrave);

// Owned children. Their constructors add them, their destructors remove them.
template <class T>
class CChildList
{
public:
    CChildList() = default;
    CChildList(const CChildList&) = delete;
    ~CChildList() { DeleteAll(); }

    struct Iterator
    {
        CNotation* const* item;
        T* operator*() const { return static_cast<T*>(*item); }
        Iterator& operator++()
        {
            ++item;
            return *this;
        }
        bool operator!=(const Iterator& other) const { return item != other.item; }
    };
    Iterator begin() const { return { m_items.data() }; }
    Iterator end() const { return { m_items.data() + m_items.size() }; }
    // The children as CNotation, for code in which T is only declared.
    const std::vector<CNotation*>& GetObjects() const { return m_items; }
    bool IsEmpty() const { return m_items.empty(); }
    int Size() const { return static_cast<int>(m_items.size()); }
    T* operator[](int i) const { return static_cast<T*>(m_items[i]); }
    T* First() const { return IsEmpty() ? nullptr : (*this)[0]; }
    T* Last() const { return IsEmpty() ? nullptr : (*this)[Size() - 1]; }
    int IndexOf(const CNotation* item) const // -1 when it is not here
    {
        auto found = std::find(m_items.begin(), m_items.end(), item);
        return found == m_items.end() ? -1 : static_cast<int>(found - m_items.begin());
    }

    void Add(T* item) { m_items.push_back(item); }
    void Insert(int index, T* item) { m_items.insert(m_items.begin() + index, item); }
    bool Remove(const CNotation* item) // does not delete it
    {
        auto found = std::find(m_items.rbegin(), m_items.rend(), item);
        if (found == m_items.rend())
            return false;
        m_items.erase(std::next(found).base());
        return true;
    }
    void DeleteAll()
    {
        while (!m_items.empty()) {
            CNotation* item = m_items.back();
            m_items.pop_back();
            delete item;
        }
    }

private:
    std::vector<CNotation*> m_items;
};

// Iterates over a linked list of objects that have GetNext:
//
//     for (CNoteHead* head : CChain(chord->GetFirstNoteHead()))
template <class T>
class CChain
{
public:
    explicit CChain(T* first) : m_first(first) {}
    struct Iterator
    {
        T* item;
        T* operator*() const { return item; }
        Iterator& operator++()
        {
            item = item->GetNext();
            return *this;
        }
        bool operator!=(const Iterator& other) const { return item != other.item; }
    };
    Iterator begin() const { return { m_first }; }
    Iterator end() const { return { nullptr }; }

private:
    T* m_first;
};
}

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

// How a walk visits the children of an object. Each object that has children honours it in
// ForEachChild.
struct CListDescendentInfo
{
    enum Kind { Iterate, Draw, FindAtPoint, Highlight, MeasureSides, Select };

    Kind kind = Iterate;
    bool forward = true; // in drawing order
    // Cells belong to a measure of a staff and to a slice of the column. By the layout route the
    // slices give them, else the measures do.
    bool throughSlices = true;
    bool overhangOnly = false; // only children that can reach out of their parent's rectangle
    bool skipArticulations = false;
    // Rows of a system: what stands in others is left out.
    int firstStaff = 0, lastStaff = INT_MAX;
    const CRuntimeClass* wanted = nullptr; // an iteration that looks for objects of this class
};

// Everything that a score draws: pages, staves, measures, chords, note heads, ties. These objects
// are made from the song by engraving and layout, never saved, and gone with the next engraving of
// their measure; who wants to keep one in mind keeps a CNotationPtr.
//
// A constructor puts the object into its parent, `delete` takes it out and takes its children
// along.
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
    // What Draw and the children cover. `hit`: the rectangle for clicks, clipping and rubber bands
    // instead.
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
    // A curve, which a rubber band selects only where it is touched?
    virtual bool IsRectangular() const { return true; }
    // `position`: the object's absolute position, which walks know.
    virtual bool HitTest(CNotateDC& dc, CPoint point, CSize tolerance, CPoint position) const;
    virtual bool IntersectsRect(CNotateDC& dc, const CRect& rect, bool hit, CPoint position) const;
    // Adds what Draw covers, without the children, to a profile (NotationWalk.h). Classes override
    // it that need room beside their ink.
    virtual void AccumulateSide(CAccumulateSide& sides) const;

    // ---- Children -------------------------------------------------------------------------------
    // False ends the walk.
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
    // Texts: what their font is for, a FontRole. CMIText (MIText.h) reads and changes them.
    static constexpr int NoText = -1;
    virtual int GetFontRole() const { return NoText; }
    // The user deletes it: out of the song, inside an edit, and out of the selection. Refuses
    // (Error.h) with a reason when that can't be. The object itself stays until the next engraving.
    virtual void DeleteModelObject();
    // Names the object for a CNotationPtr; false for classes without handles.
    virtual bool GetKey(CNotationKey& key) const { return false; }

    // ---- Dragging (NotationDrag.h) --------------------------------------------------------------
    // Movable objects need a key, and override MoveBy; with more than one handle, or handles that
    // stand elsewhere than on the upper left corner, also what follows.
    virtual bool IsMovable() const { return false; }
    virtual int GetHandleCount() const { return IsMovable() ? 1 : 0; }
    virtual CPoint GetHandlePosition(CNotateDC& dc, int handle) const; // its top left, from here
    virtual void MoveBy(CUndoManager* undo, CNotateDC& dc, CSize distance, int handle) {}
    // The same with the handle's absolute places, for objects that follow the music; answers which
    // handle it is now.
    virtual int MoveHandle(CUndoManager* undo, CNotateDC& dc, int handle, CPoint from, CPoint to);
    // While Shift is held: a line is level, or upright.
    virtual void Straighten(CUndoManager* undo) {}
    virtual void OnEndMove(CUndoManager* undo, CNotateDC& dc, int handle) {}
    virtual void OnCancelMove() {} // the song is as before
    // Before OnEndMove, when it was made and drawn to its length by one press of the mouse.
    virtual void OnEndDrawing(CUndoManager* undo) {}

    // Objects that go on in the next system are several segments.
    virtual CNotation* GetFirstSegment() { return this; }
    virtual CNotation* GetNextSegment() { return nullptr; }

    // Rises with every notation object that goes, anywhere.
    static std::uint64_t GetDeletionCount() { return s_deletions; }
    static void ForgetFound() { ++s_deletions; } // handles must look for their objects again

protected:
    CNotation() = default;

private:
    std::uint32_t m_state = 0;
    static inline std::uint64_t s_deletions = 0;
};

// An object that shows one engraved object of the song. One engraved object may be shown by
// several, in two views or on two systems: it knows the newest, and each the next.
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
    // The same without their class, which may be declared elsewhere.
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

// Walks a chain of objects that know the next: for (CNoteHead* head :
// CChain(chord->GetFirstNoteHead()))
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

#pragma once
#include "Undo/src/UndoObj.h"

#include <cstdint>

namespace NE {
class CConductorMeasure;
class CStaffArrangement;

// What the user decided about one measure's layout in one part (staff arrangement). Each part keeps
// its own: the measure holds them in a CLayout.
class CLayoutItem : public CUndoObj
{
    OBJECT_CLASS(CLayoutItem)

public:
    CLayoutItem() = default;
    CLayoutItem(CUndoManager* undo, CStaffArrangement* key) : CUndoObj(undo), m_key(key) {}

    CStaffArrangement* GetKey() const { return m_key; }
    void SetKey(CUndoManager* undo, CStaffArrangement* key); // No command uses this.
    // Does it say anything but the defaults?
    virtual bool HasSettings() const { return false; }
    void Serialize(CArchive& archive) override;

private:
    template <class Item>
    friend class CLayout;

    CStaffArrangement* m_key = nullptr;
    CLayoutItem* m_next = nullptr;

    UNDO_STATE(CLayoutItem, CUndoObj, m_key, m_next)
};

// The vertical offset of a track's staff in this measure's system.
class CTrackMeasureLayoutItem : public CLayoutItem
{
    OBJECT_CLASS(CTrackMeasureLayoutItem)

public:
    using CLayoutItem::CLayoutItem;

    int GetStaffOffset() const { return m_staffOffset; }
    void SetStaffOffset(CUndoManager* undo, int offset);
    bool HasSettings() const override { return m_staffOffset != 0; }
    void Serialize(CArchive& archive) override;

private:
    std::int16_t m_staffOffset = 0;

    UNDO_STATE(CTrackMeasureLayoutItem, CLayoutItem, m_staffOffset)
};

// The width of a measure and the breaks before it; and two values of the system that starts here. Each
// setter marks the measure and the one before it for engraving.
class CConductorMeasureLayoutItem : public CLayoutItem
{
    OBJECT_CLASS(CConductorMeasureLayoutItem)

public:
    // The first three exclude each other.
    enum Mark : std::uint8_t {
        NoMark,
        PageBreak,
        SystemBreak,
        KeepMeasureWithPrevious,
        KeepSystemWithPrevious
    };

    CConductorMeasureLayoutItem() = default;
    CConductorMeasureLayoutItem(CUndoManager* undo, CStaffArrangement* key,
                                CConductorMeasure* owner)
        : CLayoutItem(undo, key), m_owner(owner)
    {
    }

    int GetStretchPercent() const { return m_stretchPercent; }
    void SetStretchPercent(CUndoManager* undo, int percent);
    // From the first to the last staff of the system; 0: as the music needs.
    int GetStaffSpan() const { return m_staffSpan; }
    void SetStaffSpan(CUndoManager* undo, int span);
    int GetSystemOffset() const { return m_systemOffset; }
    void SetSystemOffset(CUndoManager* undo, int offset);

    Mark GetMarkKind() const { return m_mark; } // one of the first three, or none
    Mark GetKeepSystemMarkKind() const { return m_keepSystem ? KeepSystemWithPrevious : NoMark; }
    // Sets the mark, or takes it away if it is there.
    void SetMark(CUndoManager* undo, Mark mark, bool set);
    void SetPageBreak(CUndoManager* undo, bool set) { SetMark(undo, PageBreak, set); }
    void SetSystemBreak(CUndoManager* undo, bool set) { SetMark(undo, SystemBreak, set); }
    void SetKeepMeasureWithPrevious(CUndoManager* undo, bool set)
    {
        SetMark(undo, KeepMeasureWithPrevious, set);
    }
    void SetKeepSystemWithPrevious(CUndoManager* undo, bool set)
    {
        SetMark(undo, KeepSystemWithPrevious, set);
    }

    CConductorMeasure* GetOwner() const { return m_owner; }
    void SetOwner(CConductorMeasure* owner) { m_owner = owner; }
    bool HasSettings() const override;
    void Serialize(CArchive& archive) override;

private:
    void MarkForEngraving(CUndoManager* undo);

    CConductorMeasure* m_owner = nullptr;
    std::int16_t m_stretchPercent = 100;
    std::int16_t m_staffSpan = 0;
    std::int16_t m_systemOffset = 0;
    Mark m_mark = NoMark;
    bool m_keepSystem = false;

    UNDO_STATE(CConductorMeasureLayoutItem, CLayoutItem, m_owner, m_stretchPercent, m_staffSpan,
               m_systemOffset, m_mark, m_keepSystem)
};

// The layout items of one measure, one for each part that has any. A plain member of the measure and
// of its UNDO_STATE; the measure calls RecordChange before Add and Delete.
template <class Item>
class CLayout
{
public:
    bool IsEmpty() const { return !m_first; }
    Item* First() const { return m_first; }
    static Item* Next(const Item* item) { return static_cast<Item*>(item->m_next); }

    Item* Find(const CStaffArrangement* key) const
    {
        Item* item = m_first;
        while (item && item->GetKey() != key)
            item = Next(item);
        return item;
    }
    void Add(CUndoManager* undo, Item* item)
    {
        item->RecordChange(undo);
        item->m_next = m_first;
        m_first = item;
    }
    // Returns whether there was one.
    bool Delete(CUndoManager* undo, const CStaffArrangement* key)
    {
        Item* const item = Find(key);
        if (!item)
            return false;
        if (item == m_first) {
            m_first = Next(item);
        } else {
            CLayoutItem* before = m_first;
            while (before->m_next != item)
                before = before->m_next;
            before->RecordChange(undo);
            before->m_next = item->m_next;
        }
        item->DeleteUndoable(undo);
        return true;
    }
    void DeleteAll(CUndoManager* undo)
    {
        while (Item* item = m_first) {
            m_first = Next(item);
            item->DeleteUndoable(undo);
        }
    }
    void Serialize(CArchive& archive); // the number of items, then each record

private:
    Item* m_first = nullptr;
};

extern template void CLayout<CTrackMeasureLayoutItem>::Serialize(CArchive&);
extern template void CLayout<CConductorMeasureLayoutItem>::Serialize(CArchive&);
}

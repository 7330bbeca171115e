#include "engine/model/parts/LayoutItem.h"

#include "engine/model/conductor/ConductorMeasure.h"
#include "engine/model/parts/StaffArrangement.h"
#include "platform/core/Archive.h"

namespace NE {

PERSISTENT_CLASS(CLayoutItem, CUndoObj, 513)
PERSISTENT_CLASS(CTrackMeasureLayoutItem, CLayoutItem, 513)
PERSISTENT_CLASS(CConductorMeasureLayoutItem, CLayoutItem, 513)

void CLayoutItem::SetKey(CUndoManager* undo, CStaffArrangement* key)
{
    RecordChange(undo);
    m_key = key;
}

void CLayoutItem::Serialize(CArchive& ar) { ar.Ref(m_key); }

void CTrackMeasureLayoutItem::SetStaffOffset(CUndoManager* undo, int offset)
{
    RecordChange(undo);
    m_staffOffset = static_cast<std::int16_t>(offset);
}

void CTrackMeasureLayoutItem::Serialize(CArchive& ar)
{
    CLayoutItem::Serialize(ar);
    ar.Int16(m_staffOffset);
}

void CConductorMeasureLayoutItem::SetStretchPercent(CUndoManager* undo, int percent)
{
    RecordChange(undo);
    m_stretchPercent = static_cast<std::int16_t>(percent);
    MarkForEngraving(undo);
}

void CConductorMeasureLayoutItem::SetStaffSpan(CUndoManager* undo, int span)
{
    RecordChange(undo);
    m_staffSpan = static_cast<std::int16_t>(span);
    MarkForEngraving(undo);
}

void CConductorMeasureLayoutItem::SetSystemOffset(CUndoManager* undo, int offset)
{
    RecordChange(undo);
    m_systemOffset = static_cast<std::int16_t>(offset);
    MarkForEngraving(undo);
}

void CConductorMeasureLayoutItem::SetMark(CUndoManager* undo, Mark mark, bool set)
{
    RecordChange(undo);
    if (mark == KeepSystemWithPrevious)
        m_keepSystem = set;
    else if (set)
        m_mark = mark;
    else if (m_mark == mark)
        m_mark = NoMark;
    MarkForEngraving(undo);
}

// The measure before decides where its system ends.
void CConductorMeasureLayoutItem::MarkForEngraving(CUndoManager* undo)
{
    if (!m_owner)
        return;
    m_owner->SetNeedsEngraving(undo);
    if (CTrackMeasure* previous = m_owner->GetPreviousMeasure())
        previous->SetNeedsEngraving(undo);
}

bool CConductorMeasureLayoutItem::HasSettings() const
{
    return m_stretchPercent != 100 || m_staffSpan || m_systemOffset || m_mark || m_keepSystem;
}

void CConductorMeasureLayoutItem::Serialize(CArchive& ar)
{
    CLayoutItem::Serialize(ar);
    ar.Ref(m_owner);
    ar.Int16(m_stretchPercent);
    ar.Int16(m_staffSpan);
    ar.Int16(m_systemOffset);
    bool page = m_mark == PageBreak;
    bool system = m_mark == SystemBreak;
    bool keep = m_mark == KeepMeasureWithPrevious;
    ar.UInt8(page);
    ar.UInt8(system);
    ar.UInt8(keep);
    ar.UInt8(m_keepSystem);
    m_mark = page ? PageBreak : system ? SystemBreak : keep ? KeepMeasureWithPrevious : NoMark;
}

template <class Item>
void CLayout<Item>::Serialize(CArchive& ar)
{
    std::uint16_t count = 0;
    for (Item* item = m_first; item; item = Next(item))
        ++count;
    ar.UInt16(count);
    if (ar.IsStoring()) {
        for (Item* item = m_first; item; item = Next(item))
            item->Serialize(ar);
        return;
    }
    Item* last = nullptr;
    for (; count; --count) {
        auto* item = ar.Adopt(new Item);
        if (last)
            last->m_next = item;
        else
            m_first = item;
        last = item;
        item->Serialize(ar);
    }
}

template void CLayout<CTrackMeasureLayoutItem>::Serialize(CArchive&);
template void CLayout<CConductorMeasureLayoutItem>::Serialize(CArchive&);

}

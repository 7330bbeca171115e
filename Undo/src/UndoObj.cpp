#include "Undo/src/UndoObj.h"

#include "Undo/src/UndoEntry.h"
#include "Undo/src/UndoManager.h"

#include <utility>

TRANSIENT_CLASS(CUndoObj, CObject)

CUndoObj::CUndoObj(CUndoManager* undo) { RecordCreation(undo); }

void CUndoObj::RecordCreation(CUndoManager* undo)
{
    if (undo && undo->IsOpen())
        CUndoEntry::Make(CUndoEntry::Created, *this, *undo->Innermost());
}

CUndoObj::~CUndoObj()
{
    while (m_lastEntry)
        m_lastEntry->~CUndoEntry();
}

void CUndoObj::RecordChange(CUndoManager* undo)
{
    if (!undo || !undo->IsOpen())
        return;
    CUndoTransaction& open = *undo->Innermost();
    if (m_lastEntry && m_lastEntry->IsIn(open) && m_lastEntry->stateSaved)
        return;
    std::unique_ptr<CUndoData> snapshot = CreateSnapshot();
    const std::vector<std::byte>* fields = snapshot ? nullptr : &FieldsOf(*this);
    // An entry without its state would destroy the object if memory ran out here and the edit was undone.
    std::byte* const room = fields ? open.m_memory.Take(fields->size()) : nullptr;
    CUndoEntry& entry = CUndoEntry::Make(CUndoEntry::Changed, *this, open, std::move(snapshot));
    if (fields) {
        entry.fields = room;
        entry.room = fields->size();
        entry.KeepFields(*fields);
    }
    entry.isSnapshot = entry.stateSaved = true;
}

void CUndoObj::RecordStep(CUndoManager* undo, std::unique_ptr<CUndoData> step)
{
    if (!undo || !undo->IsOpen())
        return;
    CUndoTransaction& open = *undo->Innermost();
    const bool madeHere = m_lastEntry && m_lastEntry->IsIn(open) && m_lastEntry->createdHere;
    if (madeHere)
        return;
    try {
        CUndoEntry::Make(CUndoEntry::Changed, *this, open, std::move(step));
    } catch (const std::bad_alloc&) {
        step->Apply(*this); // nothing else would take it back
        throw;
    }
}

void CUndoObj::DeleteUndoable(CUndoManager* undo)
{
    if (undo && !undo->IsEnabled())
        undo = nullptr;
    OnUndoableDelete(undo);
    if (!undo || (!undo->IsOpen() && undo->GetCount() == 0)) {
        DeleteThis();
    } else if (!undo->IsOpen()) {
        undo->m_orphans.push_back(this);
    } else {
        CUndoTransaction& open = *undo->Innermost();
        const bool madeHere = m_lastEntry && m_lastEntry->IsIn(open) && m_lastEntry->createdHere;
        if (madeHere && !OwnsRecordedObjects())
            DeleteThis(); // neither undo nor redo will ever see it
        else
            CUndoEntry::Make(CUndoEntry::Deleted, *this, open);
    }
}

bool CUndoObj::IsMadeInHistory() const
{
    const CUndoEntry* entry = m_lastEntry;
    while (entry && entry->kind != CUndoEntry::Created)
        entry = entry->olderOfObject;
    return entry;
}

void CUndoObj::CopyStateFrom(CUndoObj& source)
{
    CUndoFields restored(CUndoFields::Restore, FieldsOf(source).data());
    UndoFields(restored);
}

CUndoObj* CUndoObj::MakeCopy(CUndoManager* undo) const
{
    auto* copy = static_cast<CUndoObj*>(GetRuntimeClass().factory());
    copy->RecordCreation(undo);
    copy->CopyStateFrom(const_cast<CUndoObj&>(*this)); // its fields are only read
    return copy;
}

#include "Undo/src/UndoObj.h"

#include "Undo/src/UndoEntry.h"
#include "Undo/src/UndoManager.h"

#include <utility>

TRANSIENT_CLASS(CUndoObj, CObject)

namespace {

using Bytes = std::unique_ptr<std::byte[]>;

Bytes StateOf(CUndoObj& object)
{
    CUndoFields measured(CUndoFields::Measure);
    object.UndoFields(measured);
    Bytes bytes = std::make_unique_for_overwrite<std::byte[]>(measured.Size());
    CUndoFields saved(CUndoFields::Save, bytes.get());
    object.UndoFields(saved);
    return bytes;
}

void RestoreState(CUndoObj& object, const Bytes& bytes)
{
    CUndoFields fields(CUndoFields::Restore, bytes.get());
    object.UndoFields(fields);
}

class CUndoSnapshot : public CUndoData
{
public:
    explicit CUndoSnapshot(CUndoObj& object) : m_state(StateOf(object)) {}

    void Apply(CUndoObj& object) override
    {
        Bytes present = StateOf(object);
        RestoreState(object, m_state);
        m_state = std::move(present);
    }

private:
    Bytes m_state;
};

}

CUndoObj::CUndoObj(CUndoManager* undo) { RecordCreation(undo); }

void CUndoObj::RecordCreation(CUndoManager* undo)
{
    if (undo && undo->IsOpen())
        new CUndoEntry(CUndoEntry::Created, *this, *undo->Innermost());
}

CUndoObj::~CUndoObj()
{
    while (m_lastEntry)
        delete m_lastEntry;
}

void CUndoObj::RecordChange(CUndoManager* undo)
{
    if (!undo || !undo->IsOpen())
        return;
    CUndoTransaction& open = *undo->Innermost();
    if (m_lastEntry && m_lastEntry->IsIn(open) && m_lastEntry->stateSaved)
        return;
    auto* entry = new CUndoEntry(CUndoEntry::Changed, *this, open, CreateSnapshot());
    entry->isSnapshot = entry->stateSaved = true;
}

void CUndoObj::RecordStep(CUndoManager* undo, std::unique_ptr<CUndoData> step)
{
    if (!undo || !undo->IsOpen())
        return;
    CUndoTransaction& open = *undo->Innermost();
    const bool madeHere = m_lastEntry && m_lastEntry->IsIn(open) && m_lastEntry->createdHere;
    if (!madeHere)
        new CUndoEntry(CUndoEntry::Changed, *this, open, std::move(step));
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
            new CUndoEntry(CUndoEntry::Deleted, *this, open);
    }
}

void CUndoObj::CopyStateFrom(CUndoObj& source) { RestoreState(*this, StateOf(source)); }

CUndoObj* CUndoObj::MakeCopy(CUndoManager* undo) const
{
    auto* copy = static_cast<CUndoObj*>(GetRuntimeClass().factory());
    copy->RecordCreation(undo);
    copy->CopyStateFrom(const_cast<CUndoObj&>(*this)); // its fields are only read
    return copy;
}

std::unique_ptr<CUndoData> CUndoObj::CreateSnapshot()
{
    return std::make_unique<CUndoSnapshot>(*this);
}

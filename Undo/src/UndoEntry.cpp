#include "Undo/src/UndoEntry.h"

#include "Undo/src/UndoManager.h"

#include <algorithm>
#include <new>
#include <utility>

CUndoEntry& CUndoEntry::Make(Kind kind, CUndoObj& object, CUndoTransaction& transaction,
                             std::unique_ptr<CUndoData>&& data)
{
    void* const room = transaction.m_memory.Take(sizeof(CUndoEntry));
    return *new (room) CUndoEntry(kind, object, transaction, std::move(data));
}

CUndoEntry::CUndoEntry(Kind kind, CUndoObj& object, CUndoTransaction& transaction,
                       std::unique_ptr<CUndoData> data)
    : object(&object), transaction(&transaction), data(std::move(data)),
      olderOfObject(object.m_lastEntry), older(transaction.m_last), kind(kind),
      part(transaction.m_part), isSilent(transaction.m_isSilent)
{
    const bool known = olderOfObject && olderOfObject->IsIn(transaction);
    createdHere = kind == Created || (known && olderOfObject->createdHere);
    stateSaved = createdHere || (known && olderOfObject->stateSaved);

    if (olderOfObject)
        olderOfObject->newerOfObject = this;
    object.m_lastEntry = this;
    (older ? older->newer : transaction.m_first) = this;
    transaction.m_last = this;
}

CUndoEntry::~CUndoEntry()
{
    if (olderOfObject)
        olderOfObject->newerOfObject = newerOfObject;
    (newerOfObject ? newerOfObject->olderOfObject : object->m_lastEntry) = olderOfObject;
    (older ? older->newer : transaction->m_first) = newer;
    (newer ? newer->older : transaction->m_last) = older;
    if (transaction->m_toRedo == this)
        transaction->m_toRedo = newer;
    if (beginsRemainder && newer)
        newer->beginsRemainder = true;
}

std::vector<std::byte>& FieldsOf(CUndoObj& object)
{
    thread_local std::vector<std::byte> bytes;
    CUndoFields measured(CUndoFields::Measure);
    object.UndoFields(measured);
    bytes.resize(measured.Size());
    CUndoFields saved(CUndoFields::Save, bytes.data());
    object.UndoFields(saved);
    return bytes;
}

// Texts may have become longer since the last time.
void CUndoEntry::KeepFields(const std::vector<std::byte>& bytes)
{
    if (bytes.size() > room) {
        fields = transaction->m_memory.Take(bytes.size());
        room = bytes.size();
    }
    std::copy(bytes.begin(), bytes.end(), fields);
}

void CUndoEntry::Apply()
{
    if (data)
        return data->Apply(*object);
    const std::vector<std::byte>& present = FieldsOf(*object);
    CUndoFields restored(CUndoFields::Restore, fields);
    object->UndoFields(restored);
    KeepFields(present);
}

bool CUndoEntry::IsIn(const CUndoTransaction& open) const
{
    return transaction == &open && part == open.m_part;
}

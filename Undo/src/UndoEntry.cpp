#include "Undo/src/UndoEntry.h"

#include "Undo/src/UndoManager.h"

#include <utility>

CUndoEntry::CUndoEntry(Kind kind, CUndoObj& object, CUndoTransaction& transaction,
                       std::unique_ptr<CUndoData> data)
    : object(&object), transaction(&transaction), data(std::move(data)),
      olderOfObject(object.m_lastEntry), older(transaction.m_last), kind(kind),
      part(transaction.m_part)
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
}

bool CUndoEntry::IsIn(const CUndoTransaction& open) const
{
    return transaction == &open && part == open.m_part;
}

#pragma once
#include "Undo/src/UndoObj.h"

// One line of a transaction: what was done to one object. Each entry stands in two chains, that of
// its transaction and that of its object, so either can end first. For the undo library alone.
struct CUndoEntry
{
    enum Kind : char { Created, Deleted, Changed };

    CUndoEntry(Kind kind, CUndoObj& object, CUndoTransaction& transaction,
               std::unique_ptr<CUndoData> data = nullptr);
    ~CUndoEntry(); // leaves both chains
    // In the part of the transaction that is open now?
    bool IsIn(const CUndoTransaction& open) const;
    CUndoEntry(const CUndoEntry&) = delete;
    CUndoEntry& operator=(const CUndoEntry&) = delete;

    CUndoObj* object;
    CUndoTransaction* transaction;
    std::unique_ptr<CUndoData> data;
    CUndoEntry* olderOfObject;
    CUndoEntry* newerOfObject = nullptr;
    CUndoEntry* older; // in the transaction
    CUndoEntry* newer = nullptr;
    Kind kind;
    unsigned part; // of the transaction, between two seals
    // What this part of the transaction knows about the object up to this entry.
    bool createdHere;
    bool stateSaved; // by a snapshot, or because it was made here
    bool isSnapshot = false;
};

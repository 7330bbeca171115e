#pragma once
#include "Undo/src/UndoObj.h"

// Returns the bytes of the fields that the object lists in UndoFields. Valid until the next call.
std::vector<std::byte>& FieldsOf(CUndoObj& object);

// One entry of a transaction: what was done to one object. Each entry is in two linked lists, that
// of its transaction and that of its object, so either of the two can be destroyed first. Internal
// to the undo library. The memory belongs to the transaction: to destroy an entry, only call its
// destructor.
struct CUndoEntry
{
    enum Kind : char { Created, Deleted, Changed };

    // The data stay with the caller when there is no memory for the entry.
    static CUndoEntry& Make(Kind kind, CUndoObj& object, CUndoTransaction& transaction,
                            std::unique_ptr<CUndoData>&& data = nullptr);
    ~CUndoEntry(); // unlinks the entry from both lists
    void KeepFields(const std::vector<std::byte>& bytes);
    // Takes the change back, or repeats it.
    void Apply();
    // In the part of the transaction that is open now?
    bool IsIn(const CUndoTransaction& open) const;
    CUndoEntry(const CUndoEntry&) = delete;
    CUndoEntry& operator=(const CUndoEntry&) = delete;

    CUndoObj* object;
    CUndoTransaction* transaction;
    std::unique_ptr<CUndoData> data; // null: the state is in `fields`
    std::byte* fields = nullptr;
    std::size_t room = 0; // bytes available in `fields`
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
    bool isSilent;                // the object gets no OnUndoStateChange for this entry
    bool beginsRemainder = false; // see CUndoManager::RedoRemainder

private:
    CUndoEntry(Kind kind, CUndoObj& object, CUndoTransaction& transaction,
               std::unique_ptr<CUndoData> data);
};

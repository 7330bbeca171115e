#pragma once
#include "Undo/src/UndoObj.h"

// What an object lists in UndoFields, until the next call.
std::vector<std::byte>& FieldsOf(CUndoObj& object);

// One line of a transaction: what was done to one object. Each entry stands in two chains, that of
// its transaction and that of its object, so either can end first. For the undo library alone.
// Its memory is the transaction's: to end one is to call its destructor.
struct CUndoEntry
{
    enum Kind : char { Created, Deleted, Changed };

    static CUndoEntry& Make(Kind kind, CUndoObj& object, CUndoTransaction& transaction,
                            std::unique_ptr<CUndoData> data = nullptr);
    ~CUndoEntry(); // leaves both chains
    void KeepFields(const std::vector<std::byte>& bytes);
    // Takes the change back, or repeats it.
    void Apply();
    // In the part of the transaction that is open now?
    bool IsIn(const CUndoTransaction& open) const;
    CUndoEntry(const CUndoEntry&) = delete;
    CUndoEntry& operator=(const CUndoEntry&) = delete;

    CUndoObj* object;
    CUndoTransaction* transaction;
    std::unique_ptr<CUndoData> data; // null: the fields below
    std::byte* fields = nullptr;
    std::size_t room = 0; // for them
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
    bool isSilent;                // its object need not hear when it is undone or redone
    bool beginsRemainder = false; // see CUndoManager::RedoRemainder

private:
    CUndoEntry(Kind kind, CUndoObj& object, CUndoTransaction& transaction,
               std::unique_ptr<CUndoData> data);
};

#pragma once
#include "Undo/src/UndoObj.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <utility>
#include <vector>

// The undo history of one song. An edit stands between BeginTransaction and EndTransaction (or
// AbortTransaction, which rolls it back); edits may nest, and only the outermost one appears in the
// Edit menu. Used on the user-interface thread alone.
//
// Functions that take an undo manager record nothing when it is null.

// An arena allocator: memory for many small records, freed all at once.
class CUndoMemory
{
public:
    std::byte* Take(std::size_t size)
    {
        size = (size + Alignment - 1) / Alignment * Alignment;
        if (size > m_left)
            AddBlock(size);
        m_left -= size;
        return std::exchange(m_next, m_next + size);
    }
    void Absorb(CUndoMemory& other);
    bool IsLarge() const { return m_blocks.size() > LargeFrom; }

private:
    static constexpr std::size_t LargeFrom = 12; // blocks, some hundred thousand bytes
    static constexpr std::size_t Alignment = alignof(std::max_align_t);
    void AddBlock(std::size_t size);

    std::vector<std::unique_ptr<std::byte[]>> m_blocks;
    std::byte* m_next = nullptr;
    std::size_t m_left = 0;
    std::size_t m_blockSize = 512; // of the next block
};

// One named edit: what happened to each object, in order.
class CUndoTransaction
{
public:
    CUndoTransaction(std::string description, std::uint64_t userValue);
    ~CUndoTransaction();
    CUndoTransaction(const CUndoTransaction&) = delete;
    CUndoTransaction& operator=(const CUndoTransaction&) = delete;

    const std::string& GetDescription() const { return m_description; }
    void SetDescription(std::string text) { m_description = std::move(text); }
    // Identifies what was edited, so that the next edit of the same thing can join this one.
    std::uint64_t GetUserValue() const { return m_userValue; }

private:
    friend class CUndoManager;
    friend class CUndoObj;
    friend struct CUndoEntry;

    void Apply(bool undo);
    void Announce();
    void Absorb(CUndoTransaction& inner);
    bool HoldsOnly(const CUndoObj* object) const;

    CUndoMemory m_memory; // of the entries
    CUndoEntry* m_first = nullptr;
    CUndoEntry* m_last = nullptr;
    CUndoEntry* m_toRedo = nullptr; // the first entry that Redo has left for RedoRemainder
    std::string m_description;
    std::uint64_t m_userValue;
    unsigned m_part = 0; // incremented by each CUndoManager::Seal
    bool m_undone = false;
    bool m_isSilent = false;    // entries recorded now are not announced; see CSilence
    bool m_joinsFormer = false; // becomes part of the transaction before it when it ends
    bool m_isRemainder = false; // Redo leaves it to RedoRemainder
};

class CUndoManager
{
public:
    explicit CUndoManager(bool enabled = true) : m_enabled(enabled) {}
    ~CUndoManager();
    CUndoManager(const CUndoManager&) = delete;
    CUndoManager& operator=(const CUndoManager&) = delete;

    bool IsEnabled() const { return m_enabled; }
    // Number of open transactions, one inside the other.
    int GetDepth() const { return static_cast<int>(m_open.size()); }
    bool IsOpen() const { return !m_open.empty(); }
    // Returns whether the open edit has recorded more than the owner's state so far.
    bool HasChanges() const { return IsOpen() && !Innermost()->HoldsOnly(m_owner); }

    // Null when the manager is disabled.
    CUndoTransaction* BeginTransaction(std::string description, std::uint64_t userValue = 0);
    // An outermost transaction that recorded nothing leaves no entry and keeps the redo list.
    // With `keepOwnerOnly`, a transaction that holds only the owner's state (see SetOwner) is kept
    // too.
    void EndTransaction(bool keepOwnerOnly = true);
    // Rolls back the innermost open transaction. Returns false if none is open.
    bool AbortTransaction();

    // Normally an object is recorded once per transaction. After a seal, its next change is
    // recorded again. Put a step that changes many objects by rule ("shift all that follow by one
    // measure") between two seals: its undo then finds exactly the state that the step left.
    void Seal();

    // While a CSilence exists, the objects that the open edit records get no OnUndoStateChange on
    // undo and redo. For edits of very many objects, where a single step already marks all that
    // must be updated.
    class CSilence
    {
    public:
        explicit CSilence(CUndoManager* undo);
        ~CSilence();
        CSilence(const CSilence&) = delete;
        CSilence& operator=(const CSilence&) = delete;

    private:
        CUndoTransaction* m_edit;
    };

    // Calls OnUndoStateChange for the objects that the open edit has changed so far, as undo would.
    void AnnounceOpenEdit();

    // Opens an edit that joins the last edit when it ends; aborting it leaves the last edit as it
    // was. If there is something to redo, it becomes an edit of its own. Returns false if a
    // transaction is open. With `isRemainder` (the remainder of a long edit), the owner is not
    // recorded, and Redo leaves this part to RedoRemainder.
    bool ReopenLastTransaction(bool isRemainder = false);
    // The newest finished edit; null while it is undone, or when there is none.
    CUndoTransaction* GetLastCommittedTransaction() const;

    bool Undo();
    bool Redo();
    // Redoes the next part of an edit that Redo has only begun. Returns false if no part is left.
    // Undo may be called in between; every other change of the history finishes the remainder
    // first.
    bool RedoRemainder();
    // True while an edit is being undone or redone. The song is inconsistent until that has ended.
    bool IsApplying() const { return m_isApplying; }
    // Return the edit that the next Undo or Redo takes, or the one `steps` further on; null if
    // there is none.
    const CUndoTransaction* GetUndoCandidate(std::size_t steps = 0) const;
    const CUndoTransaction* GetRedoCandidate(std::size_t steps = 0) const;
    // Only compares addresses, so `edit` may point to an edit that has been deleted.
    bool IsUndone(const CUndoTransaction* edit) const;

    // Clears the redo list.
    void DiscardRedo();
    // Deletes up to `count` of the oldest edits. Returns whether any remain.
    bool TrimHistory(std::size_t count);
    void ClearHistory();
    // A new edit frees the edits that can no longer be redone, except very large ones. This
    // function frees those; call it in idle time.
    void FreeDiscarded();
    std::size_t GetCount() const { return m_done.size(); }

    // The owner is an object (the view's state) that is recorded at the start of each outermost
    // transaction.
    void SetOwner(CUndoObj* owner) { m_owner = owner; }
    CUndoObj* GetOwner() const { return m_owner; }

private:
    friend class CUndoObj;

    CUndoTransaction* Innermost() const { return m_open.empty() ? nullptr : m_open.back().get(); }
    void Apply(CUndoTransaction& transaction, bool undo);
    void FinishRedo();
    CUndoTransaction* Open(std::string description, std::uint64_t userValue);

    const bool m_enabled;
    bool m_isApplying = false;
    // Oldest first. The last `m_undone` of them are undone.
    std::deque<std::unique_ptr<CUndoTransaction>> m_done;
    std::size_t m_undone = 0;
    std::vector<std::unique_ptr<CUndoTransaction>> m_discarded; // newest first
    std::vector<std::unique_ptr<CUndoTransaction>> m_open;      // innermost last
    // Objects deleted outside any transaction, to which the history may still point.
    std::vector<CUndoObj*> m_orphans;
    CUndoObj* m_owner = nullptr;
};

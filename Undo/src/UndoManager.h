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
// AbortTransaction, which takes it back); edits may nest, and only the outermost one appears in the
// Edit menu. Used on the user-interface thread alone.
//
// Where other parts name a null manager, nothing is recorded.

// Room for many small records, given back all at once.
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
    std::size_t m_blockSize = 512; // of the next one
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
    // Says what the edit was about, so that the next edit of the same thing can join it.
    std::uint64_t GetUserValue() const { return m_userValue; }

private:
    friend class CUndoManager;
    friend class CUndoObj;
    friend struct CUndoEntry;

    void Apply(bool undo);
    void Announce();
    void Absorb(CUndoTransaction& inner);

    CUndoMemory m_memory; // of the entries
    CUndoEntry* m_first = nullptr;
    CUndoEntry* m_last = nullptr;
    CUndoEntry* m_toRedo = nullptr; // what Redo has left to RedoRemainder begins here
    std::string m_description;
    std::uint64_t m_userValue;
    unsigned m_part = 0; // rises with each seal
    bool m_undone = false;
    bool m_isSilent = false;    // what is recorded now
    bool m_joinsFormer = false; // becomes part of the transaction before it when it ends
    bool m_isRemainder = false; // and follows in RedoRemainder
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

    // Null when the manager is disabled.
    CUndoTransaction* BeginTransaction(std::string description, std::uint64_t userValue = 0);
    // An outermost transaction in which nothing happened leaves no entry and keeps what can be
    // redone. With keepOwnerOnly the recorded state of the owner counts as something.
    void EndTransaction(bool keepOwnerOnly = true);
    // Takes back the innermost open transaction; false when none is open.
    bool AbortTransaction();

    // From here on the open transaction records objects afresh that it has recorded already. A step
    // that changes many objects by rule ("shift all that follow by one measure") stands between two
    // seals: its undo then finds exactly the state that it left.
    void Seal();

    // Where very many objects change and one step tells already what that means for others, they need not hear
    // when it is undone: nothing that the open edit records while this stands is announced.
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

    // The objects that the open edit has changed so far hear of it, as they do when it is taken back.
    void AnnounceOpenEdit();

    // Opens an edit that becomes part of the last one when it ends; aborting it leaves the last one as
    // it was. While something is undone it stands for itself. False while a transaction is open.
    // The remainder of an edit that takes long is left to RedoRemainder when it is redone,
    // and doesn't record the owner.
    bool ReopenLastTransaction(bool isRemainder = false);
    // The newest finished edit; null while it is undone, or when there is none.
    CUndoTransaction* GetLastCommittedTransaction() const;

    bool Undo();
    bool Redo();
    // Redoes the next part of what Redo has only begun; false when there is none. Undo works in between, and
    // all else that changes the history sees to the remainder first.
    bool RedoRemainder();
    // While an edit is undone or redone, step by step: the song makes no sense before the end.
    bool IsApplying() const { return m_isApplying; }
    // What the next Undo or Redo takes, or the one that many steps later; null when there is none.
    const CUndoTransaction* GetUndoCandidate(std::size_t steps = 0) const;
    const CUndoTransaction* GetRedoCandidate(std::size_t steps = 0) const;
    // Compares addresses alone: the edit may be forgotten.
    bool IsUndone(const CUndoTransaction* edit) const;

    // Forgets what has been undone.
    void DiscardRedo();
    // Forgets up to that many of the oldest edits; answers whether any remain.
    bool TrimHistory(std::size_t count);
    void ClearHistory();
    // What can no longer be redone goes with the next edit; very large edits wait for this, in idle time.
    void FreeDiscarded();
    std::size_t GetCount() const { return m_done.size(); }

    // The object (the view's state) that is recorded at each outermost begin.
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
    std::deque<std::unique_ptr<CUndoTransaction>>
        m_done; // oldest first; the last m_undone are undone
    std::size_t m_undone = 0;
    std::vector<std::unique_ptr<CUndoTransaction>> m_discarded; // newest first
    std::vector<std::unique_ptr<CUndoTransaction>> m_open;      // innermost last
    std::vector<CUndoObj*>
        m_orphans; // deleted outside any transaction, perhaps named by the history
    CUndoObj* m_owner = nullptr;
};

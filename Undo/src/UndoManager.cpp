#include "Undo/src/UndoManager.h"

#include "Undo/src/UndoEntry.h"
#include "platform/core/Prefetch.h"

#include <algorithm>
#include <iterator>
#include <utility>

void CUndoMemory::AddBlock(std::size_t size)
{
    constexpr std::size_t LargestBlock = 1 << 18;
    size = std::max(size, m_blockSize);
    m_blocks.push_back(std::make_unique_for_overwrite<std::byte[]>(size));
    m_next = m_blocks.back().get();
    m_left = size;
    m_blockSize = std::min(m_blockSize * 2, LargestBlock);
}

void CUndoMemory::Absorb(CUndoMemory& other)
{
    std::move(other.m_blocks.begin(), other.m_blocks.end(), std::back_inserter(m_blocks));
    other = {};
}

CUndoTransaction::CUndoTransaction(std::string description, std::uint64_t userValue)
    : m_description(std::move(description)), m_userValue(userValue)
{
}

// Objects that are gone while the transaction stands as it does can never come back now.
CUndoTransaction::~CUndoTransaction()
{
    while (m_last) {
        CUndoObj* object = m_last->object;
        const bool gone = m_last->kind == (m_undone ? CUndoEntry::Created : CUndoEntry::Deleted);
        m_last->~CUndoEntry();
        if (gone)
            object->DeleteThis();
    }
}

static void Announce(const CUndoEntry& entry, bool undone)
{
    using To = CUndoObj::UndoneTo;
    const bool exists = (entry.kind == CUndoEntry::Created) != undone;
    entry.object->OnUndoStateChange(entry.kind == CUndoEntry::Changed ? To::Changed
                                    : exists                          ? To::Exists
                                                                      : To::Gone);
}

// Undo goes from the newest entry back, redo from the oldest on: each step finds the state that it
// left.
void CUndoTransaction::Apply(bool undo)
{
    const auto next = undo ? &CUndoEntry::older : &CUndoEntry::newer;
    CUndoEntry* const remainder = std::exchange(m_toRedo, nullptr);
    CUndoEntry* const start =
        undo ? (remainder ? remainder->older : m_last) : (remainder ? remainder : m_first);
    const CUndoEntry* ahead = start; // its object is prefetched
    for (int i = 0; ahead && i < 12; ++i)
        ahead = ahead->*next;
    for (CUndoEntry* entry = start; entry; entry = entry->*next) {
        if (!undo && entry->beginsRemainder && entry != start) {
            m_toRedo = entry;
            break;
        }
        if (ahead) {
            if (ahead->kind == CUndoEntry::Changed || !ahead->isSilent)
                Prefetch(ahead->object, 128);
            ahead = ahead->*next;
        }
        if (entry->kind == CUndoEntry::Changed)
            entry->Apply();
        if (!entry->isSilent)
            ::Announce(*entry, undo);
    }
    m_undone = undo;
}

void CUndoTransaction::Announce()
{
    for (const CUndoEntry* entry = m_first; entry; entry = entry->newer)
        ::Announce(*entry, false);
}

// Puts a finished inner edit behind what this one holds. Costs what the inner edit did.
void CUndoTransaction::Absorb(CUndoTransaction& inner)
{
    std::vector<CUndoObj*> neverSeen; // made here and deleted in the inner edit
    for (CUndoEntry* entry = inner.m_first; entry;) {
        CUndoEntry* const next = entry->newer;
        const CUndoEntry* const before = entry->olderOfObject;
        entry->transaction = this;
        entry->part += m_part;
        if (before && before->transaction == this && before->part == entry->part) {
            const bool made = before->createdHere;
            const bool saved = before->stateSaved;
            entry->createdHere |= made;
            entry->stateSaved |= saved;
            if (entry->kind == CUndoEntry::Deleted && made &&
                !entry->object->OwnsRecordedObjects()) {
                neverSeen.push_back(entry->object);
            } else if (entry->kind == CUndoEntry::Changed &&
                       (made || (saved && entry->isSnapshot))) {
                entry->transaction = &inner; // the older state is enough
                entry->~CUndoEntry();
            }
        }
        entry = next;
    }

    m_memory.Absorb(inner.m_memory);
    m_part += inner.m_part;
    if (inner.m_first) {
        inner.m_first->older = m_last;
        (m_last ? m_last->newer : m_first) = inner.m_first;
        m_last = inner.m_last;
        inner.m_first = inner.m_last = nullptr;
    }
    if (m_description.empty())
        m_description = std::move(inner.m_description);
    for (CUndoObj* object : neverSeen)
        object->DeleteThis();
}

bool CUndoTransaction::HoldsOnly(const CUndoObj* object) const
{
    return !m_first || (m_first == m_last && m_first->object == object);
}

CUndoManager::~CUndoManager()
{
    while (AbortTransaction()) {
    }
    ClearHistory();
}

CUndoTransaction* CUndoManager::BeginTransaction(std::string description, std::uint64_t userValue)
{
    CUndoTransaction* begun = Open(std::move(description), userValue);
    if (m_open.size() == 1 && m_owner)
        m_owner->RecordChange(this);
    return begun;
}

CUndoTransaction* CUndoManager::Open(std::string description, std::uint64_t userValue)
{
    if (!m_enabled)
        return nullptr;
    FinishRedo();
    m_open.push_back(std::make_unique<CUndoTransaction>(std::move(description), userValue));
    return Innermost();
}

void CUndoManager::EndTransaction(bool keepOwnerOnly)
{
    if (m_open.empty())
        return;
    std::unique_ptr<CUndoTransaction> ended = std::move(m_open.back());
    m_open.pop_back();
    if (!m_open.empty()) {
        m_open.back()->Absorb(*ended);
        return;
    }

    if (!ended->m_first || (!keepOwnerOnly && ended->HoldsOnly(m_owner)))
        return;
    if (ended->m_joinsFormer) {
        if (ended->m_isRemainder) {
            ++m_done.back()->m_part; // each part is undone to the state that it found
            ended->m_first->beginsRemainder = true;
        }
        m_done.back()->Absorb(*ended);
        return;
    }
    DiscardRedo();
    m_done.push_back(std::move(ended));
}

void CUndoManager::DiscardRedo()
{
    FreeDiscarded();
    for (; m_undone; --m_undone) {
        if (!m_discarded.empty() || m_done.back()->m_memory.IsLarge())
            m_discarded.push_back(std::move(m_done.back()));
        m_done.pop_back();
    }
}

void CUndoManager::FreeDiscarded()
{
    for (auto& newest : m_discarded)
        newest.reset();
    m_discarded.clear();
}

void CUndoManager::Apply(CUndoTransaction& transaction, bool undo)
{
    struct Applying
    {
        bool& flag;
        const bool before = std::exchange(flag, true);
        ~Applying() { flag = before; }
    } applying{ m_isApplying };
    transaction.Apply(undo);
}

bool CUndoManager::AbortTransaction()
{
    if (m_open.empty())
        return false;
    Apply(*Innermost(), true);
    m_open.pop_back();
    return true;
}

void CUndoManager::Seal()
{
    if (IsOpen())
        ++Innermost()->m_part;
}

CUndoManager::CSilence::CSilence(CUndoManager* undo)
    : m_edit(undo && undo->IsOpen() ? undo->Innermost() : nullptr)
{
    if (m_edit)
        m_edit->m_isSilent = true;
}

CUndoManager::CSilence::~CSilence()
{
    if (m_edit)
        m_edit->m_isSilent = false;
}

void CUndoManager::AnnounceOpenEdit()
{
    if (IsOpen())
        Innermost()->Announce();
}

bool CUndoManager::ReopenLastTransaction(bool isRemainder)
{
    if (!m_enabled || IsOpen())
        return false;
    const CUndoTransaction* former = GetLastCommittedTransaction();
    const CUndoTransaction* named = former ? former : GetUndoCandidate();
    CUndoTransaction* joining =
        Open(named ? named->GetDescription() : std::string(), named ? named->GetUserValue() : 0);
    joining->m_joinsFormer = former;
    joining->m_isRemainder = isRemainder;
    if (m_owner && !isRemainder)
        m_owner->RecordChange(this);
    return true;
}

CUndoTransaction* CUndoManager::GetLastCommittedTransaction() const
{
    return m_undone || m_done.empty() ? nullptr : m_done.back().get();
}

bool CUndoManager::Undo()
{
    if (IsOpen() || m_undone == m_done.size())
        return false;
    ++m_undone;
    Apply(*m_done[m_done.size() - m_undone], true);
    return true;
}

bool CUndoManager::RedoRemainder()
{
    if (IsOpen() || m_undone == m_done.size())
        return false;
    CUndoTransaction& last = *m_done[m_done.size() - m_undone - 1];
    if (!last.m_toRedo)
        return false;
    Apply(last, false);
    return true;
}

void CUndoManager::FinishRedo()
{
    while (RedoRemainder()) {
    }
}

bool CUndoManager::Redo()
{
    FinishRedo();
    if (IsOpen() || m_undone == 0)
        return false;
    Apply(*m_done[m_done.size() - m_undone], false);
    --m_undone;
    return true;
}

const CUndoTransaction* CUndoManager::GetUndoCandidate(std::size_t steps) const
{
    const std::size_t ready = m_done.size() - m_undone;
    return steps < ready ? m_done[ready - 1 - steps].get() : nullptr;
}

const CUndoTransaction* CUndoManager::GetRedoCandidate(std::size_t steps) const
{
    return steps < m_undone ? m_done[m_done.size() - m_undone + steps].get() : nullptr;
}

bool CUndoManager::IsUndone(const CUndoTransaction* edit) const
{
    return std::any_of(m_done.end() - static_cast<std::ptrdiff_t>(m_undone), m_done.end(),
                       [edit](const auto& undone) { return undone.get() == edit; });
}

// What is undone can only be redone on top of what it followed, so it goes first.
bool CUndoManager::TrimHistory(std::size_t count)
{
    FinishRedo();
    FreeDiscarded();
    for (; count && !m_done.empty(); --count) {
        if (m_undone == m_done.size()) {
            DiscardRedo();
            FreeDiscarded();
        } else
            m_done.pop_front();
    }
    return !m_done.empty();
}

void CUndoManager::ClearHistory()
{
    TrimHistory(m_done.size());
    for (CUndoObj* orphan : std::exchange(m_orphans, {}))
        orphan->DeleteThis();
}

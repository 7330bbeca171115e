#include "Undo/src/UndoableList.h"

#include "Undo/src/UndoManager.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <utility>

PERSISTENT_CLASS(CUndoableObArray, CUndoObj, 0)
PERSISTENT_CLASS(CUndoableObList, CUndoableObArray, 0)

// Elements that came in, went out or were replaced at one place.
class CUndoListStep : public CUndoData
{
public:
    enum Kind { Inserted, Removed, Replaced };

    CUndoListStep(Kind kind, std::size_t index, std::size_t count, std::vector<CObject*> held)
        : m_kind(kind), m_index(index), m_count(count), m_held(std::move(held))
    {
    }

    void Apply(CUndoObj& object) override
    {
        auto& elements = static_cast<CUndoableObArray&>(object).m_elements;
        const auto at = elements.begin() + static_cast<std::ptrdiff_t>(m_index);
        const auto end = at + static_cast<std::ptrdiff_t>(m_kind == Removed ? 0 : m_count);
        if (m_kind == Inserted) {
            m_held.assign(at, end);
            elements.erase(at, end);
            m_kind = Removed;
        } else if (m_kind == Removed) {
            elements.insert(at, m_held.begin(), m_held.end());
            m_held = {};
            m_kind = Inserted;
        } else {
            std::swap_ranges(at, end, m_held.begin());
        }
    }

private:
    Kind m_kind;
    std::size_t m_index;
    std::size_t m_count;
    std::vector<CObject*> m_held; // those that are not in the collection now
};

std::size_t CUndoableObArray::Find(const CObject* element) const
{
    const auto found = std::find(m_elements.begin(), m_elements.end(), element);
    return found == m_elements.end() ? NotFound
                                     : static_cast<std::size_t>(found - m_elements.begin());
}

void CUndoableObArray::InsertAt(CUndoManager* undo, std::size_t index, CObject* element)
{
    InsertAt(undo, index, std::vector<CObject*>{ element });
}

void CUndoableObArray::InsertAt(CUndoManager* undo, std::size_t index,
                                std::vector<CObject*> elements)
{
    index = std::min(index, Size());
    std::unique_ptr<CUndoListStep> step;
    if (undo && undo->IsOpen() && !elements.empty())
        step = std::make_unique<CUndoListStep>(CUndoListStep::Inserted, index, elements.size(),
                                               std::vector<CObject*>());
    m_elements.insert(m_elements.begin() + static_cast<std::ptrdiff_t>(index), elements.begin(),
                      elements.end());
    if (step)
        RecordStep(undo, std::move(step));
}

void CUndoableObArray::RemoveAt(CUndoManager* undo, std::size_t index, std::size_t count)
{
    index = std::min(index, Size());
    count = std::min(count, Size() - index);
    if (count == 0)
        return;
    const auto at = m_elements.begin() + static_cast<std::ptrdiff_t>(index);
    const auto end = at + static_cast<std::ptrdiff_t>(count);
    std::unique_ptr<CUndoListStep> step;
    if (undo && undo->IsOpen())
        step = std::make_unique<CUndoListStep>(CUndoListStep::Removed, index, count,
                                               std::vector<CObject*>(at, end));
    m_elements.erase(at, end);
    if (step)
        RecordStep(undo, std::move(step));
}

bool CUndoableObArray::Remove(CUndoManager* undo, const CObject* element)
{
    const std::size_t index = Find(element);
    if (index == NotFound)
        return false;
    RemoveAt(undo, index);
    return true;
}

void CUndoableObArray::SetAt(CUndoManager* undo, std::size_t index, CObject* element)
{
    CObject* const former = std::exchange(m_elements.at(index), element);
    if (undo && undo->IsOpen())
        RecordStep(undo, std::make_unique<CUndoListStep>(CUndoListStep::Replaced, index, 1,
                                                         std::vector<CObject*>{ former }));
}

// Both archive directions: the number of elements and a reference to each.
void CUndoableObArray::Serialize(CArchive& archive)
{
    const std::size_t count = archive.Count(m_elements.size());
    if (archive.IsLoading()) {
        m_elements.clear();
        for (std::size_t i = 0; i < count; ++i)
            m_elements.push_back(archive.ReadObject(ElementClass()));
    } else {
        for (CObject* element : m_elements)
            archive.WriteObject(element);
    }
}

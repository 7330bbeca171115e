#include "engine/notation/SelectedNotationList.h"

#include "engine/notation/NotationWalk.h"

#include <algorithm>

namespace NE {

CNotation* CSelectedNotationList::GetFirst() const
{
    for (const CNotationPtr& handle : m_handles)
        if (CNotation* object = handle.GetNotation())
            return object;
    return nullptr;
}

bool CSelectedNotationList::Add(CNotation& object) { return Add(CNotationPtr(object)); }

bool CSelectedNotationList::Add(const CNotationPtr& handle)
{
    if (handle.IsEmpty() || !m_keys.insert(handle.GetKey()).second)
        return false;
    m_handles.push_back(handle);
    Show(handle, true);
    return true;
}

bool CSelectedNotationList::Remove(const CNotation& object) { return Remove(CNotationPtr(object)); }

bool CSelectedNotationList::Remove(const CNotationPtr& handle)
{
    if (!m_keys.erase(handle.GetKey()))
        return false;
    // What is deselected one by one was mostly selected last.
    auto found = std::find(m_handles.rbegin(), m_handles.rend(), handle);
    Show(*found, false);
    m_handles.erase(std::next(found).base());
    return true;
}

void CSelectedNotationList::Clear()
{
    for (const CNotationPtr& handle : m_handles)
        Show(handle, false);
    m_handles.clear();
    m_keys.clear();
}

void CSelectedNotationList::RefreshHighlights()
{
    for (const CNotationPtr& handle : m_handles)
        Show(handle, true);
}

void CSelectedNotationList::Show(const CNotationPtr& handle, bool selected)
{
    if (CNotation* object = handle.GetNotation())
        Highlight(*object, CNotation::Selected, selected);
}
}

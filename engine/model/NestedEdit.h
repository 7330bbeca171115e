#pragma once
#include "Undo/src/UndoManager.h"

#include <string>

namespace NE {

// An edit inside the caller's edit: rolled back as a whole unless it is committed. Without an undo
// manager it does nothing.
//
//     CNestedEdit edit(undo, "Change Tempo");
//     ...                       an exception takes back what was done here
//     edit.Commit();
class CNestedEdit
{
public:
    CNestedEdit(CUndoManager* undo, std::string name)
        : m_undo(undo && undo->BeginTransaction(std::move(name)) ? undo : nullptr)
    {
    }
    ~CNestedEdit()
    {
        if (m_undo)
            m_undo->AbortTransaction();
    }
    CNestedEdit(const CNestedEdit&) = delete;
    CNestedEdit& operator=(const CNestedEdit&) = delete;

    void Commit()
    {
        if (m_undo)
            m_undo->EndTransaction();
        m_undo = nullptr;
    }

private:
    CUndoManager* m_undo;
};

// Like CNestedEdit, but rolls back even when the caller has no undo manager. Pass edit.Undo() to
// all setters.
class CAtomicEdit
{
public:
    CAtomicEdit(CUndoManager* undo, std::string name)
        : m_undo(undo && undo->IsEnabled() ? undo : &m_scratch), m_edit(m_undo, std::move(name))
    {
    }
    CUndoManager* Undo() const { return m_undo; }
    void Commit() { m_edit.Commit(); }

private:
    CUndoManager m_scratch;
    CUndoManager* m_undo;
    CNestedEdit m_edit;
};
}

#pragma once
#include "Undo/src/Undotrns.h"

#include <string>

namespace NE {

// An edit inside the caller's: taken back as a whole unless it is committed. Without a manager it
// does nothing.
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
}

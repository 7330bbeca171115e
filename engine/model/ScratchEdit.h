#pragma once
#include "Undo/src/UndoManager.h"
#include "engine/model/Song.h"

namespace NE {

// What is done to the song can be taken back for as long as this lives, also when the song records no
// undo: it then records with a manager of this object's own.
class CBorrowedUndo
{
public:
    explicit CBorrowedUndo(CSong& song);
    ~CBorrowedUndo();
    CBorrowedUndo(const CBorrowedUndo&) = delete;
    CBorrowedUndo& operator=(const CBorrowedUndo&) = delete;

private:
    CSong& m_song;
    CUndoManager m_own;
    CUndoManager* const m_former; // of the song
    const bool m_wasEnabled;
};

// An edit of a song that leaves no trace: copying out of it may cut notes on the way. Everything is
// taken back at the end of the scope.
class CScratchEdit
{
public:
    CScratchEdit(CSong& song, const char* name) : m_undo(song), m_manager(song.GetUndoManager())
    {
        m_manager->BeginTransaction(name);
    }
    ~CScratchEdit() { m_manager->AbortTransaction(); }
    CScratchEdit(const CScratchEdit&) = delete;
    CScratchEdit& operator=(const CScratchEdit&) = delete;

    CUndoManager* GetUndoManager() const { return m_manager; }

private:
    CBorrowedUndo m_undo;
    CUndoManager* const m_manager;
};
}

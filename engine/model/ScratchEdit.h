#pragma once
#include "Undo/src/UndoManager.h"
#include "engine/model/Song.h"

namespace NE {

// While this object exists, changes to the song can be rolled back even if the song has undo turned
// off: the song then records with an undo manager that this object owns.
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

// An edit that leaves no trace: a song is changed to be copied, saved or printed. Everything is taken
// back at the end of the scope, also when the song records no undo.
//
//     CScratchEdit scratch(song, "Prepare for File Save");
//     song.GetConductor()->DeleteMeasures(scratch.GetUndoManager(), 0, 3);
//
// By default the views are not told. Pass SeenByViews if the edit deletes objects that they show,
// or if they may be painted meanwhile, as under an open dialog: they are then updated afterwards.
class CScratchEdit
{
public:
    enum Seen { Unseen, SeenByViews };

    CScratchEdit(CSong& song, const char* name, Seen seen = Unseen)
        : m_undo(song), m_song(song), m_manager(song.GetUndoManager()), m_seen(seen)
    {
        m_seen ? m_song.BeginTransaction(name) : void(m_manager->BeginTransaction(name));
    }
    ~CScratchEdit() { m_seen ? m_song.AbortTransaction() : void(m_manager->AbortTransaction()); }
    CScratchEdit(const CScratchEdit&) = delete;
    CScratchEdit& operator=(const CScratchEdit&) = delete;

    CUndoManager* GetUndoManager() const { return m_manager; }

private:
    CBorrowedUndo m_undo;
    CSong& m_song;
    CUndoManager* const m_manager;
    const Seen m_seen;
};
}

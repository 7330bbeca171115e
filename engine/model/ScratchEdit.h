#pragma once
#include "Undo/src/UndoManager.h"
#include "engine/model/Song.h"

namespace NE {

// An edit of a song that leaves no trace: copying out of it may cut notes on the way. Everything is
// taken back at the end of the scope, also when the song records no undo.
class CScratchEdit
{
public:
    CScratchEdit(CSong& song, const char* name);
    ~CScratchEdit();
    CScratchEdit(const CScratchEdit&) = delete;
    CScratchEdit& operator=(const CScratchEdit&) = delete;

    CUndoManager* GetUndoManager() const { return m_song.GetUndoManager(); }

private:
    CSong& m_song;
    CUndoManager m_own;
    CUndoManager* const m_former; // of the song
    const bool m_wasEnabled;
};
}

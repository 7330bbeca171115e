#pragma once
#include <vector>

class CUndoManager;

namespace NE {
class CConductor;
class CLocation;
class CTrack;
class CTrackList;

// Remembers tied notes by tick, track, voice and pitch while barlines or tracks change under them,
// and ties the notes that begin there to the notes before them again.
// No command uses this.
class CListTieReConnect
{
public:
    void AddEntry(int tick, CTrack* track, int voice, int pitch); // once
    void AddTiedNotesOfSlice(CTrack* track, const CLocation& location);
    void AddTiedNotesAtLocation(const CTrackList& tracks, const CLocation& location);
    void ReplaceTrack(const CTrack* old, CTrack* replacement);
    void Reconnect(CUndoManager* undo);
    bool IsEmpty() const { return m_entries.empty(); }

private:
    struct Entry
    {
        int tick;
        CTrack* track;
        int voice;
        int pitch;
        friend bool operator==(const Entry&, const Entry&) = default;
    };
    std::vector<Entry> m_entries;
};
}

#pragma once
#include "Undo/src/UndoableList.h"

#include <string>

namespace NE {
class CConductor;
class CSong;
class CTrack;

// The song's tracks: the conductor first, then the others in their order. The list owns them.
// Include Track.h to iterate over it.
class CTrackList : public CUndoableList<CTrack>
{
    OBJECT_CLASS(CTrackList)

public:
    CTrackList();
    CTrackList(CUndoManager* undo, CSong* song, bool withConductor);

    CSong* GetSong() const { return m_song; }
    CConductor* GetConductor() const; // null when the list does not begin with one
    CTrack* GetFirstTrack() const;
    CTrack* GetLastTrack() const;
    CTrack* GetNextTrack(const CTrack* track) const; // null at the end
    // The one with the most lyrics; null when there are none.
    CTrack* FindTrackWithMostLyrics() const;

    // Each of these is a nested edit. They return null or false if it was refused and rolled back.
    // Without a neighbour the track goes to the end, or directly after the conductor.
    CTrack* AddTrack(CUndoManager* undo, bool after = true, CTrack* neighbour = nullptr,
                     bool setUp = true);
    CTrack* DuplicateTrack(CUndoManager* undo, CTrack* source);
    bool DeleteTrack(CUndoManager* undo, CTrack* track);
    void DeleteAllTracks(CUndoManager* undo, bool keepConductor);

    void OnUndoableDelete(CUndoManager* undo) override { DeleteAllTracks(undo, false); }
    void Serialize(CArchive& archive) override;

private:
    void ReleaseReferences(CUndoManager* undo, CTrack* track);
    void MarkWhereWritten(CUndoManager* undo, const CTrack& track);
    std::string NameForCopyOf(const std::string& name) const;

    CSong* m_song = nullptr;
};
}

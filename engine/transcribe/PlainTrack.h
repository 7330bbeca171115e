#pragma once
#include "engine/engrave/OrnamentNotes.h"
#include "engine/model/tracks/Track.h"

#include <functional>
#include <set>
#include <utility>
#include <vector>

namespace NE {
class CEngraveGraceNoteGroup;

// A track prepared for being transcribed again. The notes that ornaments play would confuse the
// rhythm, so each ornament is reduced to its plain notes until these have their new places.
//
//     CPlainTrack plain(undo, source);
//     track.GetEventStream()->ReplaceWithCopyOf(undo, *plain->GetEventStream(), false);
//     TranscribeTrack(undo, options, track);
//     plain.GiveOrnamentsTo(track);
//     plain.Delete();
class CPlainTrack
{
public:
    using TypeFilter = std::function<bool(int type)>; // of CEngraveOrnament

    // Ornaments of types that `isKept` rejects are written out.
    CPlainTrack(CUndoManager* undo, CTrack& source, const TypeFilter& isKept = {});
    CTrack& operator*() const { return *m_track; }
    CTrack* operator->() const { return m_track; }

    // Puts the ornaments back, wherever the track has their plain notes. They play as before if
    // those notes have kept their length.
    void GiveOrnamentsTo(CTrack& track) const;
    void Delete() const;

private:
    // Identifies a note by how it is played, wherever it is written.
    struct Played
    {
        int tick, pitch;
    };
    struct Ornament
    {
        OrnamentRequest request;
        CLocation start, end;
        std::vector<Played> plain;
        std::vector<CTrack::NewNote> notes;
    };
    struct GraceNotes
    {
        Played first, main;
        bool onBeat, slash;
        int stemDirection, flags;
    };
    void Take(const CEngraveOrnament& ornament);
    bool CanBeGivenBack(const Ornament& taken,
                        const std::multiset<std::pair<int, int>>& others) const;
    bool IsPlayedAsUsual(CUndoManager* undo, const std::vector<CTrack::NewNote>& notes,
                         const OrnamentRequest& request) const;
    void Remember(const CEngraveGraceNoteGroup& group);
    void GiveTo(CTrack& track, const Ornament& ornament) const;
    void GiveTo(CTrack& track, const GraceNotes& group) const;

    CUndoManager* const m_undo;
    CTrack& m_source;
    CTrack* m_track; // the source itself if it has no ornaments
    std::vector<Ornament> m_ornaments;
    std::vector<GraceNotes> m_graceNotes;
};
}

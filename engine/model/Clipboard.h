#pragma once
#include "engine/model/Song.h"
#include "engine/model/values/Location.h"

namespace NE {

// Music that was cut or copied from a range of measures and staves: a small song of its own, without
// undo. Staves are counted in the order of the part that is given; a null track at the start means
// from the top staff, one at the end means one track only.
// No command uses this.
class CClipboard
{
public:
    CClipboard();
    ~CClipboard();

    void Clear();
    bool IsEmpty() const { return m_length < 1; }
    bool IsConductorOnly() const;
    CSong& GetSong() { return *m_song; }

    struct Range
    {
        CLocation start, end;
        bool withConductor = false;
        CTrack* firstTrack = nullptr;
        CTrack* lastTrack = nullptr;
    };
    // Cutting and pasting are edits, like those of EditSong.h. They return false if refused:
    // nothing has changed, and the last warning says why.
    bool CopyRange(CSong& song, CStaffArrangement& arrangement, const Range& range);
    bool CutRange(CSong& song, CStaffArrangement& arrangement, const Range& range);
    // At range.start; its end is not used. What stood there is replaced.
    bool Paste(CSong& song, CStaffArrangement& arrangement, const Range& range);
    // Replaces all tracks of the song but the conductor.
    void CopyTracksInto(CSong& song);

private:
    void TakeMeasures(const CConductor& source, const CLocation& start, const CLocation& end);
    void TakeTrack(CTrack& source, const CLocation& end);
    void PasteTrack(CUndoManager* undo, CTrack& source, CTrack& target, const CLocation& at);

    std::unique_ptr<CSong> m_song;
    CLocation m_start;
    int m_length = 0; // in ticks
    bool m_conductorCopied = false;
};
}

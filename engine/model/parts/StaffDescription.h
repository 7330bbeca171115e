#pragma once
#include "Undo/src/UndoObj.h"

#include <cstdint>

namespace NE {
class CStaffArrangement;
class CTrack;

// One staff of a part: which track it shows, and how it plays and looks there. Setters that change what
// is seen mark the measures that must be engraved again; equal values do nothing.
class CStaffDescription : public CUndoObj
{
    OBJECT_CLASS(CStaffDescription)

public:
    CStaffDescription() = default;
    CStaffDescription(CUndoManager* undo, CStaffArrangement* arrangement, CTrack* track);
    // The same track and settings in another arrangement.
    CStaffDescription(CUndoManager* undo, CStaffArrangement* arrangement,
                      const CStaffDescription& source);

    CStaffArrangement* GetArrangement() const { return m_arrangement; }
    CTrack* GetTrack() const { return m_track; }
    bool IsConductor() const;

    bool IsHidden() const { return m_hidden; }
    void SetHidden(CUndoManager* undo, bool hidden);
    bool Plays() const { return m_plays; }
    void SetPlay(CUndoManager* undo, bool plays);
    bool IsSolo() const { return m_solo; }
    void SetSolo(CUndoManager* undo, bool solo);
    // The staff that the user plays himself.
    bool IsPlayAlong() const { return m_playAlong; }
    void SetPlayAlong(CUndoManager* undo, bool playAlong);

    bool AreLyricsHidden() const { return m_lyricsHidden; }
    void SetLyricsHidden(CUndoManager* undo, bool hidden);
    bool HasEasyNotes() const { return m_easyNotes; }
    void SetEasyNotes(CUndoManager* undo, bool easy);
    bool GetSecondEasyNotesFlag() const { return m_secondEasyNotes; }
    void SetSecondEasyNotesFlag(CUndoManager* undo, bool easy);

    // Systems of fixed spacing give the staff this height, and place it this far down in it.
    int GetFixedHeight() const { return m_fixedHeight; }
    int GetFixedOffset() const { return m_fixedOffset; }

    // 1 for a staff that came with a new track and that the user has not been asked about.
    void SetReferenceValue(CUndoManager* undo, int value);
    // A staff is new if its track was added while another part was viewed; it stays hidden until
    // the user has chosen. A staff that the part shows is never new, whatever its reference value.
    bool IsNew() const { return m_referenceValue && IsHidden() && !IsConductor(); }

    void Serialize(CArchive& archive) override;
    // What older files leave to be taken from the track.
    void FinishLoading(int version);

private:
    template <class T>
    bool Change(CUndoManager* undo, T& member, T value);

    CStaffArrangement* m_arrangement = nullptr;
    CTrack* m_track = nullptr;
    std::int16_t m_keptValues[2] = { 0, 64 }; // of the file; nothing here reads them
    std::int16_t m_fixedHeight = 640;
    std::int16_t m_fixedOffset = 192;
    std::uint8_t m_referenceValue = 0;
    std::uint8_t m_keptByte = 0;
    bool m_excluded = false; // kept as well
    bool m_plays = true;
    bool m_hidden = false;
    bool m_solo = false;
    bool m_playAlong = false;
    bool m_lyricsHidden = false;
    bool m_easyNotes = false;
    bool m_secondEasyNotes = false;

    UNDO_STATE(CStaffDescription, CUndoObj, m_arrangement, m_track, m_keptValues, m_fixedHeight,
               m_fixedOffset, m_referenceValue, m_excluded, m_plays, m_hidden, m_solo, m_playAlong,
               m_lyricsHidden, m_easyNotes, m_secondEasyNotes)
};
}

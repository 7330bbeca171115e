#include "engine/model/parts/StaffDescription.h"

#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "platform/core/Archive.h"

namespace NE {

PERSISTENT_CLASS(CStaffDescription, CUndoObj, 513)

CStaffDescription::CStaffDescription(CUndoManager* undo, CStaffArrangement* arrangement,
                                     CTrack* track)
    : CUndoObj(undo), m_arrangement(arrangement), m_track(track)
{
}

CStaffDescription::CStaffDescription(CUndoManager* undo, CStaffArrangement* arrangement,
                                     const CStaffDescription& source)
    : CUndoObj(undo)
{
    CopyStateFrom(const_cast<CStaffDescription&>(source));
    m_keptByte = source.m_keptByte;
    m_arrangement = arrangement;
    m_referenceValue = 0;
}

bool CStaffDescription::IsConductor() const { return m_track && m_track->IsConductor(); }

template <class T>
bool CStaffDescription::Change(CUndoManager* undo, T& member, T value)
{
    if (member == value)
        return false;
    RecordChange(undo);
    member = value;
    return true;
}

void CStaffDescription::SetHidden(CUndoManager* undo, bool hidden)
{
    if (!Change(undo, m_hidden, hidden))
        return;
    if (CSong* song = m_arrangement ? m_arrangement->GetSong() : nullptr) {
        song->SetRelayoutStartMeasure(undo, 0);
        // Scores see then which staves there are.
        song->GetConductor()->MarkMeasuresForEngraving(undo, 0, 0);
    }
}

void CStaffDescription::SetPlay(CUndoManager* undo, bool plays) { Change(undo, m_plays, plays); }
void CStaffDescription::SetSolo(CUndoManager* undo, bool solo) { Change(undo, m_solo, solo); }

void CStaffDescription::SetPlayAlong(CUndoManager* undo, bool playAlong)
{
    Change(undo, m_playAlong, playAlong);
}

void CStaffDescription::SetLyricsHidden(CUndoManager* undo, bool hidden)
{
    if (Change(undo, m_lyricsHidden, hidden))
        m_track->MarkAllMeasuresForEngraving(undo);
}

void CStaffDescription::SetEasyNotes(CUndoManager* undo, bool easy)
{
    if (Change(undo, m_easyNotes, easy))
        m_track->MarkAllMeasuresForEngraving(undo);
}

void CStaffDescription::SetSecondEasyNotesFlag(CUndoManager* undo, bool easy)
{
    if (Change(undo, m_secondEasyNotes, easy))
        m_track->MarkAllMeasuresForEngraving(undo);
}

void CStaffDescription::SetReferenceValue(CUndoManager* undo, int value)
{
    Change(undo, m_referenceValue, static_cast<std::uint8_t>(value));
}

void CStaffDescription::Serialize(CArchive& ar)
{
    ar.Ref(m_arrangement);
    ar.Ref(m_track);
    ar.Int16(m_keptValues[0]);
    ar.Int16(m_keptValues[1]);
    ar.Int16(m_fixedHeight);
    ar.Int16(m_fixedOffset);
    ar.UInt8(m_plays);
    ar.UInt8(m_excluded);
    if (ar.Before(431))
        ar.UInt8(m_hidden);
    if (ar.Before(486))
        ar.Skip(1);
    if (ar.From(427)) {
        ar.UInt8(m_solo);
        ar.UInt8(m_playAlong);
    }
    if (ar.From(457))
        ar.UInt8(m_hidden);
    if (ar.From(479))
        ar.UInt8(m_lyricsHidden);
    if (ar.From(485))
        ar.UInt8(m_easyNotes);
    if (ar.From(500))
        ar.UInt8(m_secondEasyNotes);
    else if (ar.IsLoading())
        m_secondEasyNotes = m_easyNotes;
    if (ar.From(489))
        ar.UInt8(m_referenceValue);
    if (ar.From(512))
        ar.UInt8(m_keptByte);
}

// The track may still have been half read when this staff was.
void CStaffDescription::FinishLoading(int version)
{
    if (version < 427 && IsConductor()) {
        m_track->SetName(nullptr, " ");
        m_track->SetShortName(nullptr, " ");
        m_track->SetStaffKind(nullptr, 0);
    }
    if (version < 431 && IsConductor())
        m_hidden = false;
    else if (version >= 431 && version < 457)
        m_hidden = m_track->WasHiddenInOldFile();
}

}

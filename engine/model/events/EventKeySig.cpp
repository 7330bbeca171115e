#include "engine/model/events/EventKeySig.h"

#include "engine/model/Song.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/tracks/Track.h"
#include "platform/core/Archive.h"

namespace NE {

PERSISTENT_CLASS(CEventKeySig, CEvent, 513)

CEventKeySig::CEventKeySig(CUndoManager* undo, CEventStream* stream, int tick, const CKeyDef& key,
                           InsertHint hint)
    : CEvent(undo, tick), m_key(key)
{
    Insert(undo, stream, hint);
}

void CEventKeySig::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    m_key.Serialize(ar);
}

CEvent* CEventKeySig::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventKeySig(undo, stream, GetTick() + offset, m_key);
}

bool CEventKeySig::IsDuplicateOf(const CEvent& other) const
{
    return Supersedes(other) && static_cast<const CEventKeySig&>(other).m_key == m_key;
}

bool CEventKeySig::Supersedes(const CEvent& other) const { return other.IsExactly(Class); }

void CEventKeySig::WriteToMidiFile(CMidiFile& file, int)
{
    const CSong* song = GetTrack() ? GetTrack()->GetSong() : nullptr;
    const bool minor = song && !song->importedKey.major &&
                       m_key == CKeyDef(song->importedKey.accidentals, song->importedKey.kind);
    file.WriteKeySignature(GetTick(), m_key.accidentalCount, m_key.accidentalKind, minor);
}

}

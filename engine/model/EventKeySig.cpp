#include "engine/model/EventKeySig.h"

#include "engine/model/Conductor.h"
#include "engine/model/EventStream.h"
#include "engine/transcribe/MidiFile.h"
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
    if (GetTrack() && GetTrack()->IsConductor())
        file.WriteKeySignature(GetTick(), m_key.accidentalCount, m_key.accidentalKind);
}

void CConductor::CreateKeySigEvents(CUndoManager* undo)
{
    CKeyDef former;
    for (int i = 0; i < GetMeasureCount(); ++i) {
        const CKeyDef key = GetKeySignature(i);
        if (key != former)
            new CEventKeySig(undo, GetEventStream(), LocationToTicks(CLocation(i)), key);
        former = key;
    }
}

}

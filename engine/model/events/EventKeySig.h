#pragma once
#include "engine/model/events/Event.h"
#include "engine/model/values/MusicDefinitions.h"

namespace NE {

// A key signature as MIDI files have it, in the conductor's stream.
class CEventKeySig : public CEvent
{
    OBJECT_CLASS(CEventKeySig)
    UNDO_STATE(CEventKeySig, CEvent, m_key)

public:
    CEventKeySig() = default;
    CEventKeySig(CUndoManager* undo, CEventStream* stream, int tick, const CKeyDef& key,
                 InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    const CKeyDef& GetKey() const { return m_key; }

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool IsStateEvent() const override { return true; }
    bool Supersedes(const CEvent& other) const override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;

private:
    CKeyDef m_key;
};
}

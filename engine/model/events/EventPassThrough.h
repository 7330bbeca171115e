#pragma once
#include "engine/model/events/Event.h"

#include <vector>

namespace NE {
class CKeyDef;

// A meta event of an imported file that the program keeps and writes back as it was.
class CEventPassThrough : public CEvent
{
    OBJECT_CLASS(CEventPassThrough)
    UNDO_STATE(CEventPassThrough, CEvent, m_type, m_data)

public:
    using Data = std::vector<std::uint8_t>;
    static constexpr int RawSysEx = 0xF0; // as a type

    CEventPassThrough() = default;
    CEventPassThrough(CUndoManager* undo, CEventStream* stream, int tick, int type, Data data,
                      InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    int GetType() const { return m_type; }
    const Data& GetData() const { return m_data; }
    bool IsXFChord() const;
    void TransposeXFChordRoot(CUndoManager* undo, int semitones, const CKeyDef& key);

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool IsStateEvent() const override { return true; }
    bool Supersedes(const CEvent& other) const override;
    bool IsPassThrough() const override { return m_type == RawSysEx; }
    void WriteToMidiFile(CMidiFile& file, int channel) override;

private:
    friend void SerializeLongEvents(CArchive& archive, CSong& song);
    bool BeginsWith(const char* text) const;

    std::uint8_t m_type = 0;
    Data m_data;
};

// The data of events that are too long for their records, for the end of a song file.
void SerializeLongEvents(CArchive& archive, CSong& song);
}

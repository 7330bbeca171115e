#pragma once
#include "engine/model/events/Event.h"

namespace NE {

// A chord name that an imported file gives. Transcription turns it into one of the score.
class CEventChordName : public CEvent
{
    OBJECT_CLASS(CEventChordName)
    UNDO_STATE(CEventChordName, CEvent, m_text)

public:
    CEventChordName() = default;
    CEventChordName(CUndoManager* undo, CEventStream* stream, int tick, std::string text,
                    InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    const std::string& GetText() const { return m_text; }

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool IsChordName() const override { return true; }
    void WriteToMidiFile(CMidiFile&, int) override {}

private:
    std::string m_text;
};
}

#pragma once
#include "engine/model/events/Event.h"

#include <array>

namespace NE {

// A marker text of the conductor.
class CEventMarker : public CEvent
{
    OBJECT_CLASS(CEventMarker)
    UNDO_STATE(CEventMarker, CEvent, m_text, m_values)

public:
    CEventMarker() = default;
    CEventMarker(CUndoManager* undo, CEventStream* stream, int tick, std::string text,
                 InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    const std::string& GetText() const { return m_text; }

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    bool IsStateEvent() const override { return true; }
    bool Supersedes(const CEvent& other) const override { return other.IsMarker(); }
    bool IsMarker() const override { return true; }
    void WriteToMidiFile(CMidiFile& file, int channel) override;

private:
    std::string m_text;
    std::array<std::uint8_t, 5> m_values{}; // carried along from file to file
};
}

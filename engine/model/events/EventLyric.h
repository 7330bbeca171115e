#pragma once
#include "engine/model/events/Event.h"

#include <vector>

namespace NE {

// A sung syllable as MIDI files have it. Transcription turns it into a lyric of the score.
class CEventLyric : public CEvent
{
    OBJECT_CLASS(CEventLyric)
    UNDO_STATE(CEventLyric, CEvent, m_text)

public:
    CEventLyric() = default;
    CEventLyric(CUndoManager* undo, CEventStream* stream, int tick, std::string text,
                InsertHint hint = SearchFromLast);
    void Serialize(CArchive& archive) override;

    const std::string& GetText() const { return m_text; }

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool IsLyric() const override { return true; }
    void WriteToMidiFile(CMidiFile& file, int channel) override;

private:
    std::string m_text;
};

// The texts that a lyric of the score gives to a MIDI file, one event each: "love-" is "love", "day"
// is "day ", and a line or a verse that ends is told by its last character.
std::vector<std::string> SplitLyricForMidi(const std::string& text);
}

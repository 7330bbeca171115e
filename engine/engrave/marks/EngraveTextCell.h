#pragma once
#include "engine/engrave/marks/Engrave.h"

#include <string>

namespace NE {

// A mark at a slice that is a text: the base of lyrics, spelled note names, chord names, tempo
// marks and sound changes. The font is an index into the song's font table; 0 is the default of its
// role.
class CEngraveTextCell : public CTrackMeasureSliceEngrave
{
    OBJECT_CLASS(CEngraveTextCell)

public:
    explicit CEngraveTextCell(CUndoManager* undo = nullptr) : CTrackMeasureSliceEngrave(undo) {}
    // The slice takes the text.
    CEngraveTextCell(CUndoManager* undo, CTrackMeasureSlice* slice);

    const std::string& GetText() const { return m_text; }
    void SetText(CUndoManager* undo, const std::string& text);
    int GetFontIndex() const { return m_fontIndex; }
    void SetFontIndex(CUndoManager* undo, int index);
    // Nothing but spaces and line breaks?
    bool IsBlank() const;
    // Deletes the object when it is blank; true when it did.
    bool DeleteIfBlank(CUndoManager* undo);

    void Serialize(CArchive& archive) override;

protected:
    void TranslateFontsOf(const CTrackMeasureSliceEngrave& source) override;

    std::string m_text;
    std::int16_t m_fontIndex = 0;

    UNDO_STATE(CEngraveTextCell, CTrackMeasureSliceEngrave, m_text, m_fontIndex)
};
}

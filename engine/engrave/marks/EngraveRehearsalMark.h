#pragma once
#include "engine/engrave/marks/Engrave.h"

#include <cstdint>
#include <string>

namespace NE {

// A rehearsal mark: a boxed letter or word over all staves.
class CEngraveRehearsalMark : public CTrackMeasureSliceEngrave
{
    OBJECT_CLASS(CEngraveRehearsalMark)

public:
    explicit CEngraveRehearsalMark(CUndoManager* undo = nullptr) : CTrackMeasureSliceEngrave(undo)
    {
    }
    CEngraveRehearsalMark(CUndoManager* undo, CTrackMeasureSlice* slice);

    const std::string& GetText() const { return m_text; }
    void SetText(CUndoManager* undo, const std::string& text);
    int GetFontIndex() const { return m_fontIndex; }
    void SetFontIndex(CUndoManager* undo, int index);

    bool IsHidden(const CStaffDescription& staff, const CEngravingFilter& filter) const override;
    void CreateNotation(CUndoManager* undo, CScore* score) override;
    void Serialize(CArchive& archive) override;

private:
    void TranslateFontsOf(const CTrackMeasureSliceEngrave& source) override;

    std::string m_text;
    std::int16_t m_fontIndex = 0;

    UNDO_STATE(CEngraveRehearsalMark, CTrackMeasureSliceEngrave, m_text, m_fontIndex)
};
}

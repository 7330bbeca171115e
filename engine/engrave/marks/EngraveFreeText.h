#pragma once
#include "engine/engrave/marks/Engrave.h"
#include "engine/model/values/Slice.h"

#include <string>

namespace NE {

// A text, or a symbol of the music font, that the user put anywhere into a measure of a track.
class CEngraveFreeText : public CEngrave
{
    OBJECT_CLASS(CEngraveFreeText)

public:
    static constexpr int NoFrame = -1;

    explicit CEngraveFreeText(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    CEngraveFreeText(CUndoManager* undo, CTrackMeasure* measure, const CSlice& position);
    CEngraveFreeText(CUndoManager* undo, const CEngraveFreeText& source, CTrackMeasure* measure,
                     const CSlice& position);

    const CSlice& GetPosition() const { return m_position; }
    void SetPosition(CUndoManager* undo, const CSlice& position);
    const std::string& GetText() const { return m_text; }
    void SetText(CUndoManager* undo, const std::string& text);
    bool IsSymbol() const { return m_symbol; }
    void SetSymbol(CUndoManager* undo, int code);
    bool IsBlank() const;
    int GetFontIndex() const { return m_fontIndex; }
    void SetFontIndex(CUndoManager* undo, int index);
    int GetXOffset() const { return m_xOffset; }
    int GetYOffset() const { return m_yOffset; }
    void SetOffsets(CUndoManager* undo, int x, int y);
    // How far the frame stands off the text, or NoFrame.
    int GetFrameMargin() const { return m_frameMargin; }
    void SetFrameMargin(CUndoManager* undo, int margin); // No command uses this.

    // The measure's list, kept by the measure.
    CEngraveFreeText* GetNext() const { return m_next; }
    CEngraveFreeText* GetPrevious() const { return m_previous; }
    void SetNext(CEngraveFreeText* text) { m_next = text; }
    void SetPrevious(CEngraveFreeText* text) { m_previous = text; }

    void ScaleMeasurePosition(CUndoManager* undo, int a, int b) override;
    void Serialize(CArchive& archive) override;

private:
    CSlice m_position = CSlice::Unset();
    std::string m_text;
    std::int32_t m_xOffset = 0;
    std::int32_t m_yOffset = 0;
    std::int16_t m_fontIndex = 0;
    std::int16_t m_frameMargin = NoFrame;
    bool m_symbol = false;
    CEngraveFreeText* m_next = nullptr;
    CEngraveFreeText* m_previous = nullptr;

    UNDO_STATE(CEngraveFreeText, CEngrave, m_position, m_text, m_xOffset, m_yOffset, m_fontIndex,
               m_frameMargin, m_symbol, m_next, m_previous)
};
}

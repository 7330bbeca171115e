#pragma once
#include "engine/engrave/marks/EngraveTextCell.h"

namespace NE {

// The syllables sung at one slice. Each verse is a line of the text, counted from 0.
class CEngraveLyric : public CEngraveTextCell
{
    OBJECT_CLASS(CEngraveLyric)

public:
    explicit CEngraveLyric(CUndoManager* undo = nullptr) : CEngraveTextCell(undo) {}
    CEngraveLyric(CUndoManager* undo, CTrackMeasureSlice* slice) : CEngraveTextCell(undo, slice) {}

    int GetVerseCount() const;
    std::string GetVerseText(int verse) const;
    // Missing lines before the verse are added; the other verses stay in their lines.
    void SetVerseText(CUndoManager* undo, int verse, const std::string& text);
    // Puts one verse of another lyric's text into a verse here.
    void CopyVerse(CUndoManager* undo, const std::string& source, int sourceVerse, int verse);

    bool IsHidden(const CStaffDescription& staff, const CEngravingFilter& filter) const override;
    void CreateNotation(CUndoManager* undo, CScore* score) override;
};
}

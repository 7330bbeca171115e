#pragma once
#include "engine/notation/marks/TextCell.h"

namespace NE {
class CEngraveLyric;

// The syllables under a note, a line for each verse. A hyphen at the end of a line stands midway to
// the next syllable, beside a barline in its way; two or more are drawn as a line behind the syllable.
class CLyric : public CTextCell
{
    OBJECT_CLASS(CLyric)

public:
    CLyric(CMeasure& measure, const CSlice& position, CEngraveLyric& engrave);
    ~CLyric() override;

    CEngraveLyric* GetEngraveLyric() const;
    std::string GetTypeName() const override { return "Lyric"; }

protected:
    std::vector<Line> GetLines() const override;
    int GetMarkedLine() const override; // the verse that is being edited
    int GetHyphenStart(CNotateDC& dc, int line, int textEnd) const override;

private:
    // The next one of the staff in this system that has a syllable in the line.
    const CLyric* FindNext(int line) const;
};
}

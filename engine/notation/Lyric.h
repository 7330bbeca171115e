#pragma once
#include "engine/notation/TextCell.h"

namespace NE {
class CEngraveLyric;

// The syllables under a note, a line for each verse. Two or more hyphens at the end of a line are
// drawn as a line to the next syllable.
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
};
}

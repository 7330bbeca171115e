#pragma once
#include "engine/notation/marks/TextCell.h"

namespace NE {
class CEngraveChordName;
class CScore;

// The song keeps chord names at sounding pitch. A part for transposing instruments shows them
// transposed like its notes. Returns that transposition in fifths, or 0 if the staves shown
// transpose differently.
int GetChordNameTransposition(const CScore& score, int measure);
// Converts a name as it was typed to the text that the song keeps.
std::string ReadTypedChordName(const CScore& score, int measure, const std::string& typed);

// The name of a chord, over the highest staff.
class CChordName : public CTextCell
{
    OBJECT_CLASS(CChordName)

public:
    CChordName(CMeasure& measure, const CSlice& position, CEngraveChordName& engrave);
    ~CChordName() override;

    CEngraveChordName* GetEngraveChordName() const;
    // As it is drawn: accidentals, plus, minus and circles are symbols of the music font.
    static std::string GetDisplayText(const std::string& text);
    std::string GetTypeName() const override { return "Chord Name"; }
    CStaff* GetShownStaff() const override { return GetHighestStaff(); }

protected:
    std::vector<Line> GetLines() const override;
};
}

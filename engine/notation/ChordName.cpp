#include "engine/notation/ChordName.h"

#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/layout/drawing/SongFont.h"
#include "engine/model/TrackMeasureSlice.h"
#include "engine/notation/ChordSymbol.h"

namespace NE {

TRANSIENT_CLASS(CChordName, CTextCell)

CChordName::CChordName(CMeasure& measure, const CSlice& position, CEngraveChordName& engrave)
    : CTextCell(measure, position, ChordNames, FontChordNames, engrave)
{
}

CChordName::~CChordName() = default;

CEngraveChordName* CChordName::GetEngraveChordName() const
{
    return static_cast<CEngraveChordName*>(GetEngrave());
}

std::vector<CTextCell::Line> CChordName::GetLines() const
{
    std::vector<Line> lines = CTextCell::GetLines();
    for (Line& line : lines)
        line.text = GetChordNameDisplayText(line.text);
    return lines;
}

void CEngraveChordName::CreateNotation(CUndoManager*, CScore* score)
{
    ShowMark<CChordName>(*this, *score);
}
}

#include "engine/notation/Chrdname.h"

#include "engine/engrave/Enchrdnm.h"
#include "engine/layout/Songfont.h"
#include "engine/model/Trmsslic.h"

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

void CEngraveChordName::CreateNotation(CUndoManager*, CScore* score)
{
    ShowMark<CChordName>(*this, *score);
}
}

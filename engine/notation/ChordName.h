#pragma once
#include "engine/notation/TextCell.h"

namespace NE {
class CEngraveChordName;

// The name of a chord over the staff.
class CChordName : public CTextCell
{
    OBJECT_CLASS(CChordName)

public:
    CChordName(CMeasure& measure, const CSlice& position, CEngraveChordName& engrave);
    ~CChordName() override;

    CEngraveChordName* GetEngraveChordName() const;
    std::string GetTypeName() const override { return "Chord Name"; }

protected:
    std::vector<Line> GetLines() const override;
};
}

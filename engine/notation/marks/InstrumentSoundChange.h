#pragma once
#include "engine/notation/marks/TextCell.h"

namespace NE {
class CEngraveInstrumentSoundChange;

// Where a track changes its sound: a sign, or a label for key switches and channels, and below it
// the text that the user gave the change.
class CInstrumentSoundChange : public CTextCell
{
    OBJECT_CLASS(CInstrumentSoundChange)

public:
    CInstrumentSoundChange(CMeasure& measure, const CSlice& position,
                           CEngraveInstrumentSoundChange& engrave);
    ~CInstrumentSoundChange() override;

    CEngraveInstrumentSoundChange* GetEngraveSoundChange() const;
    CEvent* GetEvent() const override;
    std::string GetTypeName() const override { return "Instrument Sound Change"; }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void Draw(CNotateDC& dc) override;

private:
    std::string GetLabel() const;            // empty: the sign is drawn
    CRect GetLabelRect(CNotateDC& dc) const; // empty while sound changes are hidden
};
}

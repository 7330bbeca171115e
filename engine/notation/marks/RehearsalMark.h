#pragma once
#include "engine/notation/Cell.h"

namespace NE {
class CEngraveRehearsalMark;

// A letter or word in a box, over the highest staff. It is coloured where the user's practice range
// begins and ends.
class CRehearsalMark : public CCell
{
    OBJECT_CLASS(CRehearsalMark)

public:
    CRehearsalMark(CMeasure& measure, const CSlice& position, CEngraveRehearsalMark& engrave);
    ~CRehearsalMark() override;

    CStaff* GetShownStaff() const override { return GetHighestStaff(); }
    std::string GetTypeName() const override { return "Rehearsal Mark"; }
    int GetFontRole() const override;
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void Draw(CNotateDC& dc) override;
    // The box around a text, from where its baseline begins.
    static CRect GetBox(const CNotateDC& dc, const std::string& text, int fontIndex, int fontSize);
};
}

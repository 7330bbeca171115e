#pragma once
#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Cell.h"

namespace NE {
class CEngraveFingering;

// The fingers for the notes of a chord. Each note knows its own; this writes them over or under the
// chord.
class CFingering : public CCell
{
    OBJECT_CLASS(CFingering)

public:
    CFingering(CMeasure& measure, const CSlice& position, CEngraveFingering& engrave);
    ~CFingering() override;

    CEngraveFingering* GetEngraveFingering() const;
    bool IsAbove() const;

    std::string GetTypeName() const override { return "Fingering"; }
    void Draw(CNotateDC& dc) override;

private:
    struct Look
    {
        CNotateDC::Fingering fingers;
        int font, y;
    };
    // None without fingers, or without a chord.
    std::optional<Look> GetLook(CNotateDC& dc) const;
};
}

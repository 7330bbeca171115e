#pragma once
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Cell.h"

namespace NE {

// The time signature at the start of a measure.
class CMeter : public CCell
{
    OBJECT_CLASS(CMeter)

public:
    CMeter(CMeasure& measure, const CMeterDef& meter);

    const CMeterDef meter;

    std::string GetTypeName() const override { return "Meter"; }
    void Draw(CNotateDC& dc) override;
    void DeleteModelObject() override; // not in the first measure
    bool GetKey(CNotationKey& key) const override;
    static CNotationKey MakeKey(CTrack* track, int measure);

private:
    int GetLineCount() const;
};
}

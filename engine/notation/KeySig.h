#pragma once
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Cell.h"

namespace NE {

// The key signature at the start of a measure.
class CKeySig : public CCell
{
    OBJECT_CLASS(CKeySig)

public:
    CKeySig(CMeasure& measure, const CKeyDef& key, const CKeyDef& cancelledKey);

    const CKeyDef key;
    const CKeyDef cancelledKey; // whose accidentals get naturals; the same key for none

    int GetFirstMeasure() const; // in this key; a collapsed rest shows it in its last one
    // In the song, for this key's run of measures.
    void SetKey(CUndoManager* undo, const CKeyDef& key, bool shows);
    int GetKeyRangeEnd(bool concert) const; // the last measure in this key

    std::string GetTypeName() const override { return "Key Signature"; }
    void AccumulateSide(CAccumulateSide& sides) const override;
    void Draw(CNotateDC& dc) override;
    void DeleteModelObject() override;
    bool GetKey(CNotationKey& key) const override;
    static CNotationKey MakeKey(CTrack* track, int measure);
};
}

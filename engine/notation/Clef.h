#pragma once
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Cell.h"

namespace NE {

// A clef at the start of a measure, where it changed or a system begins, or before a note.
class CClef : public CCell
{
    OBJECT_CLASS(CClef)

public:
    CClef(CMeasure& measure, ClefCode clef); // at the start
    // A change inside, or at SliceClefAtEnd the next measure's.
    CClef(CMeasure& measure, const CSlice& position, ClefCode clef);

    const ClefCode clef;      // the clef that places the notes
    ClefCode GetSign() const; // a drum kit has its own

    bool IsStartClef() const { return GetSlicePosition().IsBeforeAll(); }
    bool IsEndClef() const { return GetSlicePosition() == SliceClefAtEnd; }
    bool IsChange() const; // drawn small
    // In the song, for this clef's run of measures.
    void SetClef(CUndoManager* undo, ClefCode clef);

    std::string GetTypeName() const override { return "Clef"; }
    void AccumulateSide(CAccumulateSide& sides) const override;
    void Draw(CNotateDC& dc) override;
    void DeleteModelObject() override;
    bool GetKey(CNotationKey& key) const override;
    static CNotationKey MakeKey(CTrack* track, int measure, const CSlice& position);
};

// Sets the clef from that measure on, up to the next change of clef.
void SetStartClef(CUndoManager* undo, CTrack& track, int measure, ClefCode clef);
}

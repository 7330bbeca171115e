#pragma once
#include "engine/notation/Notation.h"

namespace NE {
class CChord;
class CLocation;
class CEngraveArticulation;

// The marks on one chord: accents, dots, a fermata. One or two, above or below, clear of the notes,
// the staff lines and the ties.
class CArticulation : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(CArticulation)

public:
    // The chord owns it, and deletes the one that it had.
    CArticulation(CChord& chord, CEngraveArticulation& engrave);
    ~CArticulation() override;

    CChord& GetChord() const { return m_chord; }
    CEngraveArticulation* GetEngraveArticulation() const;
    int GetSecondKind() const; // as it is shown
    bool IsAbove() const;
    CPoint GetAnchor(CNotateDC& dc) const; // top centre

    std::string GetTypeName() const override { return "Articulation"; }
    CNotation* GetParent() const override;
    void AccumulateSide(CAccumulateSide& sides) const override;
    void Draw(CNotateDC& dc) override;
    bool GetKey(CNotationKey& key) const override;

private:
    CChord& m_chord;
};

// After a note has gone: when the voice rests there now, all marks but a fermata are deleted.
void RemoveAccentsOfRest(CUndoManager* undo, CTrack& track, const CLocation& location, int voice);
}

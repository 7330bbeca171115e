#pragma once
#include "engine/notation/Notation.h"

namespace NE {

// The bracket over measures that are played only in some passes of a repeat. It hangs over the top
// staff of a system; an ending that goes on in the next system is two.
class CEnding : public CNotation
{
    OBJECT_CLASS(CEnding)

public:
    CEnding(CStaff& staff, int firstMeasure, int passes);
    ~CEnding() override;

    const int firstMeasure;
    int lastMeasure;
    const int passes; // bit 0: the first; 0 for what came over from the previous system
    int endStyle = 0; // 1: goes on

    std::string GetTypeName() const override { return "Ending"; }
    CNotation* GetParent() const override;
    int GetMeasureNumber() const override { return firstMeasure; }
    int GetEndMeasureNumber() const override { return lastMeasure; }
    CPoint GetOffset() const override;
    void AccumulateSide(CAccumulateSide& sides) const override;
    void Draw(CNotateDC& dc) override;
    void DeleteModelObject() override;
    bool GetKey(CNotationKey& key) const override;

private:
    struct Ends
    {
        int left, right;
    };
    Ends GetEnds() const;
    int GetFont() const;

    CStaff& m_staff;
};

// Puts the endings of the system's measures on its top staff; the former ones go.
void BuildEndings(CStaff& staff);
CEnding* FindEndingAt(const CScore& score, int firstMeasure);
}

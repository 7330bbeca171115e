#pragma once
#include "engine/notation/Notation.h"

namespace NE {
class CEngraveFreeText;

// A text that the user put anywhere into a measure, with or without a frame. It keeps its distance
// from a position of the measure.
class CFreeText : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(CFreeText)

public:
    CFreeText(CMeasure& measure, CEngraveFreeText& engrave);
    ~CFreeText() override;

    CEngraveFreeText* GetEngraveFreeText() const;
    CPoint GetAnchorPoint() const; // in the measure

    std::string GetTypeName() const override { return "Free Text"; }
    int GetFontRole() const override;
    CNotation* GetParent() const override;
    CMeasure* GetMeasure() const override { return &m_measure; }
    CScore* GetScore() const override;
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void Draw(CNotateDC& dc) override;
    bool IsMovable() const override { return true; }
    // It goes with the music beside which it was put.
    void OnEndMove(CUndoManager* undo, CNotateDC& dc, int handle) override;
    void MoveBy(CUndoManager* undo, CNotateDC& dc, CSize distance, int handle) override;
    bool GetKey(CNotationKey& key) const override;

private:
    int GetXOfPosition() const; // in the measure
    CRect GetRectAt(CNotateDC& dc, CPoint anchor) const;

    CMeasure& m_measure;
};

// One symbol of the music font, put anywhere like a free text.
class CSymbol : public CFreeText
{
    OBJECT_CLASS(CSymbol)

public:
    using CFreeText::CFreeText;
    ~CSymbol() override;

    int GetSymbolCode() const;
    std::string GetTypeName() const override { return "Symbol"; }
};
}

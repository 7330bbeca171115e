#pragma once
#include "engine/engrave/marks/Engrave.h"
#include "engine/notation/Cell.h"
#include "engine/notation/marks/MIText.h"

#include <string>
#include <vector>

namespace NE {
class CEngraveTextCell;
class CNoteHead;

// A text at a position of a staff: the base of lyrics, chord names, tempo marks and sound changes.
// It stands centred under or over its note, at the end of a measure left of the barline.
class CTextCell : public CCell
{
    OBJECT_CLASS(CTextCell)

public:
    ~CTextCell() override;

    CEngraveTextCell* GetEngraveText() const; // No command uses this.
    // Moves the mark to the next or previous position of the score, inside an edit. Returns false when
    // there is none, or when a mark of the same kind stands there. No command uses this.
    bool MoveToNextSlice(CUndoManager* undo, bool forward);

    std::string GetTypeName() const override { return "Text"; }
    int GetFontRole() const override { return m_fontRole; }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void AccumulateSide(CAccumulateSide& sides) const override;
    void Draw(CNotateDC& dc) override;
    void ForgetSize() { m_laidOutFont = -1; }

protected:
    CTextCell(CMeasure& measure, const CSlice& position, int layer, int fontRole,
              CEngraveTextCell& engrave);

    struct Line
    {
        std::string text;
        int hyphens = 0; // drawn as a line behind it
    };
    // Where that line begins; the text ends at the given x.
    virtual int GetHyphenStart(CNotateDC& dc, int line, int textEnd) const { return textEnd; }
    int GetTextWidth(CNotateDC& dc, const std::string& text) const;
    virtual std::vector<Line> GetLines() const;
    virtual int GetMarkedLine() const { return -1; } // drawn on a coloured ground while selected
    CRect LayoutText(CNotateDC& dc) const;
    void DrawText(CNotateDC& dc, int top);

private:
    int m_fontRole;
    mutable int m_laidOutFont = -1; // that the rectangle is of
    mutable CRect m_rect;
};

// A note's name, written out.
class CSpelling : public CTextCell
{
    OBJECT_CLASS(CSpelling)

public:
    CSpelling(CMeasure& measure, const CSlice& position, CEngraveTextCell& engrave);
    ~CSpelling() override;

    // The text becomes the name of that note: "F#". No command uses this.
    void SetFromNote(CUndoManager* undo, const CNoteHead& note);
};

// A tempo text, over the highest staff.
class CTempo : public CTextCell
{
    OBJECT_CLASS(CTempo)

public:
    CTempo(CMeasure& measure, const CSlice& position, CEngraveTextCell& engrave);
    ~CTempo() override;
    CStaff* GetShownStaff() const override { return GetHighestStaff(); }
};
}

#pragma once
#include "engine/notation/Notation.h"

namespace NE {
class CEngraveBracket;
class CEngraveBracketList;

// A bracket or brace at the left of a system, as the song's bracket list has it. Each system shows
// its own; one whose staves are all hidden there shows nothing.
class CBracket : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(CBracket)

public:
    CBracket(CSystem& system, CEngraveBracket& engrave);
    ~CBracket() override;

    CEngraveBracket* GetEngraveBracket() const;
    int x = 0; // left of the system: negative. Set by layout

    // The staves that it joins here; null when none of them is shown.
    struct Staves
    {
        CStaff *top, *bottom;
    };
    Staves GetStaves() const;

    std::string GetTypeName() const override { return "Bracket"; }
    CNotation* GetParent() const override;
    CPoint GetOffset() const override { return { x, 0 }; }
    void Draw(CNotateDC& dc) override;
    bool GetKey(CNotationKey& key) const override;

    // Its ends can be dragged to other staves; handle 0 is the upper one.
    bool IsMovable() const override { return true; }
    int GetHandleCount() const override { return 2; }
    CPoint GetHandlePosition(CNotateDC& dc, int handle) const override;
    void MoveBy(CUndoManager* undo, CNotateDC& dc, CSize distance, int handle) override;
    void OnEndMove(CUndoManager* undo, CNotateDC& dc, int handle) override;

private:
    struct Ends
    {
        int top, bottom;
    };
    Ends GetEnds(CNotateDC& dc, const Staves& staves) const;

    CSystem& m_system;
};

// Gives a system the brackets of the list; groups inside others stand further left. Returns the
// width that they take.
int BuildBrackets(CSystem& system, const CEngraveBracketList* list, CNotateDC& dc);
}

#pragma once
#include "engine/notation/Notation.h"
#include "engine/notation/marks/MIText.h"

namespace NE {
class CEngravePageText;

// A header or footer on one page: the title, a page number. The song keeps the text once, with
// fields such as "<page>"; each page that shows it has one of these. CMIText reads and changes it.
class CPageText : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(CPageText)

public:
    CPageText(CPage& page, CEngravePageText& engrave);
    ~CPageText() override;

    CEngravePageText* GetPageText() const;
    std::string GetDisplayText() const; // with the fields filled in

    // The user moves it: inside the open transaction. It keeps to the edges that are nearest.
    bool IsMovable() const override { return true; }
    void MoveBy(CUndoManager* undo, CNotateDC& dc, CSize distance, int handle = 0) override;
    // No command uses this.
    void SetPageSelection(CUndoManager* undo, bool first, bool left, bool right);

    std::string GetTypeName() const override { return "Page Text"; }
    CNotation* GetParent() const override;
    CRect GetRect(CNotateDC& dc, bool hit = false) const override; // on the page
    void Draw(CNotateDC& dc) override;
    int GetFontRole() const override;
    void DeleteModelObject() override;
    bool GetKey(CNotationKey& key) const override;

private:
    CMIText::Font GetFittingFont(CNotateDC& dc, const std::string& text) const;

    CPage& m_page;
};

// Makes the texts of a page anew, as the song has them.
void BuildPageTexts(CPage& page);
}

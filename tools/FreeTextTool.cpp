#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/layout/Staff.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Score.h"
#include "engine/notation/VerticalMeasure.h"
#include "engine/notation/marks/FreeText.h"
#include "platform/ui/MessageBox.h"
#include "tools/TextDialogs.h"
#include "tools/TextTool.h"

// The tool of free texts: remarks that stand anywhere in a measure, where the user put them.

namespace {

class CFreeTextTool : public CTextTool
{
public:
    CFreeTextTool()
        : CTextTool({ .name = "&Text",
                      .command = "FreeTexts",
                      .palette = Palette::FreeTexts,
                      .picks = { &NE::CFreeText::Class },
                      .menu = { "FinishText", "DeleteText", "-", "MixedText", "-", "TextFont",
                                "LargerText", "SmallerText", "BoldText", "ItalicText", "-",
                                "AlignTextTops", "AlignTextBottoms" } },
                    { .object = &NE::CFreeText::Class,
                      .fontRole = NE::FontFreeText,
                      .fontTitle = "Select Font for Free Text",
                      .severalLines = true })
    {
    }

    bool Add(const CPlace& place) override;
    void EditSelection() override;
    bool AddsInDialog() const { return IsAddMode() && m_addsInDialog; }

protected:
    NE::CEngrave* CreateTextObject(CUndoManager* undo, const CNewText& made) override;
    CPoint GetBaseline(const CNewText& made) const override;
    CPoint GetBaseline(const NE::CNotation& object) const override;

private:
    bool m_addsInDialog = false;
};

const CToolEntry entry([] { return std::make_unique<CFreeTextTool>(); });

const CCommands commands = {
    { .name = "DeleteText",
      .text = "&Delete text",
      .gesture = "Del",
      .run = [](CTextTool& tool) { tool.DeleteSelection(); },
      .enabled = [](CTextTool& tool) { return tool.HasTexts(); } },
    { .name = "MixedText",
      .text = "Enter text and symbols...",
      .gesture = "Shift + Enter",
      .picture = "@document-edit",
      .tip = "Enter mixture of ordinary text and symbols via dialog box (Shift + Enter)",
      .run = &CFreeTextTool::EditSelection,
      .checked = &CFreeTextTool::AddsInDialog },
};

const CPalette palette(Palette::FreeTexts,
                       { "MixedText", "-", "TextFont", "LargerText", "SmallerText", "BoldText",
                         "ItalicText", "-", "AlignTextTops", "AlignTextBottoms" });

NE::CEngrave* CFreeTextTool::CreateTextObject(CUndoManager* undo, const CNewText& made)
{
    const NE::CScore& score = *GetView()->GetScore();
    const NE::CVerticalMeasure& column = *score.GetVerticalMeasure(made.location.measure);
    const CPoint baseline = GetBaseline(made);
    auto* text = new NE::CEngraveFreeText(
        undo, made.track->GetTrackMeasure(made.location.measure, undo, true), made.location.slice);
    text->SetOffsets(
        undo, baseline.x - column.PositionToX(made.location.slice),
        baseline.y - score.FindMeasure(made.track, made.location.measure)->GetAbsolutePosition().y);
    return made.PutInto(undo, text);
}

bool CFreeTextTool::Add(const CPlace& place)
{
    if (!CTextTool::Add(place))
        return false;
    if (m_addsInDialog && IsTyping()) {
        EditSelection();
        FinishTyping(); // where the dialog was cancelled
    }
    return true;
}

// The dialog for texts with music symbols. What is being typed goes on there.
void CFreeTextTool::EditSelection()
{
    if (!HasTexts() && IsAddMode()) {
        m_addsInDialog = !m_addsInDialog;
        ShowStatus(m_addsInDialog
                       ? "A click now opens a dialog, where texts can have music symbols."
                       : "Texts are typed on the page again.");
        return;
    }
    if (!HasTexts()) {
        AfxMessageBox(
            "Click where you want the text. Then this command opens it in a dialog, where "
            "it can have music symbols.");
        return;
    }
    EditInDialog("Set Mixed Text",
                 [this](const std::string& text, const NE::CFontDescription& font) {
                     return AskForMixedText(*GetView(), text, font);
                 });
}

// The click is in the middle of the letters.
CPoint CFreeTextTool::GetBaseline(const CNewText& made) const
{
    return { made.point.x, made.point.y + GetAscent(made.font) / 3 };
}

CPoint CFreeTextTool::GetBaseline(const NE::CNotation& object) const
{
    return object.GetAbsolutePosition() +
           static_cast<const NE::CFreeText&>(object).GetAnchorPoint();
}

}

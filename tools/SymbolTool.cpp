#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/Score.h"
#include "engine/notation/VerticalMeasure.h"
#include "engine/notation/marks/FreeText.h"
#include "platform/ui/MessageBox.h"
#include "tools/TextDialogs.h"
#include "tools/TextTool.h"

// The tool of symbols: any sign of the music font, anywhere in a measure. Nothing is typed; a dialog
// has the signs.

namespace {

class CSymbolTool : public CTextTool
{
public:
    CSymbolTool()
        : CTextTool(
              { .name = "&Symbol",
                .command = "Symbols",
                .palette = Palette::Symbols,
                .picks = { &NE::CSymbol::Class },
                .menu = { "ChooseSymbol", "-", "LargerText", "SmallerText", "-", "AlignTextTops",
                          "AlignTextBottoms", "-", "DeleteSelection" } },
              { .object = &NE::CSymbol::Class, .fontRole = NE::FontFreeText, .fontTitle = "" })
    {
    }

    bool Add(const CPlace& place) override;
    bool OnClickSelected(NE::CNotation& object, QPoint inWindow) override;
    void EditSelection() override;

protected:
    NE::CEngrave* CreateTextObject(CUndoManager* undo, const CNewText& made) override;
    CPoint GetBaseline(const CNewText& made) const override { return made.point; }

private:
    void Change(const std::string& edit, const std::vector<NE::CSymbol*>& symbols);

    int m_code = 37; // of the one that was added last
};

const CToolEntry entry([] { return std::make_unique<CSymbolTool>(); });

const CCommands commands = {
    { .name = "ChooseSymbol",
      .text = "Choose symbol...",
      .gesture = "Shift + Enter",
      .picture = "@document-edit",
      .status = "In Add Mode, click mouse in score to add a symbol.",
      .run = &CSymbolTool::EditSelection },
};

const CPalette palette(Palette::Symbols, { "ChooseSymbol", "-", "LargerText", "SmallerText" });

bool CSymbolTool::Add(const CPlace& place)
{
    if (SelectPresent(place.view, place.point))
        return true;
    const auto code = AskForSymbol(m_code);
    if (!code)
        return false;
    m_code = *code;
    return AddToSong({ .track = &place.track, .location = place.location, .point = place.point });
}

// The sign stands around the click, as large as those of the staff.
NE::CEngrave* CSymbolTool::CreateTextObject(CUndoManager* undo, const CNewText& made)
{
    const NE::CScore& score = *GetView()->GetScore();
    const NE::CVerticalMeasure& column = *score.GetVerticalMeasure(made.location.measure);
    auto* symbol = new NE::CEngraveFreeText(
        undo, made.track->GetTrackMeasure(made.location.measure, undo, true), made.location.slice);
    symbol->SetSymbol(undo, m_code);
    NE::CNotateDC& dc = GetView()->GetScore()->GetMeasuringDC();
    NE::CSongFontManager& fonts = GetView()->GetSong()->GetFonts();
    const NE::CStaffArrangement& part = *GetView()->GetStaffArrangement();
    NE::CFontDescription font =
        fonts.ResolveFont(part, fonts.GetRoleFontIndex(part, NE::FontFreeText));
    constexpr int FullSize = 64;
    font.size = score.GetMusicFontSize() * FullSize / NE::CNotateDC::TextSymbolZoom;
    symbol->SetFontIndex(undo, fonts.FindOrAddTextFont(font));
    const CPoint middle = dc.GetMultiLineTextRect(0, 0, symbol->GetText(),
                                                  fonts.GetGlobalFontIndexOf(part, font), font.size)
                              .Center();
    const int top = score.FindMeasure(made.track, made.location.measure)->GetAbsolutePosition().y;
    symbol->SetOffsets(undo, made.point.x - column.PositionToX(made.location.slice) - middle.x,
                       made.point.y - top - middle.y);
    return symbol;
}

void CSymbolTool::Change(const std::string& edit, const std::vector<NE::CSymbol*>& symbols)
{
    const auto code = AskForSymbol(symbols.front()->GetSymbolCode());
    if (!code || (symbols.size() == 1 && *code == symbols.front()->GetSymbolCode()))
        return;
    Edit(edit, [&](CUndoManager* undo) {
        for (const NE::CSymbol* symbol : symbols)
            symbol->GetEngraveFreeText()->SetSymbol(undo, *code);
    });
}

bool CSymbolTool::OnClickSelected(NE::CNotation& object, QPoint inWindow)
{
    auto* symbol = As<NE::CSymbol>(&object);
    if (symbol)
        Change("Change Symbol", { symbol });
    return symbol;
}

void CSymbolTool::EditSelection()
{
    if (IsAddMode())
        AfxMessageBox("In Add Mode, click mouse in score to add a music symbol.  You will then be "
                      "presented with a dialog box in which you can select the type of symbol.");
    else if (const auto symbols = GetSelection().Collect<NE::CSymbol>(); !symbols.empty())
        Change("Set Symbol", symbols);
}

}

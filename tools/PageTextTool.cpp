#include "engine/engrave/marks/EngravePageText.h"
#include "engine/layout/Page.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/PageText.h"
#include "platform/ui/MessageBox.h"
#include "tools/TextTool.h"

#include <algorithm>

// The tool of page texts: titles, headers and footers. They belong to the sheet and not to the music,
// and one text may stand on many pages. While the tool is current the music is grey.

namespace {

enum class ShownOn { AllPages, FirstPage, AllButFirst, LeftPages, RightPages };

struct PageChoice
{
    ShownOn pages;
    const char* edit;
    bool first, left, right;

    bool IsOn(const NE::CPage& page) const
    {
        return page.GetIndex() == 0 ? first : page.IsLeftPage() ? left : right;
    }
    bool IsOf(const NE::CEngravePageText& text) const
    {
        return text.IsOnFirstPage() == first && text.IsOnLeftPages() == left &&
               text.IsOnRightPages() == right;
    }
};

constexpr PageChoice PageChoices[] = {
    { ShownOn::AllPages, "Show Text on All Pages", true, true, true },
    { ShownOn::FirstPage, "Show on First Page Only", true, false, false },
    { ShownOn::AllButFirst, "Show Text on Both L/R Pages", false, true, true },
    { ShownOn::LeftPages, "Show Text on Left Pages Only", false, true, false },
    { ShownOn::RightPages, "Show Text on Right Pages Only", false, false, true },
};

const PageChoice& Choice(ShownOn pages) { return PageChoices[int(pages)]; }

constexpr const char* SongTitle = "<songtitle>";

class CPageTextTool : public CTextTool
{
public:
    CPageTextTool()
        : CTextTool({ .name = "&Page Text",
                      .command = "PageTexts",
                      .palette = Palette::PageTexts,
                      .picks = { &NE::CPageText::Class },
                      .menu = { "FinishText",    "DeleteText",       "-",
                                "TextFont",      "LargerText",       "SmallerText",
                                "BoldText",      "ItalicText",       "-",
                                "OnFirstPage",   "OnAllPages",       "OnAllButFirstPage",
                                "OnLeftPages",   "OnRightPages",     "-",
                                "PageTextLeft",  "PageTextCentred",  "PageTextRight",
                                "AlignTextTops", "AlignTextBottoms", "-",
                                "AddPageNumber", "AddSongTitle",     "AddFileName",
                                "AddPartName" },
                      .menuTitle = "&PageText" },
                    { .object = &NE::CPageText::Class,
                      .fontRole = NE::FontPageText,
                      .fontTitle = "Select Font for Page Text",
                      .severalLines = true })
    {
    }

    bool OnChosen(const std::string& command, char key) override;
    bool AddAtPoint(CBVView& view, CPoint point) override;
    void Activate() override;
    void Deactivate() override;
    void OnSelectionChanged() override;
    bool MovesOnSelectClick() const override { return true; }

    // In add mode, where the next text will stand; in select mode, where the selected ones do.
    void ChangePageSelection(ShownOn pages);
    int GetStateOf(ShownOn pages) const;
    bool IsPageSelectionValidHere(ShownOn pages) const;
    void SetJustification(const char* edit, int justification);
    int GetJustification(int justification) const;
    void InsertFieldCode(const char* code);
    int HasField(const char* code) const;

protected:
    NE::CEngrave* CreateTextObject(CUndoManager* undo, const CNewText& made) override;
    CPoint GetBaseline(const CNewText& made) const override
    {
        return { made.point.x, made.point.y + GetAscent(made.font) / 3 };
    }
    using CTextTool::GetBaseline;
    double GetAnchor(const NE::CNotation* object) const override;
    std::string GetHint() const override;

private:
    std::vector<NE::CPageText*> GetPageTexts() const
    {
        return GetSelection().Collect<NE::CPageText>();
    }
    void SelectOn(NE::CPage& page, const std::vector<NE::CEngravePageText*>& marks);

    ShownOn m_shownOn = ShownOn::AllPages; // of the next one
};

const CToolEntry entry([] { return std::make_unique<CPageTextTool>(); });

// -- Commands ---------------------------------------------------------------------------------

CCommandRow On(ShownOn pages, const char* name, const char* text, const char* keys,
               const char* picture)
{
    return { .name = name,
             .text = text,
             .keys = keys,
             .picture = picture,
             .run = [pages](CPageTextTool& tool) { tool.ChangePageSelection(pages); },
             .enabled =
                 [pages](CPageTextTool& tool) { return tool.IsPageSelectionValidHere(pages); },
             .checked = [pages](CPageTextTool& tool) { return tool.GetStateOf(pages); } };
}

CCommandRow At(int justification, const char* name, const char* text, const char* keys,
               const char* picture, const char* edit)
{
    return { .name = name,
             .text = text,
             .keys = keys,
             .picture = picture,
             .run = [=](CPageTextTool& tool) { tool.SetJustification(edit, justification); },
             .enabled = [](CPageTextTool& tool) { return tool.HasTexts(); },
             .checked = [=](CPageTextTool& tool) { return tool.GetJustification(justification); } };
}

CCommandRow Field(const char* code, const char* name, const char* text, const char* keys,
                  const char* picture)
{
    return { .name = name,
             .text = text,
             .keys = keys,
             .picture = picture,
             .run = [code](CPageTextTool& tool) { tool.InsertFieldCode(code); },
             .checked = [code](CPageTextTool& tool) { return tool.HasField(code); } };
}

// Small sheets; those that show the text are dark.
constexpr const char* Sheets[] = {
    "-4,14.5,10,14.5,15 -12,14.5,18,14.5,15 -20,14.5,26,14.5,15",
    ("-4,14.5,10,14.5,15 -12,7,18,7 -12,22,18,22 -12,7,12,22 -18,7,18,22 -20,7,26,7 -20,22,26,22 "
     "-20,7,20,22 -26,7,26,22"),
    "-4,7,10,7 -4,22,10,22 -4,7,4,22 -10,7,10,22 -12,14.5,18,14.5,15 -20,14.5,26,14.5,15",
    "-5,14.5,16,14.5,17 -18,6,29,6 -18,23,29,23 -18,6,18,23 -29,6,29,23",
    "-5,6,16,6 -5,23,16,23 -5,6,5,23 -16,6,16,23 -18,14.5,29,14.5,17",
};

// clang-format off
const CCommands commands = {
    On(ShownOn::FirstPage,   "OnFirstPage",       "Display on first page only",       "Ctrl+1", Sheets[1]),
    On(ShownOn::AllPages,    "OnAllPages",        "Display on all pages",             "Ctrl+A", Sheets[0]),
    On(ShownOn::AllButFirst, "OnAllButFirstPage", "Display on all pages except first", "Ctrl+2", Sheets[2]),
    On(ShownOn::LeftPages,   "OnLeftPages",       "Display on left pages only",       "Ctrl+L", Sheets[3]),
    On(ShownOn::RightPages,  "OnRightPages",      "Display on right pages only",      "Ctrl+R", Sheets[4]),

    At(NE::CEngravePageText::AtLeft,  "PageTextLeft",    "Left justify",             "Ctrl+Left",
       "@format-justify-left",   "Left-Justify Page Text"),
    At(NE::CEngravePageText::Centred, "PageTextCentred", "Center (&middle) on page", "Ctrl+M",
       "@format-justify-center", "Center Page Text"),
    At(NE::CEngravePageText::AtRight, "PageTextRight",   "Right justify",            "Ctrl+Right",
       "@format-justify-right",  "Right-Justify Page Text"),

    Field("<page>",      "AddPageNumber", "Insert page number", "Ctrl+Shift+P", "'#'"),
    Field(SongTitle,     "AddSongTitle",  "Insert song title",  "Ctrl+Shift+T", "'T'"),
    Field("<filename>",  "AddFileName",   "Insert file path",   "Ctrl+Shift+F", "'file'"),
    Field("<partname>",  "AddPartName",   "Insert part name",   "Ctrl+Shift+I", "'part'"),
};

const CPalette palette(Palette::PageTexts, {
    "AddPageNumber", "AddSongTitle", "AddFileName", "AddPartName", "-",
    "TextFont", "LargerText", "SmallerText", "BoldText", "ItalicText", "-",
    "OnFirstPage", "OnAllPages", "OnAllButFirstPage", "OnLeftPages", "OnRightPages", "-",
    "PageTextLeft", "PageTextCentred", "PageTextRight", "AlignTextTops", "AlignTextBottoms" });
// clang-format on

// -- Adding -----------------------------------------------------------------------------------

// The texts show on sheets only.
bool CPageTextTool::OnChosen(const std::string&, char)
{
    if (CBVView* view = GetView(); view && !view->IsPageView())
        view->SetPageView(true);
    return true;
}

void CPageTextTool::Activate()
{
    if (CBVView* view = GetView())
        view->InvalidateScore();
}

void CPageTextTool::Deactivate()
{
    CTextTool::Deactivate();
    Activate();
}

bool CPageTextTool::AddAtPoint(CBVView& view, CPoint point)
{
    if (!view.IsPageView()) {
        AfxMessageBox("Use the View menu Page View command before adding page text.");
        return false;
    }
    const PageChoice& choice = Choice(m_shownOn);
    const NE::CPage& page = *view.GetCurrentPage();
    if (SelectPresent(view, point))
        return true;
    if (!choice.IsOn(page)) {
        std::string pages;
        const auto add = [&](bool on, const char* name) {
            if (on)
                pages += (pages.empty() ? "" : "and ") + std::string(name);
        };
        add(choice.first, "first ");
        add(choice.left, "left ");
        add(choice.right, "right ");
        AfxMessageBox("The current page number " + std::to_string(page.GetPageNumber()) +
                      " does not match the settings for\n" + pages +
                      "pages.\n\nSelect a one of the first/left/right page selection options.");
        return false;
    }
    TypeNew({ .location = NE::CLocation(page.GetFirstMeasureNumber()), .point = point });
    return true;
}

// It keeps to the corner of the music's frame that is nearest.
NE::CEngrave* CPageTextTool::CreateTextObject(CUndoManager* undo, const CNewText& made)
{
    const CRect frame = GetView()->GetCurrentPage()->frame;
    const CPoint baseline = GetBaseline(made);
    const CPoint at{ baseline.x, baseline.y - GetAscent(made.font) };
    const bool fromLeft = at.x < frame.right / 2, fromTop = at.y < frame.bottom / 2;
    const PageChoice& choice = Choice(m_shownOn);
    auto* text = new NE::CEngravePageText(undo, GetView()->GetSong());
    text->SetPlacement(undo, fromTop, fromLeft, at.x - (fromLeft ? frame.left : frame.right),
                       at.y - (fromTop ? frame.top : frame.bottom));
    text->SetPageSelection(undo, choice.first, choice.left, choice.right);
    return made.PutInto(undo, text);
}

// -- On which pages ---------------------------------------------------------------------------

bool CPageTextTool::IsPageSelectionValidHere(ShownOn pages) const
{
    if (!GetView() || !GetView()->GetCurrentPage())
        return false;
    return IsAddMode() && GetPageTexts().empty() ? Choice(pages).IsOn(*GetView()->GetCurrentPage())
                                                 : !GetPageTexts().empty();
}

int CPageTextTool::GetStateOf(ShownOn pages) const
{
    if (GetPageTexts().empty())
        return IsAddMode() && pages == m_shownOn;
    return CheckStateOf(GetPageTexts(), [&](const NE::CPageText* text) {
        return Choice(pages).IsOf(*text->GetPageText());
    });
}

void CPageTextTool::SelectOn(NE::CPage& page, const std::vector<NE::CEngravePageText*>& marks)
{
    std::vector<NE::CNotation*> shown;
    for (const NE::CEngravePageText* mark : marks)
        if (NE::CPageText* text = page.FindPageText(mark))
            shown.push_back(text);
    Select(shown);
}

// From the first page one sees how the text goes on, or else the nearest page that shows it.
std::vector<int> PagesToTurnTo(const PageChoice& choice, const NE::CPage& now)
{
    constexpr int First = 0, Second = 1, Third = 2;
    if (choice.pages == ShownOn::FirstPage)
        return { First };
    const int page = now.GetIndex();
    if (page == First)
        return { Second, Third };
    if (choice.IsOn(now))
        return { page };
    return page > Third ? std::vector{ page - 1 } : std::vector{ page + 1, page - 1 };
}

void CPageTextTool::ChangePageSelection(ShownOn pages)
{
    if (IsAddMode() && GetPageTexts().empty()) {
        m_shownOn = pages;
        return;
    }
    const PageChoice& choice = Choice(pages);
    std::vector<NE::CEngravePageText*> marks;
    for (const NE::CPageText* text : GetPageTexts())
        marks.push_back(text->GetPageText());
    const bool done = Edit(choice.edit, [&](CUndoManager* undo) {
        for (NE::CEngravePageText* mark : marks)
            mark->SetPageSelection(undo, choice.first, choice.left, choice.right);
    });
    CBVView& view = *GetView();
    if (!done || !view.GetCurrentPage())
        return;
    for (int page : PagesToTurnTo(choice, *view.GetCurrentPage())) {
        if (view.GoToPage(page) && choice.IsOn(*view.GetCurrentPage()))
            break;
    }
    SelectOn(*view.GetCurrentPage(), marks);
    if (!choice.IsOn(*view.GetCurrentPage()))
        ShowStatus("The song has no such page yet.");
}

// -- Where on the page ------------------------------------------------------------------------

int CPageTextTool::GetJustification(int justification) const
{
    return CheckStateOf(GetPageTexts(), [&](const NE::CPageText* text) {
        return text->GetPageText()->GetJustification() == justification;
    });
}

// A second time frees the texts where they stand.
void CPageTextTool::SetJustification(const char* edit, int justification)
{
    if (IsTyping() && !StoreTyped()) {
        ShowStatus("Type the text first.");
        return;
    }
    const bool free = GetJustification(justification) == 1;
    NE::CNotateDC& dc = GetView()->GetScore()->GetMeasuringDC();
    Edit(edit, [&](CUndoManager* undo) {
        for (NE::CPageText* text : GetPageTexts()) {
            if (free)
                text->MoveBy(undo, dc, {});
            else
                text->GetPageText()->SetJustification(undo, justification);
        }
    });
}

double CPageTextTool::GetAnchor(const NE::CNotation* object) const
{
    if (!object)
        return 0;
    switch (static_cast<const NE::CPageText*>(object)->GetPageText()->GetJustification()) {
    case NE::CEngravePageText::Centred: return CEditTextCtl::Middle;
    case NE::CEngravePageText::AtRight: return 1;
    default: return 0;
    }
}

// -- Fields -----------------------------------------------------------------------------------

void CPageTextTool::InsertFieldCode(const char* code)
{
    if (!IsTyping()) {
        AfxMessageBox("Click on the page where you want to add page text, before clicking one of "
                      "the buttons for Title, Page Number, File Name, etc.");
        return;
    }
    GetEditor()->InsertText(code);
    if (code == std::string("<partname>") && GetView()->GetStaffArrangement()->GetName().empty())
        AfxMessageBox("Warning: The current part has no name. Therefore, you will not see anything "
                      "displayed at the text cursor.  After you use the Edit Part Name command in "
                      "the Part menu to add the part name, you will see the part name displayed "
                      "where you added this page text.");
}

// Who wants another title finds a field in its place, and should know where the title is.
std::string CPageTextTool::GetHint() const
{
    return HasField(SongTitle)
               ? "Use Song title and authors in the File menu to update the song title."
               : CTextTool::GetHint();
}

void CPageTextTool::OnSelectionChanged()
{
    if (HasField(SongTitle))
        ShowStatus(GetHint());
}

int CPageTextTool::HasField(const char* code) const
{
    const auto texts = GetPageTexts();
    return std::any_of(texts.begin(), texts.end(), [&](const NE::CPageText* text) {
        return text->GetPageText()->GetText().find(code) != std::string::npos;
    });
}

}

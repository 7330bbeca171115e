#include "tools/TextTool.h"

#include "dialogs/FontForm.h"
#include "engine/engrave/marks/Engrave.h"
#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/VerticalStacking.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "engine/notation/VerticalMeasure.h"
#include "engine/notation/marks/MIText.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/ToolMgr.h"

#include <algorithm>
#include <cmath>

// -- Commands ---------------------------------------------------------------------------------

// Small sizes go by one point, large ones by two and four. All in tenths.
static int NextFontSize(int size, bool larger)
{
    if (larger)
        return size < 120 ? size + 10 : size < 230 ? size / 20 * 20 + 20 : size / 40 * 40 + 40;
    return size < 30    ? size
           : size < 130 ? size - 10
           : size < 250 ? size / 20 * 20 - 20
                        : size / 40 * 40 - 40;
}

template <bool Larger>
static void ChangeSize(CTextTool& tool)
{
    tool.ChangeFonts(
        (Larger ? "Increase Font Size of " : "Decrease Font Size of ") + tool.GetName(),
        [](NE::CFontDescription& font) { font.size = NextFontSize(font.size, Larger); },
        Larger ? 1 : 2);
}

static int GetBoldState(CTextTool& tool)
{
    return tool.GetFontState([](const NE::CFontDescription& font) { return font.IsBold(); });
}

static int GetItalicState(CTextTool& tool)
{
    return tool.GetFontState([](const NE::CFontDescription& font) { return font.italic; });
}

static void ToggleBold(CTextTool& tool)
{
    constexpr int Plain = 400, Bold = 700;
    const int weight = GetBoldState(tool) == 1 ? Plain : Bold;
    tool.ChangeFonts(weight == Bold ? "Set Bold Text" : "Set Text Not Bold",
                     [=](NE::CFontDescription& font) { font.weight = weight; });
}

static void ToggleItalic(CTextTool& tool)
{
    const bool italic = GetItalicState(tool) != 1;
    tool.ChangeFonts(italic ? "Set Italics Text" : "Set Text Not Italics",
                     [=](NE::CFontDescription& font) { font.italic = italic; });
}

static bool HasTexts(CTextTool& tool) { return tool.HasTexts(); }

static const CCommands commands = {
    { .name = "FinishText",
      .text = "&Finish text entry",
      .gesture = "Esc, or Enter",
      .status = "Unselect the lyric or text currently edited",
      .run = &CTextTool::EndTextEntry,
      .enabled = HasTexts },
    { .name = "TextFont",
      .text = "Font...",
      .keys = "Ctrl+F",
      .picture = "@preferences-desktop-font",
      .tip = "Change font type, size, bold and italic setting using dialog (Ctrl + F)",
      .run = &CTextTool::ChangeFontOfSelected,
      .enabled = [](CTextTool& tool) { return tool.HasFontDialog() && tool.HasTexts(); } },
    { .name = "LargerText",
      .text = "Increase font size",
      .keys = "Ctrl+KeypadPlus",
      .letters = "+",
      .gesture = "Ctrl + NumPad+",
      .picture = "@format-font-size-more",
      .tip = "Increase font size ( + )",
      .run = ChangeSize<true>,
      .enabled = HasTexts },
    { .name = "SmallerText",
      .text = "Decrease font size",
      .keys = "Ctrl+KeypadMinus",
      .letters = "-",
      .gesture = "Ctrl + NumPad-",
      .picture = "@format-font-size-less",
      .tip = "Decrease font size ( - )",
      .run = ChangeSize<false>,
      .enabled = HasTexts },
    { .name = "BoldText",
      .text = "Bold text",
      .keys = "Ctrl+B",
      .letters = "b",
      .picture = "@format-text-bold",
      .tip = "Bold (Ctrl + B)",
      .run = ToggleBold,
      .enabled = HasTexts,
      .checked = GetBoldState },
    { .name = "ItalicText",
      .text = "Italic text",
      .keys = "Ctrl+I",
      .letters = "i",
      .picture = "@format-text-italic",
      .tip = "Italic (Ctrl + I)",
      .run = ToggleItalic,
      .enabled = HasTexts,
      .checked = GetItalicState },
    { .name = "AlignTextTops",
      .text = "Align top edges",
      .keys = "Ctrl+Up",
      .picture = "@align-vertical-top",
      .tip = "Align top edge of two or more text objects (Ctrl + Up Arrow)",
      .run = [](CTextTool& tool) { tool.AlignEdges(true); },
      .enabled = &CTextTool::CanAlign },
    { .name = "AlignTextBottoms",
      .text = "Align bottom edges",
      .keys = "Ctrl+Down",
      .picture = "@align-vertical-bottom",
      .tip = "Align bottom edges of two or more text objects (Ctrl + Down Arrow)",
      .run = [](CTextTool& tool) { tool.AlignEdges(false); },
      .enabled = &CTextTool::CanAlign },
};

// -- Texts and their lines --------------------------------------------------------------------

// Songs keep CR LF, and have taken all sorts of breaks from elsewhere.
static std::string WithPlainBreaks(const std::string& text)
{
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\r' && text[i] != '\n') {
            plain += text[i];
            continue;
        }
        const char other = text[i] == '\r' ? '\n' : '\r';
        i += i + 1 < text.size() && text[i + 1] == other;
        plain += '\n';
    }
    return plain;
}

// Of blanks alone nobody would see anything.
static std::string ForSong(std::string text)
{
    if (text.find_first_not_of(" \t\n") == text.npos)
        return {};
    text.erase(text.find_last_not_of('\n') + 1);
    std::string kept;
    for (char c : text)
        kept += c == '\n' ? "\r\n" : std::string(1, c);
    return kept;
}

CBVView* CTextTool::GetView() const { return m_editor ? &m_editor->GetView() : CTool::GetView(); }

// -- Clicks -----------------------------------------------------------------------------------

// From then on the user selects.
bool CTextTool::SelectPresent(CBVView& view, CPoint point)
{
    constexpr CSize Near{ 2, 2 };
    NE::CNotation* there = FindNotationAtAbsPoint(
        *view.GetCurrentPage(), view.GetScore()->GetMeasuringDC(), point, Near, m_kind.object);
    if (!there)
        return false;
    GetFrame().GetMouseModeMgr().SetMode(CMouseModeMgr::Select);
    Select({ there });
    return true;
}

bool CTextTool::Add(const CPlace& place)
{
    if (SelectPresent(place.view, place.point))
        return true;
    place.view.DeselectAll();
    if (NE::CNotation* text = FindTextObjectAt(place))
        Type(*text);
    else
        TypeNew({ .track = &place.track, .location = place.location, .point = place.point });
    return true;
}

int CTextTool::GetLineAt(const NE::CNotation& object, QPoint inWindow) const
{
    const std::string text = WithPlainBreaks(NE::CMIText(object).GetText());
    const int breaks = static_cast<int>(std::count(text.begin(), text.end(), '\n'));
    const QRect rect = GetView()->GetRectInWindow(object);
    const int line = (inWindow.y() - rect.top()) * (breaks + 1) / std::max(1, rect.height());
    return std::clamp(line, 0, breaks);
}

// What was clicked is typed on: of a lyric, that verse.
bool CTextTool::OnClickSelected(NE::CNotation& object, QPoint inWindow)
{
    if (!object.IsKindOf(*m_kind.object))
        return false;
    Type(object, GetLineAt(object, inWindow));
    return true;
}

// -- Typing -----------------------------------------------------------------------------------

void CTextTool::Type(NE::CNotation& object, int line)
{
    const NE::CNotationPtr kept(object);
    FinishTyping(); // which may engrave it anew
    NE::CNotation* now = kept.GetNotation();
    if (now)
        now = GetView()->BringIntoView(*now);
    if (!now)
        return;
    m_typed = kept;
    Select({ now });
    Open(WithPlainBreaks(NE::CMIText(*now).GetText()), line);
}

void CTextTool::TypeNew(const CNewText& made, int line)
{
    FinishTyping();
    if (m_kind.hidden && GetView()->GetStaffArrangement()->GetHiddenTypes().*m_kind.hidden) {
        ShowRefusal("Such texts are hidden in this part. The eye in the palette shows them.");
        return;
    }
    m_typed = {};
    m_new = made;
    GetView()->ShowMeasures(made.location.measure, made.location.measure);
    GetView()->SetCurrentMeasure(made.location.measure);
    NE::CSongFontManager& fonts = GetView()->GetSong()->GetFonts();
    const NE::CStaffArrangement& part = *GetView()->GetStaffArrangement();
    if (!m_new.hasOwnFont)
        m_new.font = fonts.ResolveFont(part, fonts.GetRoleFontIndex(part, m_kind.fontRole));
    Open({}, line);
}

void CTextTool::Open(const std::string& text, int line)
{
    m_editor = new CEditTextCtl(
        *GetView(),
        { .text = text,
          .line = line,
          .severalLines = m_kind.severalLines,
          .frame = m_kind.frame,
          .look = [this] { return GetLook(); },
          .key = [this](const CKeyMessage& message) { return OnKeyWhileTyping(message); },
          .finish = [this] { FinishTyping(); } });
    if (m_typed.IsEmpty())
        GetView()->DeselectAll();
    GetView()->BringIntoView(m_editor->geometry());
    GetFrame().RefreshToolForSelection();
    ShowStatus(GetHint());
}

std::string CTextTool::GetHint() const
{
    return m_kind.severalLines ? "Enter finishes the text, Ctrl + Enter begins a new line."
                               : "Enter finishes the text.";
}

bool CTextTool::OnKeyWhileTyping(const CKeyMessage& message)
{
    if (message.key != VK_RETURN || !message.shift)
        return OnTypedKey(message);
    EditSelection();
    return true;
}

// The text on the page is hidden while the same is typed over it.
std::optional<CEditTextCtl::Look> CTextTool::GetLook()
{
    CBVView& view = *GetView();
    NE::CNotateDC& dc = view.GetScore()->GetMeasuringDC();
    if (m_typed.IsEmpty()) {
        if (m_editor)
            m_new.text = m_editor->GetText();
        return CEditTextCtl::Look{ GetBaseline(m_new), dc.GetTextFont(GetFontIndex(m_new.font)),
                                   GetAnchor() };
    }
    NE::CNotation* object = m_typed.GetNotation();
    if (!object || !object->GetPage() || object->GetPage() != view.GetCurrentPage())
        return {};
    if (!(object->GetStateFlags() & NE::CNotation::HiddenByView)) {
        object->ModifyStateFlags(NE::CNotation::HiddenByView, true);
        view.InvalidateScore();
    }
    return CEditTextCtl::Look{ GetBaseline(*object),
                               dc.GetTextFont(NE::CMIText(*object).GetFont().index),
                               GetAnchor(object) };
}

CPoint CTextTool::GetBaseline(const NE::CNotation& object) const
{
    NE::CNotateDC& dc = GetView()->GetScore()->GetMeasuringDC();
    const CFont font = dc.GetTextFont(NE::CMIText(object).GetFont().index);
    const CRect rect = object.GetAbsoluteRect(dc);
    return { m_kind.isCentred ? object.GetAbsolutePosition().x
                              : rect.left + int(rect.Width() * GetAnchor(&object)),
             rect.top + int(std::ceil(font.Ascent())) };
}

static bool HasCells(const NE::CStaff& staff, int layer)
{
    for (int i = staff.GetFirstMeasureNumber(); i <= staff.GetLastMeasureNumber(); ++i)
        if (const NE::CMeasure* measure = staff.FindMeasure(i);
            measure && !measure->GetCells(layer).empty())
            return true;
    return false;
}

int CTextTool::GetFontIndex(const NE::CFontDescription& font) const
{
    const CBVView& view = *GetView();
    return view.GetSong()->GetFonts().GetGlobalFontIndexOf(*view.GetStaffArrangement(), font);
}

int CTextTool::GetAscent(const NE::CFontDescription& font) const
{
    const NE::CNotateDC& dc = GetView()->GetScore()->GetMeasuringDC();
    return int(std::ceil(dc.GetTextFont(GetFontIndex(font)).Ascent()));
}

CPoint CTextTool::GetPlaceInLayer(const NE::CLocation& location, const NE::CTrack* track, int layer,
                                  const CRect& text) const
{
    NE::CScore& score = *GetView()->GetScore();
    const NE::CSystem* system = score.FindSystemOfMeasure(location.measure);
    if (!system)
        return {};
    const NE::CStaff* staff = nullptr;
    for (const auto& candidate : system->GetStaves())
        if (!staff && candidate->IsShown() && !candidate->IsConductor() &&
            (!track || candidate->GetTrack() == track))
            staff = candidate.get();
    if (!staff)
        return {};
    const int x = score.GetVerticalMeasure(location.measure)->PositionToX(location.slice);
    const bool isLineThere = HasCells(*staff, layer);
    int y = isLineThere ? staff->layerOffset[std::size_t(layer)] : staff->bottomExtent;
    if (layer < NE::CCell::StaffBody) {
        const int inSystem = x - system->GetAbsolutePosition().x;
        const int alone =
            -FindRiseOverSystem(*system, score.GetMeasuringDC(), text + CPoint{ inSystem, 0 });
        // What stands further out than the layer does not matter to its line.
        y = !isLineThere ? alone : layer == NE::CCell::RehearsalMarks ? std::min(y, alone) : y;
    }
    return { x, staff->GetAbsolutePosition().y + y };
}

void CTextTool::FinishTyping()
{
    if (!m_editor)
        return;
    CBVView& view = *GetView();
    RestoreStatusPrompt(); // in place of the hint
    StoreTyped();
    std::exchange(m_editor, nullptr)->EndEditing();
    if (NE::CNotation* object = m_typed.GetNotation())
        object->ModifyStateFlags(NE::CNotation::HiddenByView, false);
    m_typed = {};
    if (!StaysSelected())
        view.DeselectAll();
    view.InvalidateScore();
    if (&view == GetView()) // else the user has gone to another song
        view.setFocus();
    GetFrame().RefreshToolForSelection();
}

NE::CNotation* CTextTool::StoreTyped()
{
    if (!m_editor)
        return nullptr;
    const std::string text = ForSong(m_editor->GetText());
    if (m_typed.IsEmpty())
        StoreNew(text);
    else if (NE::CNotation* object = m_typed.GetNotation())
        StoreChange(*object, text);
    return m_typed.GetNotation();
}

void CTextTool::StoreNew(const std::string& text)
{
    if (text.empty())
        return;
    m_new.text = text;
    if (const NE::CNotation* object = AddToSong(m_new))
        m_typed = NE::CNotationPtr(*object);
}

NE::CNotation* CTextTool::AddToSong(const CNewText& made)
{
    NE::CEngrave* mark = nullptr;
    const bool done =
        Edit("Add " + GetName(), [&](CUndoManager* undo) { mark = CreateTextObject(undo, made); });
    NE::CNotation* object = done ? FindNotationOf(*mark, *GetView()->GetScore()) : nullptr;
    if (object)
        Select({ object });
    return object;
}

void CTextTool::StoreChange(NE::CNotation& object, const std::string& text)
{
    const bool changed = text != ForSong(WithPlainBreaks(NE::CMIText(object).GetText()));
    if (!changed || (text.empty() && IsAddMode() && !StaysSelected()))
        return;
    Edit("Edit " + object.GetTypeName(), [&](CUndoManager* undo) {
        if (text.empty())
            object.DeleteModelObject();
        else
            NE::CMIText(object).SetText(undo, text);
    });
}

void CTextTool::EditInDialog(const std::string& name, const Ask& ask)
{
    const bool isNew = IsTyping() && m_typed.IsEmpty();
    if (!isNew && GetTexts().empty())
        return CTool::EditSelection();
    const std::string text = IsTyping()
                                 ? m_editor->GetText()
                                 : WithPlainBreaks(NE::CMIText(*GetTexts().front()).GetText());
    const std::optional<std::string> answer =
        ask(text, isNew ? m_new.font : NE::CMIText(*GetTexts().front()).GetFontDescription());
    if (!answer || answer->empty())
        return;
    if (m_editor) {
        m_editor->SetText(*answer);
        FinishTyping();
    } else if (*answer != text) {
        Edit(name, [&](CUndoManager* undo) {
            NE::CMIText(*GetTexts().front()).SetText(undo, ForSong(*answer));
        });
    }
}

// A new text is not in the song yet, and left empty it never gets there.
void CTextTool::DeleteSelection()
{
    if (!IsTyping() || !m_typed.IsEmpty())
        return CTool::DeleteSelection();
    m_editor->SetText({});
    FinishTyping();
}

void CTextTool::EndTextEntry()
{
    if (IsTyping())
        FinishTyping();
    else
        GetView()->DeselectAll();
}

// -- Keys while nothing is typed --------------------------------------------------------------

bool CTextTool::OnKeyDown(const CKeyMessage& message)
{
    if (!GetView() || GetSelection().IsEmpty() || !NotWhilePlaying())
        return false;
    if (message.key == VK_RETURN && !message.control && !message.shift) {
        EndTextEntry();
        return true;
    }
    return NudgeSelected(message);
}

bool CTextTool::NudgeSelected(const CKeyMessage& message)
{
    const std::vector<NE::CNotation*> texts = GetTexts();
    if (message.control || texts.empty() || !texts.front()->IsMovable())
        return false;
    CSize way;
    switch (message.key) {
    case VK_LEFT: way.cx = -1; break;
    case VK_RIGHT: way.cx = 1; break;
    case VK_UP: way.cy = -1; break;
    case VK_DOWN: way.cy = 1; break;
    default: return false;
    }
    constexpr int Long = 10000;
    CBVView& view = *GetView();
    const double pixels = (view.ToWindow({ Long, 0 }) - view.ToWindow({ 0, 0 })).x() *
                          view.devicePixelRatioF() / Long;
    const int pixel = std::max(1, int(std::lround(1 / pixels)));
    std::uintptr_t selected = 0;
    for (const NE::CNotation* text : texts)
        selected += reinterpret_cast<std::uintptr_t>(text->GetEngrave());
    Edit(
        "Move " + texts.front()->GetTypeName(),
        [&](CUndoManager* undo) {
            for (NE::CNotation* text : texts)
                text->MoveBy(undo, view.GetScore()->GetMeasuringDC(),
                             { way.cx * pixel, way.cy * pixel }, 0);
        },
        selected);
    return true;
}

// -- Fonts ------------------------------------------------------------------------------------

std::vector<NE::CNotation*> CTextTool::GetTexts() const
{
    std::vector<NE::CNotation*> texts;
    if (GetView())
        texts = GetSelection().Collect<NE::CNotation>();
    std::erase_if(texts, [&](const NE::CNotation* text) {
        return !text->IsKindOf(*m_kind.object) || !NE::CMIText::HasText(*text);
    });
    return texts;
}

void CTextTool::ChangeFonts(const std::string& name, const FontChange& change, unsigned step)
{
    if (IsTyping() && m_typed.IsEmpty()) {
        change(m_new.font);
        m_new.hasOwnFont = true;
        m_editor->FitToText();
        return;
    }
    const std::vector<NE::CNotation*> texts = GetTexts();
    if (texts.empty())
        return;
    // Steps of the same kind on the same text are undone together.
    const auto subject =
        step ? reinterpret_cast<std::uintptr_t>(texts.front()->GetEngrave()) + step : 0;
    Edit(
        name,
        [&](CUndoManager* undo) {
            for (NE::CNotation* object : texts) {
                NE::CMIText text(*object);
                NE::CFontDescription font = text.GetFontDescription();
                change(font);
                text.SetFont(undo, font);
            }
        },
        subject);
    if (m_editor)
        m_editor->FitToText();
}

int CTextTool::GetFontState(const std::function<bool(const NE::CFontDescription&)>& isSo) const
{
    if (IsTyping() && m_typed.IsEmpty())
        return isSo(m_new.font);
    return CheckStateOf(GetTexts(), [&](const NE::CNotation* object) {
        return isSo(NE::CMIText(*object).GetFontDescription());
    });
}

void CTextTool::ChangeFontOfSelected()
{
    CBVView& view = *GetView();
    NE::CSongFontManager& fonts = view.GetSong()->GetFonts();
    const NE::CStaffArrangement& part = *view.GetStaffArrangement();
    const NE::CFontDescription usual =
        fonts.ResolveFont(part, fonts.GetRoleFontIndex(part, m_kind.fontRole));
    // Where they differ, the dialog begins with the usual one.
    NE::CFontDescription font = usual;
    const std::vector<NE::CNotation*> texts = GetTexts();
    if (IsTyping() && m_typed.IsEmpty())
        font = m_new.font;
    else if (!texts.empty() &&
             GetFontState([first = NE::CMIText(*texts.front()).GetFontDescription()](
                              const NE::CFontDescription& other) { return other == first; }) == 1)
        font = NE::CMIText(*texts.front()).GetFontDescription();
    const std::optional<FontChoice> chosen = AskForObjectFont(m_kind.fontTitle, font, usual);
    if (!chosen)
        return;
    if (!chosen->isUsual || (IsTyping() && m_typed.IsEmpty())) {
        ChangeFonts("Change Text Font", [&](NE::CFontDescription& changed) {
            changed = chosen->isUsual ? usual : chosen->font;
        });
        m_new.hasOwnFont = !chosen->isUsual;
        return;
    }
    Edit("Change Text Font", [&](CUndoManager* undo) {
        for (NE::CNotation* text : GetTexts())
            NE::CMIText(*text).SetFontOfRole(undo);
    });
}

// -- Edges ------------------------------------------------------------------------------------

// Those beside the same staff as the first. Page texts have none.
std::vector<NE::CNotation*> CTextTool::GetTextsToAlign() const
{
    std::vector<NE::CNotation*> texts = GetTexts();
    const NE::CStaff* staff = texts.empty() ? nullptr : texts.front()->GetStaff();
    std::erase_if(texts, [&](const NE::CNotation* text) { return text->GetStaff() != staff; });
    return texts;
}

bool CTextTool::CanAlign() const
{
    const std::vector<NE::CNotation*> texts = GetTextsToAlign();
    return texts.size() > 1 && texts.front()->IsMovable();
}

void CTextTool::AlignEdges(bool top)
{
    NE::CNotateDC& dc = GetView()->GetScore()->GetMeasuringDC();
    const auto edge = [&](const NE::CNotation* text) {
        const CRect rect = text->GetAbsoluteRect(dc);
        return top ? rect.top : rect.bottom;
    };
    Edit(std::string(top ? "Align Top Edge of " : "Align Bottom Edge of ") + GetName(),
         [&](CUndoManager* undo) {
             const std::vector<NE::CNotation*> texts = GetTextsToAlign();
             for (NE::CNotation* text : texts)
                 if (const int distance = edge(texts.front()) - edge(text))
                     text->MoveBy(undo, dc, { 0, distance }, 0);
         });
}

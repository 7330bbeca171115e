#include "engine/notation/marks/PageText.h"

#include "engine/engrave/marks/EngravePageText.h"
#include "engine/layout/Page.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/GlobalFontArray.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/NotationDrag.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/MIText.h"

#include <algorithm>
#include <string_view>

namespace NE {

TRANSIENT_CLASS(CPageText, CNotationLinkedToEngrave)

CPageText::CPageText(CPage& page, CEngravePageText& engrave) : m_page(page)
{
    LinkToEngrave(&engrave);
    page.GetPageTexts().Add(this);
}

CPageText::~CPageText() { m_page.GetPageTexts().Remove(this); }

CEngravePageText* CPageText::GetPageText() const
{
    return static_cast<CEngravePageText*>(GetEngrave());
}

int CPageText::GetFontRole() const { return FontPageText; }
CNotation* CPageText::GetParent() const { return &m_page; }

// ---- The text -----------------------------------------------------------------------------------
namespace {

struct Field
{
    std::string_view name;
    std::string (*text)(const CPage& page, const CSong& song);
};
constexpr Field Fields[] = {
    { "<page>",
      [](const CPage& page, const CSong&) { return std::to_string(page.GetPageNumber()); } },
    { "<songtitle>", [](const CPage&, const CSong& song) { return song.GetDisplayTitle(); } },
    { "<filename>", [](const CPage&, const CSong& song) { return song.GetPathName(); } },
    { "<partname>",
      [](const CPage&, const CSong& song) {
          return song.GetCurrentStaffArrangement()->GetName();
      } },
    { "<tempo>",
      [](const CPage&, const CSong& song) {
          const CConductor& conductor = *song.GetConductor();
          return conductor.GetMeter(0).FormatTempoMarking(conductor.GetTempoAt(0).tempo);
      } },
    { "<key>",
      [](const CPage&, const CSong& song) {
          const CConductor& conductor = *song.GetConductor();
          return FormatKeySignatureName(conductor.GetMeasureStart(0).GetConcertKey(), true);
      } },
};

struct Line
{
    std::string_view text;
    CRect rect; // from its baseline
};

// A break may be of one character or two.
std::vector<std::string_view> SplitLines(std::string_view text)
{
    std::vector<std::string_view> lines;
    for (;;) {
        const std::size_t end = text.find_first_of("\r\n");
        lines.push_back(text.substr(0, end));
        if (end == text.npos)
            return lines;
        const bool two = end + 1 < text.size() && text[end] != text[end + 1] &&
                         (text[end + 1] == '\r' || text[end + 1] == '\n');
        text.remove_prefix(end + (two ? 2 : 1));
    }
}

std::vector<Line> MeasureLines(CNotateDC& dc, const std::string& text, CMIText::Font font)
{
    std::vector<Line> lines;
    for (std::string_view line : SplitLines(text))
        lines.push_back({ line, dc.GetMixedTextRect(line, font.index, font.size) });
    return lines;
}

int GetWidth(const std::vector<Line>& lines)
{
    int width = 0;
    for (const Line& line : lines)
        width = std::max(width, line.rect.Width());
    return width;
}
}

// The name of a file can be longer than a line: it is set smaller, down to the width of the music.
CMIText::Font CPageText::GetFittingFont(CNotateDC& dc, const std::string& text) const
{
    const CMIText::Font font = CMIText(*this).GetFont();
    const int width = GetWidth(MeasureLines(dc, text, font)), room = m_page.frame.Width();
    if (width <= room || room <= 0)
        return font;
    CFontDescription smaller = CMIText(*this).GetFontDescription();
    smaller.size = std::max(smaller.size * room / width, 1);
    return { CGlobalFontArray::FindOrAdd(smaller), smaller.size };
}

std::string CPageText::GetDisplayText() const
{
    const std::string raw = GetEngrave() ? GetPageText()->GetText() : std::string();
    std::string shown;
    for (std::string_view rest = raw; !rest.empty();) {
        const auto field = std::find_if(std::begin(Fields), std::end(Fields), [&](const Field& f) {
            return rest.substr(0, f.name.size()) == f.name;
        });
        if (field != std::end(Fields)) {
            shown += field->text(m_page, *GetSong());
            rest.remove_prefix(field->name.size());
            continue;
        }
        if (rest.front() != '<')
            shown += rest.front();
        rest.remove_prefix(1);
    }
    return shown;
}

// ---- On the page --------------------------------------------------------------------------------

// Printers leave the very edge of the paper blank.
static int KeepOnSheet(int start, int size, int sheet)
{
    constexpr int Edge = 128;
    return std::max(Edge, std::min(start, sheet - Edge - size));
}

CRect CPageText::GetRect(CNotateDC& dc, bool) const
{
    const CEngravePageText* engrave = GetPageText();
    if (!engrave || !GetStaffArrangement())
        return {};
    const std::string text = GetDisplayText();
    const std::vector<Line> lines = MeasureLines(dc, text, GetFittingFont(dc, text));
    CSize size{ GetWidth(lines), 0 };
    for (const Line& line : lines)
        size.cy += line.rect.Height();
    const int width = m_page.frame.Width(), height = m_page.frame.Height();
    int x = engrave->GetXOffset();
    switch (engrave->GetJustification()) {
    case CEngravePageText::AtLeft: x = 0; break;
    case CEngravePageText::AtRight: x = width - size.cx; break;
    case CEngravePageText::Centred: x = (width - size.cx) / 2; break;
    default: x += engrave->IsFromLeft() ? 0 : width;
    }
    int y = engrave->GetYOffset() + (engrave->IsFromTop() ? 0 : height);
    // The offsets count from the music's frame, which stands elsewhere on other pages.
    x = KeepOnSheet(x + m_page.frame.left, size.cx, GetScore()->extentX) - m_page.frame.left;
    y = KeepOnSheet(y + m_page.frame.top, size.cy, GetScore()->extentY) - m_page.frame.top;
    return { x, y, x + size.cx, y + size.cy };
}

void CPageText::Draw(CNotateDC& dc)
{
    const CRect rect = GetRect(dc);
    if (rect.IsEmpty())
        return;
    const bool centred = GetPageText()->GetJustification() == CEngravePageText::Centred;
    const std::string text = GetDisplayText();
    const CMIText::Font font = GetFittingFont(dc, text);
    int top = rect.top;
    for (const Line& line : MeasureLines(dc, text, font)) {
        const int x = rect.left + (centred ? (rect.Width() - line.rect.Width()) / 2 : 0);
        dc.DrawMixedText(line.text, x, top - line.rect.top, font.index, font.size,
                         CNotateDC::TextSymbolZoom, GetStateFlags());
        top += line.rect.Height();
    }
}

// ---- Edits --------------------------------------------------------------------------------------

void CPageText::MoveBy(CUndoManager* undo, CNotateDC& dc, CSize distance, int)
{
    CEngravePageText& engrave = *GetPageText();
    const CRect rect = GetRect(dc);
    const int height = m_page.frame.Height();
    bool fromTop = engrave.IsFromTop(), fromLeft = engrave.IsFromLeft();
    if (engrave.GetJustification() != CEngravePageText::AtOffset) {
        fromLeft = true;
        engrave.SetJustification(undo, CEngravePageText::AtOffset);
    }
    const int x = rect.left + distance.cx - (fromLeft ? 0 : m_page.frame.Width());
    int y = rect.top + distance.cy - (fromTop ? 0 : height);
    if (fromTop && y > height / 2) {
        fromTop = false;
        y -= height;
    } else if (!fromTop && y < -height / 2) {
        fromTop = true;
        y += height;
    }
    engrave.SetPlacement(undo, fromTop, fromLeft, x, y);
}

void CPageText::SetPageSelection(CUndoManager* undo, bool first, bool left, bool right)
{
    GetPageText()->SetPageSelection(undo, first, left, right);
}

void CPageText::DeleteModelObject()
{
    GetScore()->GetSelection().Remove(*this);
    CEngravePageText* engrave = GetPageText();
    CUndoManager* undo = GetUndoManager();
    std::vector<CPageText*> shown; // on every page, also this one
    for (const auto& page : GetScore()->GetPages())
        if (CPageText* text = page->FindPageText(engrave))
            shown.push_back(text);
    for (CPageText* text : shown)
        delete text;
    if (engrave)
        engrave->Delete(undo);
}

bool CPageText::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.value = m_page.GetIndex();
    key.engrave = GetEngrave();
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        const CPage* page = score.GetPage(k.value);
        return page ? page->FindPageText(static_cast<const CEngravePageText*>(k.engrave)) : nullptr;
    };
    return GetEngrave() != nullptr;
}

void BuildPageTexts(CPage& page)
{
    page.GetPageTexts().DeleteAll();
    if (!page.GetScore()->pageView)
        return;
    for (CEngravePageText* text : page.GetSong()->GetPageTexts())
        if (page.ShowsPageText(*text))
            new CPageText(page, *text);
}
}

// Texts and marks made of letters: part of CNotateDC.

#include "engine/layout/drawing/NotateDC.h"

#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/layout/drawing/PixelScope.h"
#include "engine/model/parts/FontDescription.h"
#include "engine/model/values/Error.h"

#include <cmath>
#include <numbers>

namespace NE {

namespace {

int Nearest(double x) { return static_cast<int>(std::floor(x + 0.5)); }

// Draws text in logical units for the length of a scope.
class CTextScope
{
public:
    CTextScope(CNotateDC& dc, const CFont& font, COLORREF color) : m_guard(dc)
    {
        dc.SetDrawMode(CNotateDC::Logical);
        dc.DC->SelectObject(font);
        dc.DC->SetTextColor(color);
        dc.DC->SetBkMode(TRANSPARENT);
        dc.DC->SetTextAlign(TA_BASELINE);
    }

private:
    CDrawModeGuard m_guard;
};

// ---- Mixed text ---------------------------------------------------------------------------------

// How far over the baseline of a text a symbol has its own baseline.
int SymbolRise(int code)
{
    static constexpr struct
    {
        std::uint8_t first, last, rise;
    } rises[] = {
        { 37, 38, 96 },   // segno, coda
        { 76, 85, 20 },   // accidentals
        { 96, 97, 32 },   // clefs
        { 98, 98, 96 },   //
        { 99, 99, 64 },   //
        { 100, 101, 32 }, //
        { 107, 108, 96 }, // signs of chord names
        { 110, 111, 96 }, //
        { 116, 117, 48 }, // common and cut time
        { 206, 206, 32 }, // small clefs
        { 207, 207, 64 }, //
        { 208, 210, 32 }, //
        { 211, 216, 96 }, // notes of tempo marks
    };
    for (auto& r : rises)
        if (code >= r.first && code <= r.last)
            return r.rise;
    return 0;
}

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Either text or a symbol's code.
struct MixedPart
{
    std::string_view text;
    int symbol = 0;
};

// A backslash that no code follows is text, as a path or a typing error may have it. A code that is
// not finished yet ends the text: it is just being typed.
std::vector<MixedPart> PartsOf(std::string_view text)
{
    std::vector<MixedPart> parts;
    std::size_t start = 0;
    auto endText = [&](std::size_t end) {
        if (end > start)
            parts.push_back({ text.substr(start, end - start) });
    };
    for (std::size_t i = 0; i < text.size(); i++) {
        if (text[i] != '\\')
            continue;
        std::size_t digits = 0;
        int code = 0;
        while (digits < 3 && i + 1 + digits < text.size() && IsDigit(text[i + 1 + digits]))
            code = code * 10 + (text[i + 1 + digits++] - '0');
        if (digits == 3 && code <= 255) {
            endText(i);
            parts.push_back({ {}, code });
            i += 3;
            start = i + 1;
        } else if (digits < 3 && i + 1 + digits == text.size()) {
            endText(i);
            return parts;
        }
    }
    endText(text.size());
    return parts;
}

constexpr int SymbolGap = 10; // between a symbol and the text beside it

// Calls use(part, x, width) for every part of a line and gives the width of all.
template <class Use>
int LayOutMixedText(std::string_view text, const CFont& font, const CFont& symbols, Use use)
{
    double x = 0;
    bool afterText = false;
    for (const MixedPart& part : PartsOf(text)) {
        if (!part.symbol && !part.text.empty()) {
            const double width = font.TextWidth(part.text);
            use(part, x, width);
            x += width;
            afterText = true;
        } else {
            x += afterText ? SymbolGap : 0;
            const double width = symbols.Glyph(static_cast<char32_t>(part.symbol)).advance;
            use(part, x, width);
            x += width + SymbolGap;
            afterText = false;
        }
    }
    return Nearest(x);
}

// A line ends at CR or LF; with their partner they are one end.
std::vector<std::string_view> LinesOf(std::string_view text)
{
    std::vector<std::string_view> lines;
    while (true) {
        const std::size_t end = text.find_first_of("\r\n");
        lines.push_back(text.substr(0, end));
        if (end == std::string_view::npos)
            return lines;
        const bool pair = end + 1 < text.size() && text[end + 1] != text[end] &&
                          (text[end + 1] == '\r' || text[end + 1] == '\n');
        text.remove_prefix(end + (pair ? 2 : 1));
    }
}

}

CFont CNotateDC::GetSymbolFont(int musicSize, int symbolZoom) const
{
    LOGFONT description;
    description.face = "Tessivo";
    description.height = -MusicFont.EmSize() / StaffSpacePx * StaffSpace * musicSize /
                         MusicFontSize * symbolZoom / 64;
    return CFont(description);
}

void CNotateDC::DrawMixedText(std::string_view text, int x, int baseline, int globalFontIndex,
                              int musicSize, int symbolZoom, int state)
{
    if (IsHidden(state))
        return;
    const CFont font = GetTextFont(globalFontIndex), symbols = GetSymbolFont(musicSize, symbolZoom);
    CTextScope scope(*this, font, GetStateColor(state));
    LayOutMixedText(text, font, symbols, [&](const MixedPart& part, double at, double) {
        const int left = x + Nearest(at);
        if (part.symbol) {
            DC->SelectObject(symbols);
            DC->DrawGlyph(left, baseline - SymbolRise(part.symbol) * musicSize / MusicFontSize,
                          static_cast<char32_t>(part.symbol));
        } else {
            DC->SelectObject(font);
            DC->TextOut(left, baseline, part.text);
        }
    });
}

CRect CNotateDC::GetMixedTextRect(std::string_view text, int globalFontIndex, int musicSize,
                                  int symbolZoom) const
{
    const CFont font = GetTextFont(globalFontIndex), symbols = GetSymbolFont(musicSize, symbolZoom);
    if (text.empty())
        text = "|"; // an empty line has a height, and room for a caret
    CRect rect;
    rect.right = LayOutMixedText(text, font, symbols, [&](const MixedPart& part, double, double) {
        double top = -font.Ascent(), bottom = font.Descent();
        if (part.symbol) {
            const GlyphShape ink = symbols.Glyph(static_cast<char32_t>(part.symbol));
            const int rise = SymbolRise(part.symbol) * musicSize / MusicFontSize;
            top = ink.top - rise;
            bottom = ink.bottom - rise;
        }
        rect.top = std::min(rect.top, static_cast<int>(std::floor(top)));
        rect.bottom = std::max(rect.bottom, static_cast<int>(std::ceil(bottom)));
    });
    return rect;
}

CRect CNotateDC::GetMultiLineTextRect(int x, int y, std::string_view text, int globalFontIndex,
                                      int musicSize) const
{
    CRect all;
    bool first = true;
    for (std::string_view line : LinesOf(text)) {
        const CRect rect = GetMixedTextRect(line, globalFontIndex, musicSize);
        if (first)
            all = rect;
        else
            all.bottom += rect.Height();
        all.right = std::max(all.right, rect.right);
        first = false;
    }
    return all + CPoint{ x, y };
}

void CNotateDC::DrawMultiLineText(int left, int top, std::string_view text, int globalFontIndex,
                                  int musicSize, int state)
{
    for (std::string_view line : LinesOf(text)) {
        const CRect rect = GetMixedTextRect(line, globalFontIndex, musicSize);
        DrawMixedText(line, left, top - rect.top, globalFontIndex, musicSize, TextSymbolZoom,
                      state);
        top += rect.Height();
    }
}

// ---- Dynamic marks ------------------------------------------------------------------------------

namespace {

constexpr const char* dynamicMarks[] = {
    "",     "pppp", "ppp", "pp",  "p",  "mp", "mf",    "f",         "ff",  "fff",
    "ffff", "sp",   "sf",  "sfz", "fz", "fp", "cresc", "crescendo", "dim", "diminuendo",
};
static_assert(std::size(dynamicMarks) == CEngraveDynamicMark::TypeCount);
constexpr int FirstDynamicWord = 16;

}

std::string CNotateDC::GetDynamicMarkText(int type)
{
    ENGINE_ASSERT(type > 0 && type < static_cast<int>(std::size(dynamicMarks)), "notatedc");
    return dynamicMarks[type];
}

// Of the ink: an f reaches out far on both sides.
CRect CNotateDC::GetMusicStringRect(std::string_view text) const
{
    ENGINE_ASSERT(!text.empty(), "notatedc");
    CRect all;
    for (std::size_t i = 0; i < text.size(); i++)
        all = all.Union(GetGlyphRect(GetMusicTextExtent(text.substr(0, i)).cx, 0,
                                     static_cast<unsigned char>(text[i])));
    return all;
}

namespace {

// Over or under the anchor. All have one baseline, letters and words: f is the highest of them, and
// it reaches as far down as p.
int GetDynamicsBaseline(const CNotateDC& dc, bool above, int space)
{
    const CRect letters = dc.GetMusicStringRect("fp");
    return above ? -space - letters.bottom : space - letters.top;
}
}

int CNotateDC::GetDynamicsMiddle(bool above) const
{
    return GetDynamicsBaseline(*this, above, StaffSpace) + GetMusicStringRect("m").Center().y;
}

void CNotateDC::DrawDynamicMark(int type, int globalFontIndex, bool above, bool extraSpace,
                                CPoint anchor, int state)
{
    const std::string text = GetDynamicMarkText(type);
    const int baseline = anchor.y + GetDynamicsBaseline(*this, above, extraSpace ? StaffSpace : 0);
    if (type < FirstDynamicWord) {
        const int x = anchor.x - GetMusicStringRect(text).Center().x;
        DrawMusicText(ToPixelsX(x), ToPixelsY(baseline), text, state);
    } else if (!IsHidden(state)) {
        const CFont font = GetTextFont(globalFontIndex);
        CTextScope scope(*this, font, GetStateColor(state));
        DC->TextOut(anchor.x - Nearest(font.TextWidth(text)) / 2, baseline, text);
    }
}

// The extra space belongs to the mark: nothing else shall stand in it.
CRect CNotateDC::GetDynamicMarkRect(int type, int globalFontIndex, bool above, bool extraSpace,
                                    CPoint anchor) const
{
    CRect rect = Measure([&](CNotateDC& dc) {
        dc.DrawDynamicMark(type, globalFontIndex, above, extraSpace, anchor);
    });
    (above ? rect.bottom : rect.top) = anchor.y;
    return rect;
}

// ---- Fingerings ---------------------------------------------------------------------------------

namespace {

// One line for each finger: "3", or "3-1" when the first takes over the key.
std::vector<std::string> FingeringLines(const CNotateDC::Fingering& fingering)
{
    std::vector<std::string> lines;
    for (std::size_t i = 0; i < fingering.fingers.size() && fingering.fingers[i]; i++) {
        lines.push_back(std::to_string(fingering.fingers[i]));
        if (fingering.substitutes[i])
            lines.back() += "-" + std::to_string(fingering.substitutes[i]);
    }
    return lines;
}

}

// Digits have no descenders: the lines stand an ascent apart.
void CNotateDC::DrawFingering(int globalFontIndex, const Fingering& fingering, bool above, int y,
                              int state)
{
    if (IsHidden(state))
        return;
    const CFont font = GetTextFont(globalFontIndex);
    const int top = GetFingeringRect(globalFontIndex, fingering, above, y).top;
    const int ascent = Nearest(font.Ascent());
    CTextScope scope(*this, font, GetStateColor(state));
    DC->SetTextAlign(TA_CENTER | TA_BASELINE);
    int baseline = top;
    for (const std::string& line : FingeringLines(fingering))
        DC->TextOut(0, baseline += ascent, line);
}

CRect CNotateDC::GetFingeringRect(int globalFontIndex, const Fingering& fingering, bool above,
                                  int y) const
{
    const CFont font = GetTextFont(globalFontIndex);
    const std::vector<std::string> lines = FingeringLines(fingering);
    const int height = static_cast<int>(lines.size()) * Nearest(font.Ascent());
    int half = 0;
    for (const std::string& line : lines)
        half = std::max(half, Nearest(font.TextWidth(line) / 2));
    const int top = above ? y - height - Nearest(font.Descent()) : y;
    return { -half, top, half, above ? y : y + height };
}

// ---- Others -------------------------------------------------------------------------------------

void CNotateDC::DrawAngledText(int x1, int y1, int x2, int y2, std::string_view text,
                               const CFontDescription& font, int flag, bool transparent)
{
    const double angle = std::atan2(y1 - y2, x2 - x1), length = std::hypot(x2 - x1, y2 - y1);
    LOGFONT description = font.GetLogFont(MusicFontSize);
    description.height = description.height * 4 / 5;
    description.escapement = static_cast<int>(angle * 1800 / std::numbers::pi);
    const CFont turned(description);

    CTextScope scope(*this, turned, GetFlagColor(flag));
    if (!transparent)
        DC->SetBkMode(OPAQUE);
    const double along = (length - turned.TextWidth(text)) / 2, over = turned.Descent();
    DC->TextOut(Nearest(x1 + along * std::cos(angle) - over * std::sin(angle)),
                Nearest(y1 - along * std::sin(angle) - over * std::cos(angle)), text);
}

namespace {

constexpr int SoundChangeGlyph = 103;

}

void CNotateDC::DrawSoundChangeSign(CPoint anchor, int state)
{
    DrawGlyph(anchor.x, anchor.y - GetGlyphRect(0, 0, SoundChangeGlyph).top, SoundChangeGlyph,
              state);
}

CRect CNotateDC::GetSoundChangeSignRect(CPoint anchor) const
{
    return Measure([&](CNotateDC& dc) { dc.DrawSoundChangeSign(anchor); });
}

}

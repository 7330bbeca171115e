#include "engine/notation/marks/Lyric.h"

#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/layout/Staff.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/EngineHost.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/notation/Measure.h"
#include "engine/notation/Score.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CLyric, CTextCell)

CLyric::CLyric(CMeasure& measure, const CSlice& position, CEngraveLyric& engrave)
    : CTextCell(measure, position, Lyrics, FontLyrics, engrave)
{
}

CLyric::~CLyric() = default;

CEngraveLyric* CLyric::GetEngraveLyric() const { return static_cast<CEngraveLyric*>(GetEngrave()); }

std::vector<CTextCell::Line> CLyric::GetLines() const
{
    // Karaoke files mark line breaks with a slash or backslash around the syllable.
    const bool breaks = GetScore()->GetHost().ShowsKaraokeLineBreaks();
    auto isBreak = [](char c) { return c == '/' || c == '\\'; };
    std::vector<Line> lines = CTextCell::GetLines();
    for (Line& line : lines) {
        std::string& text = line.text;
        if (!breaks && !text.empty() && isBreak(text.back()))
            text.pop_back();
        if (!breaks && !text.empty() && isBreak(text.front()))
            text.erase(0, 1);
        const std::size_t end = text.find_last_not_of('-') + 1; // 0 without any other
        if (end > 0 && end < text.size()) {
            line.hyphens = static_cast<int>(text.size() - end);
            text.resize(end);
        }
    }
    return lines;
}

const CLyric* CLyric::FindNext(int line) const
{
    const CStaff* staff = GetStaff();
    if (!staff)
        return nullptr;
    for (int n = GetMeasureNumber(); n <= staff->GetLastMeasureNumber(); ++n) {
        const CMeasure* measure = staff->FindMeasure(n);
        if (!measure)
            continue;
        for (const CCell* cell : measure->GetCells(Lyrics)) {
            const auto* lyric = As<CLyric>(cell);
            if (!lyric || lyric->GetLocation() <= GetLocation())
                continue;
            const std::vector<Line> lines = lyric->GetLines();
            if (line < static_cast<int>(lines.size()) && !lines[line].text.empty())
                return lyric;
        }
    }
    return nullptr;
}

int CLyric::GetHyphenStart(CNotateDC& dc, int line, int textEnd) const
{
    constexpr int Gap = 16; // at the end of a system
    if (GetLines()[line].hyphens > 1)
        return textEnd;
    const CLyric* next = FindNext(line);
    if (!next)
        return textEnd + Gap;
    const int nextStart = next->GetXInSystem() - GetXInSystem() -
                          next->GetTextWidth(dc, next->GetLines()[line].text) / 2;
    const int last = nextStart - CNotateDC::HyphenLength, middle = (textEnd + last) / 2;
    if (GetStaff()->endsBarlineGroup)
        return middle;
    // A barline that joins the staves would hide it.
    constexpr int Beside = 24;
    for (int n = GetMeasureNumber(); n < next->GetMeasureNumber(); ++n) {
        const int barline = GetScore()->FindColumn(n)->right - GetXInSystem();
        const int before = barline - Beside - CNotateDC::HyphenLength, after = barline + Beside;
        if (middle > before && middle < after)
            return before >= textEnd ? before : std::min(after, last);
    }
    return middle;
}

int CLyric::GetMarkedLine() const { return GetEngineHost().GetEditedLyricVerse(); }

void CEngraveLyric::CreateNotation(CUndoManager*, CScore* score)
{
    ShowMark<CLyric>(*this, *score);
}
}

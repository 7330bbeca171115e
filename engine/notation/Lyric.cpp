#include "engine/notation/Lyric.h"

#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/layout/drawing/SongFont.h"
#include "engine/model/EngineHost.h"
#include "engine/model/TrackMeasureSlice.h"
#include "engine/notation/Score.h"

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
        if (text.size() - end >= 2) {
            line.hyphens = static_cast<int>(text.size() - end);
            text.resize(end);
        }
    }
    return lines;
}

int CLyric::GetMarkedLine() const { return GetEngineHost().GetEditedLyricVerse(); }

void CEngraveLyric::CreateNotation(CUndoManager*, CScore* score)
{
    ShowMark<CLyric>(*this, *score);
}
}

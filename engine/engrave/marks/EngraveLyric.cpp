#include "engine/engrave/marks/EngraveLyric.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngravingFilter.h"
#include "engine/model/parts/StaffDescription.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Utility.h"

#include <algorithm>

namespace NE {
PERSISTENT_CLASS(CEngraveLyric, CEngraveTextCell, 513)

bool CEngraveLyric::IsHidden(const CStaffDescription& staff, const CEngravingFilter& filter) const
{
    return filter.lyricsHidden || staff.AreLyricsHidden();
}

// ---- Verses -------------------------------------------------------------------------------------
namespace {

struct Line
{
    std::size_t start, end; // without its line break
};

// Files end lines with CR, LF, or both in either order.
std::vector<Line> SplitLines(const std::string& text)
{
    std::vector<Line> lines{ { 0, text.size() } };
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\r' && text[i] != '\n')
            continue;
        lines.back().end = i;
        const char other = text[i] == '\r' ? '\n' : '\r';
        if (i + 1 < text.size() && text[i + 1] == other)
            ++i;
        lines.push_back({ i + 1, text.size() });
    }
    return lines;
}

std::string GetLine(const std::string& text, int index)
{
    const auto lines = SplitLines(text);
    if (index >= static_cast<int>(lines.size()))
        return {};
    return text.substr(lines[index].start, lines[index].end - lines[index].start);
}

void SetLine(std::string& text, int index, const std::string& line)
{
    auto lines = SplitLines(text);
    if (const int missing = index + 1 - static_cast<int>(lines.size()); missing > 0) {
        text.append(missing, '\n');
        lines = SplitLines(text);
    }
    text.replace(lines[index].start, lines[index].end - lines[index].start, line);
}
}

int CEngraveLyric::GetVerseCount() const { return static_cast<int>(SplitLines(m_text).size()); }

std::string CEngraveLyric::GetVerseText(int verse) const { return GetLine(m_text, verse); }

void CEngraveLyric::SetVerseText(CUndoManager* undo, int verse, const std::string& text)
{
    PrepareToModify(undo);
    SetLine(m_text, verse, text);
}

void CEngraveLyric::CopyVerse(CUndoManager* undo, const std::string& source, int sourceVerse,
                              int verse)
{
    SetVerseText(undo, verse, GetLine(source, sourceVerse));
    TrimTrailingLineBreaks(m_text);
}
}

#include "engine/engrave/marks/EngraveLyric.h"

#include "engine/engrave/EngravingFilter.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/StaffDescription.h"
#include "engine/model/Track.h"
#include "engine/model/Utility.h"

#include <algorithm>

namespace NE {
PERSISTENT_CLASS(CEngraveLyric, CEngraveTextCell, 513)

CEngraveLyric* CEngraveLyric::CloneToSlice(CUndoManager* undo, CTrackMeasureSlice* slice)
{
    auto* clone = new CEngraveLyric(undo, slice);
    clone->CopyTextFrom(*this);
    return clone;
}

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

// ---- The lyrics of a track ----------------------------------------------------------------------

int CTrack::GetMaxLyricVerseIndex(const CLocation& start, const CLocation& end) const
{
    int most = -1;
    for (auto* slice = GetSliceAtOrAfter(start); slice && slice->GetLocation() < end;
         slice = GetNextSlice(slice))
        if (const auto* lyric = slice->FindMark<CEngraveLyric>())
            most = std::max(most, lyric->GetVerseCount() - 1);
    return most;
}

bool CTrack::CopyLyricsFromTrack(CUndoManager* undo, CTrack& source, int sourceFirstMeasure,
                                 const CLocation& start, const CLocation& end)
{
    const int firstVerse = GetMaxLyricVerseIndex(start, end) + 1;
    const int offset = start.measure - sourceFirstMeasure;
    bool found = false;
    for (auto* slice = source.GetSliceAtOrAfter(CLocation(sourceFirstMeasure, start.slice)); slice;
         slice = source.GetNextSlice(slice)) {
        CLocation location = slice->GetLocation();
        location.measure += offset;
        if (location > end)
            break;
        const auto* lyric = slice->FindMark<CEngraveLyric>();
        if (!lyric)
            continue;
        found = true;
        const std::string text = lyric->GetText(); // the two may be one
        CEngraveLyric* copy =
            GetSliceAtLocation(location, undo, true)->MakeMark<CEngraveLyric>(undo);
        for (int verse = 0; verse < lyric->GetVerseCount(); ++verse)
            copy->CopyVerse(undo, text, verse, firstVerse + verse);
    }
    return found;
}

namespace {

// Syllables are sung where a note begins; the lower voice has none of its own.
bool HasSyllable(const CTrackMeasureSlice& slice, bool lowerVoiceToo)
{
    return slice.HasNoteInVoices(true, true, lowerVoiceToo, true);
}

bool IsVerseHeader(const std::string& token) { return token.starts_with("Verse>>"); }

std::vector<std::string> SplitSyllables(const std::string& text)
{
    constexpr const char* Blanks = " \t\r\n";
    std::vector<std::string> tokens;
    for (std::size_t i = text.find_first_not_of(Blanks); i != std::string::npos;) {
        const std::size_t end = std::min(text.find_first_of(Blanks, i), text.size());
        tokens.push_back(text.substr(i, end - i));
        i = text.find_first_not_of(Blanks, end);
    }
    return tokens;
}
}

// The text is that of ExportLyricsText: for each verse "Verse>> 1: " and its syllables, with "<>"
// for an empty one. Each verse begins at the start again, and becomes one below those that are
// there.
void CTrack::PasteLyricsText(CUndoManager* undo, const std::string& text, const CLocation& start,
                             const CLocation& end)
{
    const auto firstNote = [&] { return GetSliceAtOrAfter(start); };
    int verse = GetMaxLyricVerseIndex(start, end) + 1;
    CTrackMeasureSlice* slice = firstNote();
    bool headerSeen = false;
    const std::vector<std::string> tokens = SplitSyllables(text);
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        if (IsVerseHeader(tokens[i])) {
            verse += headerSeen;
            headerSeen = true;
            slice = firstNote();
            ++i; // the verse's number
            continue;
        }
        while (slice && !HasSyllable(*slice, false))
            slice = GetNextSlice(slice);
        if (!slice || slice->GetLocation() > end)
            continue; // no notes are left for this verse
        const std::string syllable = tokens[i].starts_with("<>") ? "" : tokens[i];
        slice->MakeMark<CEngraveLyric>(undo)->SetVerseText(undo, verse, syllable);
        slice = GetNextSlice(slice);
    }
}

// Each syllable goes to the next note, or the one before; the first note is left without one, and
// the last takes the place behind the range. The range follows.
void CTrack::ShiftLyricsOfVerse(CUndoManager* undo, bool rightwards, CLocation& start,
                                CLocation& end, int verse)
{
    const auto step = [&](CTrackMeasureSlice* s) {
        return rightwards ? GetNextSlice(s) : GetPrevSlice(s);
    };
    const CLocation limit = rightwards ? end : start;
    CLocation& near = rightwards ? start : end;
    CLocation& far = rightwards ? end : start;
    std::string carried;
    int count = 0;
    for (auto* slice = rightwards ? GetSliceAtOrAfter(start) : GetSliceAtOrBefore(end); slice;) {
        auto* following = step(slice);
        const CLocation location = slice->GetLocation();
        if (HasSyllable(*slice, true)) {
            CEngraveLyric* lyric = slice->MakeMark<CEngraveLyric>(undo);
            const std::string text = lyric->GetText();
            lyric->CopyVerse(undo, carried, verse, verse);
            lyric->DeleteIfBlank(undo);
            carried = text;
            if (++count == 2)
                near = location;
            if (rightwards ? location > limit : location < limit) {
                far = location;
                return;
            }
        }
        slice = following;
    }
}
}

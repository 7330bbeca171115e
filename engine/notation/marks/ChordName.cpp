#include "engine/notation/marks/ChordName.h"

#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/model/Song.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/values/ChordSymbol.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <cstring>

namespace NE {

TRANSIENT_CLASS(CChordName, CTextCell)

int GetChordNameTransposition(const CScore& score, int measure)
{
    if (!score.ShowsTransposedPitches())
        return 0;
    const CTrack* first = nullptr;
    for (const CTrack* track : score.GetStaffArrangement()->GetVisibleTracks()) {
        if (track->IsPercussion())
            continue;
        if (first && (track->GetTransposition() - first->GetTransposition()) % 12 != 0)
            return 0;
        first = track;
    }
    if (!first)
        return 0;
    // Twelve fifths more or less are the same pitch: the key tells which.
    const auto& start = first->GetMeasureStart(measure);
    const int fifths = start.GetWrittenKey().GetFifths() - start.GetConcertKey().GetFifths();
    const int semitones = -first->GetTransposition();
    if ((fifths * 7 - semitones) % 12 == 0)
        return fifths;
    const int nearest = (semitones * 7 % 12 + 12) % 12;
    return nearest > 6 ? nearest - 12 : nearest;
}

std::string ReadTypedChordName(const CScore& score, int measure, const std::string& typed)
{
    const int fifths = GetChordNameTransposition(score, measure);
    return fifths ? TransposeChordName(typed, -fifths) : typed;
}

CChordName::CChordName(CMeasure& measure, const CSlice& position, CEngraveChordName& engrave)
    : CTextCell(measure, position, ChordNames, FontChordNames, engrave)
{
}

CChordName::~CChordName() = default;

CEngraveChordName* CChordName::GetEngraveChordName() const
{
    return static_cast<CEngraveChordName*>(GetEngrave());
}

std::string CChordName::GetDisplayText(const std::string& text)
{
    struct Symbol
    {
        const char* text;
        const char* glyph;
    };
    static constexpr Symbol symbols[] = {
        { "\\ma", "ma" }, { "o/", "\\108" }, { "o", "\\107" }, { "#", "\\076" },
        { "b", "\\079" }, { "+", "\\111" },  { "-", "\\110" },
    };
    return ChangeChordNames(text, [](std::string_view name) {
        std::string shown(1, name.front());
        for (name.remove_prefix(1); !name.empty();) {
            const auto* found = std::ranges::find_if(
                symbols, [&](const Symbol& symbol) { return name.starts_with(symbol.text); });
            const bool isSymbol = found != std::end(symbols);
            shown += isSymbol ? found->glyph : std::string(1, name.front());
            name.remove_prefix(isSymbol ? std::strlen(found->text) : 1);
        }
        return shown;
    });
}

std::vector<CTextCell::Line> CChordName::GetLines() const
{
    std::vector<Line> lines = CTextCell::GetLines();
    for (Line& line : lines)
        line.text = GetDisplayText(line.text);
    return lines;
}

void CEngraveChordName::CreateNotation(CUndoManager*, CScore* score)
{
    ShowMark<CChordName>(*this, *score);
}
}

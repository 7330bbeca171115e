#include "engine/model/values/ChordStyle.h"

#include <sstream>

namespace NE {

namespace {

constexpr const char* Section = "ChordStyles";
constexpr const char* Prefix = "ChordStyle";
constexpr const char* MostRecent = "MostRecent";

struct QualityKey
{
    const char* name;
    const char* normal; // the kinds of the style "Normal", until the user saves another
};
constexpr QualityKey QualityKeys[ChordSymbol::Qualities] = {
    { "major", "simple,7,6,maj7,9,79,maj79,7(#9),sus4,7sus4,13" },
    { "minor", "simple,7,6,9,79" },
    { "dim", "simple,7,6" },
    { "aug", "simple" },
};

std::string SectionOf(const std::string& style) { return std::string(Prefix) + ':' + style; }

std::string GetKindName(int kind)
{
    if (kind == ChordSymbol::Triad)
        return "simple";
    return FormatChordName({ .kind = static_cast<ChordSymbol::Kind>(kind) }, {}).substr(1);
}

}

void CChordStyle::LoadStyle(CIniFile& file, const std::string& name)
{
    m_types.reset();
    for (int quality = 0; quality < ChordSymbol::Qualities; ++quality) {
        const QualityKey& key = QualityKeys[quality];
        std::istringstream kinds(
            file.GetText(SectionOf(name), key.name, name == Normal ? key.normal : ""));
        for (std::string text; std::getline(kinds, text, ',');) {
            // Older files have "7/9" for "79".
            if (const std::size_t slash = text.find('/'); slash != text.npos)
                text.erase(slash, 1);
            for (int kind = 0; kind < ChordSymbol::Kinds; ++kind)
                if (text == GetKindName(kind))
                    m_types.set(Index(quality, kind));
        }
    }
}

bool CChordStyle::SaveStyle(CIniFile& file, const std::string& name) const
{
    if (name.empty() || name.find_first_of("[]\r\n") != name.npos)
        return false;
    CIniFile::Values values;
    for (int quality = 0; quality < ChordSymbol::Qualities; ++quality) {
        std::string kinds;
        for (int kind = 0; kind < ChordSymbol::Kinds; ++kind)
            if (m_types[Index(quality, kind)])
                kinds += (kinds.empty() ? "" : ",") + GetKindName(kind);
        values.emplace_back(QualityKeys[quality].name, kinds);
    }
    GetStyles(file).Insert(name, true);
    return file.SetTexts(SectionOf(name), values);
}

CIniFileEnumSection CChordStyle::GetStyles(CIniFile& file)
{
    return CIniFileEnumSection(file, Section, Prefix);
}

std::string CChordStyle::GetMostRecentStyleName(CIniFile& file)
{
    return file.GetText(Section, MostRecent, "Default");
}

void CChordStyle::SetMostRecentStyleName(CIniFile& file, const std::string& name)
{
    file.SetText(Section, MostRecent, name);
}
}

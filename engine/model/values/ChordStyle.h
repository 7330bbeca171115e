#pragma once
#include "engine/model/values/ChordSymbol.h"
#include "engine/model/values/IniFileEnumSection.h"

#include <bitset>
#include <string>

namespace NE {

// The chords that recognition may name. Users keep such sets under names of their own:
//
//     CChordStyle style;                      all chords
//     style.LoadStyle(file, "Normal");        those of everyday music, unless the user changed them
//     style.SaveStyle(file, "My songs");
class CChordStyle
{
public:
    static constexpr const char* Normal = "Normal";

    CChordStyle() { m_types.set(); }

    bool Has(ChordSymbol::Quality quality, ChordSymbol::Kind kind) const
    {
        return m_types[Index(quality, kind)];
    }
    void Set(ChordSymbol::Quality quality, ChordSymbol::Kind kind, bool on)
    {
        m_types[Index(quality, kind)] = on;
    }
    bool operator==(const CChordStyle&) const = default;

    // A style that was never saved names nothing, but for "Normal".
    void LoadStyle(CIniFile& file, const std::string& name);
    // False for a name that cannot be kept: empty, or with brackets or line breaks.
    bool SaveStyle(CIniFile& file, const std::string& name) const;

    // The names, sorted; entries of styles that were deleted are empty.
    static CIniFileEnumSection GetStyles(CIniFile& file);
    static std::string GetMostRecentStyleName(CIniFile& file);
    static void SetMostRecentStyleName(CIniFile& file, const std::string& name);

private:
    static std::size_t Index(int quality, int kind)
    {
        return static_cast<std::size_t>(quality * ChordSymbol::Kinds + kind);
    }
    std::bitset<ChordSymbol::Qualities * ChordSymbol::Kinds> m_types;
};
}

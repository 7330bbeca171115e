#pragma once
#include "engine/model/values/ChordNameDisplayOptions.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace NE {

// What a chord name says. As text the bass stands right behind the root: "C/Em7" is C minor seventh
// over E.
struct ChordSymbol
{
    enum Quality { Major, Minor, Diminished, Augmented };
    enum Kind {
        Triad,
        Seventh, // of a diminished triad: half-diminished
        Sixth,   // of a diminished triad: the diminished seventh
        MajorSeventh,
        Ninth,
        SeventhNinth,
        MajorSeventhNinth,
        SeventhSharpNinth,
        SuspendedFourth,
        SeventhSuspendedFourth,
        Thirteenth,
    };
    static constexpr int Qualities = Augmented + 1;
    static constexpr int Kinds = Thirteenth + 1;

    std::string root = "C"; // a letter, and "#" or "b"
    std::string bass = {};  // the same, or none
    Quality quality = Major;
    Kind kind = Triad;

    bool operator==(const ChordSymbol&) const = default;
};

std::string FormatChordName(const ChordSymbol& chord, const CChordNameDisplayOptions& options);
// Reads whatever the options may have made of a chord. None when anything is left over.
std::optional<ChordSymbol> ParseChordName(std::string_view text);
// Changes each word that can be read as a chord. What else the text says may be anything.
std::string ChangeChordNames(const std::string& text,
                             const std::function<std::string(std::string_view)>& change);
// Moves root and bass along the line of fifths: two up, "C/Em7" is "D/F#m7".
std::string TransposeChordName(const std::string& text, int fifths);
}

#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace NE {

// A rhythm of up to four attacks that a player may have meant within a span of time. The positions
// are in 480ths of the span. A pattern applies only to spans of certain lengths, and the higher its
// weight, the closer the playing must be to it.
struct RhythmPattern
{
    enum At { Some, None, Any }; // whether there must be an attack at the span's start, or end

    int positions[4];
    int minimumSpan, maximumSpan; // ticks
    int tupletKind;               // 0, 3 or 5
    int weight;
    At start = Any, end = Any;
};

// How performed notes become written ones.
//
//     CRhythmStyleOptions options("Swing");
//     options.splitVoices = true;
//     TranscribeSong(song, options);
class CRhythmStyleOptions
{
public:
    // "Standard", "Swing" or "Syncopated"; any other name is "Standard".
    explicit CRhythmStyleOptions(std::string_view style = "Standard");

    struct Style
    {
        const char* name;
        const char* helpText;
    };
    static std::span<const Style> GetStyles(); // for the user to choose from
    bool evensOutSwing = false; // long and short eighths are written alike, however they are played

    bool splitVoices = true;
    bool graceNotes = true;
    bool trills = true;
    bool tremolos = true;
    bool removeOverlappingNotes = true;
    // Shorter rests are filled by the note before them.
    static constexpr int KeepAllRests = 7680;
    int minimumRestNotRemoved = KeepAllRests;

    // Which attacks belong to a place in the grid, and from which span on they are matched at all.
    static constexpr int SearchWindow = 78;
    static constexpr int LongestSpanOfOneAttack = 480;
    static constexpr int DenseSpanCost = 400;
    // Attacks at least this many ticks apart are never written as a chord.
    static constexpr int SeparateAttacks = 100;

    // The patterns for that many attacks, 1 to 4.
    std::span<const RhythmPattern> GetPatterns(int attackCount) const
    {
        return m_patterns[attackCount - 1];
    }

private:
    std::span<const RhythmPattern> m_patterns[4];
};

}

#include "engine/transcribe/RhythmStyle.h"

namespace NE {

namespace {

constexpr auto Some = RhythmPattern::Some;
constexpr auto None = RhythmPattern::None;
constexpr auto Any = RhythmPattern::Any;
constexpr int NoLimit = 0x7FFFFFFF;

// position, shortest span, longest, tuplet, weight, attack at the span's start, at its end
constexpr RhythmPattern StandardOne[] = {
    { { 0 }, 15, NoLimit, 0, 100, Any, Any },      { { 480 }, 15, NoLimit, 0, 100, Any, Any },
    { { 240 }, 30, NoLimit, 0, 125, Some, Any },   { { 240 }, 30, NoLimit, 0, 125, Any, Some },
    { { 240 }, 480, NoLimit, 0, 125, None, None }, { { 120 }, 120, NoLimit, 0, 150, Some, Any },
    { { 120 }, 480, NoLimit, 0, 150, None, Any },  { { 360 }, 120, NoLimit, 0, 150, Any, Some },
    { { 360 }, 480, NoLimit, 0, 150, Any, None },  { { 60 }, 240, NoLimit, 0, 200, Some, Any },
    { { 420 }, 240, NoLimit, 0, 200, Any, Some },  { { 30 }, 240, NoLimit, 0, 200, Some, Any },
    { { 450 }, 240, NoLimit, 0, 200, Any, Some },  { { 160 }, 240, NoLimit, 3, 200, Some, Some },
    { { 320 }, 240, NoLimit, 3, 200, Some, Some }, { { 160 }, 240, NoLimit, 3, 400, Some, None },
    { { 320 }, 240, NoLimit, 3, 400, Some, None },
};

// Notes off the beat are taken at their word in shorter spans.
constexpr RhythmPattern SyncopatedOne[] = {
    { { 0 }, 15, NoLimit, 0, 100, Any, Any },      { { 480 }, 15, NoLimit, 0, 100, Any, Any },
    { { 240 }, 30, NoLimit, 0, 125, Some, Any },   { { 240 }, 30, NoLimit, 0, 125, Any, Some },
    { { 240 }, 240, NoLimit, 0, 125, None, None }, { { 120 }, 120, NoLimit, 0, 150, Some, Any },
    { { 120 }, 240, NoLimit, 0, 150, None, Any },  { { 360 }, 120, NoLimit, 0, 150, Any, Some },
    { { 360 }, 240, NoLimit, 0, 150, Any, None },  { { 60 }, 240, NoLimit, 0, 200, Some, Any },
    { { 420 }, 240, NoLimit, 0, 200, Any, Some },  { { 30 }, 240, NoLimit, 0, 200, Some, Any },
    { { 450 }, 240, NoLimit, 0, 200, Any, Some },  { { 160 }, 240, NoLimit, 3, 200, Some, Some },
    { { 320 }, 240, NoLimit, 3, 200, Some, Some }, { { 160 }, 240, NoLimit, 3, 400, Some, None },
    { { 320 }, 240, NoLimit, 3, 400, Some, None },
};

constexpr RhythmPattern SwingOne[] = {
    { { 0 }, 15, NoLimit, 0, 100, Any, Any },      { { 480 }, 15, NoLimit, 0, 100, Any, Any },
    { { 240 }, 30, NoLimit, 0, 125, Some, Any },   { { 240 }, 30, NoLimit, 0, 125, Any, Some },
    { { 240 }, 480, NoLimit, 0, 125, None, None }, { { 60 }, 240, NoLimit, 0, 200, Some, Any },
    { { 420 }, 240, NoLimit, 0, 200, Any, Some },  { { 30 }, 240, NoLimit, 0, 250, Some, Any },
    { { 450 }, 240, NoLimit, 0, 250, Any, Some },
};

// positions, shortest span, longest, tuplet, weight
constexpr RhythmPattern StandardTwo[] = {
    { { 0, 240 }, 30, 1920, 0, 100 },    { { 0, 360 }, 60, 1920, 0, 125 },
    { { 0, 120 }, 60, 1920, 0, 125 },    { { 240, 480 }, 30, 1920, 0, 100 },
    { { 360, 480 }, 60, 1920, 0, 125 },  { { 120, 480 }, 60, 1920, 0, 125 },
    { { 240, 360 }, 60, 1920, 0, 125 },  { { 120, 240 }, 60, 1920, 0, 125 },
    { { 180, 240 }, 120, 1920, 0, 133 }, { { 210, 240 }, 240, 1920, 0, 200 },
    { { 120, 360 }, 120, 1920, 0, 166 }, { { 60, 120 }, 120, 1920, 0, 200 },
    { { 360, 420 }, 120, 1920, 0, 200 }, { { 160, 320 }, 30, 1920, 3, 166 },
    { { 240, 320 }, 240, 480, 3, 400 },  { { 240, 300 }, 240, 1920, 0, 133 },
    { { 240, 270 }, 240, 1920, 0, 200 },
};

constexpr RhythmPattern SwingTwo[] = {
    { { 0, 240 }, 30, 1920, 0, 100 },   { { 0, 360 }, 60, 1920, 0, 125 },
    { { 240, 480 }, 30, 1920, 0, 100 }, { { 240, 360 }, 60, 1920, 0, 125 },
    { { 120, 240 }, 60, 1920, 0, 125 }, { { 210, 240 }, 240, 1920, 0, 200 },
    { { 160, 320 }, 30, 480, 3, 166 },
};

constexpr RhythmPattern StandardThree[] = {
    { { 80, 160, 320 }, 240, 480, 3, 400 },
    { { 160, 240, 320 }, 240, 480, 3, 400 },
    { { 160, 320, 400 }, 240, 480, 3, 400 },
};

constexpr RhythmPattern SwingThree[] = {
    { { 80, 160, 320 }, 240, 480, 3, 100 },
    { { 160, 240, 320 }, 240, 480, 3, 100 },
    { { 160, 320, 400 }, 240, 480, 3, 100 },
};

constexpr RhythmPattern Four[] = {
    { { 96, 192, 288, 384 }, 30, 480, 5, 250 },
};

constexpr CRhythmStyleOptions::Style Styles[] = {
    { "Standard",
      "The Standard rhythm style displays a wide variety of rhythms, including singled and double "
      "dotted notes, full and partial triplets, and full quintuplets." },
    { "Swing",
      "The Swing rhythm styles displays 'quarter note + eighth note triplet' rhythms and 'dotted "
      "eighth + sixteenth' rhythms as eighth note pairs. Choose this style for jazz and blues "
      "music." },
    { "Syncopated", "The Syncopated rhythm style tends to more literally displayed rhythms that "
                    "are off the beat. "
                    "Choose this style for ragtime, and certain rock and funk music with highly "
                    "precise syncopated "
                    "rhythms." },
};

}

CRhythmStyleOptions::CRhythmStyleOptions(std::string_view style)
    : m_patterns{ StandardOne, StandardTwo, StandardThree, Four }
{
    if (style == "Swing") {
        evensOutSwing = true;
        m_patterns[0] = SwingOne;
        m_patterns[1] = SwingTwo;
        m_patterns[2] = SwingThree;
    } else if (style == "Syncopated") {
        m_patterns[0] = SyncopatedOne;
    }
}

std::span<const CRhythmStyleOptions::Style> CRhythmStyleOptions::GetStyles() { return Styles; }

}

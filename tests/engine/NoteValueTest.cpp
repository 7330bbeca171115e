#include "engine/engrave/NoteValues.h"

#include "engine/model/values/MusicDefinitions.h"

#include <gtest/gtest.h>

namespace NE {

namespace {

// "0." a dotted quarter, "-1" a half, "1 + 32" an eighth and as much again left over.
std::string Text(const NotatedValue& value)
{
    std::string text =
        std::to_string(std::max(value.left, value.right)) + std::string(value.dots, '.');
    return value.remainder ? text + " + " + std::to_string(value.remainder) : text;
}

// Lengths and positions in 256ths of a whole note: a quarter is 64.
TEST(NotatedValues, FollowTheMeter)
{
    struct
    {
        const char* numerator;
        int denominator;
        bool rest;
        int position, length;
        const char* value;
    } cases[] = {
        { "4", 4, false, 0, 256, "-2" },       { "4", 4, false, 0, 64, "0" },
        { "4", 4, false, 64, 128, "-1" },      { "4", 4, false, 64, 192, "-1." },
        { "4", 4, false, 0, 96, "0." },        { "4", 4, false, 0, 192, "-1." },
        { "3", 4, false, 64, 128, "-1" },      { "3", 4, false, 0, 192, "-1." },
        { "2", 4, false, 0, 96, "0." },        { "6", 8, false, 0, 96, "0." },
        { "3+3", 8, false, 0, 192, "-1." },    { "3+3", 8, false, 96, 96, "0." },
        { "2+2+2+2", 8, false, 0, 96, "0." },  { "2+2+2+2", 8, false, 128, 96, "0." },
        { "2+2", 4, true, 0, 256, "-2" },      { "4", 4, true, 0, 256, "-2" },
        { "9+4+4+4", 16, false, 16, 16, "2" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Text(NotateDuration(c.rest, c.position, c.length,
                                      CMeterDef(c.numerator, c.denominator))),
                  c.value)
            << c.numerator << '/' << c.denominator << ": " << c.length << " at " << c.position;
}

// No value may hold more than the length, and what it holds must be a value with dots.
TEST(NotatedValues, AlwaysAddUp)
{
    for (const CMeterDef& meter :
         { CMeterDef(4, 4), CMeterDef(3, 4), CMeterDef(2, 2), CMeterDef(6, 8), CMeterDef("3+3", 8),
           CMeterDef("2+2+3", 8), CMeterDef("2+2+2+2", 8), CMeterDef(5, 4), CMeterDef("3+3+3+3", 8),
           CMeterDef(3, 8) }) {
        const int measure = meter.GetMeasureLength() * 2 / 15;
        for (bool rest : { false, true })
            for (int position = 0; position < measure; position += 4)
                for (int length = 4; position + length <= measure; length += 4) {
                    const NotatedValue value = NotateDuration(rest, position, length, meter);
                    const int held = length - value.remainder;
                    const int beams = std::max(value.left, value.right);
                    const int plain = beams >= 0 ? 64 >> beams : 64 << -beams;
                    const int written = plain * 2 - (plain >> value.dots);
                    EXPECT_EQ(held, written)
                        << meter.FormatNumerator() << '/' << int(meter.denominator)
                        << (rest ? " rest " : " note ") << length << " at " << position << ": "
                        << Text(value);
                    if (held != written)
                        return;
                }
    }
}

TEST(NotatedValues, InTuplets)
{
    struct
    {
        int position, length, kind, unit;
        const char* value;
    } cases[] = {
        { 0, 32, 3, 32, "1" },  { 0, 48, 3, 32, "1." },      { 0, 64, 3, 32, "0" },
        { 32, 64, 3, 32, "0" }, { 64, 64, 3, 32, "1 + 32" }, { 0, 64, 3, 64, "0" },
        { 16, 16, 5, 16, "2" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Text(NotateTupletDuration(false, c.position, c.length, c.kind, c.unit)), c.value)
            << c.length << " at " << c.position << " of " << c.kind;
}
}
}

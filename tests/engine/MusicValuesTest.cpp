#include "engine/model/values/Error.h"
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/model/values/Utility.h"

#include <gtest/gtest.h>

using namespace NE;

TEST(Slices, StandInOrder)
{
    // Each is earlier than all that follow it.
    const CSlice order[] = {
        SliceSystemStart,
        SliceClef,
        SliceStartRepeat,
        CSlice(0),
        CSlice(1, 4, 0).Normalize() - CSlice(1),
        { 480, 1920, CSlice::MidMeasureClefOffset },
        { 480, 1920, -5000 },
        CSlice(480),
        { 480, 1920, 3 },
        CSlice(481),
        SliceSongEnd,
        SliceMeasureEnd,
    };
    for (std::size_t i = 0; i < std::size(order); ++i) {
        for (std::size_t k = 0; k < std::size(order); ++k) {
            EXPECT_EQ(order[i] < order[k], i < k) << i << ' ' << k;
            EXPECT_EQ(order[i] >= order[k], i >= k) << i << ' ' << k;
            EXPECT_EQ(order[i] == order[k], i == k) << i << ' ' << k;
        }
    }
    EXPECT_TRUE(CSlice(480, 1920, -5000).IsSameTime(CSlice(480)));
    EXPECT_FALSE(CSlice(480) < CSlice(1, 4) || CSlice(1, 4) < CSlice(480) ||
                 CSlice(480) == CSlice(1, 4));
    EXPECT_THROW((void)(CSlice(2, 4) < CSlice(0)), CNotationException);
}

TEST(Slices, ComputeExactlyOrRefuse)
{
    EXPECT_EQ(CSlice(2, 6).Normalize(), CSlice(640));
    EXPECT_THROW(CSlice(1, 7).Normalize(), CNotationException);
    EXPECT_EQ(CSlice(480) / 3, CSlice(160));
    EXPECT_THROW((void)(CSlice(1) / 3), CNotationException);
    EXPECT_EQ(CSlice(2000) % CSlice(960), CSlice(80));
    EXPECT_EQ(CSlice(500) % CSlice(960), CSlice(500));
    EXPECT_EQ(CSlice(1, 3) + CSlice(480), CSlice(1120));
    EXPECT_THROW((void)(CSlice(0) + SliceMeasureEnd), CNotationException);

    EXPECT_EQ(CLocation(3, CSlice(2000), CommonTime), CLocation(4, 80));
    EXPECT_EQ(CLocation(3, CSlice(-80), CommonTime), CLocation(2, 1840));
    EXPECT_EQ(CLocation(3, CSlice(-1920), CommonTime), CLocation(2, 0));
    EXPECT_THROW(CLocation(0, CSlice(1), CMeterDef()), CNotationException);
}

namespace {

CMeterDef Meter(const std::string& text)
{
    const std::size_t slash = text.find('/');
    return { std::string_view(text).substr(0, slash), std::stoi(text.substr(slash + 1)) };
}

std::string Text(const CMeterDef& meter)
{
    return meter.FormatNumerator() + '/' + std::to_string(meter.denominator);
}

}

TEST(Meters, DivideIntoGroupsAndBeats)
{
    struct
    {
        const char* meter;
        int length, group, pulse;
        const char* beams;
    } cases[] = {
        { "4/4", 1920, 960, 480, "2+2+2+2/8" }, { "3/4", 1440, 480, 480, "2+2+2/8" },
        { "2/2", 1920, 960, 480, "4+4/8" },     { "6/8", 1440, 720, 240, "3+3/8" },
        { "5/4", 2400, 960, 480, "6+4/8" },     { "7/8", 1680, 240, 240, "3+2+2/8" },
        { "2+3/4", 2400, 480, 480, "4+6/8" },   { "16/8", 3840, 240, 240, "4+4+4+4/8" },
    };
    for (auto& c : cases) {
        const CMeterDef meter = Meter(c.meter);
        EXPECT_EQ(meter.GetMeasureLength(), c.length) << c.meter;
        EXPECT_EQ(meter.GetGroupLength(), c.group) << c.meter;
        EXPECT_EQ(meter.GetPulseLength(), c.pulse) << c.meter;
        EXPECT_EQ(Text(meter.GetBeamGroupingMeter()), c.beams) << c.meter;
    }
    for (const char* bad : { "0/4", "3+/4", "2+2+2+2+2/8", "x/4", "256/4", "255/4", "4/3" })
        EXPECT_THROW(Meter(bad), CNotationException) << bad;
}

TEST(Meters, FindTheSpanThatHoldsANote)
{
    struct
    {
        const char* meter;
        int start, end, spanStart, spanEnd;
    } cases[] = {
        { "4/4", 0, 480, 0, 480 },      { "4/4", 240, 480, 240, 480 },
        { "4/4", 360, 600, 0, 960 },    { "4/4", 960, 1920, 960, 1920 },
        { "3/4", 480, 720, 480, 720 },  { "3/4", 480, 1440, 0, 1440 },
        { "2+3/8", 240, 720, 0, 1200 },
    };
    for (auto& c : cases) {
        const CMeterDef::Span span = Meter(c.meter).GetEnclosingMetricSpan({ c.start, c.end });
        EXPECT_EQ(span, (CMeterDef::Span{ c.spanStart, c.spanEnd }))
            << c.meter << ' ' << c.start << ": " << span.start << '-' << span.end;
    }
}

TEST(Meters, SplitAtABarline)
{
    struct
    {
        const char* meter;
        int position;
        const char *first, *firstBeams, *second, *secondBeams;
    } cases[] = {
        { "4/4", 960, "2/4", "2/4", "2/4", "2/4" },
        { "4/4", 1440, "3/4", "3/4", "1/4", "1/4" },
        { "6/8", 720, "3/8", "3/8", "3/8", "3/8" },
        { "6/8", 480, "2/8", "2/8", "4/8", "1+3/8" },
        { "3/4", 240, "1/8", "1/8", "5/8", "1+2+2/8" },
    };
    for (auto& c : cases) {
        const CMeterDef::Halves halves = Meter(c.meter).SplitAt(c.position);
        EXPECT_EQ(Text(halves.firstMeter), c.first) << c.meter;
        EXPECT_EQ(Text(halves.firstGrouping), c.firstBeams) << c.meter;
        EXPECT_EQ(Text(halves.secondMeter), c.second) << c.meter;
        EXPECT_EQ(Text(halves.secondGrouping), c.secondBeams) << c.meter;
    }
    EXPECT_EQ(Text(CMeterDef::Combine(Meter("3/4"), Meter("5/8"), 4)), "11/8");
}

TEST(NoteValues, NameDurations)
{
    struct
    {
        int units, valueClass, dots, tuplet;
    } cases[] = {
        { 1920, -2, 0, 0 }, { 480, 0, 0, 0 }, { 720, 0, 1, 0 }, { 840, 0, 2, 0 }, { 900, 0, 3, 0 },
        { 15, 5, 0, 0 },    { 160, 1, 0, 3 }, { 96, 2, 0, 5 },  { 240, 1, 0, 0 }, { 320, 0, 0, 3 },
    };
    for (auto& c : cases) {
        const NoteValue value = DecomposeDuration(c.units);
        EXPECT_TRUE(value.plain) << c.units;
        EXPECT_EQ(value.valueClass, c.valueClass) << c.units;
        EXPECT_EQ(value.dots, c.dots) << c.units;
        EXPECT_EQ(value.tuplet, c.tuplet) << c.units;
        EXPECT_EQ(DurationClassToUnits(c.valueClass, c.dots, c.tuplet), c.units);
    }
    for (int units : { 100, 0, -480, 600, 1 })
        EXPECT_FALSE(DecomposeDuration(units).plain) << units;
}

TEST(Keys, TransposeAndSpell)
{
    struct
    {
        int from, semitones, to;
    } transpositions[] = {
        { -1, 1, 6 },  { -1, -11, -6 }, { 0, 12, 0 }, { 0, 2, 2 },
        { 0, -2, -2 }, { 3, 3, 0 },     { -3, 4, 1 },
    };
    for (auto& t : transpositions) {
        CKeyDef key = CKeyDef::FromFifths(t.from);
        key.Transpose(t.semitones);
        EXPECT_EQ(key, CKeyDef::FromFifths(t.to))
            << t.from << ' ' << t.semitones << ": " << key.GetFifths();
    }

    const CKeyDef d = CKeyDef::FromFifths(2);
    auto spelling = [](CKeyDef::Spelling s) {
        return s.letter + std::to_string(s.accidental) + (s.diatonic ? " scale" : "");
    };
    EXPECT_EQ(spelling(d.SpellPitch(61, true, true)), "C16 scale");
    EXPECT_EQ(spelling(d.SpellPitch(61, true, false)), "C1 scale");
    EXPECT_EQ(spelling(d.SpellPitch(60, true, false)), "B1");
    EXPECT_EQ(CKeyDef().StepDiatonically(67, false), 65);
    EXPECT_EQ(CKeyDef().StepDiatonically(71, true), 72);
    EXPECT_EQ(FormatKeySignatureName(CKeyDef::FromFifths(-3), false), "C Minor");
    EXPECT_EQ(FormatKeySignatureName(CKeyDef::FromFifths(6), true), "F\\076 Major");
}

TEST(Texts, NamePitchesAndReadThemBack)
{
    for (int pitch = 0; pitch < 128; ++pitch)
        EXPECT_EQ(ParsePitchName(FormatPitchName(pitch)), pitch);
    EXPECT_EQ(FormatPitchName(60, true), "C5 (60)");
    EXPECT_EQ(ParsePitchName("D#4"), 51);
    EXPECT_EQ(ParsePitchName("eb4"), 51);
    for (const char* bad : { "C", "H4", "", "5", "G#10", "C123" })
        EXPECT_FALSE(ParsePitchName(bad)) << bad;

    std::string error;
    EXPECT_EQ(ParsePitchText(60, false, "60 (D5)", error), 62); // the name was changed
    EXPECT_EQ(ParsePitchText(60, false, "61 (C5)", error), 61); // the number was
    EXPECT_EQ(ParsePitchText(60, true, "3Eh", error), 62);
    EXPECT_EQ(ParsePitchText(60, false, "0", error), 0);
    EXPECT_EQ(error, "");
    EXPECT_FALSE(ParsePitchText(60, false, "128", error));
    EXPECT_NE(error, "");
}

TEST(Texts, ReadBytesAndLines)
{
    EXPECT_EQ(ParseHexBytes("F0 43 7").bytes, (std::vector<std::uint8_t>{ 0xF0, 0x43, 7 }));
    const HexBytes bad = ParseHexBytes("F0 4G");
    EXPECT_TRUE(bad.bytes.empty());
    EXPECT_EQ(bad.tokenStart, 3u);
    EXPECT_FALSE(ParseHexBytes("f0").error.empty());

    std::string verses = "one\ntwo";
    ReplaceTextLine(verses, 0, "eins");
    ReplaceTextLine(verses, 3, "vier");
    EXPECT_EQ(verses, "eins\ntwo\n\nvier");
    EXPECT_EQ(GetTextLine(verses, 3), "vier");
    EXPECT_EQ(GetTextLine(verses, 4), "");

    for (auto [text, next] : { std::pair<std::string, std::string>{ "", "1" },
                               { "Piano", "Piano 1" },
                               { "Take9", "Take10" },
                               { "99", "100" } }) {
        IncrementTrailingNumber(text);
        EXPECT_EQ(text, next);
    }
    EXPECT_EQ(ScaleVelocity(64, 75), 96);
    EXPECT_EQ(ScaleVelocity(64, 25), 32);
    EXPECT_EQ(ConvertMeasurementUnits(MeasurementUnit::Centimetres,
                                      ConvertMeasurementUnits(MeasurementUnit::Inches, 750,
                                                              MeasurementUnit::Centimetres),
                                      MeasurementUnit::Inches),
              750);
}

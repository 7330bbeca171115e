#include "grid/GridCellText.h"

#include <gtest/gtest.h>

namespace {

using enum CGridFormat;

TEST(GridFormat, ShowsNumbers)
{
    struct
    {
        const char* value;
        CGridFormat format;
        int places;
        const char* shown;
    } cases[] = {
        { "3.14159", Fixed, 2, "3.14" },
        { "3 sharps", Fixed, 2, "3 sharps" },
        { "1234567.5", Dollars, 2, "$1,234,567.50 " },
        { "-1234.5", Dollars, 2, "($1,234.50)" },
        { "-999", Comma, 0, "(999)" },
        { "1.7", Logic, 0, "1" },
        { "-0.5", Logic, 0, "?" },
        { "-255.9", Hex, 0, "0xFF" },
        { "0.125", Percent, 1, "12.5%" },
        { "0.5", Fraction, 3, "  1/2" },
        { "-2.25", Fraction, 3, "-2 1/4" },
        { "0.005", Fraction, 1, "  5/1000" },
        { "7", Hidden, 0, "" },
        { "46380.75", IsoDate, 0, "2026-12-24" },
        { "46380.75", DayMonthYear, 0, "24-Dec-26" },
        { "46380.75", HourMinuteAmPm, 0, "06:00 PM" },
        { "1e300", DottedDate, 0, "1e300" },
    };
    for (const auto& c : cases)
        EXPECT_EQ(CGridNumberFormatService::FormatValue(c.value, c.format, c.places), c.shown)
            << c.value;
}

TEST(GridFormat, ReadsNumbersAsPeopleWriteThem)
{
    struct
    {
        const char* text;
        double value;
        CGridFormat format;
        int places;
    } cases[] = {
        { "1,234.50", 1234.5, Comma, 2 }, { "(12)", -12, Comma, 0 },    { " $7", 7, Dollars, 0 },
        { "1e3", 1000, Scientific, 0 },   { "-0.25", -0.25, Fixed, 2 },
    };
    for (const auto& c : cases) {
        const auto number = CGridNumberFormatService::ParseNumber(c.text);
        ASSERT_TRUE(number) << c.text;
        EXPECT_EQ(number->value, c.value) << c.text;
        EXPECT_EQ(number->format, c.format) << c.text;
        EXPECT_EQ(number->places, c.places) << c.text;
    }
    for (const char* text :
         { "", "-", "e", "1,23", "1.2.3", "12 x", "(12", "12)", "(-12)", "0x10", "nan" })
        EXPECT_FALSE(CGridNumberFormatService::ParseNumber(text)) << text;
}

// What a cell gives out to be edited comes back as the same value.
TEST(GridFormat, EditsWhatIsKept)
{
    struct
    {
        CGridStyle cell;
        const char *typed, *kept, *edited;
    } cases[] = {
        { { .format = DayMonthYear }, "24.12.2026", "46380", "2026-12-24" },
        { { .format = DateTime }, "2026-12-24 18:00", "46380.75", "2026-12-24 18:00:00" },
        { { .format = Time }, "6:30 PM", "0.77083333333333", "18:30:00" },
        { { .format = IsoDate }, "soon", "soon", "soon" },
        { { .format = Dollars }, "$1,000", "1000", "1000" },
        { { .maxLength = 3 }, "äöüß", "äöü", "äöü" },
        { { .control = CGridControlId::ComboBox,
            .choiceList =
                [] {
                    return std::vector<std::string>{ "Flute", "Horn" };
                },
            .keptChoice = CGridChoice::PlaceFrom1 },
          "Horn",
          "2",
          "Horn" },
    };
    for (auto& c : cases) {
        c.cell.value = GetKeptText(c.cell, c.typed);
        EXPECT_EQ(*c.cell.value, c.kept);
        EXPECT_EQ(GetEditedText(c.cell), c.edited);
        EXPECT_EQ(GetKeptText(c.cell, c.edited), c.kept);
    }
}

}

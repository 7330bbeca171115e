#pragma once
#include <optional>
#include <string>

// How a cell shows its number. Dates are numbers too: days since 30 December 1899, the time behind the point.
enum class CGridFormat {
    Default, // as it is kept
    Scientific,
    Fixed,
    General,
    Dollars, // $1,234.50, and ($1,234.50) below 0
    Comma,   // the same without the dollar
    Hex,
    Logic,        // 0 or 1
    DayMonthYear, // 24-Dec-26
    DayMonth,
    MonthYear,
    Date, // as the user's system writes it
    Hidden,
    Time,
    Percent,
    Text,
    DottedDate, // 24.12.2026
    IsoDate,    // 2026-12-24
    DateTime,
    Accounting, // as Comma, with a blank before it
    Fraction,   // 2 1/4
    HourMinuteAmPm,
    HourMinuteSecondAmPm,
    HourMinute,
    SystemNumber,
};

bool HasNumberFormat(CGridFormat format); // numbers that are typed as such
bool IsDateFormat(CGridFormat format);    // dates and times

struct CGridNumber
{
    double value;
    CGridFormat format; // in which it was written
    int places;
};

// Shows numbers in their formats and reads typed ones. Stored numbers always have a decimal point.
class CGridNumberFormatService
{
public:
    // A text that is no number stays as it is.
    static std::string FormatValue(const std::string& value, CGridFormat format, int places);
    // Reads "-3", "1,234.50", "$7", "(12)" or "1e3".
    static std::optional<CGridNumber> ParseNumber(const std::string& text);
    // Returns a stored number with the decimal separator that is in use.
    static std::string LocalizeNumber(const std::string& value);
};

// From now on all tables show and read numbers with the user's separators, as in "1.234,50".
// No command uses this.
void UseLocaleSeparators(bool use = true);

std::optional<double> ReadStoredNumber(const std::string& text);
// A date, a time or both, as the user or any of the formats writes them.
std::optional<double> ParseGridDate(const std::string& text);

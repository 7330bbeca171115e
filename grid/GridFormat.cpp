#include "grid/GridFormat.h"

#include <QDateTime>
#include <QLocale>

#include <cmath>
#include <cstdlib>
#include <vector>

static constexpr char DecimalPoint = '.', Separator = ',';
static bool s_usesLocale = false;
static constexpr int SecondsOfDay = 24 * 60 * 60;

bool HasNumberFormat(CGridFormat format)
{
    switch (format) {
    case CGridFormat::Scientific:
    case CGridFormat::Fixed:
    case CGridFormat::General:
    case CGridFormat::Dollars:
    case CGridFormat::Comma:
    case CGridFormat::Accounting:
    case CGridFormat::SystemNumber: return true;
    default: return false;
    }
}

// ---- Dates --------------------------------------------------------------------------------------

static const QDate FirstDay(1899, 12, 30);

// The pattern as the toolkit writes it; none for what the user's system decides.
static const char* GetDatePattern(CGridFormat format)
{
    switch (format) {
    case CGridFormat::DayMonthYear: return "dd-MMM-yy";
    case CGridFormat::DayMonth: return "dd-MMM";
    case CGridFormat::MonthYear: return "MMM-yy";
    case CGridFormat::DottedDate: return "dd.MM.yyyy";
    case CGridFormat::IsoDate: return "yyyy-MM-dd";
    case CGridFormat::HourMinuteAmPm: return "hh:mm AP";
    case CGridFormat::HourMinuteSecondAmPm: return "hh:mm:ss AP";
    case CGridFormat::HourMinute: return "HH:mm";
    default: return nullptr;
    }
}

bool IsDateFormat(CGridFormat format)
{
    return GetDatePattern(format) || format == CGridFormat::Date || format == CGridFormat::Time ||
           format == CGridFormat::DateTime;
}

static std::optional<std::string> FormatDate(double value, CGridFormat format)
{
    constexpr double FarthestDay = 2958465; // the end of the year 9999
    if (!(std::abs(value) <= FarthestDay))
        return {};
    double day = std::floor(value);
    int seconds = int(std::lround((value - day) * SecondsOfDay));
    if (seconds == SecondsOfDay) {
        seconds = 0;
        ++day;
    }
    const QDate date = FirstDay.addDays(qint64(day));
    const QTime time = QTime(0, 0).addSecs(seconds);
    const QLocale user;
    QString text;
    if (const char* pattern = GetDatePattern(format))
        text = QLocale::c().toString(QDateTime(date, time), QString(pattern));
    else if (format == CGridFormat::Time || (format == CGridFormat::DateTime && day == 0))
        text = user.toString(time, "HH:mm:ss");
    else if (format == CGridFormat::Date || seconds == 0)
        text = user.toString(date, QLocale::ShortFormat);
    else
        text = user.toString(QDateTime(date, time), QLocale::ShortFormat);
    return text.toStdString();
}

// A year of two digits lies within the last 70 years or the next 30.
static QDate InOurCentury(const QDate& date)
{
    constexpr int YearsAhead = 30, Century = 100;
    const int latest = QDate::currentDate().year() + YearsAhead;
    return date.addYears((latest - date.year()) / Century * Century);
}

static std::optional<double> ParseDateAlone(const QString& text)
{
    if (!std::any_of(text.begin(), text.end(), [](QChar letter) { return letter.isDigit(); }))
        return {};
    static const QString patterns[] = { "yyyy-MM-dd", QLocale().dateFormat(QLocale::ShortFormat),
                                        "d.M.yyyy",   "d.M.yy",
                                        "d-MMM-yy",   "d-MMM-yyyy",
                                        "M/d/yyyy",   "M/d/yy" };
    for (const QString& pattern : patterns) {
        for (const QLocale& locale : { QLocale::c(), QLocale() }) {
            const QDate date = locale.toDate(text, pattern);
            if (date.isValid())
                return double(
                    FirstDay.daysTo(pattern.contains("yyyy") ? date : InOurCentury(date)));
        }
    }
    return {};
}

static std::optional<double> ParseTimeAlone(const QString& text)
{
    for (const char* pattern : { "h:mm AP", "h:mm:ss AP", "H:mm", "H:mm:ss" }) {
        const QTime time = QLocale::c().toTime(text, QString(pattern));
        if (time.isValid())
            return double(QTime(0, 0).secsTo(time)) / SecondsOfDay;
    }
    return {};
}

std::optional<double> ParseGridDate(const std::string& text)
{
    const QString all = QString::fromStdString(text).simplified();
    if (const auto date = ParseDateAlone(all))
        return date;
    if (const auto time = ParseTimeAlone(all))
        return time;
    for (qsizetype blank = all.indexOf(' '); blank > 0; blank = all.indexOf(' ', blank + 1)) {
        const auto date = ParseDateAlone(all.left(blank));
        const auto time = ParseTimeAlone(all.mid(blank + 1));
        if (date && time)
            return *date + *time;
    }
    return {};
}

// ---- Numbers ------------------------------------------------------------------------------------

static std::string Print(double value, int places, char form)
{
    return QString::number(value, form, places).toStdString();
}

static std::string WithSeparators(const std::string& number)
{
    const std::size_t whole = std::min(number.find(DecimalPoint), number.size());
    std::string text;
    for (std::size_t i = 0; i < number.size(); ++i) {
        text += number[i];
        if (i + 1 < whole && (whole - i - 1) % 3 == 0)
            text += Separator;
    }
    return text;
}

static std::string InParenthesesBelow0(double value, int places, const std::string& before,
                                       const std::string& beforeNegative)
{
    const std::string text = WithSeparators(Print(std::abs(value), places, 'f'));
    return value >= 0 ? before + text + ' ' : '(' + beforeNegative + text + ')';
}

static std::string FormatFraction(double value, int places)
{
    constexpr int MostPlaces = 6, UsualPlaces = 3;
    const double size = std::abs(value);
    long denominator = 100;
    for (int i = places >= 1 && places <= MostPlaces ? places : UsualPlaces; i > 0; --i)
        denominator *= 10;
    long numerator = long((size - std::floor(size)) * double(denominator));
    for (const long prime : { 2, 3, 5, 7, 11, 13, 17, 19, 23, 29, 31, 37 }) {
        if (std::sqrt(double(numerator)) < double(prime))
            break;
        while (numerator % prime == 0 && denominator % prime == 0) {
            numerator /= prime;
            denominator /= prime;
        }
    }
    std::string text = ' ' + std::to_string(numerator) + '/' + std::to_string(denominator);
    if (size >= 1)
        text.insert(0, Print(std::floor(size), 0, 'f'));
    return (value >= 0 ? ' ' : '-') + text;
}

static std::string FormatHex(double value)
{
    constexpr double Limit = 4294967296.0;
    const auto whole = static_cast<unsigned long>(std::fmod(std::abs(value), Limit));
    return "0x" + QString::number(whole, 16).toUpper().toStdString();
}

static std::string FormatPercent(double value, int places)
{
    constexpr double Greatest = 1.7976931348623156e306, Hundred = 100;
    return value >= Greatest ? " Percent! " : Print(value * Hundred, places, 'f') + '%';
}

std::optional<double> ReadStoredNumber(const std::string& text)
{
    char* end = nullptr;
    const double value = std::strtod(text.c_str(), &end);
    const bool isNumber = !text.empty() && !*end && std::isfinite(value) &&
                          text.find_first_not_of("0123456789+-.eE") == std::string::npos;
    return isNumber ? std::optional(value) : std::nullopt;
}

void UseLocaleSeparators(bool use) { s_usesLocale = use; }

// Exchanges the point and the comma for the user's separators, or the other way round.
static std::string ExchangeSeparators(const std::string& text, bool toLocale)
{
    if (!s_usesLocale)
        return text;
    const QLocale user;
    const QString stored[] = { QChar(DecimalPoint), QChar(Separator) };
    const QString local[] = { user.decimalPoint(), user.groupSeparator() };
    const QString *from = toLocale ? stored : local, *to = toLocale ? local : stored;
    QString exchanged;
    for (const QChar letter : QString::fromStdString(text))
        exchanged += letter == from[0] ? to[0] : letter == from[1] ? to[1] : QString(letter);
    return exchanged.toStdString();
}

std::string CGridNumberFormatService::LocalizeNumber(const std::string& value)
{
    return ReadStoredNumber(value) ? ExchangeSeparators(value, true) : value;
}

static std::optional<std::string> FormatNumber(double number, CGridFormat format, int places)
{
    switch (format) {
    case CGridFormat::Scientific: return Print(number, places, 'e');
    case CGridFormat::Fixed: return Print(number, places, 'f');
    case CGridFormat::General: return Print(number, places, 'g');
    case CGridFormat::Dollars: return InParenthesesBelow0(number, places, "$", "$");
    case CGridFormat::Comma: return InParenthesesBelow0(number, places, "", "");
    case CGridFormat::Accounting: return InParenthesesBelow0(number, places, " ", "");
    case CGridFormat::Hex: return FormatHex(number);
    case CGridFormat::Logic: return number < 0 || number >= 2 ? "?" : number < 1 ? "0" : "1";
    case CGridFormat::Percent: return FormatPercent(number, places);
    case CGridFormat::Fraction: return FormatFraction(number, places);
    default: return {};
    }
}

std::string CGridNumberFormatService::FormatValue(const std::string& value, CGridFormat format,
                                                  int places)
{
    if (format == CGridFormat::Hidden)
        return {};
    const auto number = ReadStoredNumber(value);
    if (!number)
        return value;
    if (IsDateFormat(format))
        return FormatDate(*number, format).value_or(value);
    if (format == CGridFormat::SystemNumber)
        return QLocale().toString(*number, 'f', 2).toStdString() + ' ';
    const auto text = FormatNumber(*number, format, places);
    return text ? ExchangeSeparators(*text, true) : value;
}

std::optional<CGridNumber> CGridNumberFormatService::ParseNumber(const std::string& typed)
{
    const std::string text = ExchangeSeparators(typed, false);
    constexpr int MostDecimals = 15, MostDigits = 16;
    std::size_t at = std::min(text.find_first_not_of(' '), text.size());
    const bool inParentheses = at < text.size() && text[at] == '(';
    at += inParentheses;
    const bool isDollars = at < text.size() && text[at] == '$';
    at += isDollars;

    std::string plain;
    std::vector<int> separators;
    std::optional<int> point, exponent, closing;
    int digits = 0, decimals = 0, place = 0;
    for (; at < text.size(); ++at, ++place) {
        const char letter = text[at];
        if (letter == ' ') {
            if (text.find_first_not_of(' ', at) != std::string::npos)
                return {};
            ++place;
            break;
        }
        if (letter == Separator) {
            separators.push_back(place);
            continue;
        }
        if (letter >= '0' && letter <= '9') {
            digits += !exponent;
            decimals += point && !exponent;
        } else if (letter == DecimalPoint && !point) {
            point = place;
        } else if ((letter == 'e' || letter == 'E') && !exponent && !inParentheses) {
            exponent = place;
        } else if (letter == ')' && inParentheses && at + 1 == text.size()) {
            closing = place;
            continue;
        } else if ((letter != '+' && letter != '-') || inParentheses) {
            return {};
        }
        plain += letter;
    }
    const int end = point ? *point : closing ? *closing : exponent ? *exponent : place;
    for (const int separator : separators) {
        if ((end - separator) % 4) // three digits between them
            return {};
    }
    const auto value = ReadStoredNumber(plain);
    if (!value || inParentheses != closing.has_value())
        return {};
    CGridNumber number{ inParentheses ? -*value : *value, CGridFormat::Fixed,
                        std::min(decimals, MostDecimals) };
    if (exponent) {
        number.format = CGridFormat::Scientific;
        number.places = std::min(digits, MostDigits) - 1;
    } else if (isDollars) {
        number.format = CGridFormat::Dollars;
    } else if (!separators.empty() || inParentheses) {
        number.format = CGridFormat::Comma;
    }
    return number;
}

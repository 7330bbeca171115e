#include "grid/GridCellText.h"

#include <QString>

#include <algorithm>
#include <cmath>

std::vector<std::string> GetChoices(const CGridStyle& cell)
{
    return cell.choiceList && *cell.choiceList ? (*cell.choiceList)() : std::vector<std::string>();
}

std::optional<std::string> FindChoiceListItem(const CGridStyle& cell, const std::string& text)
{
    const std::vector<std::string> choices = GetChoices(cell);
    const QString wanted = QString::fromStdString(text);
    for (const bool whole : { true, false }) {
        for (const std::string& choice : choices) {
            const QString shown = QString::fromStdString(choice);
            if (!(whole ? shown : shown.left(wanted.size())).compare(wanted, Qt::CaseInsensitive))
                return choice;
        }
    }
    return {};
}

static int GetFirstPlace(const CGridStyle& cell)
{
    return cell.keptChoice == CGridChoice::PlaceFrom1 ? 1 : 0;
}

static bool KeepsPlace(const CGridStyle& cell)
{
    return cell.keptChoice.value_or(CGridChoice::Text) != CGridChoice::Text;
}

static std::string GetChosenText(const CGridStyle& cell)
{
    const std::vector<std::string> choices = GetChoices(cell);
    bool isNumber;
    const int place =
        QString::fromStdString(cell.value.value_or("")).toInt(&isNumber) - GetFirstPlace(cell);
    return isNumber && place >= 0 && place < int(choices.size()) ? choices[std::size_t(place)] : "";
}

std::string GetControlText(const CGridStyle& cell)
{
    const std::string value = cell.value.value_or("");
    constexpr int StandardPlaces = 13;
    if (KeepsPlace(cell))
        return GetChosenText(cell);
    return cell.format ? CGridNumberFormatService::FormatValue(value, *cell.format,
                                                               cell.places.value_or(StandardPlaces))
                       : value;
}

// Returns the full date and time, also where the format shows only a part of them.
static std::string GetEditedDate(const std::string& value, CGridFormat format)
{
    constexpr double HalfSecond = 0.5 / (24 * 60 * 60);
    const auto number = ReadStoredNumber(value);
    if (!number)
        return value;
    const std::string time = CGridNumberFormatService::FormatValue(value, CGridFormat::Time, 0);
    if (*number >= 0 && *number < 1)
        return time;
    const bool isDotted = format == CGridFormat::DottedDate;
    const std::string day = CGridNumberFormatService::FormatValue(
        value, isDotted ? CGridFormat::DottedDate : CGridFormat::IsoDate, 0);
    const bool hasTime = std::abs(*number - std::round(*number)) >= HalfSecond;
    return hasTime ? day + ' ' + time : day;
}

std::string GetEditedText(const CGridStyle& cell)
{
    const std::string value = cell.value.value_or("");
    if (KeepsPlace(cell))
        return GetChosenText(cell);
    if (cell.format && HasNumberFormat(*cell.format))
        return CGridNumberFormatService::LocalizeNumber(value);
    return cell.format && IsDateFormat(*cell.format) ? GetEditedDate(value, *cell.format) : value;
}

static std::string PrintExactly(double number)
{
    constexpr int Digits = 14;
    return QString::number(number, 'g', Digits).toStdString();
}

std::string GetKeptText(const CGridStyle& cell, const std::string& edited)
{
    if (KeepsPlace(cell)) {
        const std::vector<std::string> choices = GetChoices(cell);
        const auto found = std::find(choices.begin(), choices.end(), edited);
        return found == choices.end()
                   ? ""
                   : std::to_string(found - choices.begin() + GetFirstPlace(cell));
    }
    if (cell.format && IsDateFormat(*cell.format)) {
        if (const auto date = ParseGridDate(edited))
            return PrintExactly(*date);
    }
    if (cell.format && HasNumberFormat(*cell.format)) {
        if (const auto number = CGridNumberFormatService::ParseNumber(edited))
            return PrintExactly(number->value);
    }
    const int most = cell.maxLength.value_or(0);
    const std::u32string text = QString::fromStdString(edited).toStdU32String();
    if (most <= 0 || int(text.size()) <= most)
        return edited;
    return QString::fromStdU32String(text.substr(0, std::size_t(most))).toStdString();
}

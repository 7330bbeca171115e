#include "grid/GridCellText.h"

#include <QString>

#include <cmath>

std::vector<std::string> GetChoices(const CGridStyle& cell)
{
    return cell.choiceList && *cell.choiceList ? (*cell.choiceList)() : std::vector<std::string>();
}

std::optional<std::string> FindChoice(const CGridStyle& cell, const std::string& text)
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

std::string GetShownText(const CGridStyle& cell)
{
    const std::string value = cell.value.value_or("");
    if (cell.control == CGridControl::CheckBox)
        return cell.label.value_or("");
    if (cell.control == CGridControl::CheckList) {
        const std::vector<std::string> choices = GetChoices(cell);
        return choices.empty() ? "" : choices.front();
    }
    if (KeepsPlace(cell))
        return GetChosenText(cell);
    return cell.format ? FormatGridValue(value, *cell.format, cell.places.value_or(0)) : value;
}

// With all that it has, whatever part of it is shown.
static std::string GetEditedDate(const std::string& value, CGridFormat format)
{
    constexpr double HalfSecond = 0.5 / (24 * 60 * 60);
    const auto number = ParseGridNumber(value);
    if (!number)
        return value;
    const std::string time = FormatGridValue(value, CGridFormat::Time, 0);
    if (number->value >= 0 && number->value < 1)
        return time;
    const bool isDotted = format == CGridFormat::DottedDate;
    const std::string day =
        FormatGridValue(value, isDotted ? CGridFormat::DottedDate : CGridFormat::IsoDate, 0);
    const bool hasTime = std::abs(number->value - std::round(number->value)) >= HalfSecond;
    return hasTime ? day + ' ' + time : day;
}

std::string GetEditedText(const CGridStyle& cell)
{
    const std::string value = cell.value.value_or("");
    if (KeepsPlace(cell))
        return GetChosenText(cell);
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
    if (cell.format && IsNumberFormat(*cell.format)) {
        if (const auto number = ParseGridNumber(edited))
            return PrintExactly(number->value);
    }
    const int most = cell.maxLength.value_or(0);
    const QString text = QString::fromStdString(edited);
    return most > 0 && text.size() > most ? text.left(most).toStdString() : edited;
}

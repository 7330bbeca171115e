#pragma once
#include <QColor>
#include <QFont>

#include <functional>
#include <optional>
#include <string>
#include <vector>

// What a cell shows and how it is edited.
enum class CGridControl {
    Static,   // a text that nobody edits
    Edit,     // a line of text
    CheckBox, // "1" is on
    ComboBox, // one of the choices
};

// How cells look and behave. Any attribute may be missing: what a cell leaves open is taken from its row,
// then from its column, then from the table.
struct CGridStyle
{
    std::optional<std::string> value = {};
    std::optional<CGridControl> control = {}; // Edit unless said otherwise
    std::optional<std::function<std::vector<std::string>()>> choiceList = {}; // asked when it opens
    std::optional<std::string> toolTip = {};

    std::optional<Qt::Alignment> alignment = {};
    std::optional<QColor> textColor = {}, interior = {};
    std::optional<QFont> font = {}; // what it leaves open follows the same way
    std::optional<bool> wrapText = {};

    std::optional<bool> readOnly = {};
    std::optional<bool> enabled = {}; // only an enabled cell can be the current one
    std::optional<int> maxLength = {};
    std::optional<double> validMin = {}, validMax = {}; // with either, only numbers are taken
    std::optional<std::string> validWarning = {};       // told when they are not met

    enum Mode {
        Override, // what the source has replaces what is here
        Apply,    // what is here stays
        Copy,
        Exclude, // what the source has is taken away here
    };
    void ChangeStyle(const CGridStyle& source, Mode mode);
    bool IsEmpty() const;
};

#pragma once
#include "grid/GridFormat.h"
#include "grid/GridUserAttribute.h"

#include <QBrush>
#include <QFont>
#include <QIcon>
#include <QMargins>
#include <QPen>

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

// Names the type of a cell: what it shows and how it is edited. See GridControl.h.
enum class CGridControlId {
    Static,    // a text that nobody edits
    Header,    // the same, and looks like a heading
    Edit,      // a text
    CheckBox,  // "1" is on, "2" neither
    ComboBox,  // one of the choices
    ComboEdit, // one of the choices or any other text
    CheckList, // choices to tick, one bit of the value each; the first choice is only the caption
    Button,    // a push button: see CGridWnd::OnCellMouseNotify
    FirstOwn,  // this and the following numbers are free for CGridWnd::RegisterControl
};

enum class CGridChoice { Text, PlaceFrom0, PlaceFrom1 }; // what a choice is kept as
enum class CGridEllipsis { None, Dots, Pounds };         // at the end of a text without room
enum class CGridFrame { None, Raised, Inset };

// Lines inside the edges of a cell. Any of them may be missing.
struct CGridBorders
{
    std::optional<QPen> left, right, top, bottom;
    bool operator==(const CGridBorders&) const = default;
};

// How cells look and behave. Any attribute may be missing: what a cell leaves open is taken from its row,
// then from its column, then from the table, then from the styles that it names.
struct CGridStyle
{
    std::optional<std::string> value = {};
    std::optional<CGridControlId> control = {}; // Edit unless said otherwise
    std::optional<std::function<std::vector<std::string>()>> choiceList = {}; // asked when it opens
    std::optional<CGridChoice> keptChoice = {};
    std::optional<std::string> toolTip = {};
    std::optional<std::string> label = {}; // beside a check box
    std::optional<QIcon> picture = {};     // in place of the text

    std::optional<Qt::Alignment> alignment = {};              // each direction may be missing
    std::optional<QColor> textColor = {}, negativeColor = {}; // of numbers below 0
    std::optional<QBrush> interior = {};
    std::optional<QFont> font = {}; // properties that it does not set are inherited
    std::optional<CGridBorders> borders = {};
    std::optional<CGridFrame> frame = {};
    std::optional<bool> wrapText = {};
    std::optional<bool> rightToLeft = {};       // follows the letters of the text unless it is set
    std::optional<CGridEllipsis> ellipsis = {}; // Dots unless said otherwise
    std::optional<CGridFormat> format = {};
    std::optional<int> places = {};     // behind the decimal point; 13 unless said otherwise
    std::optional<bool> floatCell = {}; // the text may run on over empty neighbours
    std::optional<bool> floatOver = {}; // a neighbour's text may run over this cell

    std::optional<bool> readOnly = {};
    std::optional<bool> enabled = {}; // only an enabled cell can be the current one
    std::optional<bool> triState = {};
    std::optional<bool> allowEnter = {};                // a text of several lines
    std::optional<bool> autoSize = {};                  // its row or column grows while it is typed
    std::optional<bool> scrollBar = {};                 // beside an open text of several lines
    std::optional<int> maxLength = {};                  // in characters
    std::optional<double> validMin = {}, validMax = {}; // a text that is no number counts as 0
    std::optional<std::string> validWarning = {}; // the message for a number outside these limits

    std::optional<std::string> baseStyle = {}; // see CGridStylesMap
    CGridUserAttributeMap userAttributes = {}; // whatever a table keeps with its cells

    enum Mode {
        Override, // what the source has replaces what is here
        Apply,    // what is here stays
        Copy,
        Exclude, // what the source has is taken away here
    };
    void ChangeStyle(const CGridStyle& source, Mode mode);
    bool IsEmpty() const;
    QMargins GetBorderWidths() const; // texts move in by them
    void MakeBlackAndWhite();         // for paper
};

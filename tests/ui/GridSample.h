#pragma once
#include "grid/GridWnd.h"

#include <cmath>

// A table with everything that tables can do: a hundred thousand lessons. Shown by programs/grid-sample.
class CGridSample : public CGridWnd
{
public:
    enum Column {
        Pupil = 1,
        Date,
        Instrument,
        Method,
        Days,
        Done,
        Minutes,
        Fee,
        Notes,
        Ring,
        Last = Ring
    };
    static constexpr int Headings =
        2; // the title and the names of the columns, which are cells here

    explicit CGridSample(int lessons = 100000);

    int rings = 0; // how often a button was pressed

private:
    void OnCellMouseNotify(int row, int col) override { rings += col == Ring; }
    void SetUpColumns();
    void FillRow(int row);
};

inline CGridSample::CGridSample(int lessons)
{
    SetColCount(Last);
    SetRowCount(lessons + Headings);
    HideRows(0, 0);
    SetUpColumns();
    for (int row = Headings + 1; row <= GetRowCount(); ++row)
        FillRow(row);
    const auto put = [this](int row, int col, const char* text) {
        SetValueForRange(CGridCellRange::Cell(row, col), text);
    };
    put(1, Pupil, "Lessons");
    SetCoveredCells(CGridCellRange::Cells(1, Pupil, 1, Last));
    static constexpr const char* Names[] = { "",       "Pupil", "Date", "Instrument",
                                             "Method", "Days",  "Done", "Minutes",
                                             "Fee",    "Notes", "Ring" };
    for (int col = Pupil; col <= Last; ++col)
        put(Headings, col, Names[col]);
    SetCoveredCells(CGridCellRange::Cells(5, Notes, 7, Notes));
    HideRows(9, 10);
    SetFrozenRows(Headings, Headings);
    SetFrozenCols(1);
    SetFloatingCells(true);
    EnableResizing(true, true);
    EnableMoving(true, true);
    EnableSortingByHeader(true, true);
    SetProperties({ .verticalLines = true, .markCurrentRow = true });
    MoveCurrentCell(Headings + 1, Pupil);
}

inline void CGridSample::SetUpColumns()
{
    using Texts = std::vector<std::string>;
    const auto style = [this](int col, const CGridStyle& column, int width) {
        ApplyStyleToRange(CGridCellRange::Cols(col, col), column);
        SetColWidth(col, col, width);
    };
    style(Pupil, { .maxLength = 40 }, 140);
    style(Date, { .alignment = Qt::AlignRight, .format = CGridFormat::DayMonthYear }, 100);
    style(Instrument,
          { .control = CGridControl::ComboBox,
            .choiceList =
                [] {
                    return Texts{ "Flute", "Violin", "Piano", "Horn" };
                },
            .keptChoice = CGridChoice::PlaceFrom1 },
          110);
    style(Method,
          { .control = CGridControl::ComboEdit,
            .choiceList =
                [] {
                    return Texts{ "Scales", "Studies", "Duets" };
                } },
          120);
    style(Days,
          { .control = CGridControl::CheckList,
            .choiceList = [] { return Texts{ "Days", "Mon", "Tue", "Wed", "Thu", "Fri" }; } },
          80);
    style(Done,
          { .control = CGridControl::CheckBox, .alignment = Qt::AlignHCenter, .triState = true },
          60);
    style(Minutes, { .alignment = Qt::AlignRight, .validMin = 0, .validMax = 600 }, 80);
    style(Fee,
          { .alignment = Qt::AlignRight,
            .negativeColor = Qt::red,
            .ellipsis = CGridEllipsis::Pounds,
            .format = CGridFormat::Dollars,
            .places = 2 },
          100);
    style(Notes, { .wrapText = true, .allowEnter = true, .autoSize = true }, 160);
    style(Ring, { .value = "Ring", .control = CGridControl::Button }, 80);
}

inline void CGridSample::FillRow(int row)
{
    static constexpr const char* Pupils[] = { "Anna", "Ben", "Clara", "David", "Emma", "Felix" };
    constexpr int FirstDay = 44562, Year = 365;
    const auto put = [&](int col, const std::string& text) {
        StoreCellStyle(row, col, { .value = text }, CGridStyle::Override);
    };
    put(Pupil, std::string(Pupils[row * 7 % 6]) + ' ' + std::to_string(row - Headings));
    put(Date, std::to_string(FirstDay + row * 37 % Year));
    put(Instrument, std::to_string(row % 4 + 1));
    put(Done, std::to_string(row % 3));
    put(Minutes, std::to_string(15 * (row * 5 % 7)));
    put(Fee, std::to_string((row * 13 % 80) - 10));
}

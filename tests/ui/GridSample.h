#pragma once
#include "grid/GridEditControl.h"
#include "grid/GridPatterns.h"
#include "grid/GridWnd.h"

#include <QPainter>
#include <QSplitter>
#include <QToolBar>
#include <QVBoxLayout>

#include <cstdlib>

// A cell type of the sample's own: up to five dots, each of them a button.
class CDotsControl : public CGridControl
{
public:
    std::vector<QRect> GetButtons(const CGridCell& cell) const override
    {
        const QRect rect = cell.GetTextRect();
        const int side = cell.option.fontMetrics.height();
        std::vector<QRect> dots;
        for (int i = 0; i < Dots; ++i)
            dots.emplace_back(rect.left() + i * side, rect.center().y() - side / 2, side, side);
        return dots;
    }
    void Draw(QPainter& painter, const CGridCell& cell) const override
    {
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(cell.option.palette.color(QPalette::Text));
        int filled = GetCount(cell.style);
        for (const QRect& dot : GetButtons(cell)) {
            painter.setBrush(filled-- > 0 ? cell.option.palette.highlight() : QBrush());
            painter.drawEllipse(dot.adjusted(2, 2, -2, -2));
        }
    }
    QSize CalcSize(const CGridCell& cell) const override
    {
        return QSize(Dots + 1, 2) * cell.option.fontMetrics.height();
    }
    // The first dot, which Space presses, counts up.
    std::optional<std::string> OnClickedButton(const CGridStyle& style, int button) override
    {
        return std::to_string(button ? button + 1 : (GetCount(style) + 1) % (Dots + 1));
    }
    bool OnTypedText(const CGridCell&, const std::string& typed, std::string& text) override
    {
        const bool isCount = typed >= "0" && typed <= std::to_string(Dots);
        text = isCount ? typed : text;
        return isCount;
    }

private:
    static constexpr int Dots = 5;
    static int GetCount(const CGridStyle& style)
    {
        return std::atoi(style.value.value_or("").c_str());
    }
};

// A text of digits: other letters are dropped as they are typed.
class CDigitsControl : public CGridEditControl
{
public:
    bool ValidateString(const std::string& text) const override
    {
        return text.find_first_not_of("0123456789") == std::string::npos;
    }
};

// A store of the sample's own: it keeps the names of the pupils in a plain list. Their column can be moved,
// so it is known by a user attribute.
class CLessonStore : public CGridData
{
public:
    static constexpr int HoldsPupils = 1;

    std::unique_ptr<CGridData> CopyStore() const override
    {
        return std::make_unique<CLessonStore>(*this);
    }
    CGridStyle FetchStyle(int row, int col) const override
    {
        CGridStyle style = CGridData::FetchStyle(row, col);
        if (IsPupil(row, col))
            style.value = m_pupils[std::size_t(row)];
        return style;
    }
    bool PutStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode) override
    {
        if (!IsPupil(row, col) || !style.value)
            return CGridData::PutStyle(row, col, style, mode);
        m_pupils[std::size_t(row)] = *style.value;
        return true;
    }
    bool OpenRows(int row, int count) override
    {
        m_pupils.insert(m_pupils.begin() + row, std::size_t(count), "");
        return CGridData::OpenRows(row, count);
    }
    bool DropRows(int first, int last) override
    {
        m_pupils.erase(m_pupils.begin() + first, m_pupils.begin() + last + 1);
        return CGridData::DropRows(first, last);
    }
    bool ShiftRowBlock(int first, int last, int destination) override
    {
        const std::vector<std::string> before = m_pupils;
        for (std::size_t row = 1; row < before.size(); ++row)
            m_pupils[std::size_t(GetPlaceAfterMove(int(row), first, last, destination))] =
                before[row];
        return CGridData::ShiftRowBlock(first, last, destination);
    }
    bool PermuteRows(int first, const std::vector<int>& order) override
    {
        const std::vector<std::string> before(m_pupils.begin() + first, m_pupils.end());
        for (std::size_t i = 0; i < order.size(); ++i)
            m_pupils[std::size_t(first) + i] = before[std::size_t(order[i])];
        return CGridData::PermuteRows(first, order);
    }

private:
    bool IsPupil(int row, int col) const
    {
        const CGridStyle* column = FetchColStyle(col);
        return row > 0 && row < int(m_pupils.size()) && column &&
               column->userAttributes.count(HoldsPupils);
    }

    std::vector<std::string> m_pupils{ "" }; // by row
};

// A table with everything that tables can do: a hundred thousand lessons.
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
        Effort,
        Notes,
        Ring,
        Last = Ring
    };
    static constexpr int Headings = 1; // the names of the columns, below their letters

    explicit CGridSample(int lessons);

    std::map<std::string, long> reached; // how often the user did what

private:
    bool Count(const char* what) { return ++reached[what]; }
    void OnCellMouseNotify(int, int) override { Count("press a button"); }
    void OnModifyCell(int, int) override { Count("edit"); }
    void UpdateSelectRange() override { Count("select"); }
    bool ConfirmDropRows(int, int, int) override { return Count("move rows"); }
    bool ConfirmDropCols(int, int, int) override { return Count("move columns"); }
    bool OnEndRowResize(int, int height) override
    {
        return Count(height ? "resize rows" : "hide rows");
    }
    bool OnEndColResize(int, int width) override
    {
        return Count(width ? "resize columns" : "hide columns");
    }
    bool StoreRowOrder(int first, const std::vector<int>& order) override
    {
        return Count("sort rows") && CGridWnd::StoreRowOrder(first, order);
    }
    bool StoreColOrder(int first, const std::vector<int>& order) override
    {
        return Count("sort columns") && CGridWnd::StoreColOrder(first, order);
    }
    void SetUpColumns();
    void FillRow(int row);
};

inline CGridSample::CGridSample(int lessons)
{
    SetData(std::make_unique<CLessonStore>());
    SetColCount(Last);
    SetRowCount(lessons + Headings);
    SetUpColumns();
    for (int row = Headings + 1; row <= GetRowCount(); ++row)
        FillRow(row);
    SetCoveredCellsRowCol(CGridCellRange::Cells(5, Notes, 7, Notes));
    SetValueForRange(CGridCellRange::Cell(3, Pupil), "Anna Magdalena, whose name is long");
    ApplyStyleToRange(CGridCellRange::Cell(4, Fee),
                      { .interior = MakePatternBrush(4, GetPaletteColor(17), Qt::white) });
    ApplyStyleToRange(CGridCellRange::Cells(8, Method, 8, Done),
                      { .value = "", .control = CGridControlId::Edit });
    SetValueForRange(CGridCellRange::Cell(8, Method), "A long text runs on over empty cells");
    HideRows(9, 10);
    SetFrozenRows(Headings, Headings);
    SetFrozenCols(1);
    SetFloatingCells(true);
    CGridParam& param = GetParam();
    param.sortsRows = param.sortsCols = param.toolTips = param.cellTips = true;
    param.activationFlags |= CGridParam::OnDoubleClick;
    MoveCurrentCell(Headings + 1, Pupil);
}

inline void CGridSample::SetUpColumns()
{
    using Texts = std::vector<std::string>;
    constexpr auto Dots = CGridControlId::FirstOwn, Digits = CGridControlId(int(Dots) + 1);
    RegisterControl(Dots, std::make_shared<CDotsControl>());
    RegisterControl(Digits, std::make_shared<CDigitsControl>());
    const auto style = [this](int col, const char* name, int width, const CGridStyle& column) {
        ApplyStyleToRange(CGridCellRange::Cols(col, col), column);
        SetValueForRange(CGridCellRange::Cell(Headings, col), name);
        SetColWidth(col, col, width);
    };
    const auto offer = [](const Texts& texts) { return [texts] { return texts; }; };
    style(Pupil, "Pupil", 130,
          { .maxLength = 40, .userAttributes = { { CLessonStore::HoldsPupils, 1 } } });
    style(Date, "Date", 100, { .alignment = Qt::AlignRight, .format = CGridFormat::DayMonthYear });
    style(Instrument, "Instrument", 100,
          { .control = CGridControlId::ComboBox,
            .choiceList = offer({ "Flute", "Violin", "Piano", "Horn" }),
            .keptChoice = CGridChoice::PlaceFrom1 });
    style(Method, "Method", 100,
          { .control = CGridControlId::ComboEdit,
            .choiceList = offer({ "Scales", "Studies", "Duets" }) });
    style(Days, "Days", 80,
          { .control = CGridControlId::CheckList,
            .choiceList = offer({ "Days", "Mon", "Tue", "Wed", "Thu", "Fri" }) });
    style(Done, "Done", 60,
          { .control = CGridControlId::CheckBox, .alignment = Qt::AlignHCenter, .triState = true });
    style(Minutes, "Minutes", 80,
          { .control = Digits,
            .toolTip = "Digits only, up to 600",
            .alignment = Qt::AlignRight,
            .validMax = 600 });
    style(Fee, "Fee", 90,
          { .alignment = Qt::AlignRight,
            .negativeColor = Qt::red,
            .ellipsis = CGridEllipsis::Pounds,
            .format = CGridFormat::Dollars,
            .places = 2 });
    style(Effort, "Effort", 100, { .control = Dots });
    style(Notes, "Notes", 150, { .wrapText = true, .allowEnter = true, .autoSize = true });
    style(Ring, "Ring", 70, { .value = "Ring", .control = CGridControlId::Button });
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
    put(Effort, std::to_string(row % 6));
}

// The window of programs/grid-sample: the table, a second view of it, and a button with a key for each
// thing that the headings offer only to the mouse.
class CGridSampleWindow : public QWidget
{
public:
    explicit CGridSampleWindow(int lessons);

    CGridSample grid;
    CGridWnd second{ grid };

private:
    CGridWnd& GetActive()
    {
        return second.hasFocus() || second.GetEditor() ? second : static_cast<CGridWnd&>(grid);
    }
    void AddCommands(QToolBar& bar);
};

inline CGridSampleWindow::CGridSampleWindow(int lessons) : grid(lessons)
{
    auto* bar = new QToolBar;
    auto* views = new QSplitter(Qt::Vertical);
    views->addWidget(&grid);
    views->addWidget(&second);
    grid.ShareScrolling(second, Qt::Horizontal);
    second.hide();
    auto* all = new QVBoxLayout(this);
    all->setContentsMargins({});
    all->addWidget(bar);
    all->addWidget(views);
    AddCommands(*bar);
    grid.setFocus();
}

inline void CGridSampleWindow::AddCommands(QToolBar& bar)
{
    constexpr int Step = 20, LeastZoom = 60, MostZoom = 200;
    const auto add = [&](const char* name, const char* key,
                         std::function<void(int row, int col)> work) {
        QAction* action = bar.addAction(name, this, [this, name, work] {
            ++grid.reached[name];
            const auto cell = GetActive().GetCurrentCell().value_or(
                CGridWnd::CCell{ CGridSample::Headings + 1, 1 });
            work(cell.row, cell.col);
        });
        action->setShortcut(QKeySequence(key));
        action->setToolTip(key);
        addAction(action);
    };
    add("Sort", "Alt+S", [this](int, int col) { grid.SortRows(col); });
    add("Row up", "Alt+U", [this](int row, int) {
        grid.MoveRows(row, row, std::max(row - 1, CGridSample::Headings + 1));
    });
    add("Column left", "Alt+L", [this](int, int col) { grid.MoveCols(col, col, col - 1); });
    add("Wider", "Alt+W",
        [this](int, int col) { grid.SetColWidth(col, col, grid.GetColWidth(col) + Step); });
    add("Fit", "Alt+F", [this](int, int) {
        grid.ResizeColWidthsToFit(
            CGridCellRange::Cells(0, 1, grid.GetLastVisibleRow(), grid.GetColCount()));
    });
    add("Hide row", "Alt+H", [this](int row, int) { grid.HideRows(row, row); });
    add("Hide column", "Alt+C", [this](int, int col) { grid.HideCols(col, col); });
    add("Show all", "Alt+A", [this](int, int) {
        grid.HideRows(0, grid.GetRowCount(), false);
        grid.HideCols(0, grid.GetColCount(), false);
    });
    add("Insert row", "Alt+I", [this](int row, int) { grid.InsertRows(row, 1); });
    add("Remove row", "Alt+R", [this](int row, int col) {
        if (grid.RemoveRows(row, row))
            GetActive().MoveCurrentCell(std::min(row, grid.GetRowCount()), col);
    });
    add("Zoom in", "Ctrl++",
        [this](int, int) { grid.SetZoom(std::min(grid.GetZoom() + Step, +MostZoom)); });
    add("Zoom out", "Ctrl+-",
        [this](int, int) { grid.SetZoom(std::max(grid.GetZoom() - Step, +LeastZoom)); });
    add("Second view", "Alt+V", [this](int, int) { second.setVisible(second.isHidden()); });
    add("Read-only", "Alt+O", [this](int, int) {
        grid.SetReadOnly(!grid.IsReadOnly());
        setWindowTitle(grid.IsReadOnly() ? "Lessons (read-only)" : "Lessons");
    });
}

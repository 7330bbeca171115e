#include "platform/ui/grid/GridWnd.h"

#include "platform/ui/MessageBox.h"
#include "platform/ui/grid/GridCellDelegate.h"
#include "platform/ui/grid/GridModel.h"

#include <QCollator>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QScrollBar>
#include <QTimer>

#include <numeric>

CGridWnd::CGridWnd(QWidget* parent) : QTableView(parent), m_model(new CGridModel(*this))
{
    constexpr int RowPadding = 12;
    setModel(m_model);
    setItemDelegate(new CGridCellDelegate(*this));
    setShowGrid(false); // the cells draw their lines
    setEditTriggers(AnyKeyPressed | EditKeyPressed);
    setTabKeyNavigation(true);
    setWordWrap(false);
    setHorizontalScrollMode(ScrollPerPixel);
    setSizeAdjustPolicy(AdjustToContents);
    verticalHeader()->setDefaultSectionSize(fontMetrics().height() + RowPadding);
    verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
    horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    horizontalHeader()->setHighlightSections(false);
    horizontalHeader()->viewport()->installEventFilter(this);
    verticalHeader()->viewport()->installEventFilter(this);
    connect(horizontalHeader(), &QHeaderView::sectionDoubleClicked, this, [this](int section) {
        const int col = section + 1;
        if (m_sortsByHeader)
            SortRows(col, col == m_sortedCol && !m_sortedDescending);
    });
    SetSelectionFlags(m_selecting);
}

CGridWnd::~CGridWnd()
{
    // The toolkit would ask a table that is half gone.
    setItemDelegate(nullptr);
    setModel(nullptr);
}

QModelIndex CGridWnd::IndexOf(int row, int col) const { return m_model->index(row - 1, col - 1); }

// ---- Rows and columns ---------------------------------------------------------------------------

bool CGridWnd::SetRowCount(int count)
{
    if (count < GetRowCount())
        return RemoveRows(count + 1, GetRowCount());
    return count == GetRowCount() || InsertRows(GetRowCount() + 1, count - GetRowCount());
}

bool CGridWnd::SetColCount(int count)
{
    if (!TransferCurrentCell())
        return false;
    if (count < GetColCount())
        m_model->RemoveCols(count + 1, GetColCount());
    else if (count > GetColCount())
        m_model->InsertCols(GetColCount() + 1, count - GetColCount());
    return true;
}

bool CGridWnd::InsertRows(int first, int count)
{
    if (!TransferCurrentCell())
        return false;
    m_model->InsertRows(first, count);
    return true;
}

bool CGridWnd::RemoveRows(int first, int last)
{
    last = std::min(last, GetRowCount());
    if (first < 1 || first > last || !TransferCurrentCell())
        return false;
    m_model->RemoveRows(first, last);
    return true;
}

bool CGridWnd::MoveRows(int first, int last, int destination)
{
    if (destination == first || !TransferCurrentCell())
        return false;
    m_model->MoveRows(first, last, destination);
    return true;
}

void CGridWnd::HideRows(int first, int last, bool hide)
{
    if (first == 0)
        horizontalHeader()->setVisible(!hide);
    for (int row = std::max(first, 1); row <= last; ++row)
        setRowHidden(row - 1, hide);
}

void CGridWnd::HideCols(int first, int last, bool hide)
{
    if (first == 0)
        verticalHeader()->setVisible(!hide);
    for (int col = std::max(first, 1); col <= last; ++col)
        setColumnHidden(col - 1, hide);
}

void CGridWnd::SetColWidth(int first, int last, int width)
{
    for (int col = first; col <= last; ++col)
        setColumnWidth(col - 1, width);
}

void CGridWnd::ResizeColWidthsToFit() { resizeColumnsToContents(); }

bool CGridWnd::SetCoveredCells(const CGridCellRange& range)
{
    const int top = range.top - 1, left = range.left - 1;
    const int oldRows = rowSpan(top, left), oldCols = columnSpan(top, left);
    const auto isFree = [this](int row, int col) {
        return rowSpan(row, col) == 1 && columnSpan(row, col) == 1;
    };
    if (!isFree(top, left)) {
        setSpan(top, left, 1, 1);
        if (!isFree(top, left)) // it only opens from its own first cell
            return false;
    }
    for (int row = top; row < range.bottom; ++row) {
        for (int col = left; col < range.right; ++col) {
            if (!isFree(row, col)) {
                if (oldRows > 1 || oldCols > 1)
                    setSpan(top, left, oldRows, oldCols);
                return false;
            }
        }
    }
    if (range.bottom > range.top || range.right > range.left)
        setSpan(top, left, range.bottom - top, range.right - left);
    return true;
}

QSize CGridWnd::sizeHint() const
{
    // Where the height is not to be had, a scroll bar must not hide the last column.
    return QTableView::sizeHint() + QSize(verticalScrollBar()->sizeHint().width(), 0);
}

void CGridWnd::showEvent(QShowEvent* event)
{
    QTableView::showEvent(event);
    horizontalHeader()->setStretchLastSection(true); // not before, or it counts in sizeHint
}

// ---- Sorting ------------------------------------------------------------------------------------

static std::optional<double> ToNumber(const std::string& text)
{
    bool isNumber;
    const double number = QString::fromStdString(text).toDouble(&isNumber);
    return isNumber ? std::optional(number) : std::nullopt;
}

template <class Key, class IsLess>
static void SortPlaces(std::vector<int>& order, const std::vector<Key>& keys, bool descending,
                       IsLess isLess)
{
    std::stable_sort(order.begin(), order.end(), [&](int a, int b) {
        const Key &first = keys[std::size_t(a)], &second = keys[std::size_t(b)];
        return descending ? isLess(second, first) : isLess(first, second);
    });
}

bool CGridWnd::SortRows(int col, bool descending)
{
    if (!TransferCurrentCell())
        return false;
    std::vector<std::string> texts;
    std::vector<double> numbers;
    bool allNumbers = true;
    for (int row = 1; row <= GetRowCount(); ++row) {
        texts.push_back(GetCellValue(row, col));
        const auto number = texts.back().empty() ? 0 : ToNumber(texts.back());
        allNumbers = allNumbers && number;
        numbers.push_back(number.value_or(0));
    }
    std::vector<int> order(texts.size());
    std::iota(order.begin(), order.end(), 0);
    if (allNumbers) {
        SortPlaces(order, numbers, descending, std::less<>());
    } else {
        const QCollator collator;
        std::vector<QCollatorSortKey> keys;
        for (const std::string& text : texts)
            keys.push_back(collator.sortKey(QString::fromStdString(text).toCaseFolded()));
        SortPlaces(order, keys, descending, std::less<>());
    }
    m_model->PermuteRows(order);
    m_sortedCol = col;
    m_sortedDescending = descending;
    horizontalHeader()->setSortIndicatorShown(true);
    horizontalHeader()->setSortIndicator(col - 1,
                                         descending ? Qt::DescendingOrder : Qt::AscendingOrder);
    return true;
}

// ---- Cells --------------------------------------------------------------------------------------

CGridStyle CGridWnd::ReadCellStyle(int row, int col) const { return m_data.FetchStyle(row, col); }

void CGridWnd::StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode)
{
    m_data.PutStyle(row, col, style, mode);
}

static std::string GetColumnLetters(int col)
{
    constexpr int Letters = 26;
    std::string text;
    for (; col > 0; col = (col - 1) / Letters)
        text.insert(text.begin(), char('A' + (col - 1) % Letters));
    return text;
}

CGridStyle CGridWnd::ComposeCellStyle(int row, int col) const
{
    CGridStyle style = ReadCellStyle(row, col);
    const auto apply = [&style](const CGridStyle* next) {
        if (next)
            style.ChangeStyle(*next, CGridStyle::Apply);
    };
    if (col > 0)
        apply(m_data.FetchRowStyle(row));
    if (row > 0 && col > 0) {
        apply(m_data.FetchColStyle(col));
        apply(m_data.FetchColStyle(0));
    } else if (col > 0) { // a heading stands where its column's texts do
        const CGridStyle* column = m_data.FetchColStyle(col);
        if (column && column->alignment && !style.alignment)
            style.alignment = column->alignment;
    }
    if (!style.value && row == 0)
        style.value = GetColumnLetters(col);
    else if (!style.value && col == 0)
        style.value = std::to_string(row);
    return style;
}

std::string CGridWnd::GetCellValue(int row, int col) const
{
    return ComposeCellStyle(row, col).value.value_or("");
}

void CGridWnd::ApplyStyleToRange(const CGridCellRange& range, const CGridStyle& style,
                                 CGridStyle::Mode mode)
{
    const auto forAll = [](int first, int last, const auto& work) {
        for (int i = first; i <= last; ++i)
            work(i);
    };
    switch (range.kind) {
    case CGridCellRange::OfTable: m_data.PutColStyle(0, style, mode); break;
    case CGridCellRange::OfRows:
        forAll(range.top, range.bottom, [&](int row) { m_data.PutRowStyle(row, style, mode); });
        break;
    case CGridCellRange::OfCols:
        forAll(range.left, range.right, [&](int col) { m_data.PutColStyle(col, style, mode); });
        break;
    case CGridCellRange::OfCells:
        forAll(range.top, range.bottom, [&](int row) {
            forAll(range.left, range.right,
                   [&](int col) { StoreCellStyle(row, col, style, mode); });
        });
        break;
    }
    m_model->TellChanged(range);
}

void CGridWnd::SetValueForRange(const CGridCellRange& range, const std::string& text)
{
    ApplyStyleToRange(range, { .value = text });
}

void CGridWnd::Redraw() { m_model->TellChanged(CGridCellRange::Table()); }

// ---- Editing ------------------------------------------------------------------------------------

std::optional<std::string> CGridWnd::OnValidateCell(int row, int col, const std::string& text)
{
    return {};
}

static std::string FormatLimit(double limit) { return QString::number(limit).toStdString(); }

static std::string DescribeLimits(const CGridStyle& style)
{
    if (style.validWarning)
        return *style.validWarning;
    if (!style.validMax)
        return "Enter a number that is at least " + FormatLimit(*style.validMin) + ".";
    if (!style.validMin)
        return "Enter a number that is at most " + FormatLimit(*style.validMax) + ".";
    return "Enter a number from " + FormatLimit(*style.validMin) + " to " +
           FormatLimit(*style.validMax) + ".";
}

std::optional<std::string> CGridWnd::FindFault(int row, int col, const std::string& text) const
{
    const CGridStyle style = ComposeCellStyle(row, col);
    if (style.validMin || style.validMax) {
        const auto number = ToNumber(text);
        if (!number || (style.validMin && *number < *style.validMin) ||
            (style.validMax && *number > *style.validMax))
            return DescribeLimits(style);
    }
    return const_cast<CGridWnd*>(this)->OnValidateCell(row, col, text);
}

void CGridWnd::StoreValue(int row, int col, const std::string& text)
{
    StoreCellStyle(row, col, { .value = text }, CGridStyle::Override);
    Redraw();
    OnCellEditFinished(row, col);
}

bool CGridWnd::TransferCurrentCell(bool store)
{
    if (!m_editor || m_isWarning)
        return !m_editor;
    const QPointer<QWidget> editor = m_editor;
    const QString text = CGridCellDelegate::GetText(editor);
    if (store && text != m_edited.data(Qt::EditRole).toString()) {
        const auto fault = FindFault(m_edited.row() + 1, m_edited.column() + 1, text.toStdString());
        if (fault) {
            m_isWarning = true; // the message takes the focus from the cell
            AfxMessageBox(*fault);
            m_isWarning = false;
            if (editor) {
                scrollTo(m_edited);
                editor->setFocus();
            }
            return false;
        }
        commitData(editor); // whoever hears of it may have closed the cell
    }
    if (editor && editor == m_editor)
        closeEditor(editor, QAbstractItemDelegate::NoHint);
    return true;
}

void CGridWnd::closeEditor(QWidget* editor, QAbstractItemDelegate::EndEditHint hint)
{
    if (editor == m_editor)
        m_editor = nullptr;
    QTableView::closeEditor(editor, hint);
}

void CGridWnd::OnEditorLeft()
{
    const std::string text = CGridCellDelegate::GetText(m_editor).toStdString();
    if (m_isWarning)
        return;
    // A message in the middle of a click on another field would swallow it.
    if (FindFault(m_edited.row() + 1, m_edited.column() + 1, text))
        QTimer::singleShot(0, this, [this] { TransferCurrentCell(); });
    else
        TransferCurrentCell();
}

void CGridWnd::OpenCell(const QModelIndex& index)
{
    if (!m_editor && index.isValid() && m_model->flags(index) & Qt::ItemIsEditable)
        edit(index);
}

void CGridWnd::ClearCurrentCell()
{
    const QModelIndex index = currentIndex();
    const auto cell = GetCurrentCell();
    if (!cell || !(m_model->flags(index) & Qt::ItemIsEditable) ||
        ComposeCellStyle(cell->row, cell->col).control == CGridControl::ComboBox ||
        !OnStartEditing(cell->row, cell->col))
        return;
    if (const auto fault = FindFault(cell->row, cell->col, ""))
        AfxMessageBox(*fault);
    else
        StoreValue(cell->row, cell->col, "");
}

// ---- The current cell ---------------------------------------------------------------------------

std::optional<CGridWnd::CCell> CGridWnd::GetCurrentCell() const
{
    const QModelIndex index = currentIndex();
    return index.isValid() ? std::optional(CCell{ index.row() + 1, index.column() + 1 })
                           : std::nullopt;
}

bool CGridWnd::MoveCurrentCell(int row, int col)
{
    const QModelIndex index = IndexOf(row, col);
    if (!(m_model->flags(index) & Qt::ItemIsEnabled) || !index.isValid() || !TransferCurrentCell())
        return false;
    setCurrentIndex(index);
    return true;
}

void CGridWnd::currentChanged(const QModelIndex& current, const QModelIndex& previous)
{
    QTableView::currentChanged(current, previous);
    if (m_marksRow)
        viewport()->update();
    if (current.isValid())
        OnCurrentCellChanged(current.row() + 1, current.column() + 1);
}

// Tab stays in its row, and Ctrl with an arrow goes to the end.
QModelIndex CGridWnd::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers)
{
    if (action == MoveNext)
        return QTableView::moveCursor(MoveRight, Qt::NoModifier);
    if (action == MovePrevious)
        return QTableView::moveCursor(MoveLeft, Qt::NoModifier);
    const bool toEnd = modifiers & Qt::ControlModifier;
    const bool isArrow =
        action == MoveUp || action == MoveDown || action == MoveLeft || action == MoveRight;
    if (!toEnd || !isArrow || !currentIndex().isValid())
        return QTableView::moveCursor(action, modifiers);
    const bool isVertical = action == MoveUp || action == MoveDown;
    const int step = action == MoveUp || action == MoveLeft ? 1 : -1;
    const int count = isVertical ? m_model->rowCount() : m_model->columnCount();
    for (int i = step > 0 ? 0 : count - 1; i >= 0 && i < count; i += step) {
        const QModelIndex index =
            isVertical ? currentIndex().siblingAtRow(i) : currentIndex().siblingAtColumn(i);
        if (!isIndexHidden(index) && m_model->flags(index) & Qt::ItemIsEnabled)
            return index;
    }
    return currentIndex();
}

void CGridWnd::keyPressEvent(QKeyEvent* event)
{
    const bool isPlain = event->modifiers() == Qt::NoModifier;
    if (isPlain && event->key() == Qt::Key_Delete) {
        ClearCurrentCell();
    } else if (isPlain && (event->key() == Qt::Key_Home || event->key() == Qt::Key_End)) {
        OpenCell(currentIndex());
        if (auto* line = qobject_cast<QLineEdit*>(m_editor))
            event->key() == Qt::Key_Home ? line->home(false) : line->end(false);
    } else if (event->key() == Qt::Key_Tab || event->key() == Qt::Key_Backtab) {
        // The toolkit opens a cell with a Tab that leads nowhere.
        setCurrentIndex(moveCursor(event->key() == Qt::Key_Tab ? MoveNext : MovePrevious, {}));
    } else {
        QTableView::keyPressEvent(event);
    }
}

// ---- The mouse ----------------------------------------------------------------------------------

void CGridWnd::mousePressEvent(QMouseEvent* event)
{
    m_pressed = QModelIndex();
    if (!TransferCurrentCell())
        return;
    m_pressed = indexAt(event->pos());
    QTableView::mousePressEvent(event);
}

void CGridWnd::mouseReleaseEvent(QMouseEvent* event)
{
    QTableView::mouseReleaseEvent(event);
    const QModelIndex index = indexAt(event->pos());
    if (event->button() != Qt::LeftButton || event->modifiers() != Qt::NoModifier ||
        !index.isValid() || index != m_pressed)
        return;
    OpenCell(index);
    if (auto* line = qobject_cast<QLineEdit*>(m_editor))
        line->setCursorPosition(line->cursorPositionAt(line->mapFrom(viewport(), event->pos())));
}

bool CGridWnd::eventFilter(QObject* object, QEvent* event)
{
    const bool isHeading =
        object == horizontalHeader()->viewport() || object == verticalHeader()->viewport();
    if (isHeading && event->type() == QEvent::MouseButtonPress && !TransferCurrentCell())
        return true;
    return QTableView::eventFilter(object, event);
}

// ---- The selection ------------------------------------------------------------------------------

void CGridWnd::SetSelectionFlags(int flags)
{
    m_selecting = flags;
    setSelectionMode(flags ? ExtendedSelection : NoSelection);
    verticalHeader()->setSectionsClickable(flags & SelectRows);
    horizontalHeader()->setSectionsClickable(flags & SelectCols || m_sortsByHeader);
    setCornerButtonEnabled(flags & SelectTable);
}

// A click or a key only makes a cell the current one; dragging selects.
QItemSelectionModel::SelectionFlags CGridWnd::selectionCommand(const QModelIndex& index,
                                                               const QEvent* event) const
{
    const auto* input = dynamic_cast<const QInputEvent*>(event);
    const bool isDrag = event && event->type() == QEvent::MouseMove;
    const bool shift = input && input->modifiers() & Qt::ShiftModifier;
    const bool ctrl = input && input->modifiers() & Qt::ControlModifier;
    if (!(m_selecting & SelectCells))
        return QItemSelectionModel::Clear;
    if ((isDrag && index != m_pressed) || (shift && m_selecting & ExtendWithShift) ||
        (ctrl && m_selecting & AddWithCtrl))
        return QTableView::selectionCommand(index, event);
    return QItemSelectionModel::Clear;
}

std::vector<CGridCellRange> CGridWnd::GetSelectedRanges() const
{
    std::vector<CGridCellRange> ranges;
    for (const QItemSelectionRange& block : selectionModel()->selection()) {
        const int top = block.top() + 1, left = block.left() + 1;
        const int bottom = block.bottom() + 1, right = block.right() + 1;
        const bool wholeRows = block.width() == GetColCount();
        const bool wholeCols = block.height() == GetRowCount();
        ranges.push_back(wholeRows && wholeCols ? CGridCellRange::Table()
                         : wholeRows            ? CGridCellRange::Rows(top, bottom)
                         : wholeCols            ? CGridCellRange::Cols(left, right)
                                                : CGridCellRange::Cells(top, left, bottom, right));
    }
    return ranges;
}

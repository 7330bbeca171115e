#include "grid/GridWnd.h"

#include "grid/GridCellDelegate.h"
#include "grid/GridCellText.h"
#include "grid/GridHeader.h"
#include "grid/GridModel.h"
#include "platform/ui/MessageBox.h"

#include <QScreen>
#include <QScrollBar>

#include <set>

CGridWnd::CGridWnd(QWidget* parent)
    : QTableView(parent), m_table(*this), m_model(new CGridModel(*this))
{
    Initialize();
    m_baseStyles["Standard"] = {};
    QFont bold;
    bold.setBold(true);
    m_baseStyles["Column Header"] = { .control = CGridControl::Header,
                                      .alignment = Qt::AlignHCenter,
                                      .font = bold };
    m_baseStyles["Row Header"] = { .control = CGridControl::Header };
}

// What one view changes in the sizes, the others follow.
CGridWnd::CGridWnd(CGridWnd& sameCells, QWidget* parent)
    : QTableView(parent), m_table(sameCells.m_table), m_model(m_table.m_model)
{
    Initialize();
    CopyLook(sameCells);
    const auto follow = [](QHeaderView* leader, QHeaderView* follower) {
        connect(leader, &QHeaderView::sectionResized, follower, [=](int section, int, int size) {
            if (size && !follower->isSectionHidden(section))
                follower->resizeSection(section, size);
        });
    };
    for (const auto header : { &QTableView::horizontalHeader, &QTableView::verticalHeader }) {
        follow((m_table.*header)(), (this->*header)());
        follow((this->*header)(), (m_table.*header)());
    }
}

void CGridWnd::ShareScrolling(CGridWnd& neighbour, Qt::Orientation orientation)
{
    const auto getBar = [orientation](CGridWnd& view) {
        return orientation == Qt::Vertical ? view.verticalScrollBar() : view.horizontalScrollBar();
    };
    QScrollBar *mine = getBar(*this), *other = getBar(neighbour);
    connect(mine, &QScrollBar::valueChanged, other, &QScrollBar::setValue);
    connect(other, &QScrollBar::valueChanged, mine, &QScrollBar::setValue);
    other->setValue(mine->value());
}

void CGridWnd::Initialize()
{
    constexpr int RowPadding = 20, ScrollMs = 30;
    m_rowHeader = new CGridHeader(Qt::Vertical, *this);
    m_colHeader = new CGridHeader(Qt::Horizontal, *this);
    setVerticalHeader(m_rowHeader);
    setHorizontalHeader(m_colHeader);
    setModel(m_model);
    setItemDelegate(new CGridCellDelegate(*this));
    setEditTriggers(AnyKeyPressed | EditKeyPressed);
    setTabKeyNavigation(true);
    setWordWrap(false);
    setHorizontalScrollMode(ScrollPerPixel);
    setVerticalScrollMode(ScrollPerPixel);
    setSizeAdjustPolicy(AdjustToContents);
    m_rowHeader->setDefaultSectionSize(fontMetrics().height() + RowPadding);
    m_rowHeader->setDefaultAlignment(Qt::AlignRight | Qt::AlignVCenter);
    m_colHeader->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    EnableResizing(false, true);
    SetSelectionFlags(m_selecting);
    m_scrolling.setInterval(ScrollMs);
    connect(&m_scrolling, &QTimer::timeout, this, &CGridWnd::ScrollWithMouse);
    const auto showCovered = [this] { ShowCoveredCells(); };
    connect(m_model, &CGridModel::rowsInserted, this, showCovered);
    connect(m_model, &CGridModel::rowsRemoved, this, showCovered);
    connect(m_model, &CGridModel::rowsMoved, this, showCovered);
    connect(m_model, &CGridModel::columnsInserted, this, showCovered);
    connect(m_model, &CGridModel::columnsRemoved, this, showCovered);
    connect(m_model, &CGridModel::columnsMoved, this, showCovered);
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this, [this] {
        m_rowHeader->viewport()->update();
        m_colHeader->viewport()->update();
    });
    m_table.m_views.push_back(this);
}

CGridWnd::~CGridWnd()
{
    std::erase(m_table.m_views, this);
    // The toolkit would ask a table that is half gone.
    setItemDelegate(nullptr);
    setModel(nullptr);
}

void CGridWnd::CopyLook(const CGridWnd& other)
{
    m_colHeader->restoreState(other.m_colHeader->saveState());
    m_rowHeader->restoreState(other.m_rowHeader->saveState());
    m_colHeader->setVisible(!other.m_colHeader->isHidden());
    m_rowHeader->setVisible(!other.m_rowHeader->isHidden());
    m_properties = other.m_properties;
    setFont(other.font());
    SetFrozenRows(other.m_frozenRows, other.m_headerRows);
    SetFrozenCols(other.m_frozenCols, other.m_headerCols);
    SetFloatingCells(other.m_floats);
    m_isReadOnly = other.m_isReadOnly;
    ShowCoveredCells();
}

void CGridWnd::CopyFrom(const CGridWnd& other)
{
    if (&other.m_table == &m_table || !StoreOpenCells())
        return;
    m_model->Replace([&] {
        m_table.m_data = other.m_table.m_data;
        m_table.m_baseStyles = other.m_table.m_baseStyles;
        m_table.m_covered = other.m_table.m_covered;
    });
    CopyLook(other);
}

QModelIndex CGridWnd::IndexOf(int row, int col) const { return m_model->index(row - 1, col - 1); }

// ---- Rows and columns ---------------------------------------------------------------------------

int CGridWnd::GetRowCount() const { return m_table.m_data.RowCount(); }
int CGridWnd::GetColCount() const { return m_table.m_data.ColCount(); }

bool CGridWnd::StoreOpenCells()
{
    return std::all_of(m_table.m_views.begin(), m_table.m_views.end(),
                       [](CGridWnd* view) { return view->TransferCurrentCell(); });
}

bool CGridWnd::SetRowCount(int count)
{
    if (count < GetRowCount())
        return RemoveRows(count + 1, GetRowCount());
    return count == GetRowCount() || InsertRows(GetRowCount() + 1, count - GetRowCount());
}

bool CGridWnd::SetColCount(int count)
{
    if (count < GetColCount())
        return RemoveCols(count + 1, GetColCount());
    return count == GetColCount() || InsertCols(GetColCount() + 1, count - GetColCount());
}

bool CGridWnd::InsertRows(int first, int count)
{
    if (count < 1 || first < 1 || first > GetRowCount() + 1 || !StoreOpenCells())
        return false;
    m_model->InsertRows(first, count);
    return true;
}

bool CGridWnd::InsertCols(int first, int count)
{
    if (count < 1 || first < 1 || first > GetColCount() + 1 || !StoreOpenCells())
        return false;
    m_model->InsertCols(first, count);
    return true;
}

bool CGridWnd::RemoveRows(int first, int last)
{
    last = std::min(last, GetRowCount());
    if (first < 1 || first > last || !StoreOpenCells())
        return false;
    m_model->RemoveRows(first, last);
    return true;
}

bool CGridWnd::RemoveCols(int first, int last)
{
    last = std::min(last, GetColCount());
    if (first < 1 || first > last || !StoreOpenCells())
        return false;
    m_model->RemoveCols(first, last);
    return true;
}

static bool CanMove(int first, int last, int destination, int count)
{
    return first >= 1 && first <= last && last <= count && destination != first &&
           destination >= 1 && destination + last - first <= count;
}

bool CGridWnd::MoveRows(int first, int last, int destination)
{
    if (!CanMove(first, last, destination, GetRowCount()) || !StoreOpenCells())
        return false;
    m_model->MoveRows(first, last, destination);
    return true;
}

bool CGridWnd::MoveCols(int first, int last, int destination)
{
    if (!CanMove(first, last, destination, GetColCount()) || !StoreOpenCells())
        return false;
    m_model->MoveCols(first, last, destination);
    return true;
}

void CGridWnd::HideRows(int first, int last, bool hide)
{
    if (hide && last > 0 && !StoreOpenCells())
        return;
    if (first == 0)
        horizontalHeader()->setVisible(!hide);
    for (CGridWnd* view : m_table.m_views) {
        for (int row = std::max(first, 1); row <= last; ++row)
            view->setRowHidden(row - 1, hide);
    }
}

void CGridWnd::HideCols(int first, int last, bool hide)
{
    if (hide && last > 0 && !StoreOpenCells())
        return;
    if (first == 0)
        verticalHeader()->setVisible(!hide);
    for (CGridWnd* view : m_table.m_views) {
        for (int col = std::max(first, 1); col <= last; ++col)
            view->setColumnHidden(col - 1, hide);
    }
}

void CGridWnd::SetRowHeight(int first, int last, int height)
{
    for (int row = first; row <= last; ++row)
        setRowHeight(row - 1, height);
}

void CGridWnd::SetColWidth(int first, int last, int width)
{
    for (int col = first; col <= last; ++col)
        setColumnWidth(col - 1, width);
}

void CGridWnd::ResizeRowHeightsToFit(int first, int last)
{
    for (int row = first; row <= last; ++row)
        resizeRowToContents(row - 1);
}

void CGridWnd::ResizeColWidthsToFit() { resizeColumnsToContents(); }

void CGridWnd::SetFrozenRows(int count, int headers)
{
    m_frozenRows = count;
    m_headerRows = headers;
    m_rowHeader->Freeze(count);
    updateGeometries();
    Redraw();
}

void CGridWnd::SetFrozenCols(int count, int headers)
{
    m_frozenCols = count;
    m_headerCols = headers;
    m_colHeader->Freeze(count);
    updateGeometries();
    Redraw();
}

void CGridWnd::EnableResizing(bool rows, bool cols)
{
    m_rowHeader->setSectionResizeMode(rows ? QHeaderView::Interactive : QHeaderView::Fixed);
    m_colHeader->setSectionResizeMode(cols ? QHeaderView::Interactive : QHeaderView::Fixed);
}

void CGridWnd::EnableMoving(bool rows, bool cols)
{
    m_canMoveRows = rows;
    m_canMoveCols = cols;
}

bool CGridWnd::SetCoveredCells(const CGridCellRange& range)
{
    if (!m_table.m_covered.Set(range))
        return false;
    for (CGridWnd* view : m_table.m_views)
        view->ShowCoveredCells();
    return true;
}

std::optional<CGridCellRange> CGridWnd::GetCoveredCells(int row, int col) const
{
    return m_table.m_covered.Find(row, col);
}

void CGridWnd::ShowCoveredCells()
{
    clearSpans();
    for (const CGridCellRange& range : m_table.m_covered.GetAll())
        setSpan(range.top - 1, range.left - 1, range.bottom - range.top + 1,
                range.right - range.left + 1);
    viewport()->update();
    const auto current = GetCurrentCell();
    const auto covered = current ? GetCoveredCells(current->row, current->col) : std::nullopt;
    if (covered && *current != CCell{ covered->top, covered->left })
        MoveCurrentCell(covered->top, covered->left);
}

QSize CGridWnd::sizeHint() const
{
    // Where the height is not to be had, a scroll bar must not hide the last column.
    return QTableView::sizeHint() + QSize(verticalScrollBar()->sizeHint().width(), 0);
}

// All columns, if the screen has the room: dialogs would take no more than two thirds of it.
QSize CGridWnd::minimumSizeHint() const
{
    constexpr double MostOfScreen = 0.8;
    const QSize least = QTableView::minimumSizeHint();
    if (sizeAdjustPolicy() != AdjustToContents)
        return least;
    const int room = int(MostOfScreen * screen()->availableGeometry().width());
    const int needed =
        horizontalHeader()->stretchLastSection() ? m_neededWidth : sizeHint().width();
    return { std::max(std::min(needed, room), least.width()), least.height() };
}

void CGridWnd::showEvent(QShowEvent* event)
{
    if (!horizontalHeader()->stretchLastSection())
        m_neededWidth = sizeHint().width();
    QTableView::showEvent(event);
    horizontalHeader()->setStretchLastSection(true); // not before, or it counts in sizeHint
}

// ---- Looks --------------------------------------------------------------------------------------

void CGridWnd::SetProperties(const CGridProperties& properties)
{
    SetZoom(properties.zoom);
    m_properties = properties;
    Redraw();
}

void CGridWnd::MarkCurrentRow(bool mark)
{
    m_properties.markCurrentRow = mark;
    viewport()->update();
}

void CGridWnd::SetZoom(int percent)
{
    if (percent < 1 || percent == m_properties.zoom)
        return;
    const double factor = double(percent) / m_properties.zoom;
    m_properties.zoom = percent;
    QFont scaled = font();
    scaled.setPointSizeF(scaled.pointSizeF() * factor);
    setFont(scaled);
    for (QHeaderView* header : { horizontalHeader(), verticalHeader() }) {
        const int usual = header->defaultSectionSize();
        header->setDefaultSectionSize(int(std::lround(usual * factor)));
        for (int i = 0; i < header->count(); ++i) {
            const int size = header->sectionSize(i);
            if (size && size != header->defaultSectionSize())
                header->resizeSection(i, int(std::lround(size * factor)));
        }
    }
}

void CGridWnd::SetReadOnly(bool readOnly)
{
    if (!readOnly || StoreOpenCells())
        m_isReadOnly = readOnly;
}

void CGridWnd::SetFloatingCells(bool floating)
{
    m_floats = floating;
    viewport()->update();
}

void CGridWnd::SetBaseStyle(const std::string& name, const CGridStyle& style)
{
    m_table.m_baseStyles[name] = style;
    Redraw();
}

const CGridStyle* CGridWnd::FindBaseStyle(const std::string& name) const
{
    const auto found = m_table.m_baseStyles.find(name);
    return found == m_table.m_baseStyles.end() ? nullptr : &found->second;
}

bool CGridWnd::RemoveBaseStyle(const std::string& name)
{
    const bool removed = m_table.m_baseStyles.erase(name);
    Redraw();
    return removed;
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
    if (&m_table != this)
        return m_table.ComposeCellStyle(row, col);
    CGridStyle style = ReadCellStyle(row, col);
    const auto apply = [&style](const CGridStyle* next) {
        if (next)
            style.ChangeStyle(*next, CGridStyle::Apply);
    };
    const bool isInHeaderRow = row <= m_headerRows, isInHeaderCol = col <= m_headerCols;
    if (!isInHeaderCol)
        apply(m_data.FetchRowStyle(row));
    if (!isInHeaderRow && col > 0)
        apply(m_data.FetchColStyle(col));
    if (!isInHeaderRow && !isInHeaderCol)
        apply(m_data.FetchColStyle(0));
    if (row == 0 && col > 0) { // a heading stands where its column's texts do
        const CGridStyle* column = m_data.FetchColStyle(col);
        if (column && column->alignment && !style.alignment)
            style.alignment = column->alignment;
    }
    std::set<std::string> used;
    while (style.baseStyle && used.insert(*style.baseStyle).second)
        apply(FindBaseStyle(*std::exchange(style.baseStyle, {})));
    if (row > 0 && col > 0) {
        if (isInHeaderRow)
            apply(FindBaseStyle("Column Header"));
        if (isInHeaderCol)
            apply(FindBaseStyle("Row Header"));
        apply(FindBaseStyle("Standard"));
    }
    if (!style.value && row == 0)
        style.value = GetColumnLetters(col);
    else if (!style.value && col == 0)
        style.value = std::to_string(row);
    return style;
}

std::string CGridWnd::GetCellValue(int row, int col) const
{
    const auto own = m_table.ReadCellStyle(row, col).value; // what most cells have
    return own ? *own : ComposeCellStyle(row, col).value.value_or("");
}

std::string CGridWnd::GetCellText(int row, int col) const
{
    return GetShownText(ComposeCellStyle(row, col));
}

void CGridWnd::ApplyStyleToRange(const CGridCellRange& range, const CGridStyle& style,
                                 CGridStyle::Mode mode)
{
    CGridData& data = m_table.m_data;
    const auto forAll = [](int first, int last, const auto& work) {
        for (int i = first; i <= last; ++i)
            work(i);
    };
    switch (range.kind) {
    case CGridCellRange::OfTable: data.PutColStyle(0, style, mode); break;
    case CGridCellRange::OfRows:
        forAll(range.top, range.bottom, [&](int row) { data.PutRowStyle(row, style, mode); });
        break;
    case CGridCellRange::OfCols:
        forAll(range.left, range.right, [&](int col) { data.PutColStyle(col, style, mode); });
        break;
    case CGridCellRange::OfCells:
        forAll(range.top, range.bottom, [&](int row) {
            forAll(range.left, range.right,
                   [&](int col) { m_table.StoreCellStyle(row, col, style, mode); });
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

std::optional<std::string> CGridWnd::FindFault(int row, int col, const std::string& edited) const
{
    const CGridStyle style = ComposeCellStyle(row, col);
    return FindFault(row, col, style, GetKeptText(style, edited));
}

std::optional<std::string> CGridWnd::FindFault(int row, int col, const CGridStyle& style,
                                               const std::string& text) const
{
    if ((style.validMin || style.validMax) && !text.empty()) {
        const auto number = ParseGridNumber(text);
        if (!number || (style.validMin && number->value < *style.validMin) ||
            (style.validMax && number->value > *style.validMax))
            return DescribeLimits(style);
    }
    return m_table.OnValidateCell(row, col, text);
}

// Also by a click: what has a box or a field.
bool CGridWnd::CanEdit(const CGridStyle& style) const
{
    const CGridControl control = style.control.value_or(CGridControl::Edit);
    return style.enabled.value_or(true) && !style.readOnly.value_or(false) && !m_isReadOnly &&
           control != CGridControl::Static && control != CGridControl::Header &&
           control != CGridControl::Button;
}

void CGridWnd::StoreValue(int row, int col, const std::string& text)
{
    m_table.StoreCellStyle(row, col, { .value = text }, CGridStyle::Override);
    if (!m_isStoringMany)
        m_model->TellChanged(CGridCellRange::Cells(1, 1, GetRowCount(), GetColCount()));
    m_table.OnCellEditFinished(row, col);
}

// True: it holds the text now, or it is not for texts.
bool CGridWnd::PutText(int row, int col, const std::string& edited)
{
    const CGridStyle style = ComposeCellStyle(row, col);
    const auto choice = style.control == CGridControl::ComboBox && !edited.empty()
                            ? FindChoice(style, edited)
                            : std::optional(edited);
    const std::string text = GetKeptText(style, choice.value_or(edited));
    if (!CanEdit(style) || GetEditedText(style) == edited || style.value.value_or("") == text ||
        !m_table.OnStartEditing(row, col))
        return true;
    const auto fault = choice ? FindFault(row, col, style, text)
                              : std::optional("The list of this cell has no \"" + edited + "\".");
    if (fault) {
        selectionModel()->clearSelection();
        MoveCurrentCell(row, col);
        AfxMessageBox(*fault);
        return false;
    }
    StoreValue(row, col, text);
    return true;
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

bool CGridWnd::IsOnCheckBox(const QModelIndex& index, const QPoint& point) const
{
    const CGridStyle style = ComposeCellStyle(index.row() + 1, index.column() + 1);
    return style.control == CGridControl::CheckBox &&
           static_cast<const CGridCellDelegate*>(itemDelegate())
               ->GetCheckRect(visualRect(index), style)
               .contains(point);
}

void CGridWnd::PressCell(const QModelIndex& index)
{
    const int row = index.row() + 1, col = index.column() + 1;
    const CGridStyle style = ComposeCellStyle(row, col);
    if (style.control == CGridControl::CheckBox) {
        const int states = style.triState.value_or(false) ? 3 : 2;
        const int next = (std::atoi(style.value.value_or("").c_str()) + 1) % states;
        if (!CanEdit(style) || !PutText(row, col, std::to_string(next)))
            return;
    } else if (m_isReadOnly || style.readOnly.value_or(false) || !style.enabled.value_or(true)) {
        return;
    }
    m_table.OnCellMouseNotify(row, col);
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
    const auto covered = GetCoveredCells(row, col);
    const QModelIndex index = covered ? IndexOf(covered->top, covered->left) : IndexOf(row, col);
    if (!(m_model->flags(index) & Qt::ItemIsEnabled) || !index.isValid() || !TransferCurrentCell())
        return false;
    setCurrentIndex(index);
    return true;
}

void CGridWnd::currentChanged(const QModelIndex& current, const QModelIndex& previous)
{
    QTableView::currentChanged(current, previous);
    if (!m_isExtending) {
        m_anchor = current;
        m_selectedBefore = {};
        if (IsList())
            SelectTo(current, SelectingRows);
    }
    viewport()->update(); // the marked row, and cells that the toolkit looks for elsewhere
    m_rowHeader->viewport()->update();
    m_colHeader->viewport()->update();
    if (current.isValid())
        OnCurrentCellChanged(current.row() + 1, current.column() + 1);
}

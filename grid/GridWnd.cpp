#include "grid/GridWnd.h"

#include "grid/GridCellDelegate.h"
#include "grid/GridComboBox.h"
#include "grid/GridEditControl.h"
#include "grid/GridHeaderView.h"
#include "grid/GridModel.h"

#include <QScrollBar>

#include <set>
#include <utility>

// ---- Views --------------------------------------------------------------------------------------

CGridWnd::CGridWnd(QWidget* parent)
    : QTableView(parent), m_table(*this), m_shared(std::make_shared<CShared>()),
      m_model(new CGridModel(*this))
{
    m_shared->controls = {
        { CGridControlId::Static, std::make_shared<CGridStatic>() },
        { CGridControlId::Header, std::make_shared<CGridHeader>() },
        { CGridControlId::Edit, std::make_shared<CGridEditControl>() },
        { CGridControlId::CheckBox, std::make_shared<CGridCheckBox>() },
        { CGridControlId::ComboBox, std::make_shared<CGridComboBox>() },
        { CGridControlId::ComboEdit, std::make_shared<CGridComboBox>(true) },
        { CGridControlId::CheckList, std::make_shared<CGridCheckListComboBox>() },
        { CGridControlId::Button, std::make_shared<CGridPushbutton>() },
    };
    Initialize();
}

CGridWnd::CGridWnd(CGridWnd& sameCells, QWidget* parent)
    : QTableView(parent), m_table(sameCells.m_table), m_shared(sameCells.m_shared),
      m_model(sameCells.m_model)
{
    Initialize();
    setFont(sameCells.font());
    m_fontZoom = sameCells.m_fontZoom;
    m_rowHeader->CopySizes(*sameCells.m_rowHeader);
    m_colHeader->CopySizes(*sameCells.m_colHeader);
    FollowTable();
    sameCells.OnSelectionChanged();
    if (GetParam().keepCurrentCell)
        selectionModel()->setCurrentIndex(sameCells.currentIndex(), QItemSelectionModel::NoUpdate);
}

void CGridWnd::Initialize()
{
    constexpr int RowPadding = 20;
    m_rowHeader = new CGridHeaderView(Qt::Vertical, *this);
    m_colHeader = new CGridHeaderView(Qt::Horizontal, *this);
    m_delegate = new CGridCellDelegate(*this);
    setVerticalHeader(m_rowHeader);
    setHorizontalHeader(m_colHeader);
    setModel(m_model);
    setItemDelegate(m_delegate);
    setEditTriggers(AnyKeyPressed | EditKeyPressed);
    setTabKeyNavigation(true);
    setWordWrap(false);
    setHorizontalScrollMode(ScrollPerPixel);
    setVerticalScrollMode(ScrollPerPixel);
    setSizeAdjustPolicy(AdjustToContents);
    setMouseTracking(true); // for the shape of the pointer
    for (const QScrollBar* bar : { verticalScrollBar(), horizontalScrollBar() })
        connect(bar, &QScrollBar::actionTriggered, this, &CGridWnd::CloseTornCell);
    m_rowHeader->setDefaultSectionSize(fontMetrics().height() + RowPadding);
    connect(&m_scrolling, &QTimer::timeout, this, &CGridWnd::ScrollWithMouse);
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &CGridWnd::OnSelectionChanged);
    m_shared->views.push_back(this);
}

CGridWnd::~CGridWnd()
{
    std::erase(m_shared->views, this);
    // Otherwise the destructor of QTableView would call back into this half-destroyed object.
    m_editor = nullptr;
    setItemDelegate(nullptr);
    setModel(nullptr);
}

void CGridWnd::ShareScrolling(CGridWnd& neighbour, Qt::Orientation orientation)
{
    const bool ofRows = orientation == Qt::Vertical;
    neighbour.GetHeader(!ofRows).MakeLaterPane();
    FollowTable();
    const auto follow = [shared = m_shared.get()](QScrollBar& leader, QScrollBar& follower) {
        connect(&leader, &QScrollBar::valueChanged, &follower, [shared, &leader, &follower] {
            // A follower that cannot scroll as far must not hold the leader back.
            if (std::exchange(shared->isPassingScroll, true))
                return;
            follower.setValue(leader.value());
            shared->isPassingScroll = false;
        });
    };
    QScrollBar &mine = GetHeader(ofRows).GetScrollBar(),
               &other = neighbour.GetHeader(ofRows).GetScrollBar();
    other.setValue(mine.value());
    follow(mine, other);
    follow(other, mine);
}

void CGridWnd::FollowTable()
{
    for (CGridWnd* view : m_shared->views) {
        view->m_rowHeader->Freeze(m_shared->frozenRows, m_shared->headerRows);
        view->m_colHeader->Freeze(m_shared->frozenCols, m_shared->headerCols);
        view->updateGeometries();
        view->ShowCoveredCells();
    }
    Redraw();
}

void CGridWnd::CopyFrom(const CGridWnd& other)
{
    if (other.m_shared == m_shared || !StoreOpenCells())
        return;
    static_cast<CSetUp&>(*m_shared) = *other.m_shared;
    m_shared->data = other.GetData().CopyStore();
    m_model->TellReplaced();
    for (CGridWnd* view : m_shared->views) {
        view->setFont(other.font());
        view->m_fontZoom = other.m_fontZoom;
        view->m_rowHeader->CopySizes(*other.m_rowHeader);
        view->m_colHeader->CopySizes(*other.m_colHeader);
    }
    FollowTable();
    for (const CGridCellRange& range : other.CopySelectedRanges())
        SelectRange(range);
}

bool CGridWnd::SetData(std::unique_ptr<CGridData> data)
{
    return Restructure(
        [&] {
            m_shared->data = std::move(data);
            return true;
        },
        [this] {
            m_shared->covered = {};
            m_model->TellReplaced();
        });
}

QModelIndex CGridWnd::IndexOf(int row, int col) const { return m_model->index(row - 1, col - 1); }

QSize CGridWnd::sizeHint() const
{
    // Leaves room for a scroll bar, which would hide the last column when not all rows fit.
    return QTableView::sizeHint() + QSize(verticalScrollBar()->sizeHint().width(), 0);
}

// ---- Switches and looks -------------------------------------------------------------------------

void CGridWnd::SetReadOnly(bool readOnly)
{
    if (!StoreOpenCells())
        return;
    m_shared->isReadOnly = readOnly;
    Redraw();
}

bool CGridWnd::IsProtected(const CGridStyle& cell) const
{
    return GetParam().readOnlyProtection && (IsReadOnly() || cell.readOnly.value_or(false));
}

bool CGridWnd::LockUpdate(bool lock)
{
    for (CGridWnd* view : m_shared->views)
        view->setUpdatesEnabled(!lock);
    return std::exchange(m_shared->isUpdateLocked, lock);
}

bool CGridWnd::ChangeProperties(const CGridProperties& properties)
{
    if (IsProtected())
        return false;
    m_shared->properties = properties;
    SetZoom(properties.zoom);
    return true;
}

void CGridWnd::SetFloatingCells(bool floating)
{
    m_shared->floats = floating;
    Redraw();
}

bool CGridWnd::ChangeStylesMap(const CGridStylesMap& styles)
{
    if (IsProtected())
        return false;
    m_shared->styles = styles;
    Redraw();
    return true;
}

bool CGridWnd::ChangeBaseStyle(const std::string& name, const CGridStyle& style,
                               CGridStyle::Mode mode)
{
    CGridStylesMap styles = GetStylesMap();
    const CGridStyle* present = styles.FindBaseStyle(name);
    CGridStyle changed = present ? *present : CGridStyle();
    changed.ChangeStyle(style, mode);
    styles.AddBaseStyleByName(name, changed);
    return ChangeStylesMap(styles);
}

void CGridWnd::RegisterControl(CGridControlId id, std::shared_ptr<CGridControl> control)
{
    m_shared->controls[id] = std::move(control);
    Redraw();
}

CGridControl& CGridWnd::GetRegisteredControl(CGridControlId id) const
{
    const auto found = m_shared->controls.find(id);
    return found == m_shared->controls.end() ? *m_shared->controls.at(CGridControlId::Edit)
                                             : *found->second;
}

CGridControl& CGridWnd::GetControl(const CGridStyle& style) const
{
    return GetRegisteredControl(style.control.value_or(CGridControlId::Edit));
}

// ---- Names of ranges ----------------------------------------------------------------------------

bool CGridWnd::SetRangeName(const std::string& name, const CGridCellRange& range)
{
    if (IsProtected() || !m_shared->data->DefineRangeName(name, range))
        return false;
    Recalc();
    return true;
}

std::optional<CGridCellRange> CGridWnd::GetRangeName(const std::string& name) const
{
    return GetData().LookupRangeName(name);
}

bool CGridWnd::DeleteRangeName(const std::string& name)
{
    if (IsProtected() || !m_shared->data->RemoveRangeName(name))
        return false;
    Recalc();
    return true;
}

// ---- Cells --------------------------------------------------------------------------------------

CGridStyle CGridWnd::ReadCellStyle(int row, int col) const
{
    return GetData().FetchStyle(row, col);
}

std::optional<CGridStyle> CGridWnd::ReadRangeStyle(const CGridCellRange& range) const
{
    const CGridStyle* style =
        range.kind == CGridCellRange::OfRows   ? GetData().FetchRowStyle(range.top)
        : range.kind == CGridCellRange::OfCols ? GetData().FetchColStyle(range.left)
                                               : GetData().FetchTableStyle();
    return style ? std::optional(*style) : std::nullopt;
}

bool CGridWnd::StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode)
{
    return m_shared->data->PutStyle(row, col, style, mode);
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
    const auto applyRange = [&](const CGridCellRange& range) {
        if (const auto next = ReadRangeStyle(range))
            apply(&*next);
    };
    const bool isInHeaderRow = row <= GetHeaderRows(), isInHeaderCol = col <= GetHeaderCols();
    if (!isInHeaderCol)
        applyRange(CGridCellRange::Rows(row, row));
    if (!isInHeaderRow)
        applyRange(CGridCellRange::Cols(col, col));
    if (!isInHeaderRow && !isInHeaderCol)
        applyRange(CGridCellRange::Table());
    const CGridStylesMap& styles = GetStylesMap();
    std::set<std::string> used;
    while (style.baseStyle && used.insert(*style.baseStyle).second)
        apply(styles.FindBaseStyle(*std::exchange(style.baseStyle, {})));
    if (isInHeaderRow)
        apply(styles.FindBaseStyle(CGridStylesMap::ColumnHeader));
    if (isInHeaderCol)
        apply(styles.FindBaseStyle(CGridStylesMap::RowHeader));
    if (row == 0 && col > 0 && !style.alignment) // a heading stands where its column's texts do
        style.alignment =
            ReadRangeStyle(CGridCellRange::Cols(col, col)).value_or(CGridStyle()).alignment;
    if (!style.value && row == 0 && GetParam().columnLetters)
        style.value = GetColumnLetters(col);
    else if (!style.value && row > 0 && col == 0 && GetParam().rowNumbers)
        style.value = std::to_string(row);
    apply(styles.FindBaseStyle(CGridStylesMap::Standard));
    return style;
}

std::string CGridWnd::GetCellValue(int row, int col) const
{
    const auto own = m_table.ReadCellStyle(row, col).value; // what most cells have
    return own ? *own : ComposeCellStyle(row, col).value.value_or("");
}

std::string CGridWnd::GetShownText(const CGridStyle& style) const
{
    if (GetParam().plainStoredValues && style.control != CGridControlId::CheckBox)
        return style.value.value_or("");
    return GetControl(style).GetControlText(style);
}

std::string CGridWnd::GetCellText(int row, int col) const
{
    return GetShownText(ComposeCellStyle(row, col));
}

bool CGridWnd::ApplyStyleToRange(const CGridCellRange& range, const CGridStyle& style,
                                 CGridStyle::Mode mode)
{
    if (IsProtected() || range.top < 0 || range.left < 0)
        return false;
    CGridData& data = *m_shared->data;
    bool isStored = false;
    for (int row = range.top; row <= range.bottom; ++row) {
        for (int col = range.left; col <= range.right; ++col) {
            switch (range.kind) {
            case CGridCellRange::OfTable: isStored |= data.PutTableStyle(style, mode); break;
            case CGridCellRange::OfRows: isStored |= data.PutRowStyle(row, style, mode); break;
            case CGridCellRange::OfCols: isStored |= data.PutColStyle(col, style, mode); break;
            case CGridCellRange::OfCells:
                isStored |= m_table.StoreCellStyle(row, col, style, mode);
                break;
            }
        }
    }
    if (!isStored)
        return false;
    data.RecalcRange(range);
    for (CGridWnd* view : m_shared->views) { // a stored value replaces what is being typed there
        if (style.value && range.kind == CGridCellRange::OfCells &&
            range.IsCellInRange(view->m_edited.row() + 1, view->m_edited.column() + 1))
            view->m_storedText.reset();
    }
    TellChanged(range);
    return true;
}

bool CGridWnd::SetValueForRange(const CGridCellRange& range, const std::string& text)
{
    return ApplyStyleToRange(range, { .value = text });
}

bool CGridWnd::SetControlTextRowCol(int row, int col, const std::string& text)
{
    const CGridStyle style = ComposeCellStyle(row, col);
    const auto value = GetControl(style).ConvertControlText(style, text);
    if (!value || IsProtected(style))
        return false;
    if (SetValueForRange(CGridCellRange::Cell(row, col), *value))
        return true;
    if (GetCurrentCell() == CCell{ row, col } && OpenCurrentCell())
        m_editorControl->SetCurrentText(*m_editor, "Error!");
    return false;
}

void CGridWnd::TellChanged(const CGridCellRange& range)
{
    if (m_shared->isRestructuring)
        return;            // Restructure redraws everything when it ends
    m_model->TellCounts(); // storing beyond the last row or column enlarges the table
    m_model->TellChanged(range);
    for (CGridWnd* view : m_shared->views) {
        view->FillEditor();
        view->UpdateAll();
    }
}

void CGridWnd::Redraw() { TellChanged(CGridCellRange::Table()); }

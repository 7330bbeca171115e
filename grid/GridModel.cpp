#include "grid/GridModel.h"

#include "grid/GridCellText.h"

int CGridModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : m_grid.GetRowCount();
}

int CGridModel::columnCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : m_grid.GetColCount();
}

// ---- Cells --------------------------------------------------------------------------------------

QVariant CGridModel::GetLook(int row, int col, int role) const
{
    const CGridStyle style = m_grid.ComposeCellStyle(row, col);
    const auto toQt = [](const std::string& text) { return QString::fromStdString(text); };
    switch (role) {
    case Qt::DisplayRole: return toQt(GetShownText(style));
    case Qt::EditRole: return toQt(GetEditedText(style));
    case Qt::CheckStateRole:
        if (style.control != CGridControl::CheckBox)
            return {};
        return style.value == "1"   ? Qt::Checked
               : style.value == "2" ? Qt::PartiallyChecked
                                    : Qt::Unchecked;
    case Qt::DecorationRole: return style.picture ? QVariant(*style.picture) : QVariant();
    case Qt::ToolTipRole: return style.toolTip ? QVariant(toQt(*style.toolTip)) : QVariant();
    case Qt::TextAlignmentRole:
        return style.alignment ? QVariant(int(*style.alignment | Qt::AlignVCenter)) : QVariant();
    case Qt::FontRole: return style.font ? QVariant(*style.font) : QVariant();
    default: return {};
    }
}

QVariant CGridModel::data(const QModelIndex& index, int role) const
{
    return index.isValid() ? GetLook(index.row() + 1, index.column() + 1, role) : QVariant();
}

QVariant CGridModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    return orientation == Qt::Horizontal ? GetLook(0, section + 1, role)
                                         : GetLook(section + 1, 0, role);
}

bool CGridModel::setData(const QModelIndex& index, const QVariant& value, int role)
{
    const int row = index.row() + 1, col = index.column() + 1;
    const std::string text =
        role == Qt::CheckStateRole ? (value.toInt() ? "1" : "0") : value.toString().toStdString();
    const CGridStyle style = m_grid.ComposeCellStyle(row, col);
    const std::string kept = GetKeptText(style, text);
    if (!m_grid.CanEdit(style) || m_grid.FindFault(row, col, style, kept))
        return false;
    m_grid.StoreValue(row, col, kept);
    return true;
}

Qt::ItemFlags CGridModel::flags(const QModelIndex& index) const
{
    const CGridStyle style = m_grid.ComposeCellStyle(index.row() + 1, index.column() + 1);
    if (!style.enabled.value_or(true))
        return Qt::NoItemFlags;
    const Qt::ItemFlags flags = Qt::ItemIsEnabled | Qt::ItemIsSelectable;
    if (style.readOnly.value_or(false) || m_grid.m_isReadOnly)
        return flags;
    switch (style.control.value_or(CGridControl::Edit)) {
    case CGridControl::Static:
    case CGridControl::Header:
    case CGridControl::Button: return flags;
    case CGridControl::CheckBox: return flags | Qt::ItemIsUserCheckable;
    default: return flags | Qt::ItemIsEditable;
    }
}

void CGridModel::TellChanged(const CGridCellRange& range)
{
    const CGridCellRange cells = range.ExpandToCells(rowCount(), columnCount());
    const int top = std::max(cells.top - 1, 0), left = std::max(cells.left - 1, 0);
    const int bottom = cells.bottom - 1, right = cells.right - 1;
    if (top <= bottom && left <= right)
        emit dataChanged(index(top, left), index(bottom, right));
    if (!cells.top && left <= right)
        emit headerDataChanged(Qt::Horizontal, left, right);
    if (!cells.left && top <= bottom)
        emit headerDataChanged(Qt::Vertical, top, bottom);
}

// ---- Rows and columns ---------------------------------------------------------------------------

void CGridModel::InsertRows(int first, int count)
{
    beginInsertRows({}, first - 1, first + count - 2);
    m_grid.m_data.OpenRows(first, count);
    m_grid.m_covered.InsertRows(first, count);
    endInsertRows();
}

void CGridModel::RemoveRows(int first, int last)
{
    beginRemoveRows({}, first - 1, last - 1);
    m_grid.m_data.DropRows(first, last);
    m_grid.m_covered.RemoveRows(first, last);
    endRemoveRows();
}

void CGridModel::InsertCols(int first, int count)
{
    beginInsertColumns({}, first - 1, first + count - 2);
    m_grid.m_data.OpenCols(first, count);
    m_grid.m_covered.InsertCols(first, count);
    endInsertColumns();
}

void CGridModel::RemoveCols(int first, int last)
{
    beginRemoveColumns({}, first - 1, last - 1);
    m_grid.m_data.DropCols(first, last);
    m_grid.m_covered.RemoveCols(first, last);
    endRemoveColumns();
}

// The toolkit counts the place before they are taken out.
static int GetPlaceBefore(int first, int last, int destination)
{
    return destination < first ? destination - 1 : destination + last - first;
}

void CGridModel::MoveRows(int first, int last, int destination)
{
    beginMoveRows({}, first - 1, last - 1, {}, GetPlaceBefore(first, last, destination));
    m_grid.m_data.ShiftRowBlock(first, last, destination);
    m_grid.m_covered.MoveRows(first, last, destination);
    endMoveRows();
}

void CGridModel::MoveCols(int first, int last, int destination)
{
    beginMoveColumns({}, first - 1, last - 1, {}, GetPlaceBefore(first, last, destination));
    m_grid.m_data.ShiftColBlock(first, last, destination);
    m_grid.m_covered.MoveCols(first, last, destination);
    endMoveColumns();
}

void CGridModel::Permute(const std::vector<int>& order, Qt::Orientation orientation)
{
    const bool ofRows = orientation == Qt::Vertical;
    const LayoutChangeHint hint = ofRows ? VerticalSortHint : HorizontalSortHint;
    emit layoutAboutToBeChanged({}, hint);
    std::vector<int> placeOf(order.size());
    for (std::size_t i = 0; i < order.size(); ++i)
        placeOf[std::size_t(order[i])] = int(i);
    QModelIndexList after;
    const QModelIndexList before = persistentIndexList();
    for (const QModelIndex& cell : before)
        after.push_back(ofRows ? index(placeOf[std::size_t(cell.row())], cell.column())
                               : index(cell.row(), placeOf[std::size_t(cell.column())]));
    if (ofRows)
        m_grid.m_data.PermuteRows(1, order);
    else
        m_grid.m_data.PermuteCols(1, order);
    changePersistentIndexList(before, after);
    emit layoutChanged({}, hint);
}

void CGridModel::PermuteRows(const std::vector<int>& order) { Permute(order, Qt::Vertical); }
void CGridModel::PermuteCols(const std::vector<int>& order) { Permute(order, Qt::Horizontal); }

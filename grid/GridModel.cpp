#include "grid/GridModel.h"

#include "grid/GridCellText.h"

int CGridModel::rowCount(const QModelIndex& parent) const { return parent.isValid() ? 0 : m_rows; }

int CGridModel::columnCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : m_cols;
}

// ---- Cells --------------------------------------------------------------------------------------

// The views may ask for removed cells while they are being told of the removal.
bool CGridModel::IsInTable(int row, int col) const
{
    return row <= m_grid.GetRowCount() && col <= m_grid.GetColCount();
}

// Screen readers ask for these. The grid draws its cells from their styles.
QVariant CGridModel::GetLook(int row, int col, int role) const
{
    const bool isKnown =
        role == Qt::DisplayRole || role == Qt::EditRole || role == Qt::CheckStateRole;
    if (!isKnown || !IsInTable(row, col))
        return {};
    const CGridStyle style = m_grid.ComposeCellStyle(row, col);
    if (role == Qt::CheckStateRole)
        return style.control == CGridControlId::CheckBox ? QVariant(CGridCheckBox::GetState(style))
                                                         : QVariant();
    return QString::fromStdString(role == Qt::DisplayRole ? m_grid.GetShownText(style)
                                                          : GetEditedText(style));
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
    if (!(flags(index) & (Qt::ItemIsEditable | Qt::ItemIsUserCheckable)) ||
        m_grid.IsProtected(m_grid.ComposeCellStyle(row, col)) || m_grid.FindFault(row, col, text))
        return false;
    return m_grid.FinishEdit(row, col, text);
}

Qt::ItemFlags CGridModel::flags(const QModelIndex& index) const
{
    if (!index.isValid() || !IsInTable(index.row() + 1, index.column() + 1))
        return Qt::NoItemFlags;
    const CGridStyle style = m_grid.ComposeCellStyle(index.row() + 1, index.column() + 1);
    if (!style.enabled.value_or(true))
        return Qt::NoItemFlags;
    Qt::ItemFlags flags = Qt::ItemIsEnabled | Qt::ItemIsSelectable;
    flags.setFlag(Qt::ItemIsEditable, m_grid.CanOpen(style));
    flags.setFlag(Qt::ItemIsUserCheckable,
                  style.control == CGridControlId::CheckBox && !m_grid.IsProtected(style));
    return flags;
}

void CGridModel::TellChanged(const CGridCellRange& range)
{
    const CGridCellRange cells = range.ExpandToCells(rowCount(), columnCount());
    const int top = std::max(cells.top - 1, 0), left = std::max(cells.left - 1, 0);
    const int bottom = std::min(cells.bottom, m_rows) - 1,
              right = std::min(cells.right, m_cols) - 1;
    if (top <= bottom && left <= right)
        emit dataChanged(index(top, left), index(bottom, right));
    if (!cells.top && left <= right)
        emit headerDataChanged(Qt::Horizontal, left, right);
    if (!cells.left && top <= bottom)
        emit headerDataChanged(Qt::Vertical, top, bottom);
}

// ---- Rows and columns ---------------------------------------------------------------------------

void CGridModel::TellInserted(bool ofRows, int first, int count)
{
    const int from = first - 1, to = from + count - 1;
    ofRows ? beginInsertRows({}, from, to) : beginInsertColumns({}, from, to);
    (ofRows ? m_rows : m_cols) += count;
    ofRows ? endInsertRows() : endInsertColumns();
}

void CGridModel::TellRemoved(bool ofRows, int first, int last)
{
    ofRows ? beginRemoveRows({}, first - 1, last - 1) : beginRemoveColumns({}, first - 1, last - 1);
    (ofRows ? m_rows : m_cols) -= last - first + 1;
    ofRows ? endRemoveRows() : endRemoveColumns();
}

void CGridModel::TellMoved(bool ofRows, int first, int last, int destination)
{
    // The toolkit counts the place before the lines are taken out.
    const int before = destination < first ? destination - 1 : destination + last - first;
    ofRows ? beginMoveRows({}, first - 1, last - 1, {}, before)
           : beginMoveColumns({}, first - 1, last - 1, {}, before);
    ofRows ? endMoveRows() : endMoveColumns();
}

void CGridModel::TellCounts()
{
    for (const bool ofRows : { true, false }) {
        const int known = ofRows ? m_rows : m_cols;
        const int count = ofRows ? m_grid.GetRowCount() : m_grid.GetColCount();
        if (count > known)
            TellInserted(ofRows, known + 1, count - known);
        else if (count < known)
            TellRemoved(ofRows, count + 1, known);
    }
}

void CGridModel::TellReplaced()
{
    beginResetModel();
    m_rows = m_grid.GetRowCount();
    m_cols = m_grid.GetColCount();
    endResetModel();
}

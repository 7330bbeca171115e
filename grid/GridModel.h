#pragma once
#include "grid/GridWnd.h"

#include <QAbstractTableModel>

// The Qt model of a grid. Its rows and columns count from 0, without the headings.
class CGridModel : public QAbstractTableModel
{
public:
    explicit CGridModel(CGridWnd& grid) : QAbstractTableModel(&grid), m_grid(grid) {}

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    bool setData(const QModelIndex& index, const QVariant& value, int role) override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

    // These tell the views what has happened to the data. They count as the grid does.
    void TellInserted(bool ofRows, int first, int count);
    void TellRemoved(bool ofRows, int first, int last);
    void TellMoved(bool ofRows, int first, int last, int destination);
    void TellCounts();   // rows or columns may have come or gone at the end
    void TellReplaced(); // No command uses this.
    void TellChanged(const CGridCellRange& range);

private:
    QVariant GetLook(int row, int col, int role) const;
    bool IsInTable(int row, int col) const;

    int m_rows = 0, m_cols = 0; // as the views know them
    CGridWnd& m_grid;
};

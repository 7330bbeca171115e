#pragma once
#include "grid/GridWnd.h"

#include <QAbstractTableModel>

// Shows the toolkit what a grid holds. Its rows and columns count from 0, without the headings.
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

    void InsertRows(int first, int count);
    void RemoveRows(int first, int last);
    void InsertCols(int first, int count);
    void RemoveCols(int first, int last);
    void MoveRows(int first, int last, int destination);
    void MoveCols(int first, int last, int destination);
    void PermuteRows(const std::vector<int>& order); // all of them
    void PermuteCols(const std::vector<int>& order);
    template <class Work>
    void Replace(Work work) // everything
    {
        beginResetModel();
        work();
        endResetModel();
    }
    void TellChanged(const CGridCellRange& range);

private:
    QVariant GetLook(int row, int col, int role) const;
    void Permute(const std::vector<int>& order, Qt::Orientation orientation);

    CGridWnd& m_grid;
};

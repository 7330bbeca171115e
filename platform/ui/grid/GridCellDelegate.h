#pragma once
#include "platform/ui/grid/GridWnd.h"

#include <QStyledItemDelegate>

class QKeyEvent;

// Draws the cells of a grid, and opens the toolkit's own fields to edit them.
class CGridCellDelegate : public QStyledItemDelegate
{
public:
    explicit CGridCellDelegate(CGridWnd& grid) : QStyledItemDelegate(&grid), m_grid(grid) {}

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;

    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem& option,
                          const QModelIndex& index) const override;
    void setEditorData(QWidget* editor, const QModelIndex& index) const override;
    void setModelData(QWidget* editor, QAbstractItemModel* model,
                      const QModelIndex& index) const override;
    void updateEditorGeometry(QWidget* editor, const QStyleOptionViewItem& option,
                              const QModelIndex& index) const override;
    static QString GetText(const QWidget* editor);

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override;
    bool editorEvent(QEvent* event, QAbstractItemModel* model, const QStyleOptionViewItem& option,
                     const QModelIndex& index) override;
    bool eventFilter(QObject* editor, QEvent* event) override;

private:
    QColor GetBackground(const QStyleOptionViewItem& option, const QModelIndex& index) const;
    bool HandleKey(QWidget& editor, QKeyEvent& event);

    CGridWnd& m_grid;
};

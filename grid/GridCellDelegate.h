#pragma once
#include "grid/GridWnd.h"

#include <QStyledItemDelegate>

class QKeyEvent;

// Draws what all types of cells have in common, and connects their editors to Qt and to the grid's
// key handling.
class CGridCellDelegate : public QStyledItemDelegate
{
public:
    explicit CGridCellDelegate(CGridWnd& grid) : QStyledItemDelegate(&grid), m_grid(grid) {}

    QStyleOptionViewItem MakeOption(const CGridStyle& style) const; // without a place
    // A text that runs on over the next cell leaves no line between them.
    void DrawGround(QPainter& painter, const CGridCell& cell, bool runsOn) const;
    void DrawGridLine(QPainter& painter, const QRect& cells, Qt::Edge edge,
                      const std::optional<QColor>& ownColor = {}) const;
    void DrawContent(QPainter& painter, const CGridCell& cell) const;
    void DrawCurrentCellFrame(QPainter& painter, const QRect& rect) const;

    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&,
                          const QModelIndex& index) const override
    {
        return m_grid.CreateEditor(parent, index);
    }
    void setEditorData(QWidget*, const QModelIndex&) const override { m_grid.FillEditor(); }
    void updateEditorGeometry(QWidget*, const QStyleOptionViewItem&,
                              const QModelIndex&) const override
    {
        m_grid.PlaceEditor();
    }

protected:
    bool editorEvent(QEvent*, QAbstractItemModel*, const QStyleOptionViewItem&,
                     const QModelIndex&) override
    {
        return false; // the grid itself presses check boxes
    }
    bool eventFilter(QObject* editor, QEvent* event) override;

private:
    bool FramesCurrentCell() const;
    std::optional<QColor> GetTint(const CGridCell& cell) const;
    void DrawBorders(QPainter& painter, const CGridCell& cell) const;
    bool HandleKey(QWidget& editor, QKeyEvent& event);

    CGridWnd& m_grid;
};

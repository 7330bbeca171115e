#pragma once
#include "grid/GridWnd.h"

#include <QStyledItemDelegate>

class QKeyEvent;

// Draws the cells of a grid, and opens the toolkit's own fields to edit them.
class CGridCellDelegate : public QStyledItemDelegate
{
public:
    explicit CGridCellDelegate(CGridWnd& grid) : QStyledItemDelegate(&grid), m_grid(grid) {}

    // A text that runs on over the next cell leaves no line between them.
    void DrawGround(QPainter& painter, const QRect& rect, const QModelIndex& index,
                    const CGridStyle& style, bool runsOn) const;
    void DrawContent(QPainter& painter, const QRect& rect, const QModelIndex& index,
                     const CGridStyle& style) const;
    static bool IsFloatingText(const CGridStyle& style);
    int GetTextWidth(const CGridStyle& style) const; // with what is around it
    bool IsOnArrow(const QModelIndex& index, const QPoint& point) const;
    QRect GetCheckRect(const QRect& cell, const CGridStyle& style) const; // with its label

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
    bool editorEvent(QEvent*, QAbstractItemModel*, const QStyleOptionViewItem&,
                     const QModelIndex&) override
    {
        return false; // the grid itself presses check boxes
    }
    bool eventFilter(QObject* editor, QEvent* event) override;

private:
    QStyleOptionViewItem MakeOption(const QRect& rect, const CGridStyle& style) const;
    QColor GetTint(const QModelIndex& index, const QColor& ground) const;
    void DrawBorders(QPainter& painter, const QRect& rect, const CGridStyle& style) const;
    void DrawHeading(QPainter& painter, const QRect& rect, const CGridStyle& style) const;
    void DrawButton(QPainter& painter, const QRect& rect, const CGridStyle& style) const;
    bool HasArrow(const QModelIndex& index, const CGridStyle& style) const;
    bool HandleKey(QWidget& editor, QKeyEvent& event);

    CGridWnd& m_grid;
};

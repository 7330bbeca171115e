#pragma once
#include "platform/ui/grid/GridCellRange.h"
#include "platform/ui/grid/GridData.h"

#include <QPointer>
#include <QTableView>

class CGridModel;

// A table that one edits as in a spreadsheet: a click or a typed letter opens a cell, Tab and the arrows
// store it and go on, Esc gives back what it held.
//
//     CGridWnd grid;
//     grid.SetRowCount(2);
//     grid.SetColCount(2);
//     grid.SetValueForRange(CGridCellRange::Cell(0, 1), "Name");
//     grid.ApplyStyleToRange(CGridCellRange::Cols(2, 2), { .control = CGridControl::CheckBox });
//     grid.HideCols(0, 0);
//
// Rows and columns count from 1. Row 0 and column 0 are the headings, which show letters and numbers until
// they get a value, and can be hidden.
//
// A table of things that live elsewhere keeps no copy of them: it derives from this class, answers
// ReadCellStyle from the things and writes to them in StoreCellStyle. Whoever changes them otherwise calls
// Redraw.
class CGridWnd : public QTableView
{
public:
    explicit CGridWnd(QWidget* parent = nullptr);
    ~CGridWnd() override;

    // ---- Rows and columns -----------------------------------------------------------------------
    // What changes them stores the open cell first. False: its text was refused, and nothing changed.
    int GetRowCount() const { return m_data.RowCount(); }
    int GetColCount() const { return m_data.ColCount(); }
    bool SetRowCount(int count);
    bool SetColCount(int count);
    bool InsertRows(int first, int count);
    bool RemoveRows(int first, int last);
    bool MoveRows(int first, int last, int destination); // where the first one is afterwards
    void HideRows(int first, int last, bool hide = true);
    void HideCols(int first, int last, bool hide = true);
    void SetColWidth(int first, int last, int width);
    void ResizeColWidthsToFit(); // to headings and cells
    // One cell for the whole block, that at its top left. A single cell: as they were. False: a part of
    // the block belongs to another one.
    bool SetCoveredCells(const CGridCellRange& range);

    // By the numbers in the column when it holds nothing else, otherwise by its texts. Rows that are alike
    // keep their order.
    bool SortRows(int col, bool descending = false);
    // A double click on a heading sorts, the next one the other way round.
    void EnableSortingByHeader(bool enable) { m_sortsByHeader = enable; }

    // ---- Cells ----------------------------------------------------------------------------------
    // Styles of whole rows, whole columns and the table hold for cells that do not say it themselves.
    void ApplyStyleToRange(const CGridCellRange& range, const CGridStyle& style,
                           CGridStyle::Mode mode = CGridStyle::Override);
    void SetValueForRange(const CGridCellRange& range, const std::string& text);
    CGridStyle ComposeCellStyle(int row, int col) const; // with all that holds for it
    std::string GetCellValue(int row, int col) const;
    void Redraw();

    // ---- The current cell and the selection -----------------------------------------------------
    struct CCell
    {
        int row, col;
        bool operator==(const CCell&) const = default;
    };
    std::optional<CCell> GetCurrentCell() const;
    bool MoveCurrentCell(int row, int col);
    // Ends editing. False: the text was refused, the user has read why, and the cell is still open.
    bool TransferCurrentCell(bool store = true);

    enum Selecting {
        SelectRows = 1, // by their headings
        SelectCols = 2,
        SelectTable = 4, // by the corner
        SelectCells = 8,
        AddWithCtrl = 16,
        ExtendWithShift = 32 | 64, // by mouse and by keys
    };
    void SetSelectionFlags(int flags);
    std::vector<CGridCellRange> GetSelectedRanges() const;
    // The row of the current cell is tinted.
    void MarkCurrentRow(bool mark) { m_marksRow = mark; }

    QSize sizeHint() const override; // all cells

protected:
    // ---- For tables with a life of their own ----------------------------------------------------
    virtual CGridStyle ReadCellStyle(int row, int col) const;
    virtual void StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode);
    virtual bool OnStartEditing(int row, int col) { return true; }
    // Why the cell cannot hold this text.
    virtual std::optional<std::string> OnValidateCell(int row, int col, const std::string& text);
    virtual void OnCellEditFinished(int row, int col) {} // it was changed by the user
    virtual void OnCurrentCellChanged(int row, int col) {}

    void showEvent(QShowEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override; // of the headings
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index,
                                                         const QEvent* event) const override;
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    void closeEditor(QWidget* editor, QAbstractItemDelegate::EndEditHint hint) override;

private:
    friend class CGridModel;
    friend class CGridCellDelegate;

    QModelIndex IndexOf(int row, int col) const;
    std::optional<std::string> FindFault(int row, int col, const std::string& text) const;
    void StoreValue(int row, int col, const std::string& text);
    // The focus went to something else in the window.
    void OnEditorLeft();
    void OpenCell(const QModelIndex& index);
    void ClearCurrentCell();

    CGridData m_data;
    CGridModel* m_model;
    QPointer<QWidget> m_editor; // of the open cell
    QPersistentModelIndex m_edited, m_pressed;
    int m_selecting = 255;
    bool m_marksRow = false, m_sortsByHeader = false, m_isWarning = false;
    int m_sortedCol = 0;
    bool m_sortedDescending = false;
};

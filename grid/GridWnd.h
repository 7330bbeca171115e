#pragma once
#include "grid/GridCoveredCells.h"
#include "grid/GridData.h"

#include <QPointer>
#include <QTableView>
#include <QTimer>

class CGridHeader;
class CGridModel;

// What the lines of a table look like, and how it shows where the user is.
struct CGridProperties
{
    enum Frame { NoBorder, ThinBorder, ThickBorder };

    bool verticalLines = false, horizontalLines = true;
    bool markCurrentRow = false, markCurrentCol = false; // tinted
    Frame currentCell = ThinBorder;
    std::optional<QColor> gridLines = {}, frozenLines = {}, draggingLine = {}; // else of the window
    int zoom = 100;                                                            // percent

    bool operator==(const CGridProperties&) const = default;
};

// The rows or columns are sorted by what they have in this column or row, then by the next key.
struct CGridSortKey
{
    enum Type { Number, Text, Date, Automatic }; // Automatic: whatever all of them are

    int place;
    bool descending = false;
    Type type = Automatic;
    bool caseSensitive = false;
};

// A table that one edits as in a spreadsheet: a click or a typed letter opens a cell, Tab and the arrows
// store it and go on, Esc gives back what it held. Blocks of cells are copied and pasted.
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
    // Another view of the same cells, with a place and a selection of its own. The first one lives longer.
    explicit CGridWnd(CGridWnd& sameCells, QWidget* parent = nullptr);
    ~CGridWnd() override;
    // Two views beside each other show the same rows, two above each other the same columns.
    void ShareScrolling(CGridWnd& neighbour, Qt::Orientation orientation);
    // The cells, their looks, the sizes and what is frozen, hidden or covered.
    void CopyFrom(const CGridWnd& other);

    // ---- Rows and columns -----------------------------------------------------------------------
    // What changes them stores the open cell first. False: its text was refused, and nothing changed.
    int GetRowCount() const;
    int GetColCount() const;
    bool SetRowCount(int count);
    bool SetColCount(int count);
    bool InsertRows(int first, int count);
    bool InsertCols(int first, int count);
    bool RemoveRows(int first, int last);
    bool RemoveCols(int first, int last);
    bool MoveRows(int first, int last, int destination); // where the first one is afterwards
    bool MoveCols(int first, int last, int destination);
    void HideRows(int first, int last, bool hide = true);
    void HideCols(int first, int last, bool hide = true);
    void SetRowHeight(int first, int last, int height);
    void SetColWidth(int first, int last, int width);
    void ResizeRowHeightsToFit(int first, int last);
    void ResizeColWidthsToFit(); // to headings and cells
    // The first ones stay in sight. The first of these can be further headings.
    void SetFrozenRows(int count, int headers = 0);
    void SetFrozenCols(int count, int headers = 0);
    // One cell for the whole block, that at its top left. A single cell: as they were. False: a part of
    // the block belongs to another one.
    bool SetCoveredCells(const CGridCellRange& range);
    std::optional<CGridCellRange> GetCoveredCells(int row, int col) const;
    // The user drags their headings: an edge to make them larger, selected ones to another place.
    void EnableResizing(bool rows, bool cols);
    void EnableMoving(bool rows, bool cols);

    // By the numbers in the column when it holds nothing else, otherwise by its texts. Rows that are alike
    // keep their order.
    bool SortRows(int col, bool descending = false);
    bool SortRows(const CGridCellRange& range, const std::vector<CGridSortKey>& keys);
    bool SortCols(const CGridCellRange& range, const std::vector<CGridSortKey>& keys);
    // A double click on a heading sorts, the next one the other way round.
    void EnableSortingByHeader(bool rows, bool cols = false);

    // ---- Cells ----------------------------------------------------------------------------------
    // Styles of whole rows, whole columns and the table hold for cells that do not say it themselves.
    void ApplyStyleToRange(const CGridCellRange& range, const CGridStyle& style,
                           CGridStyle::Mode mode = CGridStyle::Override);
    void SetValueForRange(const CGridCellRange& range, const std::string& text);
    CGridStyle ComposeCellStyle(int row, int col) const; // with all that holds for it
    std::string GetCellValue(int row, int col) const;
    std::string GetCellText(int row, int col) const; // as it is shown
    void Redraw();
    // Cells name them as their baseStyle. Three are there: "Standard" holds for all cells, "Column Header"
    // and "Row Header" for the headings among them.
    void SetBaseStyle(const std::string& name, const CGridStyle& style);
    const CGridStyle* FindBaseStyle(const std::string& name) const;
    bool RemoveBaseStyle(const std::string& name);

    void SetProperties(const CGridProperties& properties);
    const CGridProperties& GetProperties() const { return m_properties; }
    void MarkCurrentRow(bool mark);
    void SetZoom(int percent);
    void SetReadOnly(bool readOnly); // whatever the cells say
    // Long texts run on over the empty cells behind them.
    void SetFloatingCells(bool floating);

    // ---- The current cell and the selection -----------------------------------------------------
    struct CCell
    {
        int row, col;
        bool operator==(const CCell&) const = default;
    };
    std::optional<CCell> GetCurrentCell() const;
    bool MoveCurrentCell(int row, int col);
    enum CRecord { FirstRecord, PreviousRecord, NextRecord, LastRecord };
    bool MoveToRecord(CRecord record); // in the same column
    bool MoveToRecord(int number);     // counts without the headings
    // Ends editing. False: the text was refused, the user has read why, and the cell is still open.
    bool TransferCurrentCell(bool store = true);

    enum Selecting {
        SelectRows = 1, // by their headings
        SelectCols = 2,
        SelectTable = 4, // by the corner
        SelectCells = 8,
        AddWithCtrl = 16,
        ExtendWithShift = 32, // by the mouse
        ExtendWithKeys = 64,  // and Shift
        OneRow = 128, // as in a list: the row of the current cell is selected, whatever else is set
        SeveralRows = 256, // the same, and more of them by Ctrl and Shift
    };
    void SetSelectionFlags(int flags);
    std::vector<CGridCellRange> GetSelectedRanges() const;
    void SelectRange(const CGridCellRange& range, bool select = true);

    // ---- The clipboard --------------------------------------------------------------------------
    // The selected block, else the current cell, as other spreadsheets have it.
    void Copy();
    void Cut();
    // From the current cell on, or from the top left of the selection; a single text fills all of it. Stops
    // where a cell refuses its text, and says why.
    void Paste();
    void Clear();

    void selectAll() override;
    void keyboardSearch(const QString&) override {} // letters are entries, not searches
    QSize sizeHint() const override;                // all cells
    QSize minimumSizeHint() const override;
    QRect visualRect(const QModelIndex& index) const override;
    void scrollTo(const QModelIndex& index, ScrollHint hint = EnsureVisible) override;
    QModelIndex indexAt(const QPoint& point) const override;

protected:
    // ---- For tables with a life of their own ----------------------------------------------------
    virtual CGridStyle ReadCellStyle(int row, int col) const;
    virtual void StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode);
    virtual bool OnStartEditing(int row, int col) { return true; }
    // Why the cell cannot hold this text.
    virtual std::optional<std::string> OnValidateCell(int row, int col, const std::string& text);
    virtual void OnCellEditFinished(int row, int col) {} // it was changed by the user
    virtual void OnCurrentCellChanged(int row, int col) {}
    virtual void OnCellMouseNotify(int row, int col) {} // its button was pressed
    // Rows are let go before this one. A drop that is refused shows at once.
    virtual bool CanDropRows(int first, int last, int before) { return true; }
    virtual bool CanDropCols(int first, int last, int before) { return true; }
    // A pasted line, already parted at its tabs.
    virtual void OnPasteLine(std::vector<std::string>& texts) {}

    void showEvent(QShowEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void updateGeometries() override;
    void updateEditorGeometries() override;
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index,
                                                         const QEvent* event) const override;
    QRegion visualRegionForSelection(const QItemSelection& selection) const override;
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    void closeEditor(QWidget* editor, QAbstractItemDelegate::EndEditHint hint) override;

private:
    friend class CGridModel;
    friend class CGridCellDelegate;
    friend class CGridHeader;

    // Rows or columns that are drawn together: the frozen ones, or those that scroll.
    struct CBand
    {
        int first, last; // from 0
        int from, to;    // on the screen
        bool isFrozen;
    };
    struct CShownCell;

    void Initialize();
    void CopyLook(const CGridWnd& other);
    void ShowCoveredCells(); // to the toolkit
    QModelIndex IndexOf(int row, int col) const;
    std::optional<std::string> FindFault(int row, int col, const std::string& edited) const;
    std::optional<std::string> FindFault(int row, int col, const CGridStyle& style,
                                         const std::string& text) const;
    void StoreValue(int row, int col, const std::string& text);
    bool PutText(int row, int col, const std::string& edited);
    bool StoreOpenCells(); // in all views
    bool CanEdit(const CGridStyle& style) const;
    // The focus went to something else in the window.
    void OnEditorLeft();
    void OpenCell(const QModelIndex& index);
    void PressCell(const QModelIndex& index); // its check box or button
    bool IsOnCheckBox(const QModelIndex& index, const QPoint& point) const;

    // ---- GridDrawing.cpp
    CBand GetBand(const CGridHeader& header, bool frozen, int from, int to) const;
    QRect GetShownRect(const QModelIndex& index, const CBand& rows, const CBand& cols) const;
    std::vector<CShownCell> CollectCells(const CBand& rows, const CBand& cols) const;
    void LetTextsFloat(std::vector<CShownCell>& cells) const;
    void DrawCells(QPainter& painter, const CBand& rows, const CBand& cols) const;
    void DrawLines(QPainter& painter) const;
    void ClipOpenCell();
    void GrowWithText();

    // ---- GridKeys.cpp
    QModelIndex FindEnabled(QModelIndex index, int rowStep, int colStep) const;
    QModelIndex GoPage(int direction);
    void GoTo(const QModelIndex& index, bool extend);
    bool HandleMoveKey(const QKeyEvent& event);
    bool HandleClipboardKey(const QKeyEvent& event);

    // ---- GridSelecting.cpp
    enum CDragging { NoDrag, SelectingCells, SelectingRows, SelectingCols, MovingRows, MovingCols };
    bool IsList() const { return m_selecting & (OneRow | SeveralRows); }
    bool CanAdd(Selecting way) const
    {
        return IsList() ? m_selecting & SeveralRows : m_selecting & way;
    }
    void SelectTo(const QModelIndex& index, CDragging what);
    bool CancelDragging(); // false: nothing was dragged
    void BeginBlock(const QModelIndex& anchor, Qt::KeyboardModifiers modifiers);
    bool StartSelectingHeading(Qt::Orientation orientation, int section,
                               Qt::KeyboardModifiers modifiers);
    bool StartMoving(Qt::Orientation orientation, int first, int last,
                     Qt::KeyboardModifiers modifiers);
    void FollowMouse(const QPoint& point);
    void StopFollowingMouse();
    void ScrollWithMouse();
    void ShowDropPlace(int before);
    void SortByHeading(Qt::Orientation orientation, int place);

    // ---- GridClipboard.cpp
    CGridCellRange GetBlock() const; // of cells
    bool PutBlock(const std::vector<std::vector<std::string>>& lines, int top, int left);
    template <class Work>
    void StoreMany(Work work);

    CGridWnd& m_table; // whose cells are shown: usually its own
    std::vector<CGridWnd*> m_views;
    CGridData m_data;
    std::map<std::string, CGridStyle> m_baseStyles;
    CGridCoveredCells m_covered;
    CGridModel* m_model;
    CGridHeader *m_rowHeader, *m_colHeader;
    CGridProperties m_properties;
    int m_frozenRows = 0, m_frozenCols = 0, m_headerRows = 0, m_headerCols = 0;
    int m_neededWidth = 0; // of all columns, before the last one is stretched
    bool m_isReadOnly = false, m_floats = false;

    QPointer<QWidget> m_editor; // of the open cell
    QPersistentModelIndex m_edited, m_pressed;
    bool m_isWarning = false, m_isStoringMany = false;

    int m_selecting = 127;
    QPersistentModelIndex m_anchor; // where the block that is being selected began
    QItemSelection m_selectedBefore;
    bool m_isExtending = false;

    CDragging m_dragging = NoDrag;
    QPoint m_pointer;
    QTimer m_scrolling;
    double m_scrollSpeed = 0;
    bool m_canMoveRows = false, m_canMoveCols = false;
    int m_movedFirst = 0, m_movedLast = 0;
    int m_dropBefore = 0; // 0: nowhere

    bool m_sortsRows = false, m_sortsCols = false;
    int m_sortedCol = 0, m_sortedRow = 0;
    bool m_sortedDescending = false;
};

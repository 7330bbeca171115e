#pragma once
#include "grid/GridControl.h"
#include "grid/GridCoveredCellPool.h"
#include "grid/GridParam.h"
#include "grid/GridProperties.h"
#include "grid/GridRangeList.h"
#include "grid/GridStylesMap.h"

#include <QPointer>
#include <QTableView>
#include <QTimer>

class CGridCellDelegate;
class CGridHeaderView;
class CGridModel;

// One key of a sort. Rows or columns that are equal in it are ordered by the next key.
struct CGridSortKey
{
    enum Type { Number, Text, Date, Automatic }; // Automatic: the type that all values have

    int place; // the column by which rows are sorted, or the row by which columns are
    bool descending = false;
    Type type = Automatic;
    bool caseSensitive = false;
};

// A table that one edits as in a spreadsheet: a click or a typed letter opens a cell, Tab and the arrows
// store it and go on, Esc gives back what it held. The program's dialogs use it as a CDialogGrid.
//
//     CGridWnd grid;
//     grid.SetRowCount(2);
//     grid.SetColCount(2);
//     grid.SetValueForRange(CGridCellRange::Cell(0, 1), "Name");
//     grid.ApplyStyleToRange(CGridCellRange::Cols(2, 2), { .control = CGridControlId::CheckBox });
//     grid.HideCols(0, 0);
//
// Rows and columns count from 1. Row 0 and column 0 are the headings, which show letters and numbers until
// they get a value, and can be hidden. Points and rectangles count from the top left of cell (1, 1), as the
// viewport does, so row 0 and column 0 lie below zero.
//
// To show data that is kept elsewhere, derive from this class: read the data in ReadCellStyle and write it
// in StoreCellStyle. If rows can be inserted, moved or sorted, override the other Store functions too.
// Call Redraw after the data has changed by other means.
class CGridWnd : public QTableView
{
public:
    struct CCell
    {
        int row, col;
        bool operator==(const CCell&) const = default;
    };

    explicit CGridWnd(QWidget* parent = nullptr);
    // Another view of the same table, with a scroll position and a current cell of its own. The first
    // view must outlive the others, and its hooks are called for all views.
    explicit CGridWnd(CGridWnd& sameCells, QWidget* parent = nullptr);
    ~CGridWnd() override;
    // Makes the neighbour the pane to the right of this view, which scrolls vertically with it, or the
    // pane below, which scrolls horizontally. That pane does not repeat headings and frozen cells.
    void ShareScrolling(CGridWnd& neighbour, Qt::Orientation orientation);
    // Copies the cells, styles, switches, sizes and selection, and which cells are frozen, hidden or covered.
    void CopyFrom(const CGridWnd& other); // No command uses this.

    CGridParam& GetParam() { return m_shared->param; }
    const CGridParam& GetParam() const { return m_shared->param; }
    bool SetData(std::unique_ptr<CGridData> data);
    const CGridData& GetData() const { return *m_shared->data; }
    // While the table is read-only, whatever would change its cells, rows, columns or styles returns false.
    void SetReadOnly(bool readOnly);
    bool IsReadOnly() const { return m_shared->isReadOnly; }
    // No command uses this.
    bool LockUpdate(bool lock); // nothing is drawn meanwhile; returns the former state

    // ---- Rows and columns -----------------------------------------------------------------------
    // Each change stores the open cell first. It returns false if the text or the change is refused.
    int GetRowCount() const { return GetData().RowCount(); }
    int GetColCount() const { return GetData().ColCount(); }
    bool SetRowCount(int count);
    bool SetColCount(int count);
    bool InsertRows(int first, int count);
    bool InsertCols(int first, int count);
    bool RemoveRows(int first, int last);
    bool RemoveCols(int first, int last);
    // The destination is the number that the row or column `first` has afterwards.
    bool MoveRows(int first, int last, int destination);
    bool MoveCols(int first, int last, int destination);
    // The first `count` rows or columns do not scroll, and the first `headers` of them are headings.
    bool SetFrozenRows(int count, int headers = 0);
    bool SetFrozenCols(int count, int headers = 0);
    int GetFrozenRows() const;
    int GetFrozenCols() const;
    int GetHeaderRows() const { return m_shared->headerRows; }
    int GetHeaderCols() const { return m_shared->headerCols; }
    // Lets the top left cell of the range cover the whole range. A range of one cell uncovers the block that
    // starts there. Returns false if the range leaves the table or overlaps another covered block.
    bool SetCoveredCellsRowCol(const CGridCellRange& range);
    std::optional<CGridCellRange> GetCoveredCellsRowCol(int row, int col) const;
    // Returns the covered block of the cell, else the cells of the text that runs over it, else the cell.
    CGridCellRange GetCellRangeRowCol(int row, int col) const;

    // Sorts by the numbers in the column when it holds nothing else, otherwise by its texts. Rows that are
    // alike keep their order. Sizes and hidden marks stay where they are.
    bool SortRows(int col, bool descending = false);
    bool SortRows(const CGridCellRange& range, const std::vector<CGridSortKey>& keys);
    // No command uses this.
    bool SortCols(const CGridCellRange& range, const std::vector<CGridSortKey>& keys);

    // ---- Sizes and places, in pixels ------------------------------------------------------------
    void HideRows(int first, int last, bool hide = true);
    void HideCols(int first, int last, bool hide = true);
    bool IsRowHidden(int row) const;
    bool IsColHidden(int col) const;
    static constexpr int DefaultSize = -1;
    void SetRowHeight(int first, int last, int height); // No command uses this.
    void SetColWidth(int first, int last, int width);
    int GetRowHeight(int row) const; // 0: hidden
    int GetColWidth(int col) const;
    bool SetDefaultRowHeight(int height);
    // No command uses these three.
    bool SetDefaultColWidth(int width);
    int GetDefaultRowHeight() const;
    int GetDefaultColWidth() const;
    // Fits the sizes to the cells of the range, but to no more than the window can show.
    enum Fitting {
        WithSpans = 1, // also measures covered blocks and texts that run over several cells
        NeverShrink = 2
    };
    void ResizeRowHeightsToFit(const CGridCellRange& range, int flags = 0); // No command uses this.
    void ResizeColWidthsToFit(const CGridCellRange& range = CGridCellRange::Table(), int flags = 0);
    void SetZoom(int percent);
    int GetZoom() const { return GetProperties().zoom; }

    struct CHit
    {
        enum Kind { Outside, ColEdge, RowEdge, Cell, Heading, HiddenColEdge, HiddenRowEdge } kind;
        int row, col; // of an edge: the row above it or the column left of it
    };
    CHit HitTest(const QPoint& point) const;
    // Includes the covered blocks that the range touches.
    QRect CalcRangeRect(const CGridCellRange& range) const;
    std::string GetTip(const QPoint& point) const; // as rich text

    int GetTopRow() const; // the first row in sight below the frozen rows
    int GetLeftCol() const;
    bool SetTopRow(int row);
    bool SetLeftCol(int col); // No command uses this.
    int GetLastVisibleRow() const;
    // No command uses these two.
    int GetLastVisibleCol() const;
    bool DoScroll(CGridParam::Direction direction, int count); // returns whether it scrolled

    // ---- Cells ----------------------------------------------------------------------------------
    // A cell inherits the attributes that it does not set from its row, its column and the table.
    bool ApplyStyleToRange(const CGridCellRange& range, const CGridStyle& style,
                           CGridStyle::Mode mode = CGridStyle::Override);
    bool SetValueForRange(const CGridCellRange& range, const std::string& text);
    // Converts the text as if the user had typed it, and stores the result. If the store refuses it, the cell
    // opens with "Error!" in case it is the current one. No command uses this.
    bool SetControlTextRowCol(int row, int col, const std::string& text);
    CGridStyle ComposeCellStyle(int row, int col) const; // includes the inherited attributes
    std::string GetCellValue(int row, int col) const;
    std::string GetCellText(int row, int col) const; // as it is shown
    void Redraw();
    // Lets the store calculate all cells, and draws the calculated ones again. Returns false if the store does
    // not calculate, or if it found an error, which the user reads unless `error` takes it.
    bool Recalc(std::string* error = nullptr); // No command uses this.

    // Draws the cells of the range after the headings and the frozen cells, as the print settings of the
    // properties say. The page is given in the painter's pixels; what does not fit between its margins is cut
    // off. Returns false if the text of an open cell is refused. No command uses this.
    bool PrintCells(QPainter& painter, const QRect& page, const CGridCellRange& range);

    const CGridStylesMap& GetStylesMap() const { return m_shared->styles; }
    bool ChangeStylesMap(const CGridStylesMap& styles);
    bool ChangeBaseStyle(const std::string& name, const CGridStyle& style,
                         CGridStyle::Mode mode = CGridStyle::Override);
    const CGridProperties& GetProperties() const { return m_shared->properties; }
    bool ChangeProperties(const CGridProperties& properties);
    // Long texts run on over the empty cells behind them.
    void SetFloatingCells(bool floating);

    void RegisterControl(CGridControlId id, std::shared_ptr<CGridControl> control);
    CGridControl& GetRegisteredControl(CGridControlId id) const; // Edit for an unknown id

    // These need a CGridFormulaSheet as the data. No command uses these three.
    bool SetRangeName(const std::string& name, const CGridCellRange& range);
    std::optional<CGridCellRange> GetRangeName(const std::string& name) const;
    bool DeleteRangeName(const std::string& name);

    // ---- The current cell and the selection -----------------------------------------------------
    std::optional<CCell> GetCurrentCell() const;
    bool MoveCurrentCell(int row, int col);
    enum CRecord { FirstRecord, PreviousRecord, NextRecord, LastRecord };
    bool OnMoveRecord(CRecord record); // in the same column
    bool OnMoveRecord(int number);     // record 1 is the first row below the headings
    bool OpenCurrentCell();
    QWidget* GetEditor() const { return m_editor; } // null: no cell is open
    // Stores or discards the text of the open cell, and closes the cell. Returns false if the text was
    // refused: the user has then seen a message, and the cell is still open.
    bool TransferCurrentCell(bool store = true);

    CGridRangeList CopySelectedRanges() const;
    // With `useCurrentCell`, the current cell counts as selected while nothing else is.
    std::vector<int> GetSelectedRowList(bool wholeRowsOnly = false,
                                        bool useCurrentCell = true) const;
    // No command uses GetSelectedColList.
    std::vector<int> GetSelectedColList(bool wholeColsOnly = false,
                                        bool useCurrentCell = true) const;
    void SelectRange(const CGridCellRange& range, bool select = true);

    void selectAll() override;
    void keyboardSearch(const QString&) override {} // typed letters go into the cell
    QSize sizeHint() const override;                // room for all cells
    QRect visualRect(const QModelIndex& index) const override;
    void scrollTo(const QModelIndex& index, ScrollHint hint = EnsureVisible) override;
    QModelIndex indexAt(const QPoint& point) const override;

protected:
    // ---- For tables with a store of their own. False refuses the change. ------------------------
    virtual CGridStyle ReadCellStyle(int row, int col) const;
    // Returns the style of one whole row, of one whole column or of the table.
    virtual std::optional<CGridStyle> ReadRangeStyle(const CGridCellRange& range) const;
    virtual bool StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode);
    // An override must also call the base function, which keeps the row and column counts.
    virtual bool StoreInsertRows(int first, int count);
    virtual bool StoreInsertCols(int first, int count);
    virtual bool StoreRemoveRows(int first, int last);
    virtual bool StoreRemoveCols(int first, int last);
    virtual bool StoreMoveRows(int first, int last, int destination);
    virtual bool StoreMoveCols(int first, int last, int destination);
    // The row that was first + order[i] becomes first + i.
    virtual bool StoreRowOrder(int first, const std::vector<int>& order);
    virtual bool StoreColOrder(int first, const std::vector<int>& order);
    virtual std::string GetCellSortKey(int row, int col) const { return GetCellValue(row, col); }
    // Draws what is in a cell, over its interior.
    virtual void DrawItem(QPainter& painter, const CGridCell& cell) const;

    // ---- Hooks. Those that are asked before something happens refuse it with false. -------------
    virtual bool OnStartEditing(int row, int col) { return true; }
    virtual void OnModifyCell(int row, int col) {} // the user's first change of the text
    // Returns the message for the user if the cell cannot hold this text.
    virtual std::optional<std::string> OnValidateCell(int row, int col, const std::string& text)
    {
        return {};
    }
    // The text is stored, or was unchanged. If this or the store refuses, the text stays in its open cell.
    virtual bool OnCellEditFinished(int row, int col) { return true; }
    virtual bool OnCancelEditing(int row, int col) { return true; }
    virtual void OnCanceledEditing(int row, int col) {}
    virtual bool OnDeleteCell(int row, int col) { return true; }

    // Asked before the old cell is left, and again before the new one is entered.
    virtual bool CanChangeCurrentCell(bool entering, int row, int col, int oldRow, int oldCol)
    {
        return true;
    }
    virtual bool OnLeftCell(int oldRow, int oldCol, int row, int col) { return true; }
    virtual void OnCurrentCellChanged(int row, int col) {}
    // The user is about to reach this row or column, so a table can add more. A number is 0 if the move
    // does not go in that direction, and LastOfAll if it goes to the end. After each drawing, the numbers are
    // those at the end of the next page.
    static constexpr int LastOfAll = -2;
    virtual void OnTestGridDimension(int row, int col) {}
    virtual bool OnTopRowChange(int row) { return true; }
    virtual bool OnLeftColChange(int col) { return true; }
    virtual void OnTopRowChanged() {}
    virtual void OnLeftColChanged() {}

    virtual bool CanSelectCurrentCell(int row, int col, Qt::KeyboardModifiers modifiers)
    {
        return true;
    }
    virtual bool OnStartSelection(const CGridCellRange& range) { return true; }
    virtual void UpdateSelectRange() {} // the selection has changed

    // The dragged rows would be dropped above the row `before`. CanDropRows is asked during the drag and
    // changes the pointer; ConfirmDropRows is asked when the button is released.
    virtual bool CanStartMoveRows(int first, int last) { return true; }
    virtual bool CanStartMoveCols(int first, int last) { return true; }
    virtual bool CanDropRows(int first, int last, int before) { return true; }
    virtual bool CanDropCols(int first, int last, int before) { return true; }
    virtual bool ConfirmDropRows(int first, int last, int before) { return true; }
    virtual bool ConfirmDropCols(int first, int last, int before) { return true; }

    virtual bool CanResizeRow(int row) { return true; }
    virtual bool CanResizeCol(int col) { return true; }
    virtual bool OnStartRowResize(int row) { return true; }
    virtual bool OnStartColResize(int col) { return true; }
    virtual bool OnRowResizing(int row, int height) { return true; }
    virtual bool OnColResizing(int col, int width) { return true; }
    virtual bool OnEndRowResize(int row, int height) { return true; }
    virtual bool OnEndColResize(int col, int width) { return true; }

    virtual void OnCellMouseNotify(int row, int col) {} // its button, box or arrow was pressed
    // These return true if they have handled the event. The grid then does not handle it.
    virtual bool OnLButtonClickedRowCol(int row, int col, const QMouseEvent& event)
    {
        return false;
    }
    virtual bool OnMButtonClickedRowCol(int row, int col, const QMouseEvent& event)
    {
        return false;
    }
    virtual bool OnRButtonClickedRowCol(int row, int col, const QMouseEvent& event)
    {
        return false;
    }
    virtual bool OnLButtonDblClkRowCol(int row, int col, const QMouseEvent& event) { return false; }
    virtual bool OnMButtonDblClkRowCol(int row, int col, const QMouseEvent& event) { return false; }
    virtual bool OnRButtonDblClkRowCol(int row, int col, const QMouseEvent& event) { return false; }
    virtual bool OnMouseMoveOver(int row, int col, const QMouseEvent& event) { return false; }

    bool viewportEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    bool edit(const QModelIndex& index, EditTrigger trigger, QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void updateGeometries() override;
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index,
                                                         const QEvent* event) const override;
    QRegion visualRegionForSelection(const QItemSelection& selection) const override;
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    void commitData(QWidget* editor) override;
    void closeEditor(QWidget* editor, QAbstractItemDelegate::EndEditHint hint) override;

private:
    friend class CGridModel;
    friend class CGridCellDelegate;
    friend class CGridHeaderView;

    // What all views of a table have in common, beside its data.
    struct CSetUp
    {
        CGridParam param;
        CGridStylesMap styles;
        CGridProperties properties;
        CGridCoveredCellPool covered;
        std::map<CGridControlId, std::shared_ptr<CGridControl>> controls;
        int frozenRows = 0, frozenCols = 0, headerRows = 0, headerCols = 0;
        bool isReadOnly = false, floats = false;
        CCell sortedBy{ 0, 0 }; // the key row or the key column of the last sorting
        bool sortedDescending = false;
    };
    struct CShared : CSetUp
    {
        std::unique_ptr<CGridData> data = std::make_unique<CGridData>();
        std::vector<CGridWnd*> views;
        bool isRestructuring = false, isPassingScroll = false, isPassingSelection = false,
             isUpdateLocked = false;
    };
    // Rows or columns that are drawn together: the frozen ones, or those that scroll.
    struct CBand
    {
        int first, last;
        int from, to; // on the screen
        bool isFrozen;
    };

    void Initialize();
    void FollowTable();      // brings all views up to date with the shared set-up
    void ShowCoveredCells(); // passes them to QTableView as spans
    QModelIndex IndexOf(int row, int col) const;
    CGridHeaderView& GetHeader(bool ofRows) const { return ofRows ? *m_rowHeader : *m_colHeader; }
    CGridControl& GetControl(const CGridStyle& style) const;
    std::string GetShownText(const CGridStyle& style) const;
    bool IsProtected() const { return IsReadOnly() && GetParam().readOnlyProtection; }
    bool IsProtected(const CGridStyle& cell) const;
    void TellChanged(const CGridCellRange& range);

    // ---- GridStructure.cpp
    bool Restructure(const std::function<bool()>& store, const std::function<void()>& follow);
    bool Insert(bool ofRows, int first, int count);
    bool Remove(bool ofRows, int first, int last);
    bool Move(bool ofRows, int first, int last, int destination);
    CGridCellRange ExpandToCovered(CGridCellRange block) const;

    // ---- GridSizes.cpp
    void Hide(bool ofRows, int first, int last, bool hide);
    void SetSize(bool ofRows, int first, int last, int size);
    bool SetDefaultSize(bool ofRows, int size);
    int GetNeededSize(bool ofRows, int row, int col, const CGridCellRange& fitted, int flags) const;
    void Fit(bool ofRows, const CGridCellRange& range, int flags);
    bool StartSizeTracking(const CHit& edge, const QPoint& point);
    void MoveSizeTracking(const QPoint& point);
    void EndSizeTracking();
    bool CancelSizeTracking(); // returns false if no edge is being dragged
    bool CanResize(const CHit& edge);
    CGridRangeList::CSpans GetResizedTogether(bool ofRows, int line) const;
    void ResetSize(const CHit& edge);

    // ---- GridEditing.cpp
    bool StoreOpenCells(); // in all views
    bool CanOpen(const CGridStyle& style) const;
    QWidget* CreateEditor(QWidget* parent, const QModelIndex& index);
    void FillEditor();
    void PlaceEditor();
    void CloseTornCell(); // call before the user scrolls
    void OnTextEdited();
    bool FilterText();
    void GrowWithText();
    void OnEditorLeft(); // the focus went to something else in the window
    CGridStyle GetEditedStyle() const;
    std::optional<std::string> FindFault(int row, int col, const std::string& edited) const;
    bool StoreEntry(int row, int col, const std::string& edited);
    bool FinishEdit(int row, int col, const std::optional<std::string>& edited);
    bool Enter(int row, int col, const std::string& text);
    void PressButton(int row, int col, int button);
    using CAsk = std::function<bool(CGridControl& type, const CGridCell& cell, std::string& text)>;
    bool AskCurrentCell(const CAsk& ask);
    void DeleteCurrentCell();
    bool GoTo(const QModelIndex& index, bool keepSelection);

    // ---- GridCalculating.cpp
    void RedrawCalcCells();

    // ---- GridDrawing.cpp
    CGridCell MakeCell(int row, int col) const;
    bool IsHeadingMarked(int row, int col) const;
    bool CanFloat(int row, int col, const CGridStyle& style, bool asSource) const;
    int FindFloatEnd(const CGridCell& cell) const;
    CBand GetBand(const CGridHeaderView& header, bool frozen, int from, int to) const;
    std::vector<CGridCell> CollectCells(const CBand& rows, const CBand& cols) const;
    void DrawCells(QPainter& painter, const CBand& rows, const CBand& cols) const;
    void DrawLines(QPainter& painter) const;
    void TestNextPage();
    void UpdateAll();
    void TellScrolled(CGridHeaderView& header, int offsetBefore, int firstBefore);

    // ---- GridPrinting.cpp
    std::vector<std::pair<CBand, int>> GetPaperBands(bool ofRows, int first, int last) const;

    // ---- GridKeys.cpp
    QModelIndex FindNextEnabledCell(QModelIndex index, int rowStep, int colStep) const;
    QModelIndex FindEnabledCellNear(const CCell& cell) const;
    QModelIndex GoPage(int direction);
    void MoveByKey(CursorAction action, Qt::KeyboardModifiers modifiers);
    bool HandleMoveKey(const QKeyEvent& event);
    bool HandleCellKey(const QKeyEvent& event);
    bool OfferKey(const QKeyEvent& event);
    bool OfferText(const QString& typed);
    bool MoveOnAfterEnter();

    // ---- GridSelecting.cpp
    enum CDragging {
        NoDrag,
        SelectingCells,
        SelectingRows,
        SelectingCols,
        MovingRows,
        MovingCols,
        InsideCell // which handles it itself
    };
    bool IsList() const { return GetParam().listBoxMode != CGridParam::NoList; }
    bool CanSelect(int way) const;
    void PassSelectionOn();
    void OnSelectionChanged();
    void SelectBlocks(const QItemSelection& blocks);
    void SelectCurrentCell();
    void SelectTo(const QModelIndex& index, CDragging what);
    void BeginBlock(const QModelIndex& anchor, Qt::KeyboardModifiers modifiers);
    std::optional<std::pair<int, int>> FindSelectedLines(bool ofRows, int line) const;
    void StartSelectingCells(const QModelIndex& index, const QMouseEvent& event);
    void StartSelectingHeading(bool ofRows, int line, Qt::KeyboardModifiers modifiers);

    // ---- GridMouse.cpp
    bool OfferMouse(const QMouseEvent& event);
    bool PressInCell(const std::optional<CCell>& pressed, const QMouseEvent& event);
    void PressHeading(const CHit& hit, Qt::KeyboardModifiers modifiers);
    void ClickCell(const CCell& cell, const QPoint& point);
    void OpenByClick(const QPoint& point, bool onButton);
    bool CallClickHook(const CCell& cell, const QMouseEvent& event);
    Qt::CursorShape ChooseCursor(const CHit& hit);
    void SetGridCursor(Qt::CursorShape shape);
    bool StartMoveDrag(bool ofRows, int line);
    void MoveDragTo(int before);
    void DropMoveDrag(bool ofRows, int before);
    void FollowMouse(const QPoint& point);
    void StopFollowingMouse();
    bool CancelDragging(); // returns false if nothing is being dragged
    void ScrollWithMouse();

    // ---- GridSorting.cpp
    bool Sort(bool ofRows, const CGridCellRange& range, const std::vector<CGridSortKey>& keys);
    bool SortByHeading(const CHit& hit);

    CGridWnd& m_table; // the first view, usually this one
    const std::shared_ptr<CShared> m_shared;
    CGridModel* m_model;
    CGridCellDelegate* m_delegate;
    CGridHeaderView *m_rowHeader, *m_colHeader;
    int m_fontZoom = 100; // percent, of this view's font and sizes
    bool m_isScrollingBack = false, m_isPrinting = false;

    QPointer<QWidget> m_editor; // of the open cell
    std::shared_ptr<CGridControl> m_editorControl;
    QPersistentModelIndex m_edited;
    std::optional<QString> m_storedText; // the text that the editor was filled with
    QString m_acceptedText;              // the last text that passed FilterText
    bool m_isWarning = false, m_isFilling = false, m_isModified = false;

    CCell m_lastCell{ 1, 1 };       // where the keys resume when no cell is current
    QPersistentModelIndex m_anchor; // where the block that is being selected began
    QItemSelection m_selectedBefore;
    bool m_isExtending = false;

    std::optional<CCell> m_pressed; // the pressed cell, until the mouse leaves it
    CDragging m_dragging = NoDrag;
    QPoint m_pointer;
    QTimer m_scrolling;
    int m_scrollSpeed = 0, m_scrollDistance = 0;
    int m_movedFirst = 0, m_movedLast = 0;
    int m_dropBefore = 0; // 0: nowhere

    struct CSizeTracking
    {
        bool ofRows;
        int line, flags;
        int start;            // of the row or column, in the viewport
        int sizeBefore, size; // 0: hidden
        int hiddenSize;       // the size that a hidden row or column had
        int pressedAt;
    };
    std::optional<CSizeTracking> m_sizing;
};

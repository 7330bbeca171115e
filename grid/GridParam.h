#pragma once
#include <Qt>

// The switches that say how a table behaves. All views of the table share them.
//
//     grid.GetParam().selectionFlags = CGridParam::SelectRows | CGridParam::SelectCells;
struct CGridParam
{
    // ---- Selecting
    enum Selecting {
        SelectRows = 1, // by their headings
        SelectCols = 2,
        SelectTable = 4, // by the corner
        SelectCells = 8,
        AddWithCtrl = 16,
        ExtendWithShift = 32, // Shift and a click
        ExtendWithKeys = 64,  // Shift and an arrow key
    };
    int selectionFlags = 255;
    // In a list, the row of the current cell is selected, whatever the selection flags say.
    enum ListBoxMode { NoList, OneRow, SeveralRows } listBoxMode = NoList;
    bool spreadsheetSelection = false; // the current cell is always selected
    bool keepClickedCell = false;      // a plain click selects its cell
    bool keepCurrentCell = false;      // all views have the same current cell

    // ---- Moving, resizing and sorting by the headings
    void EnableRowMoving(bool enable) { movesRows = enable; }
    void EnableColumnMoving(bool enable) { movesCols = enable; }
    bool movesRows = true, movesCols = true;
    enum Resizing {
        OneSizeForAll = 1, // the user changes the default size
        EachSize = 2,
        EdgesInBody = 4,
        FixedHeaders = 8,
        // The other flags say what is seen while an edge is dragged.
        NoHeaderMark = 16,
        NoStartLine = 32,
        NoMovingLine = 64,
        HeaderPreview = 128,
        Live = 256, // the cells are resized during the drag, and no line is drawn
    };
    static constexpr int UsualResizing = EachSize | NoHeaderMark | NoStartLine | HeaderPreview;
    int rowResizeFlags = UsualResizing, colResizeFlags = UsualResizing;
    int minRowHeight = 0, minColWidth = 0; // with 0, dragging a size to 0 hides the line
    // A double click on a heading sorts by that column or row. Another double click reverses the order.
    bool sortsRows = false, sortsCols = false;

    // ---- Editing
    enum Activation { OnClickInText = 1, OnClick = 2, OnArrival = 4, OnDoubleClick = 8 };
    int activationFlags = OnClickInText; // F2 and typing always open a cell
    enum Direction { Nowhere, Up, Left, Down, Right } enterDirection = Right;
    bool leaveDeleteToGrid = false; // Delete does not empty a closed cell
    // Switch this off while the program itself fills a read-only table or read-only cells.
    bool readOnlyProtection = true;

    // ---- Showing
    bool rowNumbers = true, columnLetters = true; // in headings without a value
    bool plainStoredValues = false;               // no format is applied
    bool transparentBackground = false;           // only cells with an interior are filled
    Qt::PenStyle gridLineStyle = Qt::SolidLine;
    enum Framing { Always, Never, WithFocus } frameCurrentCell = WithFocus;
    bool toolTips = false; // the toolTip of the style shows under the pointer
    bool cellTips = false; // so does a text or a picture that does not fit its cell
};

#pragma once
#include "grid/GridStyle.h"

#include <QStyleOptionViewItem>

#include <memory>

class QKeyEvent;
class QMouseEvent;
class QPainter;

// What a CGridControl needs to know to draw, measure or open one cell.
struct CGridCell
{
    static constexpr int Padding = 5; // around a text, beside what the toolkit leaves

    int row, col;
    CGridStyle style;
    QStyleOptionViewItem option; // rectangle, text, font, colours and alignment
    bool isReadOnly = false;
    bool isCurrent = false;               // also true for the other cells of a tinted row
    bool isMarked = false, isFlat = true; // of a heading
    bool isOnPaper = false;

    QRect GetTextRect() const
    {
        return (option.rect - style.GetBorderWidths()).adjusted(Padding, 0, -Padding, -1);
    }
};

// The type of a cell: how it is drawn, what a click on it does, and which editor it opens. One object
// serves all cells of its type in a table. This class itself shows a text that nobody edits.
//
//     constexpr auto Stars = CGridControlId::FirstOwn;
//     grid.RegisterControl(Stars, std::make_shared<CStarsControl>());
//     grid.ApplyStyleToRange(CGridCellRange::Cols(3, 3), { .control = Stars });
class CGridControl
{
public:
    virtual ~CGridControl() = default;

    // ---- Showing. The grid draws the interior, the lines and the selection.
    virtual std::string GetControlText(const CGridStyle& style) const;
    virtual void Draw(QPainter& painter, const CGridCell& cell) const;
    virtual QSize CalcSize(const CGridCell& cell) const;
    // With `asSource`, returns whether the cell's text may run on over its neighbours. Without, returns
    // whether a neighbour's text may run over the cell.
    virtual bool CanFloatCell(const CGridStyle& style, bool asSource) const { return false; }

    // ---- Buttons inside the cell. Space presses the first one.
    virtual std::vector<QRect> GetButtons(const CGridCell& cell) const { return {}; }
    // Returns the new value of the cell, if the button changes it.
    virtual std::optional<std::string> OnClickedButton(const CGridStyle& style, int button)
    {
        return {};
    }

    // ---- Keys and the mouse, while the cell is the current one and closed. These return true if they have
    // handled the event, which the grid then does not handle. They may change the text of the cell, which is
    // stored like an entry.
    virtual bool OnKeyDown(const CGridCell& cell, const QKeyEvent& event, std::string& text)
    {
        return false;
    }
    virtual bool OnKeyUp(const CGridCell& cell, const QKeyEvent& event, std::string& text)
    {
        return false;
    }
    // One letter, from one key or from several.
    virtual bool OnTypedText(const CGridCell& cell, const std::string& typed, std::string& text)
    {
        return false;
    }
    // A press, a double click, a move or a release. Who handles the press gets the moves and the release too.
    virtual bool OnMouse(const CGridCell& cell, const QMouseEvent& event, std::string& text)
    {
        return false;
    }
    // Returns the shape of the pointer over the cell, which need not be the current one.
    virtual std::optional<Qt::CursorShape> OnMouseMoveOver(const CGridCell& cell,
                                                           const QMouseEvent& event)
    {
        return {};
    }

    // ---- Editing
    virtual bool CanOpen(bool isReadOnly) const { return false; }
    // The editor may call `finish` to store and close the cell, as a list does after a choice.
    virtual QWidget* CreateEditor(QWidget* parent, const CGridCell& cell,
                                  std::function<void()> finish)
    {
        return nullptr;
    }
    // Override these two only for an editor that CGridField does not know.
    virtual QString GetCurrentText(QWidget& editor) const;
    virtual void SetCurrentText(QWidget& editor, const QString& text) const;
    // The cell was opened by a click on one of its buttons or on its text.
    virtual void OnOpenedByClick(QWidget& editor, const QPoint& point, bool onButton) const;
    // Returns what a text is stored as, or nothing when the cell cannot hold it.
    virtual std::optional<std::string> ConvertControlText(const CGridStyle& style,
                                                          const std::string& text) const;
    // These two filter the input: typed or pasted text is dropped if they return false.
    virtual bool ValidateString(const std::string& text) const { return true; }
    virtual bool ValidateInsertion(const std::string& inserted, const std::string& result) const
    {
        return ValidateString(result);
    }
    virtual void OnInvalidKeyPressed(const std::string& result) {}

protected:
    static void DrawText(QPainter& painter, const CGridCell& cell, const QRect& rect);
};

// A text or a picture that nobody edits.
class CGridStatic : public CGridControl
{
public:
    bool CanFloatCell(const CGridStyle& style, bool asSource) const override;
};

// A text that looks like a heading.
class CGridHeader : public CGridControl
{
public:
    void Draw(QPainter& painter, const CGridCell& cell) const override;
};

// A box with a label: "1" is on, "2" neither on nor off.
class CGridCheckBox : public CGridControl
{
public:
    std::string GetControlText(const CGridStyle& style) const override;
    void Draw(QPainter& painter, const CGridCell& cell) const override;
    QSize CalcSize(const CGridCell& cell) const override;
    std::vector<QRect> GetButtons(const CGridCell& cell) const override;
    std::optional<std::string> OnClickedButton(const CGridStyle& style, int button) override;
    static Qt::CheckState GetState(const CGridStyle& style);
};

// A button with the text of the cell: see CGridWnd::OnCellMouseNotify.
class CGridPushbutton : public CGridControl
{
public:
    void Draw(QPainter& painter, const CGridCell& cell) const override;
    std::vector<QRect> GetButtons(const CGridCell& cell) const override
    {
        return { cell.option.rect };
    }
};

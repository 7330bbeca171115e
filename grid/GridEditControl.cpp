#include "grid/GridEditControl.h"

#include "grid/GridField.h"
#include "grid/GridWnd.h"
#include "platform/ui/TextEdit.h"

#include <QLineEdit>

QWidget* CGridEditControl::CreateEditor(QWidget* parent, const CGridCell& cell,
                                        std::function<void()>)
{
    const CGridStyle& style = cell.style;
    if (style.allowEnter.value_or(false) || style.wrapText.value_or(false)) {
        auto* lines = new CTextEdit(parent);
        lines->setFrameShape(QFrame::NoFrame);
        lines->setVerticalScrollBarPolicy(style.scrollBar.value_or(false) ? Qt::ScrollBarAsNeeded
                                                                          : Qt::ScrollBarAlwaysOff);
        lines->setTabChangesFocus(true);
        lines->setReadOnly(cell.isReadOnly);
        return lines;
    }
    auto* line = new QLineEdit(parent);
    line->setAlignment(cell.option.displayAlignment);
    line->setReadOnly(cell.isReadOnly);
    line->setTextMargins(CGridCell::Padding - 2, 0, CGridCell::Padding - 2, 0);
    return line;
}

// ---- Finding and replacing ----------------------------------------------------------------------

// The field is false unless this very cell is open.
static CGridField GetField(const CGridWnd& grid, int row, int col)
{
    return CGridField(grid.GetCurrentCell() == CGridWnd::CCell{ row, col } ? grid.GetEditor()
                                                                           : nullptr);
}

static Qt::CaseSensitivity GetCase(const CGridFindReplaceState& state)
{
    return state.matchCase ? Qt::CaseSensitive : Qt::CaseInsensitive;
}

bool CGridEditControl::FindText(CGridWnd& grid, const CGridFindReplaceState& state, int row,
                                int col, bool fromCaret, bool select)
{
    const QString wanted = QString::fromStdString(state.search);
    if (wanted.isEmpty())
        return false;
    if (const CGridField field = GetField(grid, row, col)) {
        const auto at = field.GetText().indexOf(wanted, field.GetSelection().start + !fromCaret,
                                                GetCase(state));
        if (at >= 0 && select)
            field.Select({ int(at), int(wanted.size()) });
        return at >= 0;
    }
    if (!QString::fromStdString(grid.GetCellText(row, col)).contains(wanted, GetCase(state)))
        return false;
    if (select && grid.MoveCurrentCell(row, col) && grid.OpenCurrentCell() &&
        GetField(grid, row, col))
        FindText(grid, state, row, col, true, true);
    return true;
}

bool CGridEditControl::ReplaceAll(CGridWnd& grid, const CGridFindReplaceState& state, int row,
                                  int col)
{
    const CGridField field = GetField(grid, row, col);
    const QString text =
        field ? field.GetText() : QString::fromStdString(grid.GetCellText(row, col));
    const QString wanted = QString::fromStdString(state.search);
    const int start = field ? field.GetSelection().start : 0;
    QString rest = text.mid(start);
    if (wanted.isEmpty() || !rest.contains(wanted, GetCase(state)))
        return false;
    rest.replace(wanted, QString::fromStdString(state.replacement), GetCase(state));
    return grid.SetControlTextRowCol(row, col, (text.left(start) + rest).toStdString());
}

void CGridEditControl::ReplaceSel(CGridWnd& grid, const std::string& text)
{
    if (const CGridField field{ grid.GetEditor() })
        field.ReplaceSelection(QString::fromStdString(text));
    else if (const auto cell = grid.GetCurrentCell())
        grid.SetControlTextRowCol(cell->row, cell->col, text);
}

std::string CGridEditControl::GetSelectedText(const CGridWnd& grid)
{
    if (const CGridField field{ grid.GetEditor() }) {
        const auto [start, length] = field.GetSelection();
        return (length ? field.GetText().mid(start, length) : field.GetText()).toStdString();
    }
    const auto cell = grid.GetCurrentCell();
    return cell ? grid.GetCellValue(cell->row, cell->col) : "";
}

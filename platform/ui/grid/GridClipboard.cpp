#include "platform/ui/MessageBox.h"
#include "platform/ui/grid/GridCellText.h"
#include "platform/ui/grid/GridHeader.h"
#include "platform/ui/grid/GridWnd.h"

#include <QApplication>
#include <QClipboard>

// Blocks travel as other spreadsheets have them: tabs between cells, a line for each row, and quotation
// marks around a text that has any of these in it.

using CBlockOfTexts = std::vector<std::vector<std::string>>;

static std::string Quote(const std::string& text)
{
    if (text.find_first_of("\t\n\"") == std::string::npos)
        return text;
    std::string quoted = "\"";
    for (const char letter : text)
        quoted += letter == '"' ? "\"\"" : std::string(1, letter);
    return quoted + '"';
}

static CBlockOfTexts ReadBlock(const std::string& text)
{
    CBlockOfTexts lines(1, std::vector<std::string>(1));
    bool isQuoted = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        std::string& cell = lines.back().back();
        const char letter = text[i];
        if (isQuoted) {
            if (letter != '"')
                cell += letter;
            else if (i + 1 < text.size() && text[i + 1] == '"')
                cell += text[++i];
            else
                isQuoted = false;
        } else if (letter == '"' && cell.empty() && text.find('"', i + 1) != std::string::npos) {
            isQuoted = true;
        } else if (letter == '\t') {
            lines.back().emplace_back();
        } else if (letter == '\n') {
            if (i + 1 < text.size()) // else it only ends the last line
                lines.emplace_back(1);
        } else if (letter != '\r') {
            cell += letter;
        }
    }
    return lines;
}

// The block that was selected last, else the current cell.
CGridCellRange CGridWnd::GetBlock() const
{
    const std::vector<CGridCellRange> ranges = GetSelectedRanges();
    const auto cell = GetCurrentCell();
    CGridCellRange block = !ranges.empty() ? ranges.back()
                           : cell          ? CGridCellRange::Cell(cell->row, cell->col)
                                           : CGridCellRange::Cells(1, 1, 0, 0);
    block = block.ExpandToCells(GetRowCount(), GetColCount());
    block.top = std::max(block.top, 1);
    block.left = std::max(block.left, 1);
    return block;
}

static std::vector<int> ListShown(const QHeaderView& header, int first, int last)
{
    std::vector<int> shown;
    for (int i = first; i <= std::min(last, header.count()); ++i) {
        if (!header.isSectionHidden(i - 1))
            shown.push_back(i);
    }
    return shown;
}

void CGridWnd::Copy()
{
    const CGridCellRange block = GetBlock();
    const std::vector<int> cols = ListShown(*m_colHeader, block.left, block.right);
    std::string text;
    for (const int row : ListShown(*m_rowHeader, block.top, block.bottom)) {
        if (!text.empty())
            text += '\n';
        for (const int col : cols)
            text += (col == cols.front() ? "" : "\t") +
                    Quote(GetEditedText(ComposeCellStyle(row, col)));
    }
    if (!cols.empty())
        QApplication::clipboard()->setText(QString::fromStdString(text));
}

void CGridWnd::Cut()
{
    Copy();
    Clear();
}

// True: it holds the text now, or it is not for texts.
bool CGridWnd::PutText(int row, int col, const std::string& text)
{
    if (!CanEdit(row, col) || GetEditedText(ComposeCellStyle(row, col)) == text ||
        !m_table.OnStartEditing(row, col))
        return true;
    if (const auto fault = FindFault(row, col, text)) {
        selectionModel()->clearSelection();
        MoveCurrentCell(row, col);
        AfxMessageBox(*fault);
        return false;
    }
    StoreValue(row, col, text);
    return true;
}

void CGridWnd::Paste()
{
    const QString pasted = QApplication::clipboard()->text();
    if (pasted.isEmpty() || !TransferCurrentCell())
        return;
    CBlockOfTexts lines = ReadBlock(pasted.toStdString());
    const CGridCellRange block = GetBlock();
    for (std::vector<std::string>& line : lines)
        OnPasteLine(line);
    if (lines.size() == 1 && lines.front().size() == 1) // one text for the whole selection
        lines.assign(std::size_t(block.bottom - block.top + 1),
                     std::vector<std::string>(std::size_t(block.right - block.left + 1),
                                              lines.front().front()));
    int row = block.top;
    for (const std::vector<std::string>& line : lines) {
        while (row <= GetRowCount() && m_rowHeader->isSectionHidden(row - 1))
            ++row;
        const std::vector<int> cols = ListShown(*m_colHeader, block.left, GetColCount());
        if (row > GetRowCount() || line.size() > cols.size()) {
            AfxMessageBox("The table has no room for all that was copied.");
            return;
        }
        for (std::size_t i = 0; i < line.size(); ++i) {
            if (!PutText(row, cols[i], line[i]))
                return;
        }
        ++row;
    }
}

void CGridWnd::Clear()
{
    const CGridCellRange block = GetBlock();
    const std::vector<int> cols = ListShown(*m_colHeader, block.left, block.right);
    for (const int row : ListShown(*m_rowHeader, block.top, block.bottom)) {
        for (const int col : cols) {
            const auto control = ComposeCellStyle(row, col).control.value_or(CGridControl::Edit);
            const bool isText = control == CGridControl::Edit || control == CGridControl::ComboEdit;
            if (row <= GetRowCount() && isText && !PutText(row, col, ""))
                return;
        }
    }
}

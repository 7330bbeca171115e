#include "grid/GridCellText.h"
#include "grid/GridHeader.h"
#include "grid/GridWnd.h"
#include "platform/ui/MessageBox.h"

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

// The table is drawn once, at the end.
template <class Work>
void CGridWnd::StoreMany(Work work)
{
    m_isStoringMany = true;
    work();
    m_isStoringMany = false;
    Redraw();
}

// False: not all of it.
bool CGridWnd::PutBlock(const std::vector<std::vector<std::string>>& lines, int top, int left)
{
    const std::vector<int> cols = ListShown(*m_colHeader, left, GetColCount());
    int row = top;
    for (const std::vector<std::string>& line : lines) {
        while (row <= GetRowCount() && m_rowHeader->isSectionHidden(row - 1))
            ++row;
        if (row > GetRowCount() || line.size() > cols.size()) {
            AfxMessageBox("The table has no room for all that was copied.");
            return false;
        }
        for (std::size_t i = 0; i < line.size(); ++i) {
            if (!PutText(row, cols[i], line[i]))
                return false;
        }
        ++row;
    }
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
    if (lines.size() == 1 && lines.front().size() == 1) { // one text for the whole selection
        const std::size_t cols = ListShown(*m_colHeader, block.left, block.right).size();
        const std::size_t rows = ListShown(*m_rowHeader, block.top, block.bottom).size();
        lines.assign(rows, std::vector<std::string>(cols, lines.front().front()));
    }
    StoreMany([&] { PutBlock(lines, block.top, block.left); });
}

void CGridWnd::Clear()
{
    const CGridCellRange block = GetBlock();
    const std::vector<int> cols = ListShown(*m_colHeader, block.left, block.right);
    const auto isText = [this](int row, int col) {
        const auto control = ComposeCellStyle(row, col).control.value_or(CGridControl::Edit);
        return control == CGridControl::Edit || control == CGridControl::ComboEdit;
    };
    const auto clear = [&] {
        for (const int row : ListShown(*m_rowHeader, block.top, block.bottom)) {
            for (const int col : cols) {
                if (row <= GetRowCount() && isText(row, col) && !PutText(row, col, ""))
                    return;
            }
        }
    };
    StoreMany(clear);
}

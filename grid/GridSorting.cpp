#include "grid/GridCellText.h"
#include "grid/GridHeader.h"
#include "grid/GridModel.h"
#include "grid/GridWnd.h"

#include <QCollator>

#include <numeric>

namespace {

// What one key has of all the rows or columns that are sorted.
struct CKeyValues
{
    explicit CKeyValues(const CGridSortKey& key, const std::vector<std::string>& texts);
    int Compare(int a, int b) const; // below 0: a comes first

    std::vector<double> numbers; // one of the two
    std::vector<QCollatorSortKey> texts;
    bool isDescending;
};

using CReader = std::optional<double> (*)(const std::string& text);

std::optional<double> ReadNumber(const std::string& text)
{
    const auto number = ParseGridNumber(text);
    return number ? std::optional(number->value) : std::nullopt;
}

bool CanReadAll(const std::vector<std::string>& texts, CReader read)
{
    const auto canRead = [&](const std::string& text) { return text.empty() || read(text); };
    return std::all_of(texts.begin(), texts.end(), canRead) &&
           !std::all_of(texts.begin(), texts.end(), [](const auto& text) { return text.empty(); });
}

CReader ChooseReader(CGridSortKey::Type type, const std::vector<std::string>& texts)
{
    switch (type) {
    case CGridSortKey::Number: return ReadNumber;
    case CGridSortKey::Date: return ParseGridDate;
    case CGridSortKey::Text: return nullptr;
    case CGridSortKey::Automatic: break;
    }
    return CanReadAll(texts, ReadNumber)      ? ReadNumber
           : CanReadAll(texts, ParseGridDate) ? ParseGridDate
                                              : nullptr;
}

CKeyValues::CKeyValues(const CGridSortKey& key, const std::vector<std::string>& all)
    : isDescending(key.descending)
{
    if (const CReader read = ChooseReader(key.type, all)) {
        for (const std::string& text : all)
            numbers.push_back(read(text).value_or(0));
        return;
    }
    const QCollator collator;
    for (const std::string& text : all) {
        const QString shown = QString::fromStdString(text);
        texts.push_back(collator.sortKey(key.caseSensitive ? shown : shown.toCaseFolded()));
    }
}

int CKeyValues::Compare(int a, int b) const
{
    const auto first = std::size_t(a), second = std::size_t(b);
    const int order = numbers.empty()
                          ? texts[first].compare(texts[second])
                          : (numbers[first] > numbers[second]) - (numbers[first] < numbers[second]);
    return isDescending ? -order : order;
}

// Where all come from: those from `first` to `last` sorted, the others as they are.
template <class GetText>
std::vector<int> FindOrder(int count, int first, int last, const std::vector<CGridSortKey>& keys,
                           GetText getText)
{
    std::vector<CKeyValues> values;
    for (const CGridSortKey& key : keys) {
        std::vector<std::string> texts;
        for (int i = first; i <= last; ++i)
            texts.push_back(getText(i, key.place));
        values.emplace_back(key, texts);
    }
    std::vector<int> order(static_cast<std::size_t>(count));
    std::iota(order.begin(), order.end(), 0);
    const int offset = first - 1;
    std::stable_sort(order.begin() + offset, order.begin() + last, [&](int a, int b) {
        for (const CKeyValues& key : values) {
            if (const int compared = key.Compare(a - offset, b - offset))
                return compared < 0;
        }
        return false;
    });
    return order;
}

}

void CGridWnd::EnableSortingByHeader(bool rows, bool cols)
{
    m_sortsRows = rows;
    m_sortsCols = cols;
}

bool CGridWnd::SortRows(int col, bool descending)
{
    if (!SortRows(CGridCellRange::Table(), { { .place = col, .descending = descending } }))
        return false;
    horizontalHeader()->setSortIndicatorShown(true);
    horizontalHeader()->setSortIndicator(col - 1,
                                         descending ? Qt::DescendingOrder : Qt::AscendingOrder);
    return true;
}

bool CGridWnd::SortRows(const CGridCellRange& range, const std::vector<CGridSortKey>& keys)
{
    const CGridCellRange cells = range.ExpandToCells(GetRowCount(), GetColCount());
    const int first = std::max(cells.top, m_headerRows + 1);
    if (keys.empty() || first >= cells.bottom || !StoreOpenCells())
        return false;
    selectionModel()->clearSelection();
    m_model->PermuteRows(FindOrder(GetRowCount(), first, cells.bottom, keys,
                                   [this](int row, int col) { return GetCellValue(row, col); }));
    m_sortedCol = keys.front().place;
    m_sortedRow = 0;
    m_sortedDescending = keys.front().descending;
    return true;
}

bool CGridWnd::SortCols(const CGridCellRange& range, const std::vector<CGridSortKey>& keys)
{
    const CGridCellRange cells = range.ExpandToCells(GetRowCount(), GetColCount());
    const int first = std::max(cells.left, m_headerCols + 1);
    if (keys.empty() || first >= cells.right || !StoreOpenCells())
        return false;
    selectionModel()->clearSelection();
    m_model->PermuteCols(FindOrder(GetColCount(), first, cells.right, keys,
                                   [this](int col, int row) { return GetCellValue(row, col); }));
    horizontalHeader()->setSortIndicatorShown(false);
    m_sortedCol = 0;
    m_sortedRow = keys.front().place;
    m_sortedDescending = keys.front().descending;
    return true;
}

void CGridWnd::SortByHeading(Qt::Orientation orientation, int place)
{
    if (orientation == Qt::Horizontal && m_sortsRows)
        SortRows(place, place == m_sortedCol && !m_sortedDescending);
    else if (orientation == Qt::Vertical && m_sortsCols)
        SortCols(CGridCellRange::Table(),
                 { { .place = place, .descending = place == m_sortedRow && !m_sortedDescending } });
}

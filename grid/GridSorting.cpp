#include "grid/GridHeaderView.h"
#include "grid/GridWnd.h"

#include <QCollator>

#include <numeric>

namespace {

// The values that the sorted rows or columns have for one key.
struct CKeyValues
{
    explicit CKeyValues(const CGridSortKey& key, const std::vector<std::string>& texts);
    int Compare(int a, int b) const; // below 0: a comes first

    std::vector<double> numbers; // either these or the texts are filled
    std::vector<QCollatorSortKey> texts;
    bool isDescending;
};

using CReader = std::optional<double> (*)(const std::string& text);

std::optional<double> ReadNumber(const std::string& text)
{
    if (const auto stored = ReadStoredNumber(text))
        return stored;
    const auto number = CGridNumberFormatService::ParseNumber(text);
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

// Returns where each of the sorted rows or columns comes from, counted from `first`.
template <class GetText>
std::vector<int> FindOrder(int first, int last, const std::vector<CGridSortKey>& keys,
                           GetText getText)
{
    std::vector<CKeyValues> values;
    for (const CGridSortKey& key : keys) {
        std::vector<std::string> texts;
        for (int i = first; i <= last; ++i)
            texts.push_back(getText(i, key.place));
        values.emplace_back(key, texts);
    }
    std::vector<int> order(static_cast<std::size_t>(last - first + 1));
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(), [&](int a, int b) {
        for (const CKeyValues& key : values) {
            if (const int compared = key.Compare(a, b))
                return compared < 0;
        }
        return false;
    });
    return order;
}

}

bool CGridWnd::Sort(bool ofRows, const CGridCellRange& range, const std::vector<CGridSortKey>& keys)
{
    const auto isInTable = [&](const CGridSortKey& key) {
        return key.place >= 0 && key.place <= GetHeader(!ofRows).count();
    };
    if (IsProtected() || keys.empty() || !std::all_of(keys.begin(), keys.end(), isInTable) ||
        !StoreOpenCells())
        return false;
    const CGridCellRange cells = range.ExpandToCells(GetRowCount(), GetColCount());
    const int first = std::max(ofRows ? cells.top : cells.left, GetHeader(ofRows).GetHeaders() + 1);
    const int last = std::min(ofRows ? cells.bottom : cells.right, GetHeader(ofRows).count());
    if (first >= last)
        return false;
    const std::vector<int> order = FindOrder(first, last, keys, [&](int line, int key) {
        return ofRows ? m_table.GetCellSortKey(line, key) : m_table.GetCellSortKey(key, line);
    });
    if (!(ofRows ? m_table.StoreRowOrder(first, order) : m_table.StoreColOrder(first, order)))
        return false;
    m_shared->data->SetRecalcSwitch(true);
    m_shared->sortedBy = ofRows ? CCell{ 0, keys.front().place } : CCell{ keys.front().place, 0 };
    m_shared->sortedDescending = keys.front().descending;
    selectionModel()->clearSelection();
    Redraw();
    GoTo(moveCursor(ofRows ? MoveUp : MoveLeft, Qt::ControlModifier), false);
    return true;
}

bool CGridWnd::SortRows(int col, bool descending)
{
    return SortRows(CGridCellRange::Table(), { { .place = col, .descending = descending } });
}

bool CGridWnd::SortRows(const CGridCellRange& range, const std::vector<CGridSortKey>& keys)
{
    return Sort(true, range, keys);
}
bool CGridWnd::SortCols(const CGridCellRange& range, const std::vector<CGridSortKey>& keys)
{
    return Sort(false, range, keys);
}

bool CGridWnd::SortByHeading(const CHit& hit)
{
    const bool ofRows = hit.row == 0;
    if (ofRows == (hit.col == 0) || !(ofRows ? GetParam().sortsRows : GetParam().sortsCols))
        return false;
    const bool descending =
        m_shared->sortedBy == CCell{ hit.row, hit.col } && !m_shared->sortedDescending;
    return Sort(ofRows, CGridCellRange::Table(),
                { { .place = ofRows ? hit.col : hit.row, .descending = descending } });
}

#include "platform/ui/Command.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <map>
#include <sstream>

namespace {

// Rows come while the program starts, in any order; they are sorted when one is first asked for.
struct CCatalogue
{
    std::deque<CCommandRow> rows;
    std::vector<const CCommandRow*> all;
    std::map<std::string, const CCommandRow*> byName; // the one with the texts
    std::map<unsigned, std::vector<const CCommandRow*>> byNumber;
    bool sorted = false;
};

CCatalogue& Unsorted()
{
    static CCatalogue catalogue;
    return catalogue;
}

void Sort(CCatalogue& catalogue)
{
    catalogue.all.clear();
    catalogue.byName.clear();
    catalogue.byNumber.clear();
    std::map<std::string, unsigned> numbers;
    unsigned next = 1;
    for (CCommandRow& row : catalogue.rows) {
        unsigned& number = numbers[row.name];
        if (!number) {
            number = next;
            next += row.count;
        }
        row.id = number;
        catalogue.all.push_back(&row);
        const CCommandRow*& named = catalogue.byName[row.name];
        if (!named || *row.text)
            named = &row;
        for (unsigned i = 0; i < row.count; ++i)
            catalogue.byNumber[number + i].push_back(&row);
    }
    catalogue.sorted = true;
}

const CCatalogue& Catalogue()
{
    CCatalogue& catalogue = Unsorted();
    if (!catalogue.sorted)
        Sort(catalogue);
    return catalogue;
}

std::string Spaced(std::string keys) // "Ctrl + Home", "z + Down Arrow"
{
    for (const char* arrow : { "Up", "Down", "Left", "Right" }) {
        if (keys.ends_with(arrow))
            keys += " Arrow";
    }
    for (std::size_t at = 0; (at = keys.find('+', at)) != keys.npos; at += 3)
        keys.replace(at, 1, " + ");
    return keys;
}

}

CCommands::CCommands(std::initializer_list<CCommandRow> rows)
{
    CCatalogue& catalogue = Unsorted();
    catalogue.rows.insert(catalogue.rows.end(), rows.begin(), rows.end());
    catalogue.sorted = false;
}

const CCommandRow* FindCommand(const std::string& name)
{
    const auto& named = Catalogue().byName;
    const auto found = named.find(name);
    return found == named.end() ? nullptr : found->second;
}

const CCommandRow* FindCommand(unsigned id)
{
    const auto& rows = GetCommandRows(id);
    return rows.empty() ? nullptr : FindCommand(rows.front()->name);
}

const std::vector<const CCommandRow*>& GetCommandRows(unsigned id)
{
    static const std::vector<const CCommandRow*> none;
    const auto& numbered = Catalogue().byNumber;
    const auto found = numbered.find(id);
    return found == numbered.end() ? none : found->second;
}

const std::vector<const CCommandRow*>& GetCommandRows() { return Catalogue().all; }

std::vector<std::string> CCommandRow::GetLetters() const
{
    std::istringstream words(letters);
    return { std::istream_iterator<std::string>(words), {} };
}

std::string CCommandRow::GetMenuText(const std::string& shown) const
{
    const auto typed = GetLetters();
    const std::string way = *gesture         ? gesture
                            : *keys          ? Spaced(keys)
                            : !typed.empty() ? typed.front()
                                             : "";
    return way.empty() ? shown : shown + '\t' + way;
}

std::string CCommandRow::GetTitle() const
{
    std::string title = text;
    std::erase(title, '&');
    while (title.ends_with('.'))
        title.pop_back();
    return title;
}

// An exact match wins over longer ones that begin alike.
CTypedLetters::CTypedLetters(const std::string& typed,
                             const std::function<bool(const CCommandRow&)>& counts)
{
    for (const CCommandRow* row : GetCommandRows()) {
        for (const std::string& letters : row->GetLetters()) {
            if (!letters.starts_with(typed) || !counts(*row))
                continue;
            goOn = true;
            if (letters == typed)
                command = row;
        }
    }
    goOn = goOn && !command;
}

#include "platform/ui/Resources.h"

#include <QDir>
#include <QFile>

#include <charconv>
#include <map>

namespace {

struct CCatalogue
{
    std::map<std::pair<std::string, unsigned>, CResourceLine, std::less<>> resources;
    std::map<unsigned, std::string> texts;
};

// "\n" and "\t" become what they stand for; quotes around a field protect its blanks.
std::string Unescaped(std::string_view raw)
{
    if (raw.size() >= 2 && raw.front() == '"' && raw.back() == '"')
        raw = raw.substr(1, raw.size() - 2);
    std::string text;
    for (std::size_t i = 0; i < raw.size(); ++i) {
        if (raw[i] != '\\' || i + 1 == raw.size()) {
            text += raw[i];
            continue;
        }
        char c = raw[++i];
        text += c == 'n' ? '\n' : c == 't' ? '\t' : c;
    }
    return text;
}

// Where the field that begins at start ends: before two blanks, or behind its closing quote.
std::size_t FieldEnd(std::string_view line, std::size_t start)
{
    if (line[start] == '"') {
        for (std::size_t i = start + 1; i < line.size(); ++i) {
            if (line[i] == '\\')
                ++i;
            else if (line[i] == '"')
                return i + 1;
        }
    }
    return std::min(line.find("  ", start), line.size());
}

CResourceLine Parsed(std::string_view line)
{
    CResourceLine result;
    bool first = true;
    for (std::size_t at = 0; at < line.size();) {
        std::size_t end = FieldEnd(line, at);
        std::string field = Unescaped(line.substr(at, end - at));
        if (first)
            result.text = std::move(field);
        else
            result.words.push_back(std::move(field));
        first = false;
        at = std::min(line.find_first_not_of(' ', end), line.size());
    }
    return result;
}

unsigned ToNumber(std::string_view text)
{
    unsigned number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

void Add(CCatalogue& catalogue, std::string_view text)
{
    // The lines that enclose the next one, with their indentation.
    std::vector<std::pair<std::size_t, CResourceLine*>> open;
    CResourceLine* resource = nullptr;
    bool inTexts = false;
    while (!text.empty()) {
        std::size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        while (!line.empty() && (line.back() == ' ' || line.back() == '\r'))
            line.remove_suffix(1);
        std::size_t indent = std::min(line.find_first_not_of(' '), line.size());
        line.remove_prefix(indent);
        if (line.empty() || line.front() == '#')
            continue;
        if (line.front() == '[' && line.back() == ']') {
            line = line.substr(1, line.size() - 2);
            std::size_t blank = std::min(line.find(' '), line.size());
            inTexts = line == "texts";
            resource =
                &catalogue.resources[{ std::string(line.substr(0, blank)),
                                       ToNumber(line.substr(std::min(blank + 1, line.size()))) }];
            *resource = {};
            open.clear();
            continue;
        }
        CResourceLine made = Parsed(line);
        if (inTexts) {
            catalogue.texts[ToNumber(made.text)] = made.words.empty() ? "" : made.words[0];
            continue;
        }
        if (!resource)
            continue;
        while (!open.empty() && open.back().first >= indent)
            open.pop_back();
        auto& around = open.empty() ? resource->lines : open.back().second->lines;
        around.push_back(std::move(made));
        open.emplace_back(indent, &around.back());
    }
}

CCatalogue& Catalogue()
{
    static CCatalogue catalogue = [] {
        CCatalogue made;
        QDir folder(":/res");
        for (const QString& name : folder.entryList({ "*.txt" }))
            Add(made, LoadTextResource(name.toStdString()));
        return made;
    }();
    return catalogue;
}

}

unsigned CResourceLine::Number() const { return words.empty() ? 0 : ToNumber(words[0]); }

const CResourceLine* FindResource(std::string_view kind, unsigned number)
{
    auto& resources = Catalogue().resources;
    auto found = resources.find(std::pair(std::string(kind), number));
    return found == resources.end() ? nullptr : &found->second;
}

std::string LoadString(unsigned id)
{
    auto& texts = Catalogue().texts;
    auto found = texts.find(id);
    return found == texts.end() ? std::string() : found->second;
}

std::string LoadTextResource(const std::string& name)
{
    QFile file(QString::fromStdString(":/res/" + name));
    return file.open(QIODevice::ReadOnly) ? file.readAll().toStdString() : std::string();
}

void AddResources(std::string_view text) { Add(Catalogue(), text); }

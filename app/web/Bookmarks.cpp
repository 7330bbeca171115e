#include "app/web/Bookmarks.h"

#include "platform/core/Encoding.h"
#include "platform/core/File.h"
#include "platform/core/Folders.h"

#include <QString>

#include <algorithm>
#include <cstring>
#include <sstream>

std::string EnsureUrlScheme(const std::string& address)
{
    const QString text = QString::fromStdString(address);
    for (const char* scheme : { "http://", "https://", "ftp://", "file://" }) {
        if (text.startsWith(scheme, Qt::CaseInsensitive))
            return address;
    }
    return "http://" + address;
}

CBookmarkLink::CBookmarkLink(const std::string& address, const std::string& title) : title(title)
{
    SetAddress(address);
}

void CBookmarkLink::SetAddress(const std::string& address) { m_address = EnsureUrlScheme(address); }

// -- The tree ---------------------------------------------------------------------------------

template <class T>
static auto Find(std::vector<std::unique_ptr<T>>& nodes, const CBookmarkNode& node)
{
    return std::find_if(nodes.begin(), nodes.end(),
                        [&](auto& each) { return each.get() == &node; });
}

template <class T>
static std::unique_ptr<T> TakeOut(std::vector<std::unique_ptr<T>>& nodes, const CBookmarkNode& node)
{
    const auto found = Find(nodes, node);
    std::unique_ptr<T> taken = std::move(*found);
    nodes.erase(found);
    return taken;
}

CBookmarkLink& CBookmarkFolder::AddLink(const std::string& address, const std::string& title,
                                        Place place)
{
    auto link = std::make_unique<CBookmarkLink>(address, title);
    link->m_folder = this;
    return **m_links.insert(place == AtFront ? m_links.begin() : m_links.end(), std::move(link));
}

CBookmarkFolder& CBookmarkFolder::AddFolder(const std::string& newName, Place place)
{
    auto folder = std::make_unique<CBookmarkFolder>(newName);
    folder->m_folder = this;
    return **m_folders.insert(place == AtFront ? m_folders.begin() : m_folders.end(),
                              std::move(folder));
}

void CBookmarkFolder::Delete(CBookmarkNode& node)
{
    if (dynamic_cast<CBookmarkFolder*>(&node))
        TakeOut(m_folders, node);
    else
        TakeOut(m_links, node);
}

bool CBookmarkFolder::MoveNode(CBookmarkNode& node, CBookmarkNode& target)
{
    for (CBookmarkNode* around = &target; around; around = around->m_folder) {
        if (around == &node)
            return false;
    }
    auto* into = dynamic_cast<CBookmarkFolder*>(&target);
    if (dynamic_cast<CBookmarkLink*>(&node)) {
        auto link = TakeOut(node.m_folder->m_links, node);
        CBookmarkFolder& folder = into ? *into : *target.m_folder;
        link->m_folder = &folder;
        folder.m_links.insert(into ? folder.m_links.begin() : Find(folder.m_links, target) + 1,
                              std::move(link));
        return true;
    }
    auto moved = TakeOut(node.m_folder->m_folders, node);
    CBookmarkFolder* before = into ? nullptr : target.m_folder;
    if (!into)
        into = before->m_folder ? before->m_folder : before;
    const bool isFirst = !before || into == before;
    moved->m_folder = into;
    into->m_folders.insert(isFirst ? into->m_folders.begin() : Find(into->m_folders, *before) + 1,
                           std::move(moved));
    return true;
}

// -- The file ---------------------------------------------------------------------------------

// The first "=" ends the address, so those inside of it are written as something that no address holds.
static constexpr char LinkMark[] = "----", EqualsSign[] = "<eq>";

static std::string OneLine(std::string text)
{
    std::replace_if(
        text.begin(), text.end(), [](unsigned char c) { return c < ' '; }, ' ');
    return text;
}

void CBookmarkFolder::Write(std::string& text, int depth) const
{
    // A blank keeps stars of the name itself apart.
    if (depth)
        text += std::string(std::size_t(depth), '*') + (name.starts_with('*') ? " " : "") +
                OneLine(name) + "\r\n";
    for (const auto& link : m_links) {
        const QString address = QString::fromStdString(OneLine(link->GetAddress()));
        text += LinkMark + QString(address).replace("=", EqualsSign).toStdString() + "=" +
                OneLine(link->title) + "\r\n";
    }
    for (const auto& folder : m_folders)
        folder->Write(text, depth + 1);
}

void CBookmarkFolder::WriteFile(const std::string& path) const
{
    std::string text;
    Write(text, 0);
    ::WriteFile(path, text.data(), text.size());
}

void CBookmarkFolder::ReadFile(const std::string& path)
{
    std::vector<std::uint8_t> bytes;
    try {
        bytes = ::ReadFile(path);
    } catch (const CFileException& failure) {
        if (failure.cause != CFileException::NotFound)
            throw;
    }
    m_folders.clear();
    m_links.clear();
    constexpr char EndOfFile = 0x1A;
    std::istringstream text(
        std::string(bytes.begin(), std::find(bytes.begin(), bytes.end(), EndOfFile)));
    std::vector<CBookmarkFolder*> open{ this }; // from the top to the one that links go to
    for (std::string line; std::getline(text, line);) {
        line = FromBytes(line.substr(0, line.find('\r')));
        if (line.starts_with(LinkMark)) {
            const QString link = QString::fromStdString(line.substr(std::strlen(LinkMark)));
            const qsizetype end = link.indexOf('=');
            if (end >= 0)
                open.back()->AddLink(link.left(end).replace(EqualsSign, "=").toStdString(),
                                     link.mid(end + 1).toStdString(), AtEnd);
            continue;
        }
        const std::size_t depth = std::min(line.find_first_not_of('*'), line.size());
        if (depth == 0 || depth > open.size())
            continue;
        const bool isApart = line.compare(depth, 2, " *") == 0;
        open.resize(depth);
        open.push_back(&open.back()->AddFolder(line.substr(depth + isApart), AtEnd));
    }
}

static std::string BookmarkPath() { return DataFolder() + "/bookmark.bmk"; }

// Of the file as this program knows it; none as long as nobody has kept a page.
static std::optional<CFileStamp> s_known;

static CBookmarkFolder& Top()
{
    static CBookmarkFolder top("Unclassified Web Pages");
    return top;
}

bool RefreshBookmarks()
{
    const auto there = GetFileStamp(BookmarkPath());
    if (there == s_known)
        return false;
    Top().ReadFile(BookmarkPath());
    // Not before: what could not be read would be lost with the next page that is kept.
    s_known = there;
    return true;
}

CBookmarkFolder& GetBookmarks()
{
    static const bool isRead = (RefreshBookmarks(), true);
    (void)isRead;
    return Top();
}

void SaveBookmarks()
{
    GetBookmarks().WriteFile(BookmarkPath());
    s_known = GetFileStamp(BookmarkPath());
}

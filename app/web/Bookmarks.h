#pragma once
#include <memory>
#include <string>
#include <vector>

class CBookmarkFolder;

// Web pages that the user wants to find again, in folders that may hold others.
class CBookmarkNode
{
public:
    virtual ~CBookmarkNode() = default;
    CBookmarkFolder* GetFolder() const { return m_folder; } // null for the top folder

private:
    friend class CBookmarkFolder;
    CBookmarkFolder* m_folder = nullptr;
};

class CBookmarkLink : public CBookmarkNode
{
public:
    CBookmarkLink(const std::string& address, const std::string& title);
    const std::string& GetAddress() const { return m_address; }
    void SetAddress(const std::string& address);

    std::string title;

private:
    std::string m_address;
};

class CBookmarkFolder : public CBookmarkNode
{
public:
    explicit CBookmarkFolder(const std::string& name) : name(name) {}

    const std::vector<std::unique_ptr<CBookmarkFolder>>& GetFolders() const { return m_folders; }
    const std::vector<std::unique_ptr<CBookmarkLink>>& GetLinks() const { return m_links; }

    enum Place { AtFront, AtEnd };
    CBookmarkLink& AddLink(const std::string& address, const std::string& title, Place place);
    CBookmarkFolder& AddFolder(const std::string& name, Place place);
    // With everything in it.
    void Delete(CBookmarkNode& node);
    // A link comes after the link it is dropped on, or first in the folder; a folder comes first in the folder,
    // or after the folder of the link. False when a folder would get into itself.
    static bool MoveNode(CBookmarkNode& node, CBookmarkNode& target);

    // A text file, as older programs have it: folders are "*name", "**name" and so on by their depth, links
    // "----address=title" below their folder. Without a file the folder is empty.
    // One that cannot be read throws a CFileException, and leaves the folder as it was.
    void ReadFile(const std::string& path);
    void WriteFile(const std::string& path) const;

    std::string name;
    bool isExpanded = true;

private:
    void Write(std::string& text, int depth) const;

    std::vector<std::unique_ptr<CBookmarkFolder>> m_folders;
    std::vector<std::unique_ptr<CBookmarkLink>> m_links;
};

// The user's bookmarks. Whoever changes them saves them at once.
CBookmarkFolder& GetBookmarks();
// Rereads the bookmarks if another window of the program has saved them since. Returns true if so;
// all nodes are then new objects.
bool RefreshBookmarks();
void SaveBookmarks();

// Puts "http://" in front of an address that does not say how its page is reached.
std::string EnsureUrlScheme(const std::string& address);

#pragma once
#include "platform/ui/View.h"

#include <QTreeWidget>

#include <map>

class CBookmarkFolder;
class CBookmarkLink;
class CBookmarkNode;

// The window in which bookmarks are put in order: a tree whose folders and pages can be dragged. Each change
// is in the file at once.
class CBookmarksView : public QTreeWidget, public CView
{
public:
    CBookmarksView();

    void OnInitialUpdate() override;
    void OnUpdate(CView* sender, long hint, CObject* object) override;
    bool OnKeyDown(const CKeyMessage& message) override;

    // What is selected; null when it is of the other kind.
    CBookmarkFolder* GetSelectedFolder() const;
    CBookmarkLink* GetSelectedLink() const;

    void NewFolder();
    void NewBookmark();
    void RenameFolder();
    void EditBookmark();
    void DeleteFolder();
    void DeleteBookmark();

private:
    CBookmarkNode* GetNode(const QTreeWidgetItem* item) const;
    QTreeWidgetItem* Add(QTreeWidgetItem* parent, CBookmarkNode& node, const std::string& text,
                         const char* picture);
    void AddFolder(QTreeWidgetItem* parent, CBookmarkFolder& folder, const std::string& text);
    void FillTree(const CBookmarkNode* selected);
    void Delete(CBookmarkNode& node);
    void SaveAndFill(const CBookmarkNode* selected);
    void dropEvent(QDropEvent* event) override;

    std::map<const QTreeWidgetItem*, CBookmarkNode*> m_nodes;
};

// False: cancelled, or one of the two texts is missing.
bool AskForBookmark(const std::string& title, const CBookmarkFolder& folder, std::string& address,
                    std::string& name);

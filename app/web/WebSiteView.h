#pragma once
#include "platform/ui/View.h"
#include "platform/ui/WebControl.h"

#include <QUrl>
#include <QWidget>

class CBookmarkFolder;
class QComboBox;
class QMenu;

// A window with a page of the web, under a bar to go to others. A click on a MIDI file or a song, also in an
// archive, opens it as a score.
class CWebSiteView : public QWidget, public CView
{
public:
    CWebSiteView();
    ~CWebSiteView() override;

    void OnInitialUpdate() override;

    void NavigateToURL(const std::string& address);
    void Print() { m_control->Print(); }
    void SaveBookmark(CBookmarkFolder& folder);
    void SetInitialWebPage();

private:
    void ShowStartPage(); // a page of our own, for those who have not chosen one yet
    bool OnBeforeNavigate(const QUrl& address);
    void OnNavigated();
    void Download(const QUrl& address, bool canBePage);
    bool eventFilter(QObject* object, QEvent* event) override;

    std::unique_ptr<CWebControl> m_control;
    QComboBox* m_address; // with the pages of late, newest first
    QWidget* m_back;
    QUrl m_page;        // that shows; empty for one of our own
    QUrl m_shownAsPage; // a link to music that led to a page

    // Pages can ask for files without end. Each click in them gives one, and one at a time.
    bool m_mayDownload = false, m_isDownloading = false;
};

// The menu "Bookmarks" of that window: each page a click away, in menus as the folders are.
void FillBookmarksMenu(QMenu& menu);

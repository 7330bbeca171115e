#include "app/web/Browser.h"

#include "app/BVApp.h"
#include "app/ChildFrame.h"
#include "app/Help.h"
#include "app/MainFrame.h"
#include "app/web/Bookmarks.h"
#include "app/web/BookmarksView.h"
#include "app/web/WebSiteView.h"
#include "platform/ui/Command.h"
#include "platform/ui/Document.h"
#include "platform/ui/MessageBox.h"
#include "settings/Settings.h"

#include <QDesktopServices>
#include <QMdiArea>

#include <algorithm>

static void BrowseForMidiFiles();

static const CCommands commands = {
    { .name = "BrowseForMidiFiles",
      .text = "&Browse Internet for MIDI files...",
      .letters = "qbi",
      .picture = "@globe",
      .status = "Find music on the web; a click on a MIDI file opens it as a score",
      .run = BrowseForMidiFiles },
    { .name = "Browse", .text = "&Browse", .run = BrowseForMidiFiles },
    { .name = "EditBookmarks",
      .text = "&Edit bookmarks...",
      .status = "Put bookmarks in order",
      .run = [] { GetApp()->ShowDocumentOfTemplate(BookmarksWindow); } },
};

// -- Windows ----------------------------------------------------------------------------------

void AddWebWindows()
{
    GetApp()->AddDocTemplate(
        CDocTemplate::Of<CWindowDoc, CChildFrame, CWebSiteView>(BrowserWindow));
    GetApp()->AddDocTemplate(
        CDocTemplate::Of<CWindowDoc, CChildFrame, CBookmarksView>(BookmarksWindow));
}

static CDocTemplate& GetKind(WebWindow kind)
{
    const auto& kinds = GetApp()->GetDocManager()->GetTemplates();
    return **std::find_if(kinds.begin(), kinds.end(),
                          [&](const auto& each) { return each->GetMenu() == unsigned(kind); });
}

CView* CBVApp::ShowDocumentOfTemplate(WebWindow kind)
{
    CDocTemplate& windows = GetKind(kind);
    if (windows.GetDocuments().empty())
        return windows.OpenDocumentFile({})->GetViews().at(0);
    CView* view = windows.GetDocuments()[0]->GetViews().at(0);
    GetMainFrame()->GetClient()->setActiveSubWindow(
        static_cast<CMDIChildWnd*>(view->GetParentFrame()));
    return view;
}

void UpdateWebWindow(WebWindow kind)
{
    for (CDocument* document : GetKind(kind).GetDocuments())
        document->UpdateAllViews(nullptr);
}

// -- Pages ------------------------------------------------------------------------------------

static bool ShellOpenUrl(const QUrl& address)
{
    const bool isWeb = address.scheme() == "http" || address.scheme() == "https";
    if (isWeb && QDesktopServices::openUrl(address))
        return true;
    const std::string text = address.toDisplayString().toStdString();
    AfxMessageBox(isWeb ? "No browser was found that could show this page:\n\n" + text
                        : "This is not the address of a web page:\n\n" + text);
    return false;
}

static bool IsBuiltInBrowserUsed()
{
    return Setting::UseInternalBrowser && CWebControl::IsAvailable();
}

CWebSiteView& CBVApp::OpenBrowserView(const std::string& title)
{
    auto& view = static_cast<CWebSiteView&>(*ShowDocumentOfTemplate(BrowserWindow));
    view.GetDocument()->SetTitle(title);
    return view;
}

bool CBVApp::BrowseUrl(const std::string& address, const std::string& windowTitle)
{
    if (address.empty())
        ShowHelpTopic("web");
    else if (!IsBuiltInBrowserUsed())
        return ShellOpenUrl(QUrl(QString::fromStdString(EnsureUrlScheme(address))));
    else
        OpenBrowserView(windowTitle).NavigateToURL(address);
    return true;
}

void CBVApp::ShowSavedPage(const std::string& html)
{
    if (m_frame && IsBuiltInBrowserUsed())
        OpenBrowserView("Plenwick Web Site").ShowSavedPage(html);
}

static void BrowseForMidiFiles()
{
    constexpr char Title[] = "Browse the Internet";
    std::string address = Setting::InitialWebPage;
    if (address.empty())
        address = Setting::MidiFilesURL;
    if (address.empty() && IsBuiltInBrowserUsed())
        GetApp()->OpenBrowserView(Title); // an address can be typed there
    else
        GetApp()->BrowseUrl(address, Title);
}

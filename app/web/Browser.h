#pragma once
#include "platform/ui/Document.h"

#include <string>

class CView;

// Shows a page of the web as the user chose: in a window of the program, or in the system's browser. False
// when neither can; the user knows why. Only http and https leave the program.
//
// An address that nobody has set yet, an empty one, leads to the page of the guide that says so.
//
//     BrowseUrl(Setting::HomePage);
bool BrowseUrl(const std::string& address, const std::string& windowTitle = "Plenwick Web Site");

// Windows that stand among the songs, one of each kind, by their numbers.
enum WebWindow { BrowserWindow = 223, BookmarksWindow = 321, PageWindow = 322 };
void AddWebWindows();                 // makes the kinds known
CView* ShowWebWindow(WebWindow kind); // brings it to the front, or opens it
void UpdateWebWindow(WebWindow kind); // if it is open

// The document of such a window. It has no file, so the keys for saving do nothing.
class CWindowDoc : public CDocument
{
public:
    void OnFileSave() override {}
    void OnFileSaveAs() override {}
};

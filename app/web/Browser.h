#pragma once
#include "platform/ui/Document.h"

// Windows that stand among the songs, one of each kind, by their numbers.
enum WebWindow : int { BrowserWindow = 223, BookmarksWindow = 321, PageWindow = 322 };
void AddWebWindows();                 // makes the kinds known
void UpdateWebWindow(WebWindow kind); // if it is open

// The document of such a window. It has no file, so the keys for saving do nothing.
class CWindowDoc : public CDocument
{
public:
    void OnFileSave() override {}
    void OnFileSaveAs() override {}
};

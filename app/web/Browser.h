#pragma once
#include "platform/ui/Document.h"

// The windows that are shown beside the songs, one of each kind, by their resource numbers.
enum WebWindow : int { BrowserWindow = 223, BookmarksWindow = 321, PageWindow = 322 };
void AddWebWindows();                 // registers these kinds of windows
void UpdateWebWindow(WebWindow kind); // if it is open

// The document of such a window. It has no file, so the keys for saving do nothing.
class CWindowDoc : public CDocument
{
public:
    void OnFileSave() override {}
    void OnFileSaveAs() override {}
};

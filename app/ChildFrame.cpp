#include "app/ChildFrame.h"

#include "app/BVApp.h"
#include "app/MainFrame.h"
#include "platform/ui/Command.h"
#include "platform/ui/MessageBox.h"
#include "view/BVView.h"

static const CCommands commands = {
    { .name = "CloseWindow",
      .text = "&Close window",
      .keys = "Ctrl+F4",
      .status = "Close this song",
      // The same way as the window's own close button, with its questions.
      .run = [](CChildFrame& frame) { frame.close(); } },
    { .name = "CloseWindow", .keys = "Ctrl+W" },
};

bool CChildFrame::OnClose()
{
    auto* view = dynamic_cast<CBVView*>(GetActiveView());
    if (view && !view->stillPicture.isNull() &&
        AfxMessageBox("Printing is in progress for this score.\nClosing this window may cause the "
                      "printing to "
                      "fail.\n\nDo you still wish to close this window? (Not recommended.)",
                      MB_YESNO | MB_DEFBUTTON2) != IDYES)
        return false;
    return CMDIChildWnd::OnClose();
}

void CChildFrame::OnDestroy()
{
    GetApp()->GetMainFrame()->KeepDockPosition();
    CMDIChildWnd::OnDestroy();
}

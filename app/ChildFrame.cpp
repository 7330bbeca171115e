#include "app/ChildFrame.h"

#include "app/BVApp.h"
#include "app/MainFrame.h"
#include "platform/ui/MessageBox.h"
#include "view/BVView.h"

COMMAND_TABLE(CChildFrame, CMDIChildWnd) = {
    { 40015, &CChildFrame::OnCloseWindow },
    { 42709, &CChildFrame::OnCloseWindow },
};

bool CChildFrame::OnClose()
{
    auto* view = dynamic_cast<CBVView*>(GetActiveView());
    if (view && view->IsPrinting() &&
        AfxMessageBox("Printing is in progress for this score.\nClosing this window may cause the "
                      "printing to "
                      "fail.\n\nDo you still wish to close this window? (Not recommended.)",
                      MB_YESNO | MB_DEFBUTTON2) != IDYES)
        return false;
    return CMDIChildWnd::OnClose();
}

// The same way as the window's own close button, with its questions.
void CChildFrame::OnCloseWindow() { close(); }

#include "app/ErrorReport.h"

#include "app/BVApp.h"
#include "app/HtmlView.h"
#include "platform/core/Folders.h"
#include "platform/ui/Command.h"
#include "platform/ui/MessageBox.h"

#include <cstdio>

std::string GetErrorReportPath() { return DataFolder() + "/ErrorReport.txt"; }

void OfferErrorReport()
{
    const std::string fresh = DataFolder() + "/CrashReport.txt";
    if (std::rename(fresh.c_str(), GetErrorReportPath().c_str()) == 0)
        GetApp()->ShowHtmlPage("error");
}

static void ToggleErrorReporting(CBVApp& app)
{
    app.reportsErrors = !app.reportsErrors;
    NE::SetReportErrorsFlag(app.reportsErrors);
    AfxMessageBox(
        app.reportsErrors
            ? "Ctrl + F7 has turned on the Automated Send Error Report to Developer "
              "option.\n\nPLEASE NOTE: If you have recently encountered a program error, it is too "
              "late to send us an automated report for that error. In that case, please try to "
              "produce the error again.  If you can, this program will capture the error when it "
              "happens, and will then give you an opportunity to send the information via email "
              "to the Brevanto developer.\n\nWe appreciate your assistance in helping us improve "
              "Brevanto by sending us this automated program error data."
            : "Ctrl + F7 has turned off the Automated Send Error Report to Developer option.",
        MB_ICONINFORMATION);
}

static const CCommands commands = {
    { .name = "ToggleErrorReporting",
      .text = "Automated Send Error Report to Developer",
      .keys = "Ctrl+F7",
      .run = ToggleErrorReporting },
};

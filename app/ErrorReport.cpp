#include "app/ErrorReport.h"

#include "app/HtmlView.h"
#include "platform/core/Folders.h"
#include "platform/ui/Command.h"
#include "platform/ui/MessageBox.h"
#include "settings/Settings.h"

#include <cstdio>
#include <filesystem>

std::string GetErrorReportPath() { return DataFolder() + "/ErrorReport.txt"; }

void OfferErrorReport(bool isAskedFor)
{
    const std::string fresh = DataFolder() + "/CrashReport.txt";
    const bool isNew = !std::rename(fresh.c_str(), GetErrorReportPath().c_str());
    if ((isNew && Setting::ReportErrors) ||
        (isAskedFor && std::filesystem::exists(GetErrorReportPath())))
        ShowAnnouncement("error");
}

static void ToggleErrorReporting()
{
    Setting::ReportErrors.Set(!Setting::ReportErrors);
    AfxMessageBox(
        Setting::ReportErrors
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

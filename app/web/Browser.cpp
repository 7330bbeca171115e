#include "app/web/Browser.h"

#include "app/Help.h"
#include "platform/ui/MessageBox.h"

#include <QDesktopServices>
#include <QUrl>

static bool OpenInSystemBrowser(const QUrl& address)
{
    const bool isWeb = address.scheme() == "http" || address.scheme() == "https";
    if (isWeb && QDesktopServices::openUrl(address))
        return true;
    const std::string text = address.toDisplayString().toStdString();
    AfxMessageBox(isWeb ? "No browser was found that could show this page:\n\n" + text
                        : "This is not the address of a web page:\n\n" + text);
    return false;
}

bool BrowseUrl(const std::string& address)
{
    if (!address.empty())
        return OpenInSystemBrowser(QUrl::fromUserInput(QString::fromStdString(address)));
    ShowHelp("web");
    return true;
}

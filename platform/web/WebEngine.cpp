#include "platform/ui/WebControl.h"

#include <QNetworkAccessManager>
#include <QNetworkCookieJar>
#include <QOpenGLContext>
#include <QPrintDialog>
#include <QPrinter>
#include <QQuickWindow>
#include <QWebEngineCookieStore>
#include <QWebEngineDownloadRequest>
#include <QWebEngineNewWindowRequest>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineSettings>
#include <QWebEngineView>

Q_GUI_EXPORT void qt_gl_set_global_share_context(QOpenGLContext* context);

namespace {

// Links of other kinds start some program of the system with what the page wants it to do. Only a letter may be
// written that way, and not one that takes the user's files along.
bool IsSafe(const QUrl& address)
{
    static const QStringList pages = { "http", "https", "ftp", "file",       "data",
                                       "blob", "about", "qrc", "view-source" };
    const QString scheme = address.scheme();
    if (scheme == "mailto")
        return !address.query(QUrl::FullyDecoded).contains("attach", Qt::CaseInsensitive);
    return pages.contains(scheme) || scheme.startsWith("chrome"); // which has the engine's own
}

class CPage : public QWebEnginePage
{
public:
    CPage(QWebEngineProfile* profile, const CWebControl::Events& events)
        : QWebEnginePage(profile), m_events(events)
    {
        connect(this, &QWebEnginePage::newWindowRequested, this,
                [this](QWebEngineNewWindowRequest& request) {
                    // In the same window: back leads back, and nothing piles up.
                    if (request.isUserInitiated())
                        setUrl(request.requestedUrl());
                });
    }

private:
    bool acceptNavigationRequest(const QUrl& address, NavigationType, bool) override
    {
        return IsSafe(address) && m_events.beforeNavigate(address);
    }

    const CWebControl::Events& m_events;
};

class CEngine : public CWebControl
{
public:
    explicit CEngine(const Events& events)
        : m_events(events), m_page(&m_profile, m_events), m_cookies(new QNetworkCookieJar)
    {
        m_view.setPage(&m_page);
        m_profile.settings()->setAttribute(QWebEngineSettings::PluginsEnabled, true); // for PDF
        for (auto action :
             { QWebEnginePage::SavePage, QWebEnginePage::ViewSource,
               QWebEnginePage::DownloadImageToDisk, QWebEnginePage::DownloadMediaToDisk })
            m_page.action(action)->setVisible(false);

        m_network.setCookieJar(m_cookies);
        auto* cookies = m_profile.cookieStore();
        QObject::connect(cookies, &QWebEngineCookieStore::cookieAdded, m_cookies,
                         &QNetworkCookieJar::insertCookie);
        QObject::connect(cookies, &QWebEngineCookieStore::cookieRemoved, m_cookies,
                         &QNetworkCookieJar::deleteCookie);

        QObject::connect(&m_profile, &QWebEngineProfile::downloadRequested, &m_page,
                         [this](QWebEngineDownloadRequest* request) {
                             request->cancel(); // the program fetches what it can open
                             m_events.fileOffered(request->url());
                         });
        QObject::connect(&m_page, &QWebEnginePage::urlChanged, &m_page, m_events.navigated);
        QObject::connect(&m_page, &QWebEnginePage::titleChanged, &m_page, m_events.navigated);
        QObject::connect(&m_page, &QWebEnginePage::linkHovered, &m_page, m_events.statusText);
        QObject::connect(&m_view, &QWebEngineView::printRequested, &m_page, [this] { Print(); });
        QObject::connect(&m_view, &QWebEngineView::printFinished, &m_page, [this](bool isPrinted) {
            m_printer.reset();
            TellPrinted(isPrinted);
        });
        QObject::connect(&m_page, &QWebEnginePage::pdfPrintingFinished, &m_page,
                         [this](const QString&, bool isPrinted) { TellPrinted(isPrinted); });
    }

    // A thread may still be printing on it.
    ~CEngine() override { (void)m_printer.release(); }

    QWidget* GetWidget() override { return &m_view; }
    void Navigate(const QUrl& address) override { m_page.setUrl(address); }
    void ShowText(const QString& html) override { m_page.setHtml(html); }
    void GoBack() override { m_page.triggerAction(QWebEnginePage::Back); }
    void GoForward() override { m_page.triggerAction(QWebEnginePage::Forward); }
    void Stop() override { m_page.triggerAction(QWebEnginePage::Stop); }

    void Print() override
    {
        if (m_printer)
            return;
        constexpr int Resolution = 300; // pages go to printers as pictures
        m_printer = std::make_unique<QPrinter>();
        m_printer->setResolution(Resolution);
        if (QPrintDialog(m_printer.get(), &m_view).exec() != QDialog::Accepted) {
            m_printer.reset();
        } else if (m_printer->outputFormat() == QPrinter::PdfFormat) {
            m_page.printToPdf(m_printer->outputFileName(), m_printer->pageLayout());
            m_printer.reset();
        } else {
            m_view.print(m_printer.get());
        }
    }

    QUrl GetAddress() const override
    {
        const QUrl address = m_page.url();
        return address.scheme() == "data" || address.scheme() == "about" ? QUrl() : address;
    }
    QString GetTitle() const override { return m_page.title(); }

    QNetworkAccessManager& GetNetwork() override { return m_network; }
    QNetworkRequest MakeRequest(const QUrl& address) const override
    {
        QNetworkRequest request(address);
        request.setHeader(QNetworkRequest::UserAgentHeader, m_profile.httpUserAgent());
        const QUrl from = GetAddress();
        if (from.scheme() == address.scheme())
            request.setRawHeader("Referer",
                                 from.toEncoded(QUrl::RemoveUserInfo | QUrl::RemoveFragment));
        return request;
    }

private:
    void TellPrinted(bool isPrinted)
    {
        m_events.statusText(isPrinted ? "The page has been printed"
                                      : "The page could not be printed");
    }

    const Events m_events;
    QWebEngineProfile m_profile; // without a name: it leaves nothing on the disk
    CPage m_page;
    QWebEngineView m_view;
    QNetworkAccessManager m_network;
    QNetworkCookieJar* m_cookies;        // owned by the network
    std::unique_ptr<QPrinter> m_printer; // while it prints
};

}

CWebControl* NewWebControl(const CWebControl::Events& events)
{
    // The graphics card could only help if the program had prepared for that before its first window, which
    // takes time at each start. The engine still wants to see a context for it, which need not work.
    static const auto shared = new QOpenGLContext;
    qt_gl_set_global_share_context(shared);
    QQuickWindow::setSceneGraphBackend("software");
    return new CEngine(events);
}

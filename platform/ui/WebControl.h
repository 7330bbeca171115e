#pragma once
#include <QNetworkRequest>
#include <QString>

#include <functional>
#include <memory>

class QNetworkAccessManager;
class QUrl;
class QWidget;

// A window that shows pages of the web. The engine behind it is large, so it lies in a module of its own,
// which is loaded when a first page is wanted. The program starts as fast without it, and does not need it.
//
//     if (!CWebControl::IsAvailable())
//         ...                          not installed, or the system does not let it run
//     auto control = CWebControl::Create(events);
//     layout->addWidget(control->GetWidget());
//     control->Navigate(address);
class CWebControl
{
public:
    struct Events
    {
        // The page, or a frame in it, wants to go there. False: it stays.
        std::function<bool(const QUrl& address)> beforeNavigate;
        // What came from there is no page but a file.
        std::function<void(const QUrl& address)> fileOffered;
        // The page changed, or its title did.
        std::function<void()> navigated;
        std::function<void(const QString& text)> statusText;
    };

    static bool IsAvailable(); // loads the module
    static std::unique_ptr<CWebControl> Create(const Events& events);

    virtual ~CWebControl() = default;
    virtual QWidget* GetWidget() = 0; // goes with the control

    virtual void Navigate(const QUrl& address) = 0;
    virtual void ShowText(const QString& html) = 0; // a page of the program's own
    virtual void GoBack() = 0;
    virtual void GoForward() = 0;
    virtual void Stop() = 0;
    virtual void Print() = 0;

    // Of the page that shows; empty when there is none.
    virtual QUrl GetAddress() const = 0;
    virtual QString GetTitle() const = 0;

    // To fetch files as the page would: web sites look at where one comes from.
    virtual QNetworkAccessManager& GetNetwork() = 0;
    virtual QNetworkRequest MakeRequest(const QUrl& address) const = 0;
};

// What the module has: platform/web.
extern "C" CWebControl* NewWebControl(const CWebControl::Events& events);

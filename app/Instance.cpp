#include "app/Instance.h"

#include "app/Wayland.h"
#include "platform/core/File.h"
#include "platform/core/Folders.h"
#include "platform/ui/WinApp.h"

#include <QCryptographicHash>
#include <QLocalServer>
#include <QLocalSocket>
#include <QLockFile>
#include <QStandardPaths>
#include <QWindow>

static constexpr int PatienceMs = 5000;
static constexpr qint64 LongestRequest = 1 << 24; // thousands of files may be opened at once

// A portable copy with a home of its own is another program.
static QString OlderSocket()
{
    QString folder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
    QByteArray home = QCryptographicHash::hash(QByteArray::fromStdString(ConfigFolder()),
                                               QCryptographicHash::Md5);
    return folder + "/solvio-" + home.toHex().left(12);
}

// What is sent there: a token, and the files' paths, parted by zero bytes, which no path can hold.
static const QByteArray RequestEnd(2, '\0');

// Older versions, which may run while this one starts or start while it runs, know only the other socket. There,
// names are parted by line ends, and no token is sent.
static QString Socket() { return OlderSocket() + "-2"; }

// With this token the desktop lets the window come to the front. Older desktops use the second name.
static QByteArray TakeActivationToken()
{
    QByteArray token;
    for (const char* name : { "XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID" }) {
        if (token.isEmpty())
            token = qgetenv(name);
        qunsetenv(name); // it serves once, and not for programs that are started from here
    }
    return token;
}

// The toolkit looks for it there when a window is activated.
static void UseActivationToken(const QByteArray& token)
{
    if (IsOnWayland() && !token.isEmpty())
        qputenv("XDG_ACTIVATION_TOKEN", token);
}

// Returns whether a running instance has taken the request.
static bool HandOver(const QString& socket, const QByteArray& request)
{
    QLocalSocket running;
    running.connectToServer(socket);
    if (!running.waitForConnected(PatienceMs))
        return false;
    running.write(request);
    // It may be reading a large file. When it ends without an answer, its place is free.
    while (running.state() == QLocalSocket::ConnectedState) {
        if (running.waitForReadyRead(PatienceMs))
            return true;
    }
    return false;
}

// Under X the desktop shows its busy pointer until the program that it has started opens a window.
static void OpenWindowUnseen()
{
    if (QGuiApplication::platformName() != "xcb")
        return;
    QWindow window;
    window.setFlags(Qt::ToolTip);
    window.setGeometry(-1, -1, 1, 1);
    window.show();
}

CInstance::CInstance() = default;

CInstance::~CInstance() = default;

bool CInstance::Claim(const std::vector<std::string>& files)
{
    // Two starts at the same moment: the second waits until the first listens.
    QLockFile starting(OlderSocket() + ".lock");
    starting.tryLock(PatienceMs);

    const QByteArray token = TakeActivationToken();
    QByteArrayList paths;
    for (const std::string& file : files)
        paths += QByteArray::fromStdString(AbsolutePath(file));
    if (paths.isEmpty())
        paths += "";
    if (HandOver(Socket(), token + '\0' + paths.join('\0') + RequestEnd) ||
        HandOver(OlderSocket(), paths.join('\n') + '\n')) {
        OpenWindowUnseen();
        return false;
    }

    UseActivationToken(token);
    Listen(Socket(), [this](QLocalSocket& start) {
        if (!start.peek(LongestRequest).endsWith(RequestEnd))
            return false;
        QByteArrayList texts = start.readAll().chopped(RequestEnd.size()).split('\0');
        UseActivationToken(texts.takeFirst());
        for (const QByteArray& path : texts)
            m_requests.push_back(path.toStdString());
        return true;
    });
    Listen(OlderSocket(), [this](QLocalSocket& start) {
        bool taken = false;
        for (; start.canReadLine(); taken = true)
            m_requests.push_back(start.readLine().chopped(1).toStdString());
        return taken;
    });
    return true;
}

void CInstance::Listen(const QString& socket, std::function<bool(QLocalSocket&)> take)
{
    auto server = std::make_unique<QLocalServer>();
    server->setSocketOptions(QLocalServer::UserAccessOption);
    if (!server->listen(socket)) {
        QLocalServer::removeServer(socket); // left behind by a program that crashed
        server->listen(socket);
    }
    QObject::connect(server.get(), &QLocalServer::newConnection, [take, server = server.get()] {
        QLocalSocket* start = server->nextPendingConnection();
        QObject::connect(start, &QLocalSocket::disconnected, start, &QObject::deleteLater);
        auto read = [take, start] {
            if (take(*start)) {
                start->write("taken\n");
                start->flush();
                CWinApp::Get()->WakeIdle();
            } else if (start->bytesAvailable() > LongestRequest) {
                start->abort();
            }
        };
        QObject::connect(start, &QLocalSocket::readyRead, start, read);
        read();
    });
    m_servers.push_back(std::move(server));
}

std::optional<std::string> CInstance::TakeRequest()
{
    if (m_requests.empty())
        return std::nullopt;
    std::string request = std::move(m_requests.front());
    m_requests.pop_front();
    return request;
}

#include "app/Instance.h"

#include "platform/core/File.h"
#include "platform/core/Folders.h"
#include "platform/ui/WinApp.h"

#include <QCryptographicHash>
#include <QLocalServer>
#include <QLocalSocket>
#include <QLockFile>
#include <QStandardPaths>

static constexpr int PatienceMs = 5000;
static constexpr qint64 LongestPath = 64 * 1024;

// A portable copy with a home of its own is another program.
static std::string SocketName()
{
    QString folder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
    QByteArray home = QCryptographicHash::hash(QByteArray::fromStdString(ConfigFolder()),
                                               QCryptographicHash::Md5);
    return (folder + "/solvio-" + home.toHex().left(12)).toStdString();
}

CInstance::CInstance() = default;

CInstance::~CInstance() = default;

bool CInstance::Claim(const std::vector<std::string>& files)
{
    m_name = SocketName();
    QString name = QString::fromStdString(m_name);
    // Two starts at the same moment: the second waits until the first listens.
    QLockFile starting(name + ".lock");
    starting.tryLock(PatienceMs);

    QLocalSocket running;
    running.connectToServer(name);
    if (running.waitForConnected(PatienceMs)) {
        QByteArray request;
        for (const std::string& file : files)
            request += QByteArray::fromStdString(AbsolutePath(file)) + '\n';
        running.write(request.isEmpty() ? "\n" : request);
        // It may be reading a large file. When it ends without an answer, its place is free.
        while (running.state() == QLocalSocket::ConnectedState) {
            if (running.waitForReadyRead(PatienceMs))
                return false;
        }
    }
    Listen();
    return true;
}

void CInstance::Listen()
{
    QString name = QString::fromStdString(m_name);
    m_server = std::make_unique<QLocalServer>();
    m_server->setSocketOptions(QLocalServer::UserAccessOption);
    if (!m_server->listen(name)) {
        QLocalServer::removeServer(name); // left behind by a program that crashed
        m_server->listen(name);
    }
    QObject::connect(m_server.get(), &QLocalServer::newConnection, [this] {
        QLocalSocket* start = m_server->nextPendingConnection();
        QObject::connect(start, &QLocalSocket::disconnected, start, &QObject::deleteLater);
        auto read = [this, start] {
            bool taken = false;
            for (; start->canReadLine(); taken = true)
                m_requests.push_back(start->readLine().chopped(1).toStdString());
            if (taken) {
                start->write("taken\n");
                start->flush();
                CWinApp::Get()->WakeIdle();
            } else if (start->bytesAvailable() > LongestPath) {
                start->abort();
            }
        };
        QObject::connect(start, &QLocalSocket::readyRead, start, read);
        read();
    });
}

std::optional<std::string> CInstance::TakeRequest()
{
    if (m_requests.empty())
        return std::nullopt;
    std::string request = std::move(m_requests.front());
    m_requests.pop_front();
    return request;
}

#include "app/web/Download.h"

#include "app/FileKind.h"
#include "platform/core/Encoding.h"
#include "platform/ui/Progress.h"
#include "platform/ui/WebControl.h"

#include <QEventLoop>
#include <QFileInfo>
#include <QSaveFile>
#include <QTimer>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <utility>

using namespace std::chrono_literals;

static constexpr int BlockSize = 1 << 16;
static constexpr int MostWaiting = 16 << 20; // while the user looks for a folder
static constexpr int StartSize = 16;
static constexpr auto Patience = 30s;
static constexpr char OnlyPart[] = "Only a part of the file has arrived. Please try again.";
static constexpr char ProgressText[] = "Downloading MIDI file...";

using Clock = std::chrono::steady_clock;

static void CheckSize(std::int64_t size, std::int64_t largest)
{
    if (size > largest)
        throw CWebError{ "The file is not downloaded, because it is larger than " +
                         std::to_string(largest >> 20) + " MB." };
}

// Throws when the user has stopped the download, or nothing has come for too long.
static void CheckProgress(CProgress& progress, qint64 received, qint64 size,
                          Clock::time_point lastArrival)
{
    if (progress.IsStoppedAt(size > 0 ? int(std::min<qint64>(99, received * 100 / size)) : 0))
        throw CWebError{};
    if (Clock::now() - lastArrival > Patience)
        throw CWebError{ "The web site does not send the file." };
}

// Returns the address of the complete file on the disk.
static QUrl WaitFor(const CWebTransfer& transfer)
{
    const bool isArchive = transfer.GetName().endsWith(".zip", Qt::CaseInsensitive);
    const std::string folder = QFileInfo(transfer.GetPath()).path().toStdString();
    CProgress progress(ProgressText);
    QEventLoop loop;
    auto lastArrival = Clock::now();
    for (qint64 received = 0; !transfer.IsFinished();) {
        if (std::exchange(received, transfer.GetReceived()) != transfer.GetReceived())
            lastArrival = Clock::now();
        CheckSize(std::max(received, transfer.GetSize()),
                  isArchive ? CDownload::LargestArchive : CDownload::LargestSong);
        CheckDiskSpace(folder, 0);
        CheckProgress(progress, received, transfer.GetSize(), lastArrival);
        QTimer::singleShot(20ms, &loop, &QEventLoop::quit);
        loop.exec(QEventLoop::ExcludeUserInputEvents); // the rest of the program waits
    }
    if (const QString failure = transfer.GetFailure(); !failure.isEmpty())
        throw CWebError{ failure.toStdString() };
    return QUrl::fromLocalFile(transfer.GetPath());
}

CDownload::CDownload(QNetworkAccessManager& network, const CWebTransfer& transfer)
    : CDownload(network, QNetworkRequest(WaitFor(transfer)))
{
    m_givenName = transfer.GetName().toStdString();
}

CDownload::CDownload(QNetworkAccessManager& network, QNetworkRequest request)
    : m_reply([&] {
          // Neither lengths nor limits mean anything for what is packed on the way, and only the older
          // protocol waits until what has come is taken.
          request.setRawHeader("Accept-Encoding", "identity");
          request.setAttribute(QNetworkRequest::Http2AllowedAttribute, false);
          request.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
                               QNetworkRequest::NoLessSafeRedirectPolicy);
          request.setMaximumRedirectsAllowed(10);
          return network.get(request);
      }())
{
    m_reply->setReadBufferSize(MostWaiting);
    CProgress progress(ProgressText);
    while (!m_reply->isFinished() && m_reply->bytesAvailable() < StartSize)
        WaitForMore(progress);
    if (IsWebPage())
        return; // it can also be one that tells of an error
    CheckForError();
    if (!m_reply->bytesAvailable())
        throw CWebError{ "The web site has sent an empty file." };
}

void CDownload::CheckForError() const
{
    if (m_reply->error() == QNetworkReply::RemoteHostClosedError)
        throw CWebError{ OnlyPart };
    if (m_reply->error() != QNetworkReply::NoError)
        throw CWebError{ m_reply->errorString().toStdString() };
}

CDownload::~CDownload()
{
    m_reply->disconnect();
    m_reply->abort();
}

// Comes back as soon as something has happened.
void CDownload::WaitForMore(CProgress& progress)
{
    const auto begin = Clock::now();
    const qint64 before = m_reply->bytesAvailable();
    const qint64 size = m_reply->header(QNetworkRequest::ContentLengthHeader).toLongLong();
    QEventLoop loop;
    QTimer tick;
    QObject::connect(&tick, &QTimer::timeout, &loop, &QEventLoop::quit);
    QObject::connect(m_reply.get(), &QNetworkReply::readyRead, &loop, &QEventLoop::quit);
    QObject::connect(m_reply.get(), &QNetworkReply::finished, &loop, &QEventLoop::quit);
    tick.start(50ms);
    while (!m_reply->isFinished() && m_reply->bytesAvailable() == before) {
        loop.exec(QEventLoop::ExcludeUserInputEvents); // the rest of the program waits
        CheckProgress(progress, m_taken, size, begin);
    }
}

std::string CDownload::GetStart() const { return m_reply->peek(StartSize).toStdString(); }

bool CDownload::IsWebPage() const
{
    const QByteArray type = m_reply->header(QNetworkRequest::ContentTypeHeader).toByteArray();
    const std::string start = GetStart();
    return GetFileKindOfStart(start) == FileKind::Unknown && !start.starts_with("PK") &&
           (type.startsWith("text/html") ||
            QString::fromStdString(start).trimmed().startsWith('<'));
}

std::string CDownload::GetFileName() const
{
    if (!m_givenName.empty())
        return MakeFileName(m_givenName);
    const QString disposition =
        QString::fromStdString(FromBytes(m_reply->rawHeader("Content-Disposition").toStdString()));
    const auto textAfter = [&](const char* mark) {
        return disposition.section(mark, 1, -1, QString::SectionCaseInsensitiveSeps)
            .section(';', 0, 0)
            .remove('"');
    };
    QString given = QUrl::fromPercentEncoding(textAfter("filename*=UTF-8''").toUtf8());
    if (given.isEmpty())
        given = textAfter("filename=");
    return MakeFileName(
        (given.isEmpty() ? m_reply->url().fileName(QUrl::FullyDecoded) : given).toStdString());
}

void CDownload::SaveAs(const std::string& path)
{
    QSaveFile file(QString::fromStdString(path));
    if (!file.open(QIODevice::WriteOnly))
        throw CWebError{ path + " cannot be written.\n\n" + file.errorString().toStdString() };
    WriteTo(file, LargestSong);
    if (!file.commit())
        throw CWebError{ path + " cannot be written.\n\n" + file.errorString().toStdString() };
}

void CDownload::WriteTo(QFileDevice& file, std::int64_t largest)
{
    const std::string folder = QFileInfo(file.fileName()).absolutePath().toStdString();
    const qint64 size = m_reply->header(QNetworkRequest::ContentLengthHeader).toLongLong();
    CheckSize(size, largest);
    CProgress progress(ProgressText);
    while (true) {
        const QByteArray block = m_reply->read(BlockSize);
        m_taken += block.size();
        CheckSize(m_taken, largest);
        CheckDiskSpace(folder, block.size());
        if (file.write(block) != block.size())
            throw CWebError{ "The file cannot be saved.\n\n" + file.errorString().toStdString() };
        if (!m_reply->bytesAvailable()) {
            if (m_reply->isFinished())
                break;
            WaitForMore(progress);
        }
    }
    CheckForError();
    if (m_taken < size)
        throw CWebError{ OnlyPart };
}

// -- Names and places -------------------------------------------------------------------------

std::string MakeFileName(const std::string& path)
{
    constexpr int LongestName = 120; // in bytes; some folders take no more than 143
    QString name = QString::fromStdString(path.substr(path.find_last_of("/\\") + 1));
    name.removeIf([](QChar c) { return !c.isPrint() || QString(":*?\"<>|").contains(c); });
    name = name.trimmed();
    while (name.startsWith('.'))
        name.remove(0, 1);
    const QFileInfo parts(name);
    if (name.toUtf8().size() > LongestName) {
        name = parts.completeBaseName().left(LongestName);
        while (name.toUtf8().size() > LongestName)
            name.chop(1);
        name += "." + parts.suffix().left(5);
    }
    return name.toStdString();
}

std::string FindFreePath(const std::string& folder, const std::string& name)
{
    const std::filesystem::path wanted = std::filesystem::path(folder) / name;
    std::filesystem::path path = wanted;
    for (int number = 2; std::filesystem::exists(std::filesystem::symlink_status(path)); ++number)
        path.replace_filename(wanted.stem().string() + " (" + std::to_string(number) + ")" +
                              wanted.extension().string());
    return path.string();
}

void CheckDiskSpace(const std::string& folder, std::int64_t size)
{
    constexpr std::int64_t Reserve = 100 << 20;
    std::error_code unknown;
    const auto space = std::filesystem::space(folder, unknown);
    if (!unknown && std::int64_t(space.available) < size + Reserve)
        throw CWebError{ "The file is not saved, because the disk is nearly full." };
}

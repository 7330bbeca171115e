#include "app/web/OpenFromWeb.h"

#include "app/BVApp.h"
#include "app/BVDocManager.h"
#include "app/FileKind.h"
#include "app/MainFrame.h"
#include "app/MidiDoc.h"
#include "app/web/Download.h"
#include "app/web/ZipArchive.h"
#include "platform/ui/Form.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Progress.h"
#include "platform/ui/WebControl.h"

#include <QFileInfo>
#include <QScopedValueRollback>
#include <QTemporaryFile>

#include <algorithm>

static bool IsArchiveName(const QString& name)
{
    return name.endsWith(".zip", Qt::CaseInsensitive);
}

bool LeadsToMusic(const QUrl& address)
{
    // With a question the end of the address tells nothing about what comes.
    return !address.hasQuery() &&
           (HasKnownExtension(address.path().toStdString()) || IsArchiveName(address.path()));
}

// -- Where to ---------------------------------------------------------------------------------

static std::string NameOf(const std::string& path)
{
    return QFileInfo(QString::fromStdString(path)).fileName().toStdString();
}

static CBVDocManager& Documents()
{
    return static_cast<CBVDocManager&>(*GetApp()->GetDocManager());
}

// Empty when the user cancelled.
static std::string AskForPath(std::string name)
{
    if (Documents().FindOpen(Documents().GetFolder() + "/" + name))
        name = FindFreePath(Documents().GetFolder(), name);
    return Documents().AskWhereToSaveDownload(name) ? name : "";
}

// -- Opening ----------------------------------------------------------------------------------

// The document tells the user when the file holds no music.
static void OpenDownloaded(const std::string& path)
{
    const QScopedValueRollback downloaded(CMidiDoc::s_isDownloaded, true);
    GetApp()->OpenDocumentFile(path);
}

static void OpenOneOf(const std::string& folder, const std::vector<std::string>& paths,
                      const CWebError& failure)
{
    int chosen = 0;
    std::vector<std::string> names;
    std::transform(paths.begin(), paths.end(), std::back_inserter(names), NameOf);
    CForm form("Open Zipped MIDI File");
    form.Note([&] {
        return "Multiple MIDI files have been unzipped into the directory listed below:\n" + folder;
    });
    if (!failure.text.empty())
        form.Note([&] { return "Not all of them: " + failure.text; });
    form.Note([] {
        return "Select one of the MIDI files to open now.  You can open other MIDI files later "
               "from the same directory.";
    });
    form.List("MIDI files", chosen, names);
    if (form.Ask())
        OpenDownloaded(paths.at(std::size_t(chosen)));
}

// A damaged file does not keep the others back; the first failure is told.
static std::vector<std::string> UnpackAll(CZipArchive& archive, const std::string& folder,
                                          CWebError& failure)
{
    std::vector<std::string> paths;
    CProgress progress("Unpacking MIDI files...");
    const std::size_t count = archive.GetEntries().size();
    for (std::size_t i = 0; i < count; ++i) {
        const int percent = int(100 * i / count);
        ShowStatus("Unzip " + std::to_string(percent) + " percent complete");
        if (progress.IsStoppedAt(percent))
            throw CWebError{};
        try {
            const auto& entry = archive.GetEntries()[i];
            const std::string path = FindFreePath(folder, entry.name);
            archive.Unpack(entry, path);
            paths.push_back(path);
        } catch (const CWebError& error) {
            if (failure.text.empty())
                failure = error;
        }
    }
    return paths;
}

static void DownloadZipFile(CDownload& download)
{
    QTemporaryFile file;
    if (!file.open())
        throw CWebError{ "The archive cannot be saved.\n\n" + file.errorString().toStdString() };
    download.WriteTo(file, CDownload::LargestArchive);
    file.close();
    CZipArchive archive(file.fileName().toStdString());
    const std::string folder = Documents().AskWhereToUnpack(download.GetFileName());
    if (folder.empty())
        return;
    CWebError failure;
    const auto paths = UnpackAll(archive, folder, failure);
    if (paths.empty())
        throw failure;
    RestoreStatusPrompt();
    if (archive.GetEntries().size() == 1)
        OpenDownloaded(paths[0]);
    else
        OpenOneOf(folder, paths, failure);
}

static void DownloadMidiFile(CDownload& download)
{
    std::string name = download.GetFileName();
    if (!HasKnownExtension(name)) {
        const FileKind kind = GetFileKindOfStart(download.GetStart());
        if (kind == FileKind::Unknown)
            throw CWebError{
                "This is neither a MIDI file nor a song, nor an archive that holds any:\n\n" +
                (name.empty() ? "a file without a name" : name)
            };
        name = (name.empty() ? "Song" : name) + (kind == FileKind::Song ? ".qsf" : ".mid");
    }
    const std::string path = AskForPath(name);
    if (path.empty())
        return;
    download.SaveAs(path);
    OpenDownloaded(path);
}

// -- Fetching ---------------------------------------------------------------------------------

namespace {

struct CDownloadTexts
{
    const char *status, *notOpened, *failed;
};

constexpr CDownloadTexts OfFile = { "Downloading MIDI file...",
                                    "Cannot open MIDI file at Internet site",
                                    "Cannot download MIDI file" };
constexpr CDownloadTexts OfArchive = { "Downloading MIDI zip file...",
                                       "Cannot open MIDI zip file at Internet site",
                                       "This .ZIP file could not be downloaded or unzipped." };

}

// The source is a request, or a transfer of the engine. Returns false for a web page, if it can be one.
template <class Source>
static bool Fetch(QNetworkAccessManager& network, const Source& source, const QString& name,
                  bool canBePage)
{
    const CDownloadTexts& texts = IsArchiveName(name) ? OfArchive : OfFile;
    const char* heading = texts.notOpened;
    bool isFile = true;
    try {
        ShowStatus(texts.status);
        CDownload download(network, source);
        const bool isArchive = download.GetStart().starts_with("PK");
        heading = (isArchive ? OfArchive : OfFile).failed;
        isFile = !canBePage || !download.IsWebPage();
        if (isArchive)
            DownloadZipFile(download);
        else if (isFile)
            DownloadMidiFile(download);
    } catch (const CWebError& error) {
        if (!error.text.empty())
            AfxMessageBox((error.heading.empty() ? heading : error.heading) + "\n\n" + error.text,
                          MB_ICONEXCLAMATION);
    }
    RestoreStatusPrompt();
    return isFile;
}

bool OpenFromWeb(QNetworkAccessManager& network, const QNetworkRequest& request)
{
    return Fetch(network, request, request.url().path(), true);
}

void OpenFromWeb(QNetworkAccessManager& network, const CWebTransfer& transfer)
{
    Fetch(network, transfer, transfer.GetName(), false);
}

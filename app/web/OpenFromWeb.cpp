#include "app/web/OpenFromWeb.h"

#include "app/BVApp.h"
#include "app/BVDocManager.h"
#include "app/FileKind.h"
#include "app/MainFrame.h"
#include "app/web/Download.h"
#include "app/web/ZipArchive.h"
#include "platform/ui/Form.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Progress.h"

#include <QFileDialog>
#include <QTemporaryFile>

#include <algorithm>

bool LeadsToMusic(const QUrl& address)
{
    // With a question the end of the address tells nothing about what comes.
    return !address.hasQuery() && (HasKnownExtension(address.path().toStdString()) ||
                                   address.path().endsWith(".zip", Qt::CaseInsensitive));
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

static bool IsOpen(const std::string& path)
{
    const auto& kinds = Documents().GetTemplates();
    return std::any_of(kinds.begin(), kinds.end(), [&](const auto& kind) {
        CDocument* open = nullptr;
        return kind->MatchDocType(path, open) == CDocTemplate::AlreadyOpen;
    });
}

// Empty when the user cancelled. A file that a window shows is never replaced: the window would go on showing
// the old one, and save it over the new one.
static std::string AskForPath(std::string name)
{
    if (IsOpen(Documents().GetFolder() + "/" + name))
        name = FindFreePath(Documents().GetFolder(), name);
    while (Documents().AskWhereToSaveDownload(name)) {
        if (!IsOpen(name))
            return name;
        AfxMessageBox(NameOf(name) + " is open in another window. Please choose another name, or "
                                     "close that window first.",
                      MB_ICONEXCLAMATION);
    }
    return "";
}

static std::string AskForFolder()
{
    const std::string folder =
        QFileDialog::getExistingDirectory(GetApp()->GetMainFrame(), "Folder for the MIDI Files",
                                          QString::fromStdString(Documents().GetFolder()))
            .toStdString();
    if (!folder.empty())
        Documents().SetNextFolder(folder);
    return folder;
}

// -- Opening ----------------------------------------------------------------------------------

static void OpenOneOf(const std::string& folder, const std::vector<std::string>& paths,
                      const std::string& failure)
{
    int chosen = 0;
    std::vector<std::string> names;
    std::transform(paths.begin(), paths.end(), std::back_inserter(names), NameOf);
    CForm form("Open Zipped MIDI File");
    form.Note([&] {
        return "Multiple MIDI files have been unzipped into the directory listed below:\n" + folder;
    });
    if (!failure.empty())
        form.Note([&] { return "Not all of them: " + failure; });
    form.Note([] {
        return "Select one of the MIDI files to open now.  You can open other MIDI files later "
               "from the same directory.";
    });
    form.List("MIDI files", chosen, names);
    if (form.Ask())
        GetApp()->OpenDocumentFile(paths.at(std::size_t(chosen)));
}

// A damaged file does not keep the others back; the first failure is told.
static std::vector<std::string> UnpackAll(CZipArchive& archive, const std::string& folder,
                                          std::string& failure)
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
            failure = failure.empty() ? error.text : failure;
        }
    }
    return paths;
}

static void OpenArchive(CDownload& download)
{
    QTemporaryFile file;
    if (!file.open())
        throw CWebError{ "The archive cannot be saved.\n\n" + file.errorString().toStdString() };
    download.WriteTo(file, CDownload::LargestArchive);
    file.close();
    CZipArchive archive(file.fileName().toStdString());
    if (archive.GetEntries().size() == 1) {
        const std::string path = AskForPath(archive.GetEntries()[0].name);
        if (path.empty())
            return;
        archive.Unpack(archive.GetEntries()[0], path);
        GetApp()->OpenDocumentFile(path);
        return;
    }
    const std::string folder = AskForFolder();
    if (folder.empty())
        return;
    std::string failure;
    const auto paths = UnpackAll(archive, folder, failure);
    if (paths.empty())
        throw CWebError{ failure };
    RestoreStatusPrompt();
    OpenOneOf(folder, paths, failure);
}

static void OpenFile(CDownload& download)
{
    std::string name = download.GetFileName();
    if (!HasKnownExtension(name)) {
        const FileKind kind = GetFileKindOfStart(download.GetStart());
        if (kind == FileKind::Unknown)
            throw CWebError{
                "This is neither a MIDI file nor a song, nor an archive with some:\n\n" +
                (name.empty() ? "a file without a name" : name)
            };
        name = (name.empty() ? "Song" : name) + (kind == FileKind::Song ? ".qsf" : ".mid");
    }
    const std::string path = AskForPath(name);
    if (path.empty())
        return;
    download.SaveAs(path);
    GetApp()->OpenDocumentFile(path); // which tells if it is none
}

bool OpenFromWeb(QNetworkAccessManager& network, const QNetworkRequest& request, bool canBePage)
{
    bool isFile = true;
    try {
        ShowStatus("Downloading MIDI file...");
        CDownload download(network, request);
        isFile = !canBePage || !download.IsWebPage();
        if (download.GetStart().starts_with("PK"))
            OpenArchive(download);
        else if (isFile)
            OpenFile(download);
    } catch (const CWebError& error) {
        if (!error.text.empty())
            AfxMessageBox(error.text, MB_ICONEXCLAMATION);
    }
    RestoreStatusPrompt();
    return isFile;
}

#include "app/BVDocManager.h"

#include "app/BVApp.h"
#include "app/BVDoc.h"
#include "app/FileKind.h"
#include "app/MainFrame.h"
#include "platform/ui/Command.h"
#include "platform/ui/MessageBox.h"
#include "settings/Settings.h"

#include <QCheckBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QHeaderView>
#include <QPushButton>
#include <QScreen>
#include <QSplitter>
#include <QStandardPaths>
#include <QTreeView>

// The dialog shows each filter without its last brackets, which hold the patterns.
static const QStringList Filters[] = {
    // Open
    { "Kantrel (*.qsf), MIDI (*.mid), or (*.kar) (*.mid *.MID *.midi *.MIDI *.rmi *.RMI *.kar "
      "*.KAR *.qsf *.QSF)",
      "MIDI file (*.mid) (*.mid *.MID *.midi *.MIDI *.rmi *.RMI)",
      "Note file (*.qsf) (*.qsf *.QSF)", "Karaoke file (*.kar) (*.kar *.KAR)",
      "All Files (*.*) (*)" },
    // Save
    { "Note File (*.qsf) (*.qsf)", "MIDI File (*.mid) (*.mid)", "Karaoke File (*.kar) (*.kar)",
      "All Files (*.*) (*)" },
    // Download
    { "MIDI (*.mid), (*.kar) or Kantrel (.qsf) file (*.mid *.MID *.midi *.MIDI *.rmi *.RMI *.kar "
      "*.KAR *.qsf *.QSF)",
      "Karaoke file (*.kar) (*.kar *.KAR)", "Kantrel file (*.qsf) (*.qsf *.QSF)" },
    // Unpack
    { "ZIP (*.zip) file (*.zip *.ZIP)" },
};

void CBVDocManager::OnFileNew()
{
    CDocManager::OnFileNew();
    CMainFrame* frame = GetApp()->GetMainFrame();
    if (frame->MDIGetActive() && std::exchange(m_isFirstNew, false))
        frame->MDIMaximize(frame->MDIGetActive());
}

static const char* ExtensionOf(const QString& filter)
{
    return filter.startsWith("Note")      ? "qsf"
           : filter.startsWith("MIDI")    ? "mid"
           : filter.startsWith("Karaoke") ? "kar"
                                          : "";
}

// Where people keep music, as far as these folders exist.
static QList<QUrl> UsualPlaces()
{
    QList<QUrl> places;
    for (const auto place : { QStandardPaths::HomeLocation, QStandardPaths::MusicLocation,
                              QStandardPaths::DownloadLocation, QStandardPaths::DocumentsLocation,
                              QStandardPaths::DesktopLocation }) {
        const QUrl folder = QUrl::fromLocalFile(QStandardPaths::writableLocation(place));
        if (QFileInfo(folder.toLocalFile()).isDir() && !places.contains(folder))
            places.append(folder);
    }
    return places;
}

CDocument* CBVDocManager::FindOpen(const std::string& path) const
{
    CDocument* open = nullptr;
    for (const auto& kind : GetTemplates()) {
        if (kind->MatchDocType(path, open) == CDocTemplate::AlreadyOpen)
            return open;
    }
    return nullptr;
}

// The chosen path, as it will be written; empty when the user cancelled. Without an extension for new
// names, it is that of the chosen kind. A file that another window shows is never replaced: the window
// would go on showing the old one, and save it over the new one.
std::string CBVDocManager::AskForPath(QFileDialog& dialog, Purpose purpose,
                                      const std::string& extension) const
{
    const bool willBeWritten = purpose == Save || purpose == Download;
    const CDocument* own =
        purpose == Save ? GetApp()->GetMainFrame()->GetActiveSongDocument() : nullptr;
    while (dialog.exec() == QDialog::Accepted && !dialog.selectedFiles().isEmpty()) {
        const std::string chosen = dialog.selectedFiles()[0].toStdString();
        if (!willBeWritten)
            return chosen;
        const std::string path =
            extension.empty() ? WithExtension(chosen, ExtensionOf(dialog.selectedNameFilter()))
            : HasKnownExtension(chosen) ? chosen
                                        : chosen + "." + extension;
        const QFileInfo file(QString::fromStdString(path));
        if (const CDocument* open = FindOpen(path); open && open != own) {
            AfxMessageBox(
                file.fileName().toStdString() +
                    " is open in another window. Please choose another name, or close that "
                    "window first.",
                MB_ICONEXCLAMATION);
            continue;
        }
        if (!file.exists() || AfxMessageBox(file.fileName().toStdString() +
                                                " already exists.\nDo you want to replace it?",
                                            MB_YESNO | MB_ICONEXCLAMATION | MB_DEFBUTTON2) == IDYES)
            return path;
    }
    return {};
}

std::string CBVDocManager::GetFolder() const
{
    return m_folder.empty() ? GetApp()->GetSongsFolder() : m_folder;
}

bool CBVDocManager::DoPromptFileName(std::string& name, const std::string& title, bool open,
                                     CDocTemplate*)
{
    return AskForFile(name, title, open ? Open : Save);
}

std::string CBVDocManager::AskWhereToUnpack(std::string name)
{
    if (name.empty())
        name = "Songs.zip";
    return AskForFile(name, "Save As", Unpack) ? m_folder : "";
}

bool CBVDocManager::AskForFile(std::string& name, const std::string& title, Purpose purpose)
{
    const bool open = purpose == Open;
    CBVApp& app = *GetApp();
    QString songsFolder = QString::fromStdString(app.GetSongsFolder());
    QFileInfo proposal(QString::fromStdString(name));

    QFileDialog dialog(app.GetMainFrame(), QString::fromStdString(title));
    dialog.setOption(QFileDialog::DontUseNativeDialog); // which has no room for the boxes below
    dialog.setOption(QFileDialog::HideNameFilterDetails);
    dialog.setAcceptMode(open ? QFileDialog::AcceptOpen : QFileDialog::AcceptSave);
    dialog.setFileMode(open ? QFileDialog::ExistingFile : QFileDialog::AnyFile);
    dialog.setNameFilters(Filters[purpose]);
    dialog.setSidebarUrls(UsualPlaces());
    dialog.resize(QSize(820, 560).boundedTo(app.GetMainFrame()->screen()->availableSize()));
    dialog.findChild<QSplitter*>()->setSizes({ 150, 650 });
    QHeaderView& columns = *dialog.findChild<QTreeView*>()->header();
    columns.setSectionResizeMode(QHeaderView::ResizeToContents);
    columns.setSectionResizeMode(0, QHeaderView::Stretch);
    if (!open && proposal.isAbsolute())
        dialog.setDirectory(proposal.absolutePath());
    else
        dialog.setDirectory(QString::fromStdString(GetFolder()));
    if (!open) {
        dialog.setOption(QFileDialog::DontConfirmOverwrite); // the name may still get an extension
        const std::string file = proposal.fileName().toStdString();
        dialog.selectFile(
            QString::fromStdString(purpose == Save ? WithoutKnownExtension(file) : file));
    }

    QCheckBox asDefault("Set directory as default");
    QCheckBox quantize("Quantize the note locations and durations as notated, if saving MIDI file");
    QCheckBox writeRepeats("Write out repeats and separate lyric verses in saved MIDI file");
    auto* layout = static_cast<QGridLayout*>(dialog.layout());
    const bool recovers = open && !m_folder.empty() && m_folder == app.GetRecoverFolder();
    for (QCheckBox* box : { &asDefault, &quantize, &writeRepeats }) {
        if (box == &asDefault ? !recovers : purpose == Save)
            layout->addWidget(box, layout->rowCount(), 0, 1, -1);
    }
    if (const CCommandRow* row = FindCommand(std::string("TranscriptionOptions"));
        row && purpose != Save) {
        auto* options = new QPushButton(QString::fromStdString(row->GetTitle()));
        options->setAutoDefault(false);
        options->setVisible(!recovers);
        QObject::connect(options, &QPushButton::clicked, &dialog,
                         [row, &app] { app.GetMainFrame()->SendCommand(row->id); });
        layout->addWidget(options, layout->rowCount(), 0, 1, -1, Qt::AlignLeft);
    }
    auto follow = [&](const QString& folder) { asDefault.setChecked(folder == songsFolder); };
    QObject::connect(&dialog, &QFileDialog::directoryEntered, &dialog, follow);
    bool isClicked = false; // a tick that the dialog has set says nothing about the user's wish
    QObject::connect(&asDefault, &QCheckBox::clicked, &dialog, [&] { isClicked = true; });
    follow(dialog.directory().absolutePath());

    const std::string path =
        AskForPath(dialog, purpose, purpose == Download ? proposal.suffix().toStdString() : "");
    const bool chosen = !path.empty();
    if (chosen) {
        name = path;
        m_folder = QFileInfo(QString::fromStdString(path)).absolutePath().toStdString();
        if (isClicked && asDefault.isChecked())
            Setting::Directory.Set(m_folder);
        m_saveOptions = { quantize.isChecked(), writeRepeats.isChecked() };
    }
    for (QCheckBox* box : { &asDefault, &quantize, &writeRepeats })
        box->setParent(nullptr);
    return chosen;
}

#include "app/BVDocManager.h"

#include "app/BVApp.h"
#include "app/MainFrame.h"
#include "app/Settings.h"

#include <QCheckBox>
#include <QFileDialog>
#include <QGridLayout>

static const char OpenFilter[] =
    "Kantrel (*.qsf), MIDI (*.mid), or (*.kar) (*.mid *.MID *.kar *.KAR *.qsf *.QSF)"
    ";;MIDI file (*.mid *.MID);;Note file (*.qsf *.QSF);;Karaoke file (*.kar *.KAR)"
    ";;All Files (*)";
static const char SaveFilter[] =
    "Note File (*.qsf);;MIDI File (*.mid);;Karaoke File (*.kar);;All Files (*)";

void CBVDocManager::OnFileNew()
{
    CDocManager::OnFileNew();
    CMainFrame* frame = GetApp()->GetMainFrame();
    if (frame->MDIGetActive() && std::exchange(m_isFirstNew, false))
        frame->MDIMaximize(frame->MDIGetActive());
}

// A name without an extension gets that of the chosen kind of file.
static void FollowFilter(QFileDialog& dialog)
{
    auto follow = [&dialog](const QString& kind) {
        dialog.setDefaultSuffix(kind.startsWith("Note")      ? "qsf"
                                : kind.startsWith("MIDI")    ? "mid"
                                : kind.startsWith("Karaoke") ? "kar"
                                                             : "");
    };
    QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog, follow);
    follow(dialog.selectedNameFilter());
}

bool CBVDocManager::DoPromptFileName(std::string& name, const std::string& title, bool open,
                                     CDocTemplate*)
{
    CBVApp& app = *GetApp();
    QString songsFolder = QString::fromStdString(app.GetSongsFolder());
    QFileInfo proposal(QString::fromStdString(name));

    QFileDialog dialog(app.GetMainFrame(), QString::fromStdString(title));
    dialog.setOption(QFileDialog::DontUseNativeDialog); // which has no room for the boxes below
    dialog.setOption(QFileDialog::HideNameFilterDetails);
    dialog.setAcceptMode(open ? QFileDialog::AcceptOpen : QFileDialog::AcceptSave);
    dialog.setFileMode(open ? QFileDialog::ExistingFile : QFileDialog::AnyFile);
    dialog.setNameFilters(QString(open ? OpenFilter : SaveFilter).split(";;"));
    if (!open && proposal.isAbsolute())
        dialog.setDirectory(proposal.absolutePath());
    else
        dialog.setDirectory(m_folder.empty() ? songsFolder : QString::fromStdString(m_folder));
    if (!open) {
        FollowFilter(dialog);
        dialog.selectFile(proposal.completeBaseName());
    }

    QCheckBox asDefault("Set directory as default");
    QCheckBox quantize("Quantize the note locations and durations as notated, if saving MIDI file");
    QCheckBox writeRepeats("Write out repeats and separate lyric verses in saved MIDI file");
    auto* layout = static_cast<QGridLayout*>(dialog.layout());
    for (QCheckBox* box : { &asDefault, &quantize, &writeRepeats }) {
        if (box == &asDefault || !open)
            layout->addWidget(box, layout->rowCount(), 0, 1, -1);
    }
    auto follow = [&](const QString& folder) { asDefault.setChecked(folder == songsFolder); };
    QObject::connect(&dialog, &QFileDialog::directoryEntered, &dialog, follow);
    follow(dialog.directory().absolutePath());

    bool chosen = dialog.exec() == QDialog::Accepted && !dialog.selectedFiles().isEmpty();
    if (chosen) {
        name = dialog.selectedFiles()[0].toStdString();
        m_folder = QFileInfo(dialog.selectedFiles()[0]).absolutePath().toStdString();
        if (asDefault.isChecked())
            Setting::Directory.Set(m_folder);
        m_saveOptions = { quantize.isChecked(), writeRepeats.isChecked() };
    }
    for (QCheckBox* box : { &asDefault, &quantize, &writeRepeats })
        box->setParent(nullptr);
    return chosen;
}

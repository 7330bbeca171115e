#include "app/BVApp.h"
#include "platform/core/IniFile.h"
#include "platform/ui/Command.h"
#include "platform/ui/Form.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Resources.h"
#include "settings/Settings.h"

#include <QDir>
#include <QFile>
#include <QProcess>
#include <QStandardPaths>

// Which program the desktop starts for a type of files stands in the user's mimeapps.list. Solvio takes
// types over only when the user ticks them here, and gives them back to the program that had them.

static const char DesktopEntry[] = "solvio.desktop";

namespace {

struct CFileType
{
    const char* name;
    const CTextSetting& previousOwner;
};

const CFileType songs{ "application/x-solvio-song", Setting::PrevQsfFileAssoc };
const CFileType midiFiles{ "audio/midi", Setting::PrevMidiFileAssoc };
const CFileType karaokeFiles{ "audio/x-karaoke", Setting::PrevKarFileAssoc };

class CDefaultPrograms
{
public:
    bool IsAssociatedWithThisProgram(const CFileType& type)
    {
        return GetOwner(type).starts_with(DesktopEntry);
    }
    bool Associate(const CFileType& type, bool on)
    {
        if (on == IsAssociatedWithThisProgram(type))
            return true;
        if (on) {
            type.previousOwner.Set(GetOwner(type));
            return m_file.SetText(Section, type.name, DesktopEntry);
        }
        // Without a previous one the desktop chooses as it did before.
        const std::string previous = type.previousOwner;
        return previous.empty() ? m_file.Remove(Section, type.name)
                                : m_file.SetText(Section, type.name, previous);
    }

private:
    static constexpr const char* Section = "Default Applications";

    std::string GetOwner(const CFileType& type) { return m_file.GetText(Section, type.name); }

    CIniFile m_file{ (QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) +
                      "/mimeapps.list")
                         .toStdString() };
};

bool WriteNew(const QString& path, const QByteArray& text)
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    return file.open(QIODevice::WriteOnly) && file.write(text) == text.size();
}

QByteArray Resource(const std::string& name)
{
    return QByteArray::fromStdString(LoadTextResource(name));
}

// A program that was not installed, only built, makes itself known to the desktop; so does one that has
// been moved.
bool MakeKnownToDesktop()
{
    const QString data = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation);
    QString program = QCoreApplication::applicationFilePath();
    program.replace('\\', "\\\\\\\\").replace('"', "\\\\\"").replace('%', "%%");
    program.replace('`', "\\\\`").replace('$', "\\\\$");
    QFile known(QStandardPaths::locate(QStandardPaths::ApplicationsLocation, DesktopEntry));
    if (known.open(QIODevice::ReadOnly) && known.readAll().contains(program.toUtf8()))
        return true;
    const QByteArray entry = Resource("desktop/solvio.desktop")
                                 .replace("Exec=solvio", "Exec=\"" + program.toUtf8() + "\"");
    const bool written =
        WriteNew(data + "/applications/" + DesktopEntry, entry) &&
        WriteNew(data + "/mime/packages/solvio.xml", Resource("desktop/solvio.xml")) &&
        WriteNew(data + "/icons/hicolor/128x128/apps/solvio.png", Resource("icons/128.png"));
    QProcess::execute("update-mime-database", { data + "/mime" }); // where there are such
    QProcess::execute("update-desktop-database", { data + "/applications" });
    return written;
}

void AssociateWithMidiFiles()
{
    CDefaultPrograms programs;
    bool midi = programs.IsAssociatedWithThisProgram(midiFiles);
    bool karaoke = programs.IsAssociatedWithThisProgram(karaokeFiles);
    bool song = programs.IsAssociatedWithThisProgram(songs);
    CForm form("Associate Solvio with .QSF, .MID and .KAR Files");
    form.Note([] {
        return "Which files should open in Solvio when you double-click them in a list of files, "
               "or open them from a web browser?";
    });
    form.Check("Associate Solvio with MIDI (.mid) Files", midi);
    form.Check("Associate Solvio with Karaoke (.kar) Files", karaoke);
    form.Check("Associate Solvio with Brevanto (.qsf) Files", song);
    if (!form.Ask())
        return;
    const bool known = !(midi || karaoke || song) || MakeKnownToDesktop();
    if (!known || !programs.Associate(midiFiles, midi) ||
        !programs.Associate(karaokeFiles, karaoke) || !programs.Associate(songs, song))
        AfxMessageBox("The choice could not be stored in your desktop's settings.");
}

const CCommands commands = {
    { .name = "AssociateMidiFiles",
      .text = "&Associate Solvio with .MID files...",
      .status = "Choose the files that open in Solvio by a double click",
      .run = AssociateWithMidiFiles },
};

}

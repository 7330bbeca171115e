#include "app/MidiDoc.h"

#include "app/BVApp.h"
#include "app/FileKind.h"
#include "app/MainFrame.h"
#include "dialogs/TranscriptionForm.h"
#include "engine/layout/NewSongPages.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/FinishImport.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/Transcribe.h"
#include "platform/core/Encoding.h"
#include "platform/core/File.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Progress.h"
#include "settings/Settings.h"

#include <QFileInfo>

#include <algorithm>
#include <string_view>

static constexpr int NoMidiHeader = 908;
static constexpr std::size_t LongestErrorPage = 30000;

// Web sites answer a refused download with a page, which then lies there under the name of a MIDI
// file.
static bool IsWebPage(const std::vector<std::uint8_t>& file)
{
    if (NE::GetLastWarning().number != NoMidiHeader || file.size() >= LongestErrorPage)
        return false;
    std::string start(file.begin(), file.begin() + std::min<std::size_t>(file.size(), 499));
    std::transform(start.begin(), start.end(), start.begin(),
                   [](unsigned char c) { return std::toupper(c); });
    return start.find("<HTML") != start.npos;
}

bool CMidiDoc::OnOpenDocument(const std::string& path)
{
    std::vector<std::uint8_t> file;
    try {
        file = ReadFile(path);
    } catch (const CFileException& exception) {
        ReportSaveLoadException(path, exception, false, 61697);
        return false;
    }
    CWaitCursor wait;
    ShowOpening("Opening MIDI file . . .");
    isImportedFromMidi = true;
    MakeSong();
    NE::CSong& song = *GetSong();
    if (!file.empty() &&
        !NE::ImportMidiFile(file, song, GetApp()->GetCurrentMidiDeviceConfig(), isKaraoke)) {
        const bool isWebPage = IsWebPage(file);
        ReportOpenError(path, false, isWebPage);
        if (isWebPage)
            GetApp()->ShowSavedPage(FromBytes(std::string(file.begin(), file.end())));
        return false;
    }
    ShowStatus("Transcribing MIDI file . . .");
    CProgress progress("Transcribing MIDI file . . .");
    if (!NE::TranscribeSong(song, CTranscriptionChoice().GetOptions(),
                            [&](int percent) { return progress.IsStoppedAt(percent); })) {
        if (NE::GetLastWarning().number == NE::TranscriptionAborted)
            ShowStatus(NE::GetLastWarning().text);
        else
            ReportOpenError(path, true);
        return false;
    }
    AdoptIfCopy(path); // of a MIDI file that was being saved when the program ended
    SetPathName(path);
    song.SetPathName(WithoutKnownExtension(path), false);
    song.SetTitle(nullptr, GetTitle());
    NE::FinishImport(song);
    AddPageTexts();
    song.SetUndoEnabled(true);
    SetModifiedFlag(m_isRecovered);
    RestoreStatusPrompt();
    return true;
}

// Title, authors and page numbers as the user's template has them, else our own.
void CMidiDoc::AddPageTexts()
{
    const std::string path = GetApp()->GetTemplatesFolder() + "/MidiFileDefault.qsf";
    std::string error;
    if (Setting::UseMidiFileDefaultPageSetup && QFileInfo::exists(QString::fromStdString(path))) {
        if (const NE::SongPtr source = NE::LoadFromFile(path, {}, nullptr, error)) {
            NE::AddPageTextsLike(*GetSong(), *source);
            return;
        }
    }
    NE::AddDefaultPageTexts(*GetSong(), IsFirstPageTopChosen());
}

static void ReportDownloadNotMidi(const std::string& path, const std::string& reason)
{
    AfxMessageBox("File " + path +
                  " was downloaded, but it is not a correctly formatted MIDI file.  Brevanto "
                  "therefore cannot convert this file to music notation." +
                  (reason.empty() ? "" : "\n\n" + reason));
}

void CMidiDoc::ReportOpenError(const std::string& path, bool transcribing, bool isWebPage) const
{
    NE::CWarning warning = NE::GetLastWarning();
    std::string text = warning.text;
    if (text.empty())
        text = transcribing ? "Error transcribing MIDI file, perhaps due to bad data"
                            : "Cannot read MIDI file";
    if (warning.IsSomething())
        text += " (error " + std::to_string(warning.number) + ")";
    ShowStatus(text);
    if (s_isDownloaded && isWebPage)
        AfxMessageBox("This MIDI file cannot be downloaded, perhaps because of access restrictions "
                      "at the web site.");
    else if (s_isDownloaded)
        ReportDownloadNotMidi(path, warning.text);
    else if (isWebPage)
        AfxMessageBox("File " + path +
                      " is a web page, not a MIDI file, perhaps because of access "
                      "restrictions at the web site that it comes from.");
    else
        AfxMessageBox("File " + path + " cannot be opened.\n\n" + text);
    RestoreStatusPrompt();
}

void CMidiDoc::SetPathName(const std::string& path, bool addToRecentFiles)
{
    if (m_isRecovered || GetFileKind(path) == FileKind::Song) {
        m_midiPath.clear(); // opened again, it is transcribed anew
        CBVDoc::SetPathName(path, addToRecentFiles);
        return;
    }
    m_midiPath = path;
    if (addToRecentFiles)
        GetApp()->AddToRecentFileList(path);
    CBVDoc::SetPathName(WithoutKnownExtension(path) + ".qsf", false);
}

bool CMidiDoc::IsOpenAs(const std::string& path) const
{
    // A song file of the same name holds other work until this document has been saved there.
    return m_midiPath.empty() ? CBVDoc::IsOpenAs(path) : path == m_midiPath;
}

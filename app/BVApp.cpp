#include "app/BVApp.h"

#include "app/AutoSave.h"
#include "app/BVDocManager.h"
#include "app/ChildFrame.h"
#include "app/ErrorReport.h"
#include "app/FileKind.h"
#include "app/GettingStartedDlg.h"
#include "app/Help.h"
#include "app/HtmlView.h"
#include "app/MainFrame.h"
#include "app/MidiDoc.h"
#include "app/SessionEnd.h"
#include "app/SplashWnd.h"
#include "app/Wayland.h"
#include "app/web/Browser.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/values/Error.h"
#include "platform/core/File.h"
#include "platform/core/Folders.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Resources.h"
#include "settings/Settings.h"
#include "settings/Style.h"
#include "tools/frame/ToolMgr.h"
#include "view/BVView.h"
#include "view/PlayedNotes.h"
#include "view/Printing.h"
#include "view/player/Player.h"

#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>
#include <QStandardPaths>

#include <fstream>
#include <iostream>

CBVApp* GetApp() { return static_cast<CBVApp*>(CWinApp::Get()); }

CProgram* GetProgram() { return GetApp(); }

CBVApp::CBVApp() { NE::SetEngineHost(this); }

CBVApp::~CBVApp() { NE::SetEngineHost(nullptr); }

// -- From start to end ------------------------------------------------------------------------

class CBrevantoCommandLineInfo : public CCommandLineInfo
{
public:
    void ParseParam(const std::string& text, bool isFlag, bool isLast) override
    {
        CCommandLineInfo::ParseParam(text, isFlag, isLast);
        if (isFlag &&
            QString::fromStdString(text).compare("reporterrors", Qt::CaseInsensitive) == 0)
            m_reportErrors = true;
    }

    bool m_reportErrors = false;
};

// Of an X session only its manager tells, which gives the program an id. Simple ones have none, or one that
// does not answer.
static bool IsEndOfSessionTold()
{
    if (QGuiApplication::platformName() == "xcb")
        return !qApp->sessionId().isEmpty();
    return !IsOnWayland();
}

static void TellUnreadableSettings()
try {
    ReadFile(SettingsFile());
} catch (const CFileException& failure) {
    if (failure.cause != CFileException::NotFound)
        AfxMessageBox("Your settings cannot be read now:\n" + std::string(failure.what()) +
                      "\nUntil they can, the usual ones are taken, and the file stays as it is.");
}

bool CBVApp::InitInstance()
{
    CBrevantoCommandLineInfo info;
    ParseCommandLine(info);
    if (info.m_shellCommand == CCommandLineInfo::ShowUsage) {
        std::cout
            << "solvio [FILE]...                       opens songs and MIDI files\n"
               "solvio -reporterrors                   writes a report if the program crashes\n"
               "solvio -p FILE                         prints it on the usual printer\n"
               "solvio -pt FILE PRINTER DRIVER PORT    prints it on that printer; the driver\n"
               "                                       can be \"\", the port is not needed\n"
               "solvio -pt FILE PDF \"\" NEW.pdf         makes a PDF file of it\n";
        m_exitStatus = 0;
        return false;
    }
    LoadFonts();
    ApplyPlaybackColours();
    if (info.m_shellCommand == CCommandLineInfo::FilePrint ||
        info.m_shellCommand == CCommandLineInfo::FilePrintTo) {
        m_exitStatus = PrintFile(info) ? 0 : 1; // nothing else of the program is needed
        return false;
    }
    std::vector<std::string> files = info.m_moreFiles;
    if (!info.m_fileName.empty())
        files.insert(files.begin(), info.m_fileName);
    if (!m_instance.Claim(files)) {
        m_exitStatus = 0;
        return false; // the running one has taken them over
    }

    StoreFirstSettings();
    StoreMissingFonts();
    QApplication::setStyle(new CStyle);
    m_colours = std::make_unique<CDesktopColours>();
    QApplication::setWindowIcon(QIcon(":/res/icons/128.png"));
    NE::InstallCrashReporter(DataFolder());
    NE::SetReportErrorsFlag(info.m_reportErrors);
    LoadRecentFiles();
    auto songs = CDocTemplate::Of<CBVDoc, CChildFrame, CBVView>(129);
    songs->SetFileTest([](const auto& path) { return GetFileKind(path) == FileKind::Song; });
    AddDocTemplate(std::move(songs));
    for (unsigned midi : { 130, 139, 140 }) {
        auto kind = CDocTemplate::Of<CMidiDoc, CChildFrame, CBVView>(midi);
        kind->SetMenu(129);
        kind->SetFileTest([](const auto& path) { return GetFileKind(path) == FileKind::Midi; });
        AddDocTemplate(std::move(kind));
    }
    AddPageWindow();
    AddWebWindows();

    InstallHelp();
    m_frame = std::make_unique<CMainFrame>();
    SetMainWnd(m_frame.get());
    if (!m_frame->LoadFrame(128))
        return false;
    m_frame->show();
    m_autoSave = std::make_unique<CAutoSave>(GetRecoverFolder(), !IsEndOfSessionTold());
    m_sessionEnd = std::make_unique<CSessionEnd>();
    if (info.m_shellCommand == CCommandLineInfo::FileNew)
        info.m_shellCommand = CCommandLineInfo::FileNothing; // no empty song at the start
    // A file that cannot be shown leaves the window open, with the reason in it.
    Guard(Event, [&] { ProcessShellCommand(info); });
    TellUnreadableSettings();
    Guard(Event, [&] { m_autoSave->OfferLostSongs(); });
    OfferErrorReport();
    m_exitStatus = 0;
    return true;
}

void CBVApp::OnStartupComplete()
{
    ShowGettingStarted();
    ShowSplash(3500);
}

int CBVApp::ExitInstance()
{
    m_sessionEnd.reset();
    // Views and documents go while all that they use is there.
    if (m_player)
        m_player->Stop();
    m_frame.reset();
    m_docManager.reset();
    m_player.reset();
    m_autoSave.reset();
    m_colours.reset();
    CPlayedNotes::HideAll(); // a test begins the program anew
    return m_exitStatus;
}

// Prints without a window: the exit status tells whether the file has been printed.
// What would be asked or told in a box becomes the reason why nothing was printed.
static std::unique_ptr<CBVDoc> OpenWithoutWindow(const std::string& path, std::string& error)
{
    g_messageBoxAnswer = [&](const std::string& text, int) {
        error = text;
        return IDCANCEL;
    };
    std::unique_ptr<CBVDoc> document;
    if (GetFileKind(path) == FileKind::Song)
        document = std::make_unique<CBVDoc>();
    else
        document = std::make_unique<CMidiDoc>();
    const bool opened = document->OnOpenDocument(path);
    g_messageBoxAnswer = nullptr;
    if (!opened && error.empty())
        error = NE::CNotationException().what();
    return opened ? std::move(document) : nullptr;
}

void CBVApp::AddToRecentFileList(const std::string& name)
{
    if (!m_isPrinting)
        CWinApp::AddToRecentFileList(name);
}

bool CBVApp::PrintFile(const CCommandLineInfo& info)
{
    m_isPrinting = true;
    const bool printed = PrintWithoutTrace(info);
    m_isPrinting = false;
    return printed;
}

bool CBVApp::PrintWithoutTrace(const CCommandLineInfo& info)
{
    std::string error;
    try {
        if (const auto document = OpenWithoutWindow(info.m_fileName, error)) {
            if (PrintSong(*document->GetSong(), info.m_printerName, info.m_portName, error))
                return true;
        }
    } catch (const std::bad_alloc&) {
        error = "there is not enough memory";
    } catch (const std::exception& exception) {
        error = exception.what();
    }
    std::cerr << "solvio: " << info.m_fileName << " was not printed: " << error << "\n";
    return false;
}

void CBVApp::AddDocTemplate(std::unique_ptr<CDocTemplate> made)
{
    if (!m_docManager)
        m_docManager = std::make_unique<CBVDocManager>();
    CWinApp::AddDocTemplate(std::move(made));
}

// Returns whether more is to be done. A failure here belongs to no command of the user's.
static bool CatchUpOnLayout(CBVView& view)
{
    try {
        return view.CatchUpOnLayout();
    } catch (const NE::CNotationException&) {
        view.StopRepagination();
        ShowStatus("Error repaginating score.");
        return false;
    }
}

bool CBVApp::OnIdle(int count)
{
    if (CWinApp::OnIdle(count))
        return true;
    if (auto path = m_instance.TakeRequest()) {
        m_frame->setWindowState(m_frame->windowState() & ~Qt::WindowMinimized);
        m_frame->raise();
        m_frame->activateWindow();
        if (!path->empty())
            OpenDocumentFile(*path);
        return true;
    }
    bool more = false;
    for (CBVView* view = nullptr; (view = GetNextScoreView(view));) {
        if (CUndoManager* undo = view->GetSong() ? view->GetSong()->GetUndoManager() : nullptr)
            undo->FreeDiscarded();
        more |= CatchUpOnLayout(*view);
    }
    if (!more && !IsPlaying()) {
        GetPlayer().Save(); // also makes it ready before the user wants to hear something
        CheckLowMemory();
    }
    return more;
}

bool CBVApp::IsBusy() const
{
    for (CBVView* view = nullptr; (view = GetNextScoreView(view));)
        if (view->IsDragging() || view->GetSongDocument()->GetUndoManager().IsOpen())
            return true;
    return false;
}

void CBVApp::BeforeInput()
{
    for (CBVView* view = nullptr; (view = GetNextScoreView(view));)
        if (NE::CSong* song = view->GetSong())
            song->FinishEdit();
}

// Percentage of memory in use.
static int MemoryLoad()
{
    std::ifstream file("/proc/meminfo");
    std::string name, unit;
    long total = 0, available = 0;
    for (long amount; !available && file >> name >> amount >> unit;) {
        if (name == "MemTotal:")
            total = amount;
        else if (name == "MemAvailable:")
            available = amount;
    }
    return total ? int(100 - available * 100 / total) : 0;
}

void CBVApp::CheckLowMemory()
{
    if (!m_frame || !m_frame->GetStatusBar()->IsIdle())
        return;
    int load = MemoryLoad();
    if (load > Setting::LowMemoryPercentage2)
        m_frame->GetStatusBar()->SetText(
            "Remaining memory low (" + std::to_string(100 - load) +
            "%). Use 'Clear Undo History' command in Edit menu to free memory.");
}

void CBVApp::ProcessWndProcException(const std::exception* exception, Occasion occasion)
{
    if (exception)
        std::cerr << "solvio: " << exception->what() << '\n';
    if (occasion == Painting)
        return;
    // A dialog's caller may still be in the middle of its edit.
    for (CBVView* view = nullptr;
         !QApplication::activeModalWidget() && (view = GetNextScoreView(view));) {
        auto& document = static_cast<CBVDoc&>(*view->GetSongDocument());
        if (!document.GetUndoManager().IsOpen())
            continue;
        while (document.GetUndoManager().AbortTransaction())
            ;
        document.RequestFullEngraving();
    }
    unsigned text = occasion == MenuCommand ? 61705 : 61704;
    if (dynamic_cast<const CFileException*>(exception))
        ShowRefusal(exception->what());
    else if (m_frame && m_frame->isVisible())
        m_frame->ShowLastWarning(text);
    else
        AfxMessageBox(LoadString(text), MB_ICONSTOP);
}

void ApplyPlaybackColours()
{
    const auto apply = [](int flag, const CIntSetting& colour) {
        NE::CNotateDC::SetStateColor(flag, COLORREF(colour.Get()));
    };
    apply(NE::CNotateDC::PlayedNote, Setting::PlaybackNoteColor);
    apply(NE::CNotateDC::PlayedLyric, Setting::PlaybackLyricsColor);
}

// -- What is in front -------------------------------------------------------------------------

CMainWindow* CBVApp::GetMainWindow() const { return m_frame.get(); }

CBVView* CBVApp::GetActiveScoreView() const
{
    return m_frame ? m_frame->GetActiveScoreView() : nullptr;
}

NE::CScore* CBVApp::GetActiveScore() const
{
    CBVView* view = GetActiveScoreView();
    return view ? view->GetScore() : nullptr;
}

NE::CSong* CBVApp::GetActiveSong() const
{
    CBVView* view = GetActiveScoreView();
    return view ? view->GetSong() : nullptr;
}

NE::CStaffArrangement* CBVApp::GetActiveStaffArrangement() const
{
    CBVView* view = GetActiveScoreView();
    return view ? view->GetStaffArrangement() : nullptr;
}

CBVView* CBVApp::GetNextScoreView(const CBVView* after) const
{
    if (!m_docManager)
        return nullptr;
    bool passed = !after;
    for (auto& kind : m_docManager->GetTemplates()) {
        for (CDocument* document : kind->GetDocuments()) {
            for (CView* view : document->GetViews()) {
                auto* score = dynamic_cast<CBVView*>(view);
                if (score && passed)
                    return score;
                passed = passed || score == after;
            }
        }
    }
    return nullptr;
}

CBVView* CBVApp::FindScoreView(const NE::CScore* score) const
{
    CBVView* view = nullptr;
    while ((view = GetNextScoreView(view)) && view->GetScore() != score)
        ;
    return view;
}

bool CBVApp::RequireOpenSong() const
{
    if (GetActiveScoreView())
        return false;
    AfxMessageBox("Please first open a song file (.qsf or .mid) using the Open command in the File "
                  "menu.  Or, use "
                  "the Browse command in the File menu to search for and download a MIDI file from "
                  "the Internet.");
    return true;
}

CPlayer& CBVApp::GetPlayer()
{
    if (!m_player)
        m_player = std::make_unique<CPlayer>();
    return *m_player;
}

CBVView* CBVApp::GetPlayerView() const { return m_player ? m_player->GetView() : nullptr; }

bool CBVApp::IsPlaying() const { return m_player && m_player->IsPlaying(); }

NE::CMidiDeviceConfig* CBVApp::GetCurrentMidiDeviceConfig() const
{
    return m_player ? m_player->GetMidi().GetConfig() : nullptr;
}

bool NotWhilePlaying() { return !GetApp()->IsPlaying(); }

// -- Folders and settings ---------------------------------------------------------------------

static std::string FolderOr(const CTextSetting& chosen, const QString& usual)
{
    std::string folder = chosen;
    return !folder.empty() && QFileInfo(QString::fromStdString(folder)).isDir()
               ? folder
               : usual.toStdString();
}

std::string CBVApp::GetSongsFolder() const
{
    QString music = QStandardPaths::writableLocation(QStandardPaths::MusicLocation);
    return FolderOr(Setting::Directory, QFileInfo(music).isDir() ? music : QDir::homePath());
}

static std::string OwnFolder(const char* name)
{
    QDir data(QString::fromStdString(DataFolder()));
    data.mkpath(name);
    return data.filePath(name).toStdString();
}

std::string CBVApp::GetTemplatesFolder() const
{
    return FolderOr(Setting::Templates, QString::fromStdString(OwnFolder("Templates")));
}

std::string CBVApp::GetRecoverFolder() const { return RecoverFolder(); }

void CBVApp::OpenFileFrom(const std::string& folder)
{
    auto& documents = static_cast<CBVDocManager&>(*GetDocManager());
    documents.SetNextFolder(folder);
    OnFileOpen();
    documents.SetNextFolder({});
}

// Face, size in tenths of a point, bold, italic. What is left out is taken from the song's default
// font.
// clang-format off
static const char* const s_defaultFonts[CBVApp::FontRoles] = {
    "Times New Roman,100,0,0", "Tessivo,0,0,0", "Arial,0,1,0", ",0,0,0", ",0,1,0", ",0,1,0", ",0,0,0",
    ",0,0,0", "Tessivo,120,0,0", ",120,1,1", ",0,1,0", ",0,1,0", ",0,0,0", ",0,0,0", ",0,1,0", ",0,1,0",
    "Times New Roman,90,0,0", "Times New Roman,100,0,0", "Times New Roman,90,0,0"
};
// clang-format on

static const char FontSection[] = "FontsPointSizeIn10ths", OlderFontSection[] = "Fonts";

// An entry that cannot be read gives a plain font.
static NE::CFontDescription FontFrom(const std::string& entry, int tenthsPerUnit)
{
    static const QRegularExpression form(R"(^([^,]*), *(\d{1,4}), *(-?\d+), *(-?\d+))");
    const auto fields = form.match(QString::fromStdString(entry));
    if (!fields.hasMatch())
        return FontFrom("Times New Roman,90,0,0", 1);
    NE::CFontDescription font;
    font.face = fields.captured(1) == "default" ? "" : fields.captured(1).toStdString();
    font.size = fields.captured(2).toInt() * tenthsPerUnit;
    font.weight = fields.captured(3).toInt() ? 700 : 400;
    font.italic = fields.captured(4).toInt();
    return font;
}

static std::string FontEntry(const NE::CFontDescription& font)
{
    return (font.face.empty() ? "default" : font.face) + "," + std::to_string(font.size) +
           (font.IsBold() ? ",1" : ",0") + (font.italic ? ",1" : ",0");
}

static std::string FontKey(int role) { return "Type" + std::to_string(role); }

void CBVApp::LoadFonts()
{
    for (int role = 0; role < FontRoles; ++role) {
        const std::string key = FontKey(role);
        const CTextSetting entry{ FontSection, key.c_str(), s_defaultFonts[role] };
        const CTextSetting older{ OlderFontSection, key.c_str(), "" };
        m_fonts[role] = entry.IsStored() || !older.IsStored()
                            ? FontFrom(entry, 1)
                            : FontFrom(older, Setting::PointSizesAreIn10ths ? 1 : 10);
    }
}

void CBVApp::StoreMissingFonts()
{
    for (int role = 0; role < FontRoles; ++role) {
        if (!CTextSetting{ FontSection, FontKey(role).c_str(), "" }.IsStored())
            SetFontDescription(role, m_fonts[role]);
    }
}

// Undo brings back the entry, which says less than a font that was chosen in this run.
const NE::CFontDescription& CBVApp::GetFontDescription(int role) const
{
    NE::CFontDescription& font = m_fonts.at(role);
    const std::string key = FontKey(role);
    const CTextSetting entry{ FontSection, key.c_str(), "" };
    if (entry.IsStored() && entry.Get() != FontEntry(font))
        font = FontFrom(entry, 1);
    return font;
}

void CBVApp::SetFontDescription(int role, const NE::CFontDescription& font)
{
    m_fonts.at(role) = font;
    CTextSetting{ FontSection, FontKey(role).c_str(), "" }.Store(FontEntry(font));
}

void CBVApp::SaveWindowPlacement(const QWidget& window, const CTextSetting& entry) const
{
    entry.Set(window.saveGeometry().toBase64().toStdString());
}

bool CBVApp::RestoreWindowPlacement(QWidget& window, const CTextSetting& entry) const
{
    return window.restoreGeometry(QByteArray::fromBase64(QByteArray::fromStdString(entry)));
}

// -- What the engine asks ---------------------------------------------------------------------

std::string CBVApp::GetProductName() const { return "Brevanto Solvio"; }

std::string CBVApp::GetEditionName() const { return "Solvio"; }

std::string CBVApp::GetProgramVersion() const
{
    return GetProductName() + " " + QCoreApplication::applicationVersion().toStdString();
}

void CBVApp::ApplyPageDefaults(NE::CStaffArrangement& part) const
{
    CPageSetupOptions page = GetPageSetupOptions();
    auto length = [](int value) { return std::int16_t(value); };
    part.SetPaperSize(nullptr, page.paperSize);
    part.SetOrientation(nullptr, page.portrait ? 1 : 2);
    part.SetPageSetup(nullptr, { page.inches, length(page.firstPageTop), length(page.top),
                                 length(page.bottom), length(page.left), length(page.right),
                                 length(page.gutter), page.oddPagesOnLeft });
}

int CBVApp::GetEditedLyricVerse() const
{
    return GetMainFrame() ? GetMainFrame()->GetToolMgr().GetCurrentTool().GetEditedVerse() : -1;
}

bool CBVApp::AreSoundChangesHidden() const
{
    NE::CSong* song = GetActiveSong();
    return !song || song->AreInstrumentSoundChangesHidden();
}

bool CBVApp::ShowsAdjustmentBarlines() const
{
    NE::CSong* song = GetActiveSong();
    return song && !song->HidesAdjustmentBarlines();
}

#pragma once
#include "app/Instance.h"
#include "engine/model/EngineHost.h"
#include "engine/model/parts/FontDescription.h"
#include "platform/ui/WinApp.h"
#include "view/Program.h"

#include <array>

class CAutoSave;
class CDesktopColours;
class CMainFrame;
class CSessionEnd;
class CView;
class CWebSiteView;
class QMenu;
struct CCommandRow;
struct CTextSetting;
enum WebWindow : int;

namespace NE {
class CMidiDeviceConfig;
class CScore;
class CSong;
class CStaffArrangement;
}

// The program: start-up, settings, templates, and what the engine asks of its host.
class CBVApp : public CWinApp, public CProgram, private NE::CEngineHost
{
public:
    CBVApp();
    ~CBVApp() override;

    bool InitInstance() override;
    void OnStartupComplete() override;
    int ExitInstance() override;
    bool OnIdle(int count) override;
    void BeforeInput() override;
    bool IsBusy() const override;
    void ProcessWndProcException(const std::exception* exception, Occasion occasion) override;
    bool PrintFile(const CCommandLineInfo& info) override;

    // ---- What is in front; null when there is none ----------------------------------------------
    CMainFrame* GetMainFrame() const { return m_frame.get(); }
    CMainWindow* GetMainWindow() const override;
    CBVView* GetActiveScoreView() const override;
    NE::CScore* GetActiveScore() const; // No command uses this.
    NE::CSong* GetActiveSong() const;
    NE::CStaffArrangement* GetActiveStaffArrangement() const; // No command uses this.
    // In the order of templates and documents. Pass null to get the first; returns null after the
    // last.
    CBVView* GetNextScoreView(const CBVView* view) const override;
    CBVView* FindScoreView(const NE::CScore* score) const override;
    bool RequireOpenSong() const override;

    // ---- Playback -------------------------------------------------------------------------------
    CPlayer& GetPlayer() override;
    CBVView* GetPlayerView() const override;
    bool IsPlaying() const override;
    NE::CMidiDeviceConfig* GetCurrentMidiDeviceConfig() const;

    // ---- Help, announcements and the web --------------------------------------------------------
    // The user's guide: see Help.h.
    void ShowHelpTopic(const std::string& page = "index");
    void ShowHelpTopic(const CCommandRow& command);
    void ShowHtmlPage(const std::string& name); // an announcement: see HtmlView.h
    // Shows a page of the web as the user chose: in a window of the program, or in the system's browser. False
    // when neither can; the user knows why. Only http and https leave the program.
    //
    // An empty address, which nobody has set yet, opens the page of the guide that explains this.
    //
    //     GetApp()->BrowseUrl(Setting::HomePage);
    bool BrowseUrl(const std::string& address,
                   const std::string& windowTitle = "Plenwick Web Site");
    // Shows a page from a file, if the program's own browser is used.
    void ShowSavedPage(const std::string& html);
    CWebSiteView& OpenBrowserView(const std::string& title);
    CView* ShowDocumentOfTemplate(WebWindow kind); // brings that window to the front, or opens it
    // Fills the browser's menu "Bookmarks", with a submenu for each folder.
    void FillBookmarksMenu(QMenu& menu);

    // ---- Folders --------------------------------------------------------------------------------
    std::string GetSongsFolder() const;
    std::string GetTemplatesFolder() const override;
    std::string GetRecoverFolder() const;
    void OpenFileFrom(const std::string& folder); // asks for a file there

    // Null if the program was started only to print.
    CAutoSave* GetAutoSave() const { return m_autoSave.get(); }

    // ---- Settings that belong together ----------------------------------------------------------
    static constexpr int FontRoles = 19;
    const NE::CFontDescription& GetFontDescription(int role) const override;
    void SetFontDescription(int role, const NE::CFontDescription& font) override;
    void SaveWindowPlacement(const QWidget& window, const CTextSetting& entry) const;
    bool RestoreWindowPlacement(QWidget& window, const CTextSetting& entry) const;

    bool reportsErrors = false; // as Ctrl+F7 has left it, until the program ends

    void AddToRecentFileList(const std::string& name) override;
    void AddDocTemplate(std::unique_ptr<CDocTemplate> made) override;

private:
    bool PrintWithoutTrace(const CCommandLineInfo& info);
    std::string GetProductName() const override;
    std::string GetEditionName() const override;
    std::string GetProgramVersion() const override;
    void ApplyPageDefaults(NE::CStaffArrangement& part) const override;
    bool AreSoundChangesHidden() const override;
    int GetEditedLyricVerse() const override;
    bool ShowsAdjustmentBarlines() const override;

    void LoadFonts();
    void StoreMissingFonts();
    void CheckLowMemory();

    mutable std::array<NE::CFontDescription, FontRoles> m_fonts;
    CInstance m_instance;
    std::unique_ptr<CMainFrame> m_frame;
    std::unique_ptr<CPlayer> m_player;
    std::unique_ptr<CDesktopColours> m_colours;
    std::unique_ptr<CAutoSave> m_autoSave;
    std::unique_ptr<CSessionEnd> m_sessionEnd;
    int m_exitStatus = 1;      // until all that was asked for is done
    bool m_isPrinting = false; // without a window
};

CBVApp* GetApp();

#pragma once
#include "platform/ui/DocTemplate.h"

#include <QApplication>

#include <exception>
#include <functional>

class CMDIFrameWnd;

// The toolkit's application object, made first in main. Every event, key, timer tick and posted
// message of the program passes here, so that no exception leaves the event loop.
class CGuiApplication : public QApplication
{
public:
    CGuiApplication(int& argc, char** argv);
    ~CGuiApplication() override;
    bool notify(QObject* receiver, QEvent* event) override;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;
};

// Switches and files of the command line. A switch begins with "-", or with "/" unless a file of
// that name exists.
class CCommandLineInfo
{
public:
    enum ShellCommand { FileNew, FileOpen, FilePrint, FilePrintTo, FileNothing, ShowUsage };

    virtual ~CCommandLineInfo() = default;
    // A text that begins with a switch character comes without it.
    virtual void ParseParam(const std::string& text, bool isFlag, bool isLast);

    ShellCommand m_shellCommand = FileNew;
    std::string m_fileName, m_printerName, m_driverName, m_portName;
    std::vector<std::string> m_moreFiles; // to be opened after the first

private:
    std::size_t m_names = 0; // given so far
};

// The program: documents, idle work, recent files, and what happens to an exception that nobody
// caught. One object exists, from before the event loop until after it.
class CWinApp : public CCmdTarget
{
public:
    CWinApp();
    ~CWinApp() override;
    static CWinApp* Get();

    // InitInstance, the event loop unless that said no, ExitInstance; the exit status.
    int Run();
    // Makes Run return, whatever other windows are open: the main frame has been closed.
    void EndRun();
    virtual bool InitInstance();
    // The first thing inside the event loop, once the main window stands.
    virtual void OnStartupComplete() {}
    virtual int ExitInstance();

    void ParseCommandLine(CCommandLineInfo& info) const;
    // Opens or prints what the command line names; false when that failed.
    virtual bool ProcessShellCommand(const CCommandLineInfo& info);
    // -p and -pt: prints without a window.
    virtual bool PrintFile(const CCommandLineInfo& info);

    CMDIFrameWnd* GetMainWnd() const { return m_mainWnd; }
    void SetMainWnd(CMDIFrameWnd* frame) { m_mainWnd = frame; }

    // Called when nothing is waiting, with 0, 1, ... as long as it returns true, and from 0 again
    // after the next event that can have changed something. Never inside a dialog, a menu or a
    // drag. Count 0 updates toolbars and panes.
    virtual bool OnIdle(int count);
    // Idle work inside a dialog, a menu or a drag, for the little that must go on there. Return
    // true to be called again.
    virtual bool OnIdleInside() { return false; }
    // Called before each key and click outside menus, and before each command, except commands with
    // `interrupts`. Finishes pending work that must not be half done then.
    virtual void BeforeInput() {}
    // True during a drag and while an edit is open. No command runs then, whichever way it comes in.
    virtual bool IsBusy() const { return false; }
    // Something happened outside of the user interface that idle work should look at.
    void WakeIdle();

    // Runs what an event asks for. An exception ends in ProcessWndProcException, and the program
    // goes on. False when there was one.
    enum Occasion { Event, Painting, MenuCommand };
    bool Guard(Occasion occasion, const std::function<void()>& work);
    virtual void ProcessWndProcException(const std::exception* exception, Occasion occasion);

    virtual void AddDocTemplate(std::unique_ptr<CDocTemplate> made);
    CDocManager* GetDocManager() const { return m_docManager.get(); }
    virtual CDocument* OpenDocumentFile(const std::string& path);

    // Newest first, each once, at most nine.
    const std::vector<std::string>& GetRecentFiles() const { return m_recentFiles; }
    virtual void AddToRecentFileList(const std::string& name);
    void RemoveFromRecentFileList(const std::string& path);
    void OpenRecentFile(unsigned place);

    virtual void OnFileNew();
    virtual void OnFileOpen();
    void OnAppExit();

protected:
    std::unique_ptr<CDocManager> m_docManager;
    void LoadRecentFiles();
    void SaveRecentFiles() const;

private:
    CMDIFrameWnd* m_mainWnd = nullptr;
    bool m_isRunning = false;
    std::vector<std::string> m_recentFiles;
};

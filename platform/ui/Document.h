#pragma once
#include "platform/ui/CmdTarget.h"

#include <exception>
#include <vector>

class CDocTemplate;
class CFrameWnd;
class CView;

// What a window shows and a file keeps. Templates make documents together with their frame and
// view; a document ends with its last view.
//
// A derived class overrides Serialize for the plain way of files, or OnOpenDocument and
// OnSaveDocument where it reads and writes in its own way.
class CDocument : public CCmdTarget
{
public:
    CDocument();
    ~CDocument() override;
    CDocument(const CDocument&) = delete;
    CDocument& operator=(const CDocument&) = delete;

    const std::string& GetTitle() const { return m_title; }
    virtual void SetTitle(const std::string& title);
    const std::string& GetPathName() const { return m_path; }
    // The title becomes the file's name.
    virtual void SetPathName(const std::string& path, bool addToRecentFiles = true);
    // Whether opening that file means this document.
    virtual bool IsOpenAs(const std::string& path) const;
    virtual bool IsModified() const { return m_modified; }
    virtual void SetModifiedFlag(bool modified = true) { m_modified = modified; }

    virtual bool OnNewDocument();
    // Reads the file through Serialize. A failure is reported, and leaves the document as it was.
    virtual bool OnOpenDocument(const std::string& path);
    // Writes through Serialize: beside the old file, which is replaced only when all is written.
    virtual bool OnSaveDocument(const std::string& path);
    virtual void ReportSaveLoadException(const std::string& path, const std::exception& exception,
                                         bool saving, unsigned defaultText);
    // Called while an exception is handled that came up while the file was read or first shown: says
    // what was wrong. The document goes afterwards.
    void ReportFailedOpening(const std::string& path);
    // Closes all frames of the document without asking, which ends it.
    virtual void OnCloseDocument();

    // Asks "Save changes to ...?" if something changed. Returns false if the user cancelled.
    virtual bool SaveModified();
    // Before a frame closes: asks when it is the document's last.
    virtual bool CanCloseFrame(CFrameWnd* frame);

    virtual void OnFileSave();
    virtual void OnFileSaveAs();
    // Writes without asking, unless the file is missing or may not be written: then as Save As.
    virtual bool DoFileSave();
    // Asks for a name when the path is empty, writes the file, and takes over its name when
    // replacePath says so. False when cancelled or failed.
    virtual bool DoSave(const std::string& path, bool replacePath = true);
    // A path whose format is not the document's own: it is written, but the document keeps its
    // name.
    virtual bool IsExport(const std::string&) const { return false; }

    const std::vector<CView*>& GetViews() const { return m_views; }
    void AddView(CView* view);
    void RemoveView(CView* view);
    // Tells every view but the sender, at once and in order.
    void UpdateAllViews(CView* sender, long hint = 0, CObject* object = nullptr);

    CDocTemplate* GetDocTemplate() const { return m_template; }
    bool OnCmdMsg(const CCommand& command) override;

private:
    friend class CDocTemplate;

    std::string m_title, m_path;
    bool m_modified = false;
    bool m_closing = false;
    std::vector<CView*> m_views;
    CDocTemplate* m_template = nullptr;
};

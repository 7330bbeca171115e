#include "platform/ui/Document.h"

#include "platform/core/Archive.h"
#include "platform/core/File.h"
#include "platform/ui/Command.h"
#include "platform/ui/DocTemplate.h"
#include "platform/ui/Frame.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Resources.h"
#include "platform/ui/View.h"
#include "platform/ui/WinApp.h"

#include <QFileInfo>
#include <QMdiArea>

#include <algorithm>
#include <stdexcept>

static const CCommands commands = {
    { .name = "Save",
      .text = "&Save",
      .keys = "Ctrl+S",
      .status = "Save the song",
      .whileTyping = true,
      .run = &CDocument::OnFileSave },
    { .name = "SaveAs",
      .text = "Save &as...",
      .status = "Save the song under another name",
      .run = &CDocument::OnFileSaveAs },
};

CDocument::CDocument() = default;

CDocument::~CDocument()
{
    m_closing = true;
    while (!m_views.empty())
        RemoveView(m_views.back());
    if (m_template)
        std::erase(m_template->m_documents, this);
}

void CDocument::SetTitle(const std::string& title)
{
    m_title = title;
    for (CView* view : m_views) {
        if (auto* frame = dynamic_cast<CMDIChildWnd*>(view->GetParentFrame()))
            frame->UpdateTitle();
    }
}

void CDocument::SetPathName(const std::string& path, bool addToRecentFiles)
{
    m_path = path;
    SetTitle(QFileInfo(QString::fromStdString(path)).fileName().toStdString());
    if (addToRecentFiles && CWinApp::Get())
        CWinApp::Get()->AddToRecentFileList(path);
}

bool CDocument::IsOpenAs(const std::string& path) const
{
    const QFileInfo own(QString::fromStdString(m_path)), other(QString::fromStdString(path));
    if (m_path.empty() || own.absoluteFilePath() == other.absoluteFilePath())
        return !m_path.empty();
    // Qt takes all missing files for the same file.
    return own.exists() && other.exists() && own == other;
}

bool CDocument::OnNewDocument()
{
    m_path.clear();
    SetModifiedFlag(false);
    return true;
}

bool CDocument::OnOpenDocument(const std::string& path)
{
    try {
        auto bytes = ReadFile(path);
        CArchive archive(bytes.data(), bytes.size());
        Serialize(archive);
    } catch (const std::exception& exception) {
        ReportSaveLoadException(path, exception, false, 61697);
        return false;
    }
    SetModifiedFlag(false);
    return true;
}

bool CDocument::OnSaveDocument(const std::string& path)
{
    try {
        CArchive archive;
        Serialize(archive);
        auto bytes = archive.Take();
        WriteFile(path, bytes.data(), bytes.size());
    } catch (const std::exception& exception) {
        ReportSaveLoadException(path, exception, true, 61698);
        return false;
    }
    SetModifiedFlag(false);
    return true;
}

void CDocument::ReportSaveLoadException(const std::string& path, const std::exception& exception,
                                        bool, unsigned defaultText)
{
    AfxMessageBox(LoadString(defaultText) + "\n" + path + "\n" + exception.what());
}

void CDocument::ReportFailedOpening(const std::string& path)
{
    try {
        throw;
    } catch (const std::exception& exception) {
        ReportSaveLoadException(path, exception, false, 61697);
    } catch (...) {
        ReportSaveLoadException(path, std::runtime_error(""), false, 61697);
    }
}

void CDocument::OnCloseDocument()
{
    // The document ends with the last of its frames.
    for (CView* view : std::vector(m_views)) {
        if (auto* frame = dynamic_cast<CMDIChildWnd*>(view->GetParentFrame()))
            frame->DestroyWindow();
    }
}

bool CDocument::SaveModified()
{
    if (!IsModified())
        return true;
    // The user sees what the question is about.
    auto* frame =
        m_views.empty() ? nullptr : dynamic_cast<CMDIChildWnd*>(m_views[0]->GetParentFrame());
    if (frame && frame->mdiArea())
        frame->mdiArea()->setActiveSubWindow(frame);
    std::string name = m_path.empty()
                           ? m_title
                           : QFileInfo(QString::fromStdString(m_path)).fileName().toStdString();
    switch (AfxMessageBox("Save changes to " + name + "?", MB_YESNOCANCEL | MB_ICONEXCLAMATION)) {
    case IDYES: return DoFileSave() && SaveModified(); // an export leaves the changes unsaved
    case IDNO: return true;
    default: return false;
    }
}

bool CDocument::CanCloseFrame(CFrameWnd* frame)
{
    bool shownElsewhere = std::any_of(m_views.begin(), m_views.end(), [&](const CView* view) {
        return view->GetParentFrame() != frame;
    });
    return shownElsewhere || SaveModified();
}

void CDocument::OnFileSave() { DoFileSave(); }

void CDocument::OnFileSaveAs() { DoSave({}); }

bool CDocument::DoFileSave()
{
    bool writable = QFileInfo(QString::fromStdString(m_path)).isWritable();
    return DoSave(writable ? m_path : std::string());
}

bool CDocument::DoSave(const std::string& path, bool replacePath)
{
    std::string name = path;
    if (name.empty()) {
        name = m_path.empty() ? m_title.substr(0, m_title.find_first_of(":/\\")) : m_path;
        if (!CWinApp::Get()->GetDocManager()->DoPromptFileName(name, "Save As", false, m_template))
            return false;
    }
    CWaitCursor wait;
    if (!OnSaveDocument(name))
        return false;
    if (replacePath && !IsExport(name))
        SetPathName(name);
    return true;
}

void CDocument::AddView(CView* view)
{
    m_views.push_back(view);
    view->m_document = this;
}

void CDocument::RemoveView(CView* view)
{
    view->m_document = nullptr;
    std::erase(m_views, view);
    if (m_views.empty() && !m_closing)
        delete this;
}

void CDocument::UpdateAllViews(CView* sender, long hint, CObject* object)
{
    for (CView* view : std::vector(m_views)) {
        if (view != sender)
            view->OnUpdate(sender, hint, object);
    }
}

bool CDocument::OnCmdMsg(const CCommand& command)
{
    return CCmdTarget::OnCmdMsg(command) || (m_template && m_template->OnCmdMsg(command));
}

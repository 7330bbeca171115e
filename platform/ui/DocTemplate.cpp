#include "platform/ui/DocTemplate.h"

#include "platform/core/File.h"
#include "platform/ui/Document.h"
#include "platform/ui/Frame.h"
#include "platform/ui/Resources.h"
#include "platform/ui/View.h"
#include "platform/ui/WinApp.h"

#include <QFileDialog>
#include <QMdiArea>

static QString ToQt(const std::string& text) { return QString::fromStdString(text); }

CDocTemplate::CDocTemplate(unsigned resource) : m_resource(resource), m_menu(resource) {}

CDocTemplate::~CDocTemplate()
{
    for (CDocument* document : m_documents)
        document->m_template = nullptr;
}

std::string CDocTemplate::GetDocString(Text text) const
{
    return ToQt(LoadString(m_resource)).section('\n', text, text).toStdString();
}

void CDocTemplate::SetUntitled(CDocument& document)
{
    std::string name = GetDocString(DocName);
    document.SetTitle(name.empty() ? "Untitled" : name + std::to_string(++m_untitledCount));
}

CDocument* CDocTemplate::OpenDocumentFile(const std::string& path, bool visible)
{
    CDocument* document = m_newDocument();
    document->m_template = this;
    m_documents.push_back(document);

    // The frame owns the view, and the document ends with its last view.
    std::unique_ptr<CMDIChildWnd> frame(m_newFrame());
    CView* view = m_newView();
    frame->setWidget(view->GetWidget());
    document->AddView(view);
    frame->SetActiveView(view);

    CMDIChildWnd* shown = nullptr;
    try {
        if (path.empty()) {
            SetUntitled(*document);
            if (!document->OnNewDocument())
                return nullptr;
        } else {
            CWaitCursor wait;
            if (!document->OnOpenDocument(path))
                return nullptr;
            document->SetPathName(path);
        }
        shown = frame.release();
        Show(*shown, *view, visible);
    } catch (...) {
        if (shown)
            shown->hide();
        CWinApp::Get()->RemoveFromRecentFileList(path);
        document->ReportFailedOpening(path);
        if (shown)
            shown->DestroyWindow();
        return nullptr;
    }
    return document;
}

void CDocTemplate::Show(CMDIChildWnd& frame, CView& view, bool visible)
{
    CMDIFrameWnd* main = CWinApp::Get()->GetMainWnd();
    if (main)
        main->GetClient()->addSubWindow(&frame);
    frame.UpdateTitle();
    if (visible)
        frame.show();
    view.OnInitialUpdate();
    if (main && visible)
        main->GetClient()->setActiveSubWindow(&frame);
}

CDocTemplate::Match CDocTemplate::MatchDocType(const std::string& path, CDocument*& open) const
{
    for (CDocument* document : m_documents) {
        if (document->IsOpenAs(path)) {
            open = document;
            return AlreadyOpen;
        }
    }
    if (m_fileTest)
        return m_fileTest(path) ? Fitting : Foreign;
    QString extension = ToQt(GetDocString(FilterExt));
    return !extension.isEmpty() && ToQt(path).endsWith(extension, Qt::CaseInsensitive) ? Fitting
                                                                                       : Foreign;
}

void CDocManager::AddDocTemplate(std::unique_ptr<CDocTemplate> made)
{
    m_templates.push_back(std::move(made));
}

static void BringToFront(CDocument& document)
{
    for (CView* view : document.GetViews()) {
        if (auto* frame = dynamic_cast<CMDIChildWnd*>(view->GetParentFrame());
            frame && frame->mdiArea()) {
            frame->mdiArea()->setActiveSubWindow(frame);
            return;
        }
    }
}

CDocument* CDocManager::OpenDocumentFile(const std::string& name)
{
    std::string path = AbsolutePath(name);
    CDocTemplate* best = nullptr;
    CDocTemplate::Match bestMatch = CDocTemplate::Foreign;
    for (auto& candidate : m_templates) {
        CDocument* open = nullptr;
        CDocTemplate::Match match = candidate->MatchDocType(path, open);
        if (match == CDocTemplate::AlreadyOpen) {
            BringToFront(*open);
            return open;
        }
        if (!best || match > bestMatch) {
            best = candidate.get();
            bestMatch = match;
        }
    }
    return best ? best->OpenDocumentFile(path) : nullptr;
}

void CDocManager::OnFileNew()
{
    if (!m_templates.empty())
        m_templates[0]->OpenDocumentFile({});
}

void CDocManager::OnFileOpen()
{
    std::string name;
    if (DoPromptFileName(name, "Open", true, nullptr))
        CWinApp::Get()->OpenDocumentFile(name);
}

bool CDocManager::DoPromptFileName(std::string& name, const std::string& title, bool open,
                                   CDocTemplate*)
{
    QWidget* over = CWinApp::Get()->GetMainWnd();
    QString chosen = open ? QFileDialog::getOpenFileName(over, ToQt(title), ToQt(name))
                          : QFileDialog::getSaveFileName(over, ToQt(title), ToQt(name));
    if (chosen.isEmpty())
        return false;
    name = chosen.toStdString();
    return true;
}

template <class Work>
static void ForEachDocument(const std::vector<std::unique_ptr<CDocTemplate>>& templates, Work work)
{
    for (auto& kind : templates) {
        for (CDocument* document : std::vector(kind->GetDocuments())) {
            if (!work(*document))
                return;
        }
    }
}

bool CDocManager::SaveAllModified()
{
    bool goOn = true;
    ForEachDocument(m_templates, [&](CDocument& document) {
        if (document.IsModified())
            BringToFront(document); // the one that is asked about
        return goOn = document.SaveModified();
    });
    return goOn;
}

void CDocManager::CloseAllDocuments()
{
    ForEachDocument(m_templates, [](CDocument& document) {
        document.OnCloseDocument();
        return true;
    });
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

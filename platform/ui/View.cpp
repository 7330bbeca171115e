#include "platform/ui/View.h"

#include "platform/ui/Document.h"
#include "platform/ui/Frame.h"

CView::~CView()
{
    if (CFrameWnd* frame = GetParentFrame(); frame && frame->m_activeView == this)
        frame->m_activeView = nullptr;
    if (m_document)
        m_document->RemoveView(this);
}

CFrameWnd* CView::GetParentFrame() const
{
    return FindAround<CFrameWnd>(GetWidget()->parentWidget());
}

void CView::OnInitialUpdate() { OnUpdate(nullptr, 0, nullptr); }

void CView::OnUpdate(CView*, long, CObject*) { GetWidget()->update(); }

void CView::OnActivateView(bool) {}

bool CView::OnCmdMsg(const CCommand& command)
{
    return CWnd::OnCmdMsg(command) || (m_document && m_document->OnCmdMsg(command));
}

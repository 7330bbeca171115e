#pragma once
#include "platform/ui/Wnd.h"

class CDocument;
class CFrameWnd;

// A window onto a document, mixed into whatever widget does the showing. The view may be painted,
// focused and closed before its document has loaded anything.
//
// Commands go to the view, then to its document and the document's template.
class CView : public CWnd
{
public:
    explicit CView(QWidget* widget) : CWnd(widget) {}
    // Leaves the document, which ends with its last view.
    ~CView() override;

    CDocument* GetDocument() const { return m_document; }
    CFrameWnd* GetParentFrame() const;

    // Once, after the document has been loaded or made. Calls OnUpdate with nothing special.
    virtual void OnInitialUpdate();
    // The document changed: sender is the view that caused it or null, hint says what changed, and
    // the object belongs to the caller and dies after the call.
    virtual void OnUpdate(CView* sender, long hint, CObject* object);
    // The view became the one that commands reach, or stopped being it.
    virtual void OnActivateView(bool active);

    bool OnCmdMsg(const CCommand& command) override;

private:
    friend class CDocument;
    CDocument* m_document = nullptr;
};

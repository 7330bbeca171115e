#pragma once
#include "platform/ui/CmdTarget.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

class CDocument;
class CMDIChildWnd;
class CView;

// One kind of document: how to make its document, frame and view, and the text and menu of its
// resource number.
//
//     AddDocTemplate(CDocTemplate::Of<CArveloDoc, CArveloChildFrame, CArveloView>(129));
class CDocTemplate : public CCmdTarget
{
public:
    template <class Document, class Frame, class View>
    static std::unique_ptr<CDocTemplate> Of(unsigned resource)
    {
        auto made = std::make_unique<CDocTemplate>(resource);
        made->m_newDocument = [] { return static_cast<CDocument*>(new Document); };
        made->m_newFrame = [] { return static_cast<CMDIChildWnd*>(new Frame); };
        made->m_newView = [] { return static_cast<CView*>(new View); };
        return made;
    }
    explicit CDocTemplate(unsigned resource);
    ~CDocTemplate() override;

    // The text of the resource number has these, one a line.
    enum Text { WindowTitle, DocName, FileNewName, FilterName, FilterExt, TypeId, TypeName };
    std::string GetDocString(Text text) const;

    // The menu bar while a document of this kind is active; at first that of the resource number.
    unsigned GetMenu() const { return m_menu; }
    void SetMenu(unsigned resource) { m_menu = resource; }

    // Document, frame and view, then the file; an empty path makes an untitled document. Null when
    // the file could not be read or shown, which the document has reported.
    CDocument* OpenDocumentFile(const std::string& path, bool visible = true);

    // Tells whether a file is of this kind, in place of its extension.
    void SetFileTest(std::function<bool(const std::string& path)> test)
    {
        m_fileTest = std::move(test);
    }
    enum Match { Foreign, Fitting, AlreadyOpen };
    // How well the template fits the file. AlreadyOpen also gives the document.
    Match MatchDocType(const std::string& path, CDocument*& open) const;

    // In the order in which they were opened.
    const std::vector<CDocument*>& GetDocuments() const { return m_documents; }

private:
    friend class CDocument;
    void SetUntitled(CDocument& document);
    static void Show(CMDIChildWnd& frame, CView& view, bool visible);

    const unsigned m_resource;
    unsigned m_menu;
    int m_untitledCount = 0;
    std::function<bool(const std::string& path)> m_fileTest;
    std::function<CDocument*()> m_newDocument;
    std::function<CMDIChildWnd*()> m_newFrame;
    std::function<CView*()> m_newView;
    std::vector<CDocument*> m_documents;
};

// All templates of the program, and what concerns them together.
class CDocManager : public CCmdTarget
{
public:
    void AddDocTemplate(std::unique_ptr<CDocTemplate> made);
    const std::vector<std::unique_ptr<CDocTemplate>>& GetTemplates() const { return m_templates; }

    // A file that is open already is only brought to the front; one of no known kind goes to the
    // first template.
    virtual CDocument* OpenDocumentFile(const std::string& path);
    virtual void OnFileNew();
    virtual void OnFileOpen();

    // Lets the user choose a file; name holds the proposal, then the choice. False when cancelled.
    virtual bool DoPromptFileName(std::string& name, const std::string& title, bool open,
                                  CDocTemplate* kind);

    // Asks for every changed document before anything closes. False when the user cancelled.
    bool SaveAllModified();
    void CloseAllDocuments();

private:
    std::vector<std::unique_ptr<CDocTemplate>> m_templates;
};

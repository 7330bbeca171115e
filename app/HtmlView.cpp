#include "app/HtmlView.h"

#include "app/BVApp.h"
#include "app/ChildFrame.h"
#include "app/MainFrame.h"
#include "app/PictureLabel.h"
#include "app/web/Browser.h"
#include "platform/core/Folders.h"
#include "platform/ui/Command.h"
#include "platform/ui/Form.h"
#include "platform/ui/View.h"
#include "settings/Settings.h"

#include <QLabel>
#include <QMdiArea>
#include <QPointer>
#include <QPushButton>
#include <QScrollArea>
#include <QVBoxLayout>

// -- Pages ------------------------------------------------------------------------------------

struct CHtmlChoice
{
    const char* command;
    const char* picture;
    const char* caption;
    const char* description;
};

struct CHtmlPage
{
    const char* title;
    const char* introduction;
    std::vector<CHtmlChoice> choices;
};

static const CHtmlChoice browserChoice = {
    "UseBuiltInBrowser", "@globe", "Choose Internet Browser",
    "Web pages open in a window of Solvio, or in the browser that you use for everything else."
};

static const std::map<BuiltInPage, CHtmlPage> pages = {
    { BuiltInPage::TechnicalSupport,
      { "Technical Support for Brevanto Solvio",
        "Most questions are answered in the user's guide, at once and without the Internet.",
        { { "UsersGuide", "@help-contents", "User's Guide",
            "How to open, play, practise, correct and print a song. F1 opens it at any time, at "
            "the "
            "right place." },
          { "UserForum", "@dialog-messages", "Brevanto Users Community Forum",
            "Other musicians may have met the same question, and answered it." },
          { "KnowledgeBase", "@edit-find", "KnowledgeBase",
            "Articles about single questions, to search through." },
          { "SupportViaEmail", "@mail-message-new", "Support Via Email",
            "Say what you did, what happened, and what you expected. The song in question helps "
            "most." },
          { "ProgramError", "@tools-report-bug", "Report a Program Error",
            "When the program has ended by itself, it has written down where." } } } },
    { BuiltInPage::FindMidiFiles,
      { "How to Find MIDI Files",
        "There are MIDI files of most well-known pieces. A search for the name of the piece and "
        "the "
        "word \"MIDI\" finds them. A click on such a file opens it as a score.",
        { { "MidiFilesPage", "@globe", "Download MIDI File from the Internet",
            "Opens a page with MIDI files." },
          browserChoice } } },
    { BuiltInPage::CheckForUpdate,
      { "Check for Latest Software Update",
        "",
        { { "UpdatePage", "@view-refresh", "Check for Latest Software Update",
            "Opens the page that tells which version is the latest. Solvio never looks by "
            "itself." } } } },
    { BuiltInPage::ProgramError,
      { "Reporting a Brevanto Internal Program Error",
        "",
        { { "SupportViaEmail", "@mail-message-new", "Support Via Email",
            "Send that file, and say what you did last. There is nothing of your songs in "
            "it." } } } },
    { BuiltInPage::WhichBrowser,
      { "Which Internet Browser Do You Want to Use?",
        "",
        { { "TakeBuiltInBrowser", "", "Use Brevanto's Built-In Internet Browser",
            "A click on a MIDI file opens it as a score." },
          { "TakeSystemBrowser", "", "Use Your System's Default Internet Browser",
            "A MIDI file is saved first, and then opened with File > Open." } } } },
};

static QString Introduction(BuiltInPage page)
{
    if (page == BuiltInPage::CheckForUpdate)
        return "This is Brevanto Solvio, version " + QCoreApplication::applicationVersion() + ".";
    if (page == BuiltInPage::ProgramError)
        return "When the program ends by itself, it writes where that happened into this file:\n" +
               QString::fromStdString(DataFolder()) + "/CrashReport.txt";
    return pages.at(page).introduction;
}

// -- The window -------------------------------------------------------------------------------

namespace {

class CBVHtmlView : public QScrollArea, public CView
{
public:
    CBVHtmlView() : CView(static_cast<QWidget*>(this))
    {
        setFrameShape(NoFrame);
        setWidgetResizable(true);
        setAlignment(Qt::AlignHCenter);
    }

    void BuildPage(BuiltInPage kind)
    {
        constexpr int PageWidth = 700, Margin = 24, PictureSize = 22;
        const CHtmlPage& page = pages.at(kind);
        m_kind = kind;
        auto* all = new QWidget;
        all->setBackgroundRole(QPalette::Base);
        auto* centred = new QHBoxLayout(all);
        auto* column = new QWidget;
        column->setMaximumWidth(PageWidth);
        centred->addStretch();
        centred->addWidget(column, PageWidth);
        centred->addStretch();
        auto* layout = new QVBoxLayout(column);
        layout->setContentsMargins(0, Margin, 0, Margin);
        layout->setSpacing(Margin);

        auto* title = new QLabel(page.title);
        QFont large = title->font();
        large.setPointSizeF(large.pointSizeF() * 1.6);
        large.setBold(true);
        title->setFont(large);
        title->setWordWrap(true);
        layout->addWidget(title);
        if (const QString text = Introduction(kind); !text.isEmpty())
            layout->addWidget(Words(text));
        for (const CHtmlChoice& choice : page.choices) {
            const bool chosen = IsChosen(choice.command);
            auto* row = new QHBoxLayout;
            auto* picture = new CPictureLabel({ PictureSize, PictureSize },
                                              chosen ? "@dialog-ok-apply" : choice.picture);
            auto* words = new QVBoxLayout;
            words->setSpacing(6);
            words->addWidget(Button(choice.caption, choice.command), 0, Qt::AlignLeft);
            words->addWidget(Words(choice.description));
            row->addWidget(picture, 0, Qt::AlignTop);
            row->addLayout(words, 1);
            layout->addLayout(row);
        }
        layout->addWidget(Button("Return", "CloseWindow"), 0, Qt::AlignLeft);
        layout->addStretch();
        setWidget(all);
        GetParentFrame()->GetWidget()->setWindowTitle(page.title);
    }
    void Refresh() { BuildPage(m_kind); }

private:
    static QLabel* Words(const QString& text)
    {
        auto* label = new QLabel(text);
        label->setTextFormat(Qt::PlainText);
        label->setTextInteractionFlags(Qt::TextSelectableByMouse);
        label->setWordWrap(true);
        return label;
    }
    static QPushButton* Button(const char* text, const char* command)
    {
        auto* button = new QPushButton(text);
        connect(button, &QPushButton::clicked, button,
                [command] { GetApp()->GetMainFrame()->PostCommand(command); });
        return button;
    }
    static bool IsChosen(const std::string& command)
    {
        return command ==
               (Setting::UseInternalBrowser ? "TakeBuiltInBrowser" : "TakeSystemBrowser");
    }

    BuiltInPage m_kind = BuiltInPage::TechnicalSupport;
};

}

void ShowHtmlPage(BuiltInPage page)
{
    static QPointer<CBVHtmlView> view;
    CMainFrame& frame = *GetApp()->GetMainFrame();
    if (!view) {
        auto* child = new CChildFrame;
        view = new CBVHtmlView;
        child->setWidget(view);
        frame.GetClient()->addSubWindow(child);
        child->SetActiveView(view);
    }
    view->BuildPage(page);
    auto* child = static_cast<QMdiSubWindow*>(view->GetParentFrame()->GetWidget());
    child->showMaximized();
    frame.GetClient()->setActiveSubWindow(child);
}

// -- Commands ---------------------------------------------------------------------------------

static void TakeBrowser(bool builtIn)
{
    Setting::UseInternalBrowser.Set(builtIn);
    ShowHtmlPage(BuiltInPage::WhichBrowser);
}

static void AskForAddresses()
{
    struct
    {
        const char* label;
        const CTextSetting& setting;
        std::string address;
    } pages[] = {
        { "MIDI files", Setting::MidiFilesURL, {} },
        { "Web site", Setting::HomePage, {} },
        { "User forum", Setting::UserForum, {} },
        { "KnowledgeBase", Setting::KnowledgeBase, {} },
        { "Support", Setting::SupportPage, {} },
        { "Survey", Setting::SurveyPage, {} },
        { "Software update", Setting::UpdatePage, {} },
    };
    CForm form("Web Addresses");
    for (auto& page : pages) {
        page.address = page.setting;
        form.Text(page.label, page.address);
    }
    form.Note([] { return "Links of the start page and of the Help menu lead there."; });
    if (!form.Ask())
        return;
    for (const auto& page : pages)
        page.setting.Set(page.address);
}

static const CCommands commands = {
    { .name = "TechnicalSupport",
      .id = 33065,
      .text = "&Technical support",
      .status = "Where questions are answered",
      .run = [] { ShowHtmlPage(BuiltInPage::TechnicalSupport); } },
    { .name = "FindMidiFiles",
      .id = 42827,
      .text = "Find &MIDI Files",
      .status = "Where MIDI files can be found",
      .run = [] { ShowHtmlPage(BuiltInPage::FindMidiFiles); } },
    { .name = "CheckForUpdate",
      .id = 43811,
      .text = "Check for latest software update",
      .status = "Which version this is, and where to find a newer one",
      .run = [] { ShowHtmlPage(BuiltInPage::CheckForUpdate); } },
    { .name = "ProgramError",
      .id = 43716,
      .text = "Report a program error",
      .run = [] { ShowHtmlPage(BuiltInPage::ProgramError); } },
    { .name = "UseBuiltInBrowser",
      .id = 43854,
      .text = "Use Brevanto's built-in Internet browser...",
      .status = "Choose whether web pages open here or in your usual browser",
      .run = [] { ShowHtmlPage(BuiltInPage::WhichBrowser); },
      .checked = [] { return int(Setting::UseInternalBrowser); } },
    { .name = "TakeBuiltInBrowser", .run = [] { TakeBrowser(true); } },
    { .name = "TakeSystemBrowser", .id = 43873, .run = [] { TakeBrowser(false); } },
    { .name = "WebAddresses",
      .text = "&Web addresses...",
      .status = "The pages that links of this program lead to",
      .run = AskForAddresses },

    { .name = "VisitWebSite",
      .id = 33867,
      .text = "&Visit our web site",
      .status = "Open the program's web site",
      .run = [] { BrowseUrl(Setting::HomePage); } },
    { .name = "Survey",
      .id = 33901,
      .text = "&Survey",
      .status = "Say what you think of the program",
      .run = [] { BrowseUrl(Setting::SurveyPage); } },
    { .name = "UserForum",
      .id = 43702,
      .text = "User forum",
      .run = [] { BrowseUrl(Setting::UserForum); } },
    { .name = "KnowledgeBase", .id = 43703, .run = [] { BrowseUrl(Setting::KnowledgeBase); } },
    { .name = "SupportViaEmail", .id = 35026, .run = [] { BrowseUrl(Setting::SupportPage); } },
    { .name = "MidiFilesPage", .id = 35037, .run = [] { BrowseUrl(Setting::MidiFilesURL); } },
    { .name = "UpdatePage", .run = [] { BrowseUrl(Setting::UpdatePage); } },
};

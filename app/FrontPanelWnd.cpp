#include "app/FrontPanelWnd.h"

#include "app/BVApp.h"
#include "app/BackgroundMusic.h"
#include "app/FileKind.h"
#include "app/MainFrame.h"
#include "app/PictureLabel.h"
#include "platform/ui/Command.h"
#include "settings/Style.h"

#include <QDir>
#include <QFileInfo>
#include <QGridLayout>
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QScrollBar>
#include <QStyleOption>
#include <QStylePainter>
#include <QVBoxLayout>

static constexpr int PageWidth = 720;
static constexpr int LongestList = 5;
static constexpr int MusicHeight = 190;
static constexpr QColor LightYellow(255, 255, 224);

// -- Links ------------------------------------------------------------------------------------

struct CFrontPanelLink
{
    const char* group;
    const char* text;
    const char* picture;
    const char* command;
};

// Those whose command exists are shown.
static const CFrontPanelLink FrontPanelLinks[] = {
    { "Find music", "Search for MIDI files", "@search", "BrowseForMidiFiles" },
    { "Find music", "Choose Internet browser", "@settings-configure", "UseBuiltInBrowser" },
    { "Learn more", "First steps", "@help-hint", "QuickStartTutorial" },
    { "Learn more", "Help", "@help-contents", "UsersGuide" },
    { "Learn more", "User forum", "@dialog-messages", "UserForum" },
    { "Learn more", "Web site", "@globe", "VisitWebSite" },
};

static void Run(CCommandId command) { GetApp()->GetMainFrame()->PostCommand(command); }

static QLabel* Heading(const char* text)
{
    auto* label = new QLabel(text);
    QFont font = label->font();
    font.setBold(true);
    label->setFont(font);
    label->setContentsMargins(0, 18, 0, 4);
    return label;
}

namespace {

// Many styles don't show that the keyboard is at a flat button.
class CFlatButton : public QPushButton
{
protected:
    void paintEvent(QPaintEvent* event) override
    {
        QPushButton::paintEvent(event);
        if (!hasFocus())
            return;
        QStyleOptionFocusRect frame;
        frame.initFrom(this);
        QStylePainter(this).drawPrimitive(QStyle::PE_FrameFocusRect, frame);
    }
};

}

// All of it can be clicked: a picture, a text, and a quiet word at the right.
static QPushButton* Row(const std::string& picture, const QString& text, const QString& quiet,
                        CCommandId command)
{
    auto* row = new CFlatButton;
    row->setFlat(true);
    row->setAutoDefault(true); // Enter presses it, too
    row->setMinimumHeight(34);
    row->setAccessibleName(text);
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(8, 0, 8, 0);
    auto* words = new QLabel(text);
    words->setTextFormat(Qt::PlainText);
    layout->addWidget(new CPictureLabel({ 24, 20 }, picture));
    layout->addWidget(words);
    layout->addStretch();
    if (!quiet.isEmpty()) {
        auto* place = new QLabel(quiet);
        place->setTextFormat(Qt::PlainText);
        place->setForegroundRole(QPalette::PlaceholderText);
        layout->addWidget(place);
    }
    for (QLabel* label : row->findChildren<QLabel*>())
        label->setAttribute(Qt::WA_TransparentForMouseEvents);
    row->setMinimumWidth(layout->sizeHint().width());
    // The page may be built anew meanwhile.
    QObject::connect(
        row, &QPushButton::clicked, GetApp()->GetMainFrame(),
        [command] { GetApp()->GetMainFrame()->RunFromStartPage(command); }, Qt::QueuedConnection);
    return row;
}

// "Music/Piano" for a folder in the user's home. A song often lies beside the MIDI file that it was made
// from, under the same name.
static QString PlaceOf(const QFileInfo& file)
{
    const QString folder = file.path(), home = QDir::homePath() + "/";
    const QString shown = folder.startsWith(home) ? folder.mid(home.size()) : folder;
    return IsMidiFileName(file.fileName().toStdString()) ? "MIDI file, " + shown : shown;
}

// -- The page ---------------------------------------------------------------------------------

CFrontPanelWnd::CFrontPanelWnd(QWidget* parent) : QScrollArea(parent)
{
    setFrameShape(NoFrame);
    setWidgetResizable(true);
    viewport()->setBackgroundRole(QPalette::Base);
    auto* content = new QWidget;
    m_layout = new QGridLayout(content);
    setWidget(content);
    content->setAutoFillBackground(false); // the music shows through
    m_layout->setRowStretch(2, 1);
    m_layout->setColumnStretch(0, 1);
    m_layout->setColumnStretch(2, 1);
}

void CFrontPanelWnd::LoadPage()
{
    delete m_page;
    m_page = new QWidget;
    m_layout->addWidget(m_page, 1, 1);
    auto* columns = new QGridLayout(m_page);
    columns->setColumnStretch(0, 1);

    auto* title = new QLabel("Brevanto Solvio");
    QFont large = title->font();
    large.setPointSize(22);
    large.setBold(true);
    title->setFont(large);
    title->setContentsMargins(0, 0, 0, 14);
    columns->addWidget(title, 0, 0, 1, 2);

    auto* songs = new QVBoxLayout;
    columns->addLayout(songs, 1, 0);
    auto* open = new QPushButton("  Open a song or a MIDI file...");
    open->setIcon(MakeCommandPicture("@document-open"));
    open->setIconSize(QSize(22, 22));
    open->setMinimumSize(open->sizeHint().expandedTo({ 250, 40 }));
    open->setDefault(true);
    connect(open, &QPushButton::clicked, open, [] { Run("Open"); });
    auto* first = new QHBoxLayout;
    first->addWidget(open);
    first->addSpacing(6);
    auto* drop = new QLabel("or drop one here");
    drop->setForegroundRole(QPalette::PlaceholderText);
    first->addWidget(drop);
    first->addStretch();
    songs->addLayout(first);

    const auto& files = GetApp()->GetRecentFiles();
    const std::size_t shown = std::min<std::size_t>(files.size(), LongestList);
    if (shown) {
        auto* otherwise = new QLabel("-- OR --");
        otherwise->setContentsMargins(0, 18, 0, 0);
        songs->addWidget(otherwise);
        songs->addWidget(Heading("Select one of the following recently opened files:"));
    }
    for (std::size_t i = 0; i < shown; ++i) {
        const QFileInfo file(QString::fromStdString(files[i]));
        const std::string name = WithoutKnownExtension(file.fileName().toStdString());
        songs->addWidget(Row("#215", QString::fromStdString(name), PlaceOf(file),
                             CCommandId("RecentFile") + unsigned(i)));
    }
    songs->addStretch();

    auto* links = new QVBoxLayout;
    columns->addLayout(links, 1, 1);
    std::string group;
    for (const CFrontPanelLink& link : FrontPanelLinks) {
        if (!FindCommand(std::string(link.command)))
            continue;
        if (group != link.group)
            links->addWidget(Heading(link.group));
        group = link.group;
        links->addWidget(Row(link.picture, link.text, {}, link.command));
    }
    links->addStretch();
    FitPage();
    open->setFocus();
}

// A small window is for the page alone, without the music.
void CFrontPanelWnd::FitPage()
{
    constexpr int Margin = 12;
    if (!m_page)
        return;
    const int room = width() - 2 * Margin - verticalScrollBar()->sizeHint().width();
    static_cast<QGridLayout*>(m_page->layout())->setHorizontalSpacing(room < PageWidth ? 16 : 44);
    m_page->setFixedWidth(
        std::max(std::min(room, PageWidth), m_page->layout()->minimumSize().width()));
    const int left = height() - m_page->sizeHint().height() - 2 * Margin;
    m_layout->setRowMinimumHeight(0, left < MusicHeight ? Margin : MusicHeight);
}

void CFrontPanelWnd::resizeEvent(QResizeEvent* event)
{
    FitPage();
    QScrollArea::resizeEvent(event);
}

void CFrontPanelWnd::paintEvent(QPaintEvent*)
{
    QPainter painter(viewport());
    if (!IsDark(palette())) // the texts and pictures of a dark desktop are light
        painter.fillRect(viewport()->rect(), LightYellow);
    if (m_layout->rowMinimumHeight(0) == MusicHeight && !verticalScrollBar()->value())
        DrawBackgroundMusic(painter, palette(), { 40, 70 }, 13, width());
}

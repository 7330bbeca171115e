#include "app/FrontPanelWnd.h"

#include "app/BVApp.h"
#include "app/FileKind.h"
#include "app/MainFrame.h"
#include "platform/ui/Command.h"
#include "res/font/Tessivo.h"
#include "tools/CommandPicture.h"

#include <QDir>
#include <QFileInfo>
#include <QGridLayout>
#include <QLabel>
#include <QPainter>
#include <QPainterPath>
#include <QPushButton>
#include <QVBoxLayout>

#include <cstring>

static constexpr int PageWidth = 720;
static constexpr int LongestList = 5;
static constexpr int MusicHeight = 190;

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
    { "Learn more", "Web site", "@go-home", "VisitWebSite" },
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

// All of it can be clicked: a picture, a text, and a quiet word at the right.
static QPushButton* Row(const std::string& picture, const QString& text, const QString& quiet,
                        CCommandId command)
{
    auto* row = new QPushButton;
    row->setFlat(true);
    row->setMinimumHeight(34);
    row->setAccessibleName(text);
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(8, 0, 8, 0);
    auto* icon = new QLabel;
    icon->setPixmap(MakeCommandPicture(picture).pixmap(QSize(24, 20), row->devicePixelRatioF()));
    icon->setFixedWidth(24);
    auto* words = new QLabel(text);
    words->setTextFormat(Qt::PlainText);
    layout->addWidget(icon);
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
    QObject::connect(row, &QPushButton::clicked, row, [command] { Run(command); });
    return row;
}

// "Music/Piano" for a folder in the user's home.
static QString FolderOf(const QFileInfo& file)
{
    const QString folder = file.path(), home = QDir::homePath() + "/";
    return folder.startsWith(home) ? folder.mid(home.size()) : folder;
}

// -- The page ---------------------------------------------------------------------------------

CFrontPanelWnd::CFrontPanelWnd(QWidget* parent) : QWidget(parent), m_layout(new QGridLayout(this))
{
    setAutoFillBackground(true);
    setBackgroundRole(QPalette::Base);
    m_layout->setRowMinimumHeight(0, MusicHeight);
    m_layout->setRowStretch(2, 1);
    m_layout->setColumnStretch(0, 1);
    m_layout->setColumnStretch(2, 1);
}

void CFrontPanelWnd::LoadPage()
{
    delete m_page;
    m_page = new QWidget;
    m_page->setFixedWidth(PageWidth);
    m_layout->addWidget(m_page, 1, 1);
    auto* columns = new QGridLayout(m_page);
    columns->setHorizontalSpacing(44);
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
    open->setMinimumSize(250, 40);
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
    if (shown)
        songs->addWidget(Heading("Recent songs"));
    for (std::size_t i = 0; i < shown; ++i) {
        const QFileInfo file(QString::fromStdString(files[i]));
        const std::string name = WithoutKnownExtension(file.fileName().toStdString());
        songs->addWidget(Row("#215", QString::fromStdString(name), FolderOf(file),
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
    open->setFocus();
}

// -- The music above it -----------------------------------------------------------------------

namespace {

// The beginning of a bagatelle that everybody knows. Steps are half staff spaces below the top line.
struct CBackgroundNote
{
    int step;
    char accidental = 0; // '#', '='
};

struct CBackgroundGroup
{
    std::vector<CBackgroundNote> notes; // joined by two beams; one alone is an eighth note
    bool isUp, restFollows;
};

const std::vector<CBackgroundGroup> upbeat = { { { { 1 }, { 2, '#' } }, false, false } };
const std::vector<CBackgroundGroup> music = {
    { { { 1 }, { 2, '#' }, { 1 }, { 4 }, { 2, '=' }, { 3 } }, false, false },
    { { { 5 } }, true, true },
    { { { 10 }, { 8 }, { 5 } }, true, false },
    { { { 4 } }, false, true },
    { { { 8 }, { 6, '#' }, { 4 } }, true, false },
    { { { 3 } }, false, true },
    { { { 8 }, { 1 }, { 2, '#' } }, false, false },
};

class CBackgroundMusic
{
public:
    CBackgroundMusic(QPainter& painter, double space, QPointF origin)
        : m_painter(painter), m_space(space), m_origin(origin)
    {
    }

    void Draw(double width)
    {
        for (int line = 0; line < 5; ++line)
            Fill(-m_origin.x(), line - Line / 2, width, Line);
        Sign("treble clef", 1, 6);
        Sign("3", 4.2, 2);
        Sign("8", 4.2, 6);
        m_x = 8;
        for (const CBackgroundGroup& group : upbeat)
            Draw(group);
        while (m_x * m_space + m_origin.x() < width) {
            Barline();
            for (std::size_t i = 0; i < music.size(); ++i) {
                if (i == 1 || i == 3 || i == 5)
                    Barline();
                Draw(music[i]);
            }
        }
    }

private:
    static constexpr double Line = 0.1, Stem = 0.12, Beam = 0.5, HeadWidth = 1.2, NoteWidth = 2.7;

    void Fill(double x, double y, double width, double height)
    {
        m_painter.fillRect(
            QRectF(m_origin + QPointF(x, y) * m_space, QSizeF(width, height) * m_space),
            m_painter.brush());
    }
    void Barline()
    {
        Fill(m_x - 0.6, 0, Line * 1.4, 4);
        m_x += 1;
    }
    void Sign(const char* name, double x, int step)
    {
        for (int code = 0; code < 256; ++code) {
            if (tessivoGlyphs[code].name && !std::strcmp(tessivoGlyphs[code].name, name)) {
                const QTransform place(m_space, 0, 0, m_space, m_origin.x() + x * m_space,
                                       m_origin.y() + step * m_space / 2);
                m_painter.fillPath(place.map(MusicSign(code)), m_painter.brush());
                return;
            }
        }
    }
    void Draw(const CBackgroundGroup& group)
    {
        std::vector<QPointF> heads;
        for (const CBackgroundNote& note : group.notes) {
            if (note.accidental) {
                Sign(note.accidental == '#' ? "sharp" : "natural", m_x - 0.1, note.step + 1);
                m_x += 1.2;
            }
            Sign("quarter", m_x, note.step + 1);
            for (int step = 10; step <= note.step; step += 2)
                Fill(m_x - 0.5, step / 2.0 - Line / 2, HeadWidth + 1, Line);
            heads.emplace_back(m_x, note.step / 2.0);
            m_x += NoteWidth;
        }
        const double up = group.isUp ? -1 : 1;
        const double stemX = group.isUp ? HeadWidth - Stem : 0;
        if (heads.size() == 1) {
            const double end = heads[0].y() + up * 3.5;
            Fill(heads[0].x() + stemX, std::min(end, heads[0].y()), Stem, 3.5);
            Sign(group.isUp ? "flag up" : "flag down", heads[0].x() + stemX,
                 int(std::lround(end * 2)));
        } else
            DrawBeams(heads, up, stemX);
        if (group.restFollows) {
            Sign("16th rest", m_x, 4);
            m_x += NoteWidth;
        }
    }
    // Slanted half as much as the outer notes, and far enough away from all.
    void DrawBeams(const std::vector<QPointF>& heads, double up, double stemX)
    {
        const double width = heads.back().x() - heads[0].x();
        const double slope = std::clamp((heads.back().y() - heads[0].y()) / 4, -0.7, 0.7) / width;
        double start = up * -100;
        for (const QPointF& head : heads) {
            const double needed = head.y() + up * 3 - slope * (head.x() - heads[0].x());
            start = up < 0 ? std::min(start, needed) : std::max(start, needed);
        }
        for (const QPointF& head : heads) {
            const double end = start + slope * (head.x() - heads[0].x());
            Fill(head.x() + stemX, std::min(end, head.y()), Stem, std::abs(end - head.y()));
        }
        for (int beam = 0; beam < 2; ++beam) {
            const double y = start - up * 0.75 * beam - (up > 0 ? Beam : 0);
            const double left = heads[0].x() + stemX, right = heads.back().x() + stemX + Stem;
            QPolygonF shape({ { left, y },
                              { right, y + slope * width },
                              { right, y + slope * width + Beam },
                              { left, y + Beam } });
            m_painter.drawPolygon(
                QTransform(m_space, 0, 0, m_space, m_origin.x(), m_origin.y()).map(shape));
        }
    }

    QPainter& m_painter;
    const double m_space;
    const QPointF m_origin;
    double m_x = 0;
};

}

void CFrontPanelWnd::paintEvent(QPaintEvent*)
{
    // One colour on an opaque ground, so that signs may overlap.
    const QColor ink = palette().color(QPalette::Text), paper = palette().color(QPalette::Base);
    constexpr double Strength = 0.1;
    const auto mix = [&](int a, int b) { return int(a * Strength + b * (1 - Strength)); };
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(mix(ink.red(), paper.red()), mix(ink.green(), paper.green()),
                            mix(ink.blue(), paper.blue())));
    CBackgroundMusic(painter, 13, { 40, 70 }).Draw(width());
}

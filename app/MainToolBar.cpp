#include "app/MainToolBar.h"

#include "app/BVApp.h"
#include "app/MainFrame.h"
#include "app/PictureLabel.h"
#include "platform/ui/Command.h"
#include "settings/Settings.h"
#include "settings/Style.h"
#include "view/BVView.h"
#include "view/player/Player.h"

#include <QLabel>
#include <QLayout>
#include <QPainter>
#include <QSlider>
#include <QSpinBox>
#include <QToolButton>

#include <algorithm>
#include <string>

static constexpr int GroupGap = 12;

static const std::string Tempo = "(tempo)", Volume = "(volume)"; // fields between the buttons

struct CToolBarGroup
{
    std::vector<std::string> commands;
    int givesWay = 0;
    bool withWords = false;
    bool endsWithGap = true;
    const CBoolSetting* isWanted = nullptr; // null: always
};

static const CToolBarGroup Listening[] = {
    { .commands = { "Rewind", "StartOrEndPlayback" }, .endsWithGap = false },
    { .commands = { "StopPlayback" }, .givesWay = 4, .endsWithGap = false },
    { { "FastForward" } },
    { { "HearMetronome", Tempo } },
    { { Volume }, 5 },
    { { "ZoomOut", "ZoomIn" }, 3 },
    { .commands = { "ShowPianoRoll", "ShowLoudness", "ShowGraph" },
      .givesWay = 2,
      .isWanted = &Setting::ShowMidiDisplayButtons },
    { { "BrowseForMidiFiles" }, 1 },
};

static const CToolBarGroup Editing[] = {
    { .commands = { "SelectMode", "AddMode" }, .withWords = true },
    { .commands = { "ShowPalette" } },
};

// Orange is what sounds.
static void MakePlayButton(QToolButton& button)
{
    button.setMinimumWidth(44);
    QPalette colours = QApplication::palette();
    colours.setColor(QPalette::Highlight, IsDark(colours) ? 0xFF8F5A : 0xC2410C);
    button.setPalette(colours);
    const QPixmap plain =
        MakeCommandPicture(FindCommand(std::string("StartOrEndPlayback"))->picture)
            .pixmap(QSize(22, 22), button.devicePixelRatioF());
    QPixmap lit = plain;
    QPainter painter(&lit);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(lit.rect(), colours.color(QPalette::Highlight));
    painter.end();
    QIcon icon(plain);
    icon.addPixmap(lit, QIcon::Normal, QIcon::On);
    icon.addPixmap(lit, QIcon::Active, QIcon::On);
    button.defaultAction()->setIcon(icon);
}

// -- Tempo and volume -------------------------------------------------------------------------

static void GiveKeysBack()
{
    if (CBVView* view = GetApp()->GetActiveScoreView())
        view->setFocus();
}

QList<QWidget*> CMainToolBar::MakeTempo()
{
    m_beatPicture = new CPictureLabel({ 22, 22 });
    m_beats = new QLabel;
    m_beats->setToolTip("Beats Per Minute");
    m_beats->setMinimumWidth(fontMetrics().horizontalAdvance("= 000 "));
    m_percent = new QSpinBox;
    m_percent->setRange(CPlayer::SlowestPercent, CPlayer::FastestPercent);
    m_percent->setValue(100);
    m_percent->setSuffix(" %");
    m_percent->setFocusPolicy(Qt::ClickFocus);
    m_percent->setKeyboardTracking(false);
    m_percent->setAccessibleName("Tempo");
    m_percent->setToolTip("Temporary tempo adjustment (t + Up/Down Arrow, or t + Enter to reset)");
    connect(m_percent, &QSpinBox::valueChanged, this,
            [](int percent) { GetApp()->GetPlayer().SetTempoPercent(percent); });
    connect(m_percent, &QSpinBox::editingFinished, this, GiveKeysBack);
    return { m_beatPicture, m_beats, m_percent };
}

QList<QWidget*> CMainToolBar::MakeVolume()
{
    constexpr int Quietest = 10, Loudest = 90, Usual = 50, Width = 110;
    m_volume = new QSlider(Qt::Horizontal);
    m_volume->setRange(Quietest, Loudest);
    m_volume->setValue(Usual);
    m_volume->setFixedWidth(Width);
    m_volume->setFocusPolicy(Qt::NoFocus);
    m_volume->setAccessibleName("Volume");
    m_volume->setToolTip("Volume (v + Up/Down Arrow, or v + Enter to reset)");
    connect(m_volume, &QSlider::valueChanged, this,
            [](int volume) { GetApp()->GetPlayer().SetVolume(volume); });
    return { new CPictureLabel({ 22, 22 }, "@audio-volume-high"), m_volume };
}

void CMainToolBar::ShowPlayback()
{
    CBVView* view = GetApp()->GetActiveScoreView();
    if (!view || !view->GetScore())
        return;
    CPlayer& player = GetApp()->GetPlayer();
    const CPlayer::Beat beat = player.GetBeat(*view);
    if (std::exchange(m_beatTicks, beat.ticks) != beat.ticks) {
        const char* picture = beat.ticks >= 960   ? "#211"
                              : beat.ticks == 720 ? "#213,12,22 o22,20,1.5,2"
                              : beat.ticks == 480 ? "#213"
                              : beat.ticks == 240 ? "#215"
                                                  : "#216";
        m_beatPicture->SetPicture(picture);
    }
    m_beats->setText("= " + QString::number(beat.perMinute));
    const QSignalBlocker noTempo(m_percent), noVolume(m_volume);
    if (!m_percent->hasFocus())
        m_percent->setValue(player.GetTempoPercent());
    m_volume->setValue(player.GetVolume());
}

// ---------------------------------------------------------------------------------------------

CMainToolBar::CMainToolBar(CMainFrame& frame) : QToolBar("Main Toolbar", &frame)
{
    setObjectName("main"); // by which the window remembers its place
    setMovable(false);
    const auto addSpace = [this](QSizePolicy::Policy policy) {
        auto* space = new QWidget;
        space->setFixedHeight(1);
        space->setSizePolicy(policy, QSizePolicy::Fixed);
        if (policy == QSizePolicy::Fixed)
            space->setFixedWidth(GroupGap);
        return addWidget(space);
    };
    const auto addGroup = [&](const CToolBarGroup& group) {
        Group made{ {}, group.givesWay, group.isWanted };
        for (const std::string& name : group.commands) {
            if (name == Tempo || name == Volume) {
                for (QWidget* widget : name == Tempo ? MakeTempo() : MakeVolume())
                    made.actions.append(addWidget(widget));
                continue;
            }
            const CCommandRow* row = FindCommand(name);
            if (!row)
                continue;
            QAction* action = frame.NewAction(row->id, this);
            action->setIcon(MakeCommandPicture(row->picture));
            action->setIconText(QString::fromStdString(row->GetTitle()).section(' ', 0, 0));
            addAction(action);
            made.actions.append(action);
            auto* button = qobject_cast<QToolButton*>(widgetForAction(action));
            button->setFocusPolicy(Qt::NoFocus); // the keys are the score's
            button->setMinimumSize(32, 32);
            button->setToolButtonStyle(group.withWords ? Qt::ToolButtonTextBesideIcon
                                                       : Qt::ToolButtonIconOnly);
            if (name == "StartOrEndPlayback") {
                m_playButton = button;
                MakePlayButton(*button);
            }
            if (name == "HearMetronome") {
                button->setContextMenuPolicy(Qt::CustomContextMenu);
                connect(button, &QWidget::customContextMenuRequested, &frame,
                        [&frame] { frame.SendCommand("MetronomeSetup"); });
            }
        }
        if (made.actions.isEmpty())
            return;
        if (group.endsWithGap)
            made.actions.append(addSpace(QSizePolicy::Fixed));
        m_groups.push_back(made);
    };
    for (const CToolBarGroup& group : Listening)
        addGroup(group);
    addSpace(QSizePolicy::Expanding);
    for (const CToolBarGroup& group : Editing)
        addGroup(group);
}

void CMainToolBar::changeEvent(QEvent* event)
{
    QToolBar::changeEvent(event);
    if (event->type() == QEvent::PaletteChange && m_playButton) // once all follows the new colours
        QMetaObject::invokeMethod(
            this, [this] { MakePlayButton(*m_playButton); }, Qt::QueuedConnection);
}

void CMainToolBar::resizeEvent(QResizeEvent* event)
{
    QToolBar::resizeEvent(event);
    ShowWhatFits();
}

int CMainToolBar::WidthOf(const Group& group) const
{
    int width = 0;
    for (QAction* action : group.actions) {
        const QWidget& item = *widgetForAction(action);
        width += std::clamp(item.sizeHint().width(), item.minimumWidth(), item.maximumWidth()) +
                 layout()->spacing();
    }
    return width;
}

void CMainToolBar::ShowWhatFits()
{
    const QMargins edges = layout()->contentsMargins();
    int needed = edges.left() + edges.right() + layout()->spacing(); // of the space in the middle
    std::vector<Group*> givingWay;
    for (Group& group : m_groups) {
        if (group.isWanted && !*group.isWanted) {
            for (QAction* action : group.actions)
                action->setVisible(false);
            continue;
        }
        needed += WidthOf(group);
        if (group.givesWay)
            givingWay.push_back(&group);
    }
    std::sort(givingWay.begin(), givingWay.end(),
              [](const Group* a, const Group* b) { return a->givesWay < b->givesWay; });
    for (Group* group : givingWay) {
        const bool fits = needed <= width();
        for (QAction* action : group->actions)
            action->setVisible(fits);
        if (!fits)
            needed -= WidthOf(*group);
    }
}

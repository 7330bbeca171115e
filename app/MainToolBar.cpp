#include "app/MainToolBar.h"

#include "app/MainFrame.h"
#include "platform/ui/Command.h"
#include "tools/CommandPicture.h"

#include <QToolButton>

#include <algorithm>
#include <string>

static constexpr int GroupGap = 12;

struct CToolBarGroup
{
    std::vector<const char*> commands;
    int givesWay = 0;
    bool withWords = false;
};

static const CToolBarGroup Listening[] = {
    { { "Rewind", "StartOrEndPlayback", "FastForward" } },
    { { "StopPlayback" }, 4 },
    { { "HearMetronome" } },
    { { "ZoomOut", "ZoomIn" }, 3 },
    { { "ShowPianoRoll", "ShowLoudness", "ShowGraph" }, 2 },
    { { "BrowseForMidiFiles" }, 1 },
};

static const CToolBarGroup Editing[] = {
    { .commands = { "SelectMode", "AddMode" }, .withWords = true },
    { .commands = { "ShowPalette" } },
};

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
        Group made{ {}, group.givesWay };
        for (const std::string name : group.commands) {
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
            made.width += button->sizeHint().width() + 2;
        }
        if (made.actions.isEmpty())
            return;
        made.actions.append(addSpace(QSizePolicy::Fixed));
        made.width += GroupGap + 2;
        m_groups.push_back(made);
    };
    for (const CToolBarGroup& group : Listening)
        addGroup(group);
    addSpace(QSizePolicy::Expanding);
    for (const CToolBarGroup& group : Editing)
        addGroup(group);
}

void CMainToolBar::resizeEvent(QResizeEvent* event)
{
    QToolBar::resizeEvent(event);
    int needed = 0;
    std::vector<Group*> givingWay;
    for (Group& group : m_groups) {
        needed += group.width;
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
            needed -= group->width;
    }
}

#include "tools/frame/MouseModeMgr.h"

#include "platform/ui/Command.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/ToolMgr.h"
#include "view/Program.h"

#include <QPainter>
#include <QPixmap>

#include <utility>

using Mode = CMouseModeMgr;

template <Mode::Mode NewMode>
static void Start(CMouseModeMgr& manager)
{
    if (!GetProgram()->RequireOpenSong())
        manager.SetMode(NewMode);
}

template <Mode::Mode OfMode>
static bool IsOn(CMouseModeMgr& manager)
{
    return manager.GetMode() == OfMode;
}

static const CCommands commands = {
    { .name = "SelectMode",
      .text = "&Select mode",
      .gesture = "Enter, Esc, or Right Click",
      .picture = "@edit-select",
      .status = "Select mode (Enter, Esc or Right-Click)",
      .tip = "Start select mode, then click on object to select it",
      .run = Start<Mode::Select>,
      .checked = IsOn<Mode::Select> },
    { .name = "AddMode",
      .text = "&Add mode",
      .gesture = "Enter, Esc, or Right Click",
      .picture = "@list-add",
      .status = "Add mode (Enter, Esc or Right-Click)",
      .tip = "Start add mode, and the click mouse where you want to add object",
      .run = Start<Mode::Add>,
      .checked = IsOn<Mode::Add> },
    { .name = "AddNotesMode",
      .text = "Add mode with note values",
      .keys = "Ctrl+Enter",
      .run = Start<Mode::AddNotes>,
      .checked = IsOn<Mode::AddNotes> },
    { .name = "AddNotesMode", .keys = "r+Enter" },
    { .name = "AddNotesMode", .keys = "F3+Enter" },
    { .name = "ToggleAddSelectMode",
      .text = "&Toggle Add/Select Mode",
      .gesture = "Enter, Esc, or Right-Click",
      .status = "Change between selecting and adding with the mouse",
      .run = &CMouseModeMgr::ToggleMode,
      .enabled = [] { return GetProgram()->GetActiveScoreView() != nullptr; } },
};

void CMouseModeMgr::SetMode(Mode mode)
{
    if (mode == AddNotes && !m_frame.GetPaletteMgr().SwitchToPalette(Palette::NoteValues))
        return;
    if (std::exchange(m_mode, mode) != mode)
        RestoreStatusPrompt(); // clicks mean something else now
    m_frame.RefreshToolForSelection();
    UpdateCursor();
    if (CBVView* view = GetProgram()->GetActiveScoreView())
        view->setFocus();
}

void CMouseModeMgr::BringBackSelectMode()
{
    m_mode = Select;
    UpdateCursor();
}

void CMouseModeMgr::UpdateCursor() const
{
    if (CBVView* view = GetProgram()->GetActiveScoreView())
        view->viewport()->setCursor(GetCursor());
}

// The arrow, with a plus while a click adds.
QCursor CMouseModeMgr::GetCursor() const
{
    if (!IsAddMode())
        return Qt::ArrowCursor;
    constexpr int Size = 24;
    static const QPointF Arrow[] = { { 1, 1 },  { 1, 15 }, { 4.5, 12 }, { 7, 17 },
                                     { 9, 16 }, { 7, 11 }, { 11.5, 11 } };
    QPixmap picture(Size, Size);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Qt::white, 1));
    painter.setBrush(Qt::black);
    painter.drawPolygon(Arrow, std::size(Arrow));
    for (const QPen& pen : { QPen(Qt::white, 4), QPen(Qt::black, 2) }) {
        painter.setPen(pen);
        painter.drawLine(14, 18, 22, 18);
        painter.drawLine(18, 14, 18, 22);
    }
    painter.end();
    return QCursor(picture, 1, 1);
}

// The small buttons at the left of each staff, beside the first system of a page in window view.
#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Conductor.h"
#include "engine/model/StaffArrangement.h"
#include "engine/model/StaffDescription.h"
#include "platform/ui/Command.h"
#include "settings/Settings.h"
#include "settings/Style.h"
#include "tools/CommandPicture.h"
#include "view/BVView.h"
#include "view/Player.h"
#include "view/Program.h"
#include "view/SongDocument.h"

#include <QHelpEvent>
#include <QPainter>
#include <QToolTip>

static constexpr int Size = 20, Gap = 3, Left = 8; // of the desktop's units

enum ButtonKind { PlayButton, SoloButton, SelectButton, ButtonKinds };

struct CBVView::StaffButton
{
    ButtonKind kind;
    NE::CStaffDescription* staff;
    QRect rect; // in the window
};

static bool FitTwoRows(NE::CNotateDC& dc, double scale)
{
    constexpr int StaffWithRoom = 7 * 64;
    return dc.ToPixelsY(StaffWithRoom) >= (2 * Size + Gap) * scale;
}

static int CountColumns(bool twoRows) { return twoRows ? 2 : ButtonKinds; }

void CBVView::LeaveRoomForStaffButtons(NE::CLayoutRequest& request) const
{
    if (!Setting::TrackControls)
        return;
    const auto dc = CreateNotateDC(nullptr);
    const double scale = devicePixelRatioF();
    const bool twoRows = FitTwoRows(*dc, scale);
    request.pageIndent = dc->ToLogicalX(qRound(CountColumns(twoRows) * (Size + Gap) * scale));
    request.staffDistance = dc->ToLogicalY(qRound((twoRows ? 2 * Size + Gap : Size) * scale));
}

std::vector<CBVView::StaffButton> CBVView::GetStaffButtons() const
{
    std::vector<StaffButton> buttons;
    const NE::CPage* page = GetCurrentPage();
    const NE::CSystem* system = page ? page->GetFirstSystem() : nullptr;
    if (m_pageView || !Setting::TrackControls || !system)
        return buttons;
    const auto dc = CreateNotateDC(nullptr);
    const double scale = devicePixelRatioF();
    const int columns = CountColumns(FitTwoRows(*dc, scale));
    for (NE::CStaffDescription* staff : GetStaffArrangement()->GetStaves()) {
        const NE::CStaff* shown =
            staff->GetTrack()->IsConductor() ? nullptr : system->FindStaff(staff->GetTrack());
        if (!shown || shown->IsHidden())
            continue;
        const QPoint corner =
            GetPageOrigin() + QPoint(0, dc->ToPixelsY(shown->GetAbsolutePosition().y));
        for (int kind = 0; kind < ButtonKinds; ++kind) {
            const QPoint cell(kind % columns, kind / columns);
            buttons.push_back(
                { ButtonKind(kind), staff,
                  QRect((QPointF(corner) / scale).toPoint() + QPoint(Left, 0) + cell * (Size + Gap),
                        QSize(Size, Size)) });
        }
    }
    return buttons;
}

static bool IsSelected(const CRangeSelection::Region& region, const CRangeSelection& selection,
                       const NE::CStaffDescription& staff, const NE::CConductor& conductor)
{
    return region && selection.ContainsStaff(*staff.GetTrack()) && region.from == NE::CLocation() &&
           region.to >= conductor.GetEndLocation();
}

void CBVView::PaintStaffButtons(QPainter& painter) const
{
    const QColor sounds(0xC2, 0x41, 0x0C), chosen = palette().color(QPalette::Highlight);
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    for (const auto& [kind, staff, rect] : GetStaffButtons()) {
        const bool on = kind == PlayButton   ? !staff->Plays()
                        : kind == SoloButton ? staff->IsSolo() || staff->IsPlayAlong()
                                             : IsSelected(m_region.Get(), m_region, *staff,
                                                          *GetSong()->GetConductor());
        const QColor colour = kind == SelectButton ? chosen : sounds;
        const bool filled = kind == SoloButton && on;
        painter.setPen(on ? colour : QColor(205, 205, 205));
        painter.setBrush(filled ? colour : QColor(246, 246, 246));
        painter.drawRoundedRect(QRectF(rect).adjusted(0.5, 0.5, -0.5, -0.5), 4, 4);
        painter.setPen(QPen(filled ? QColor(Qt::white) : on ? colour : QColor(90, 90, 90), 1.4));
        const QRect inside = rect.adjusted(4, 4, -4, -4);
        if (kind == SoloButton) {
            QFont font = painter.font();
            font.setPixelSize(12);
            font.setBold(true);
            painter.setFont(font);
            painter.drawText(rect, Qt::AlignCenter, staff->IsPlayAlong() ? "P" : "S");
        } else if (kind == PlayButton) {
            painter.setBrush(on ? colour : QColor(90, 90, 90));
            const QPointF corner = inside.topLeft();
            const QPointF speaker[] = { corner + QPointF(0, 4), corner + QPointF(3, 4),
                                        corner + QPointF(7, 0), corner + QPointF(7, 12),
                                        corner + QPointF(3, 8), corner + QPointF(0, 8) };
            painter.drawPolygon(speaker, int(std::size(speaker)));
            if (on)
                painter.drawLine(inside.topLeft(), inside.bottomRight());
            else
                painter.drawLine(corner + QPointF(10, 3), corner + QPointF(10, 9));
        } else {
            painter.setBrush(Qt::NoBrush);
            painter.setPen(QPen(painter.pen().color(), 1.2, Qt::DotLine));
            painter.drawRect(inside);
        }
    }
    painter.restore();
}

bool CBVView::ClickStaffButton(QPoint point, bool shift, bool twice)
{
    for (const auto& [kind, clicked, rect] : GetStaffButtons()) {
        if (!rect.contains(point))
            continue;
        NE::CStaffDescription* staff = clicked;
        NE::CStaffArrangement& part = *GetStaffArrangement();
        if (kind == SelectButton) {
            m_region.SelectStaff(*staff->GetTrack(), shift);
        } else if (kind == PlayButton && shift) {
            Edit("Play All Staves", [&](CUndoManager* undo) {
                for (NE::CStaffDescription* any : part.GetStaves()) {
                    any->SetPlay(undo, true);
                    any->SetSolo(undo, false);
                    any->SetPlayAlong(undo, false);
                }
                part.ApplyPlaybackSettingsToTracks(undo);
            });
        } else if (kind == PlayButton) {
            Edit("Staff Mute or Unmute", [&](CUndoManager* undo) {
                staff->SetPlay(undo, !staff->Plays());
                part.ApplyPlaybackSettingsToTracks(undo);
            });
        } else {
            Edit("Change Staff Solo", [&](CUndoManager* undo) {
                if (twice)
                    return part.TogglePlayAlongStaff(undo, staff);
                staff->SetSolo(undo, !staff->IsSolo() && !staff->IsPlayAlong());
                staff->SetPlayAlong(undo, false);
                part.ApplyPlaybackSettingsToTracks(undo);
            });
        }
        GetProgram()->GetPlayer().UpdateTracks();
        viewport()->update();
        return true;
    }
    return false;
}

bool CBVView::viewportEvent(QEvent* event)
{
    if (event->type() != QEvent::ToolTip)
        return QAbstractScrollArea::viewportEvent(event);
    static const char* const texts[] = { "Play or mute", "Solo staff while muting others",
                                         "Select entire staff" };
    const auto& help = static_cast<const QHelpEvent&>(*event);
    for (const StaffButton& button : GetStaffButtons()) {
        if (button.rect.contains(help.pos()))
            QToolTip::showText(help.globalPos(), texts[button.kind], viewport(), button.rect);
    }
    return true;
}

static const CCommands commands = {
    { .name = "ShowStaffControls",
      .id = 32777,
      .text = "Show staff &controls",
      .letters = "qssc",
      .status = "Show or hide the buttons that mute, solo and select a staff",
      .run =
          [](CBVView& view) {
              Setting::TrackControls.Set(!Setting::TrackControls);
              view.OnUpdate(nullptr, HintLayout, nullptr);
          },
      .enabled = [](CBVView& view) { return view.GetScore() && !view.IsPageView(); },
      .checked = [] { return int(Setting::TrackControls); } },
};

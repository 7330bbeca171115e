// The graph of the tempo, over the top staff of each system.
#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/events/EventTempo.h"
#include "platform/ui/Command.h"
#include "view/BVView.h"

#include <QPainter>

static bool s_isShown = false; // until the program ends

void CBVView::PaintGraph(QPainter& painter) const
{
    if (!s_isShown || !GetCurrentPage())
        return;
    painter.save();
    painter.scale(1 / devicePixelRatioF(), 1 / devicePixelRatioF());
    for (const auto& system : GetCurrentPage()->GetSystems()) {
        if (const NE::CStaff* top = system->GetFirstVisibleStaff())
            top->DrawContinuousGraph(*CreateNotateDC(&painter), NE::CEventTempo::Class);
    }
    painter.restore();
}

static const CCommands commands = {
    { .name = "ShowGraph",
      .text = "Show &graph",
      .letters = "qsg",
      .picture = "-5,4,5,25 -5,25,30,25 -8,19,14,12 -14,12,20,16 -20,16,29,7",
      .status = "Show how the tempo changes, as a line over the music",
      .run = AlsoWhilePlaying([](CBVView& view) {
          s_isShown = !s_isShown;
          view.viewport()->update();
      }),
      .checked = [] { return int(s_isShown); } },
};

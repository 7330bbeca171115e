#include "view/TempoGraph.h"

#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/notation/VerticalMeasure.h"
#include "view/CommandPicture.h"
#include "view/ScoreEdit.h"

#include <QPainter>

#include <algorithm>
#include <cmath>

static bool s_isShown = false; // until the program ends

namespace {

struct CTempo
{
    int tick;
    double quarters; // a minute
};

std::vector<CTempo> GetTempos(const NE::CConductor& conductor)
{
    using NE::CEventTempo;
    const auto quarters = [](int microseconds) {
        return double(CEventTempo::MicrosecondsPerMinute) / microseconds;
    };
    std::vector<CTempo> tempos;
    const NE::CEventStream& stream = *conductor.GetEventStream();
    for (auto* event = stream.GetFirstOf<CEventTempo>(); event;
         event = event->GetNextOf<CEventTempo>())
        tempos.push_back({ event->GetTick(), quarters(event->GetTempo()) });
    if (tempos.empty() || tempos.front().tick > 0)
        tempos.insert(tempos.begin(), { 0, quarters(CEventTempo::DefaultTempo) });
    return tempos;
}

// A number for each system, and a line that fills its height with all tempos of the song.
class CTempoGraph
{
public:
    explicit CTempoGraph(const CBVView& view)
        : m_view(view), m_conductor(*view.GetSong()->GetConductor()),
          m_tempos(GetTempos(m_conductor))
    {
        const auto [slowest, fastest] = std::minmax_element(
            m_tempos.begin(), m_tempos.end(),
            [](const CTempo& a, const CTempo& b) { return a.quarters < b.quarters; });
        m_middle = (slowest->quarters + fastest->quarters) / 2;
        m_range = std::max(fastest->quarters - slowest->quarters, m_middle / 5); // steady is flat
    }

    void Paint(QPainter& painter, const NE::CSystem& system) const
    {
        const NE::CStaff* top = system.GetFirstVisibleStaff();
        if (!top)
            return;
        constexpr int Space = 64; // logical units
        const int staff = top->GetAbsolutePosition().y;
        const int height = std::min(4 * Space, staff - Space / 2); // a window begins right above
        const int middle = staff - std::min(4 * Space, staff / 2);
        const auto place = [&](int x, double quarters) {
            return m_view.ToWindow(
                { x, middle - int(std::lround((quarters - m_middle) / m_range * height)) });
        };
        const int first = system.GetFirstMeasureNumber(), last = system.GetLastMeasureNumber();
        const int end = m_conductor.LocationToTicks(NE::CLocation(last + 1));
        auto tempo = std::prev(std::upper_bound(
            m_tempos.begin(), m_tempos.end(), m_conductor.LocationToTicks(NE::CLocation(first)),
            [](int tick, const CTempo& each) { return tick < each.tick; }));
        QPolygonF line{ { place(Column(first).PositionToX(NE::SliceZero), tempo->quarters) } };
        PaintNumber(painter, line.front(), tempo->quarters);
        for (double before = tempo->quarters; ++tempo != m_tempos.end() && tempo->tick < end;
             before = tempo->quarters) {
            const int x =
                Column(m_conductor.TicksToLocation(tempo->tick).measure).TickToX(tempo->tick).x;
            line << place(x, before) << place(x, tempo->quarters);
        }
        line << QPointF(place(Column(last).GetRightX(), 0).x(), line.back().y());
        painter.drawPolyline(line);
    }

private:
    const NE::CVerticalMeasure& Column(int measure) const
    {
        return *m_view.GetScore()->GetVerticalMeasure(measure);
    }

    // "♩ 96", before the line.
    void PaintNumber(QPainter& painter, const QPointF& start, double quarters) const
    {
        constexpr int Quarter = 213;
        constexpr double Size = 4, BesideLine = 4;
        const QString number = QString::number(std::lround(quarters));
        const double width = painter.fontMetrics().horizontalAdvance(number) + BesideLine;
        const double ascent = painter.fontMetrics().ascent();
        const double top = m_view.ToWindow({ 0, 0 }).y();
        const QPointF foot(start.x() - width, std::max(start.y() + ascent / 2, top + ascent));
        painter.drawText(foot, number);
        painter.save();
        painter.translate(foot - QPointF(2.5 * Size, Size / 2));
        painter.scale(Size, Size);
        painter.fillPath(MusicSign(Quarter), painter.pen().color());
        painter.restore();
    }

    const CBVView& m_view;
    const NE::CConductor& m_conductor;
    const std::vector<CTempo> m_tempos;
    double m_middle, m_range;
};

}

void PaintTempoGraph(const CBVView& view, QPainter& painter)
{
    if (!s_isShown || !view.GetCurrentPage())
        return;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(QColor(0, 120, 90), 1.5));
    const CTempoGraph graph(view);
    for (const auto& system : view.GetCurrentPage()->GetSystems())
        graph.Paint(painter, *system);
    painter.restore();
}

static const CCommands commands = {
    { .name = "ShowGraph",
      .text = "Show &graph",
      .letters = "qsg",
      .picture = "-5,4,5,25 -5,25,30,25 -8,19,14,12 -14,12,20,16 -20,16,29,7",
      .status = "Show how the tempo changes, as a line over the music",
      .run =
          [](CBVView& view) {
              s_isShown = !s_isShown;
              view.viewport()->update();
          },
      .checked = [] { return int(s_isShown); } },
};

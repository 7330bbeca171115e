#include "app/BackgroundMusic.h"

#include "res/font/Tessivo.h"
#include "view/CommandPicture.h"

#include <QPainter>
#include <QPainterPath>
#include <QPalette>

#include <cmath>
#include <cstring>
#include <vector>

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

void DrawBackgroundMusic(QPainter& painter, const QPalette& colours, const QPointF& origin,
                         double staffSpace, double width)
{
    // One colour on an opaque ground, so that signs may overlap.
    constexpr double Strength = 0.1;
    const QColor ink = colours.color(QPalette::Text), paper = colours.color(QPalette::Base);
    const auto mix = [](int a, int b) { return int(a * Strength + b * (1 - Strength)); };
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(mix(ink.red(), paper.red()), mix(ink.green(), paper.green()),
                            mix(ink.blue(), paper.blue())));
    CBackgroundMusic(painter, staffSpace, origin).Draw(width);
}

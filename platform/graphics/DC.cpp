#include "platform/graphics/DC.h"

#include "platform/graphics/Canvas.h"
#include "platform/graphics/QtDC.h"
#include "platform/graphics/Typeface.h"

#include <QGlyphRun>
#include <QPainter>
#include <QPainterPath>

#include <cmath>
#include <numbers>
#include <unordered_map>
#include <utility>

namespace {

// a x b / c to the nearest whole number, halves upwards, so that steps are even across 0.
int Scaled(int a, int b, int c)
{
    const double exact = static_cast<double>(a) * b / c;
    return static_cast<int>(std::floor(exact + 0.5));
}

int Round(double x) { return static_cast<int>(std::floor(x + 0.5)); }

// The same pixels from a to b, first one included, whichever way it runs.
std::pair<int, int> Covered(int from, int to)
{
    return to >= from ? std::pair{ from, to } : std::pair{ to + 1, from + 1 };
}

// Calls draw(start, end) for every dash of a line that covers those pixels.
template <class Draw>
void ForEachDash(const CPen& pen, int dash, std::pair<int, int> covered, Draw draw)
{
    if (pen.style == PS_SOLID)
        return draw(covered.first, covered.second);
    const int ink = std::max(1, pen.style == PS_DOT ? dash / 3 : dash);
    const int gap = std::max(1, pen.style == PS_DOT ? ink : dash / 2);
    for (int at = covered.first; at < covered.second; at += ink + gap)
        draw(at, std::min(at + ink, covered.second));
}

}

CDC::CDC(std::unique_ptr<CCanvas> canvas) : m_canvas(std::move(canvas))
{
    if (m_canvas->painter)
        m_canvas->painter->setRenderHint(QPainter::Antialiasing);
}

CDC::~CDC() = default;

std::unique_ptr<CDC> CDC::Measuring(int dpi, CSize page)
{
    return std::make_unique<CDC>(std::make_unique<CCanvas>(CCanvas{ .dpi = dpi, .size = page }));
}

std::unique_ptr<CDC> CDC::VirtualPrinter(CSize paper)
{
    constexpr int dpi = 600;
    return std::make_unique<CDC>(std::make_unique<CCanvas>(
        CCanvas{ .dpi = dpi,
                 .size = { MulDiv(paper.cx, dpi, 254), MulDiv(paper.cy, dpi, 254) },
                 .printing = true }));
}

int CDC::GetDeviceCaps(DeviceCap cap) const
{
    switch (cap) {
    case HORZRES: return m_canvas->size.cx;
    case VERTRES: return m_canvas->size.cy;
    case ASPECTX:
    case ASPECTY: return 36; // all our devices have square pixels
    case LOGPIXELSX:
    case LOGPIXELSY: return m_canvas->dpi;
    }
    return 0;
}

bool CDC::IsPrinting() const { return m_canvas->printing; }
// ---- State --------------------------------------------------------------------------------------

int CDC::SaveDC()
{
    m_saved.push_back(m_state);
    return static_cast<int>(m_saved.size());
}

void CDC::RestoreDC(int level)
{
    if (level < 0)
        level = static_cast<int>(m_saved.size()) + level + 1;
    if (level < 1 || level > static_cast<int>(m_saved.size()))
        return;
    const State& saved = m_saved[level - 1];
    const bool clipsAlike = saved.clip == m_state.clip;
    m_state = saved;
    m_saved.erase(m_saved.begin() + level - 1, m_saved.end());
    if (!clipsAlike)
        ApplyClip();
}

int CDC::SetMapMode(int mode) { return std::exchange(m_state.mapMode, mode); }

CSize CDC::SetWindowExt(CSize extent)
{
    return extent.cx && extent.cy ? std::exchange(m_state.windowExt, extent) : m_state.windowExt;
}

CSize CDC::SetViewportExt(CSize extent)
{
    return extent.cx && extent.cy ? std::exchange(m_state.viewportExt, extent)
                                  : m_state.viewportExt;
}

CPoint CDC::SetViewportOrg(CPoint origin) { return std::exchange(m_state.viewportOrg, origin); }

CPen CDC::SelectObject(const CPen& pen) { return std::exchange(m_state.pen, pen); }
CBrush CDC::SelectObject(const CBrush& brush) { return std::exchange(m_state.brush, brush); }
CFont CDC::SelectObject(const CFont& font) { return std::exchange(m_state.font, font); }
COLORREF CDC::SetTextColor(COLORREF color) { return std::exchange(m_state.textColor, color); }
int CDC::SetBkMode(int mode) { return std::exchange(m_state.bkMode, mode); }
int CDC::SetTextAlign(int align) { return std::exchange(m_state.textAlign, align); }

// ---- Mapping ------------------------------------------------------------------------------------

CPoint CDC::LPtoDP(CPoint p) const
{
    p -= m_state.windowOrg;
    if (m_state.mapMode == MM_ANISOTROPIC)
        p = { Scaled(p.x, m_state.viewportExt.cx, m_state.windowExt.cx),
              Scaled(p.y, m_state.viewportExt.cy, m_state.windowExt.cy) };
    return p + m_state.viewportOrg;
}

CRect CDC::LPtoDP(const CRect& r) const
{
    CPoint from = LPtoDP(r.TopLeft()), to = LPtoDP(CPoint{ r.right, r.bottom });
    return { from.x, from.y, to.x, to.y };
}

double CDC::ScaleX() const
{
    return m_state.mapMode == MM_ANISOTROPIC
               ? static_cast<double>(m_state.viewportExt.cx) / m_state.windowExt.cx
               : 1;
}

double CDC::ScaleY() const
{
    return m_state.mapMode == MM_ANISOTROPIC
               ? static_cast<double>(m_state.viewportExt.cy) / m_state.windowExt.cy
               : 1;
}

// ---- Clip ---------------------------------------------------------------------------------------

void CDC::SetClipRect(const CRect& device)
{
    m_state.clip = device;
    ApplyClip();
}

void CDC::ApplyClip()
{
    QPainter* painter = m_canvas->painter;
    if (!painter)
        return;
    const std::optional<QRegion>& outer = m_canvas->clip;
    if (m_state.clip && outer)
        painter->setClipRegion(*outer & ToQt(*m_state.clip));
    else if (m_state.clip)
        painter->setClipRect(ToQt(*m_state.clip));
    else if (outer)
        painter->setClipRegion(*outer);
    else
        painter->setClipping(false);
}

// ---- Lines and areas ----------------------------------------------------------------------------

// A level or upright area is one piece. What is slanted is cut so that each strip has at most this
// many pixels more than the area is thick.
void CDC::AddOutline(std::span<const CPoint> device)
{
    constexpr int StripRise = 8, Most = 16;
    if (device.empty())
        return;
    CRect all = { device[0].x, device[0].y, device[0].x, device[0].y };
    for (CPoint p : device)
        all = { std::min(all.left, p.x), std::min(all.top, p.y), std::max(all.right, p.x),
                std::max(all.bottom, p.y) };
    const int strips = std::min({ all.Width(), all.Height(), StripRise * Most }) / StripRise;
    if (!m_ink->pieces || strips < 2) {
        m_ink->Add(all);
        return;
    }
    for (const CRect& strip : PolygonRects(device, strips))
        m_ink->Add(strip);
}

int CDC::PenWidth() const
{
    return m_state.pen.width <= 1 ? 1 : std::max(1, Round(m_state.pen.width * ScaleX()));
}

void CDC::Line(CPoint from, CPoint to)
{
    QPainter* painter = m_canvas->painter;
    const CPen& pen = m_state.pen;
    if ((!painter && !m_ink) || pen.style == PS_NULL)
        return;
    const int width = PenWidth(), before = (width - 1) / 2;
    if (m_ink) {
        from = LPtoDP(from) - CPoint{ before, before };
        to = LPtoDP(to) - CPoint{ before, before };
        const bool lies = std::abs(to.x - from.x) >= std::abs(to.y - from.y);
        const CPoint thick = lies ? CPoint{ 0, width } : CPoint{ width, 0 };
        const CPoint corners[] = { from, to, to + thick, from + thick };
        AddOutline(corners);
        return;
    }
    const int dash = pen.dash ? std::max(1, Round(pen.dash * ScaleX()))
                              : std::max(6 * width, m_canvas->dpi / 16);
    const QColor color = ToQt(pen.color);
    from = LPtoDP(from);
    to = LPtoDP(to);
    if (from.y == to.y) {
        ForEachDash(pen, dash, Covered(from.x, to.x), [&](int start, int end) {
            painter->fillRect(start, from.y - before, end - start, width, color);
        });
    } else if (from.x == to.x) {
        ForEachDash(pen, dash, Covered(from.y, to.y), [&](int start, int end) {
            painter->fillRect(from.x - before, start, width, end - start, color);
        });
    } else {
        QPen qtPen(color, width, Qt::SolidLine, Qt::FlatCap);
        if (pen.style != PS_SOLID) {
            const double ink = static_cast<double>(dash) / width;
            qtPen.setDashPattern(pen.style == PS_DOT ? QList<qreal>{ ink / 3, ink / 3 }
                                                     : QList<qreal>{ ink, ink / 2 });
        }
        painter->setPen(qtPen);
        painter->drawLine(QPointF(from.x + 0.5, from.y + 0.5), QPointF(to.x + 0.5, to.y + 0.5));
    }
}

void CDC::Rectangle(const CRect& rect)
{
    if (!m_state.brush.hollow)
        FillRect(rect, m_state.brush.color);
    // The right and bottom edge are drawn on the last pixels inside.
    CRect device = LPtoDP(rect);
    CSavedDC pixels(*this);
    m_state.pen.width = PenWidth();
    m_state.pen.dash = m_state.pen.dash ? std::max(1, Round(m_state.pen.dash * ScaleX())) : 0;
    m_state.mapMode = MM_TEXT;
    m_state.windowOrg = m_state.viewportOrg = {};
    const int right = device.right - 1, bottom = device.bottom - 1;
    // Thick lines reach around the corners.
    const int width = m_state.pen.width, before = (width - 1) / 2;
    const bool isThick = width > 1 && m_state.pen.style == PS_SOLID && !m_ink;
    const int from = device.left - (isThick ? before : 0);
    const int to = right + (isThick ? width - before : 0);
    Line({ from, device.top }, { to, device.top });
    Line({ right, device.top }, { right, bottom });
    Line({ to - isThick, bottom }, { from - isThick, bottom });
    Line({ device.left, bottom }, { device.left, device.top });
}

void CDC::FillRect(const CRect& rect, COLORREF color)
{
    if (!m_canvas->painter && !m_ink)
        return;
    CRect device = LPtoDP(rect);
    device.Normalize();
    if (m_ink) {
        m_ink->Add(device);
        return;
    }
    m_canvas->painter->fillRect(ToQt(device), ToQt(color));
}

void CDC::FillPolygon(std::span<const CPoint> points, COLORREF color)
{
    if (m_ink) {
        std::vector<CPoint> device;
        for (CPoint p : points)
            device.push_back(LPtoDP(p));
        AddOutline(device);
        return;
    }
    if (!m_canvas->painter)
        return;
    QPolygonF polygon;
    for (CPoint p : points) {
        CPoint device = LPtoDP(p);
        polygon << QPointF(device.x, device.y);
    }
    m_canvas->painter->setPen(Qt::NoPen);
    m_canvas->painter->setBrush(ToQt(color));
    m_canvas->painter->drawPolygon(polygon, Qt::OddEvenFill);
}

// ---- Curves -------------------------------------------------------------------------------------

namespace {

// Curves keep their shape at every size: their points are not moved to whole pixels. Points that
// are given in pixels stand for the middle of these.
QPainterPath CurvePath(const CDC& dc, std::span<const CPoint> points)
{
    const CPoint origin = dc.LPtoDP(CPoint{});
    const double middle = dc.GetMapMode() == MM_TEXT ? 0.5 : 0;
    auto at = [&](std::size_t i) {
        return QPointF(origin.x + points[i].x * dc.ScaleX() + middle,
                       origin.y + points[i].y * dc.ScaleY() + middle);
    };
    QPainterPath path;
    if (points.empty())
        return path;
    path.moveTo(at(0));
    for (std::size_t i = 3; i < points.size(); i += 3)
        path.cubicTo(at(i - 2), at(i - 1), at(i));
    return path;
}

double CurvePenWidth(const CDC& dc)
{
    const CPen& pen = dc.GetPen();
    if (pen.style == PS_NULL)
        return 0;
    return pen.width <= 1 ? 1 : std::max(1.0, pen.width * dc.ScaleX());
}

QPen CurvePen(const CDC& dc)
{
    return QPen(ToQt(dc.GetPen().color), CurvePenWidth(dc), Qt::SolidLine, Qt::RoundCap,
                Qt::RoundJoin);
}

// Curves are made of parts finer than a pixel: their strips are found before the mapping.
void AddCurve(const CDC& dc, std::span<const CPoint> points)
{
    constexpr int Strips = 8;
    const int half = static_cast<int>(std::ceil(CurvePenWidth(dc) / 2));
    for (const CRect& strip : BezierRects(points, Strips)) {
        CRect device = dc.LPtoDP(strip);
        device.Inflate(half, half);
        dc.GetInk()->Add(device);
    }
}

}

void CDC::PolyBezier(std::span<const CPoint> points)
{
    if (m_ink)
        return AddCurve(*this, points);
    if (!m_canvas->painter || m_state.pen.style == PS_NULL)
        return;
    m_canvas->painter->strokePath(CurvePath(*this, points), CurvePen(*this));
}

void CDC::FillBezier(std::span<const CPoint> points)
{
    if (m_ink)
        return AddCurve(*this, points);
    if (!m_canvas->painter)
        return;
    QPainterPath path = CurvePath(*this, points);
    path.closeSubpath();
    if (!m_state.brush.hollow)
        m_canvas->painter->fillPath(path, ToQt(m_state.brush.color));
    if (m_state.pen.style != PS_NULL)
        m_canvas->painter->strokePath(path, CurvePen(*this));
}

// ---- Text ---------------------------------------------------------------------------------------

namespace {

void FillGlyph(QPainter& painter, const GlyphShape& shape, QPointF pen, double em, COLORREF color)
{
    if (shape.verbs.empty())
        return;
    thread_local QPainterPath path; // keeps its room
    path.clear();
    path.setFillRule(Qt::WindingFill);
    const float* p = shape.points.data();
    auto next = [&] {
        QPointF point(pen.x() + p[0] * em, pen.y() + p[1] * em);
        p += 2;
        return point;
    };
    for (char verb : shape.verbs) {
        if (verb == 'M') {
            path.closeSubpath();
            path.moveTo(next());
        } else if (verb == 'L') {
            path.lineTo(next());
        } else {
            const QPointF first = next(), second = next();
            path.cubicTo(first, second, next());
        }
    }
    path.closeSubpath();
    painter.fillPath(path, ToQt(color));
}

// What a glyph leaves on a picture. The same ones come again and again, and to fill a path takes ten times as long.
struct Stamp
{
    QImage ink;
    QPoint corner; // from the pixel of the pen
};
struct StampKey
{
    const GlyphShape* shape; // lives as long as the process
    double em, x, y;         // of the pen, in its pixel
    COLORREF color;
    bool operator==(const StampKey&) const = default;
};
struct StampHash
{
    std::size_t operator()(const StampKey& key) const
    {
        std::size_t hash = std::hash<const void*>()(key.shape) ^ key.color;
        for (const double part : { key.em, key.x, key.y })
            hash = hash * 0x9E3779B97F4A7C15u ^ std::hash<double>()(part);
        return hash;
    }
};

Stamp MakeStamp(const StampKey& key)
{
    constexpr int SoftEdge = 1;
    const auto pixel = [&](double edge, double pen) {
        return static_cast<int>(std::floor(edge * key.em + pen));
    };
    const QPoint corner(pixel(key.shape->left, key.x) - SoftEdge,
                        pixel(key.shape->top, key.y) - SoftEdge);
    const QPoint end(pixel(key.shape->right, key.x) + SoftEdge,
                     pixel(key.shape->bottom, key.y) + SoftEdge);
    Stamp stamp{ QImage(QRect(corner, end).size(), QImage::Format_ARGB32_Premultiplied), corner };
    stamp.ink.fill(Qt::transparent);
    QPainter painter(&stamp.ink);
    painter.setRenderHint(QPainter::Antialiasing);
    FillGlyph(painter, *key.shape, QPointF(key.x, key.y) - corner, key.em, key.color);
    return stamp;
}

void DrawShape(QPainter& painter, const GlyphShape& shape, QPointF pen, double em, COLORREF color)
{
    constexpr double LargestStamp = 200; // pixels
    constexpr qsizetype Most = 32 << 20; // bytes
    constexpr qsizetype Overhead = 300;  // of each
    if (painter.device()->devType() != QInternal::Image || em > LargestStamp ||
        !painter.deviceTransform().isIdentity())
        return FillGlyph(painter, shape, pen, em, color);
    if (shape.verbs.empty())
        return;
    thread_local std::unordered_map<StampKey, Stamp, StampHash> stamps;
    thread_local qsizetype size = 0;
    if (size > Most) {
        stamps.clear();
        size = 0;
    }
    const QPoint at(static_cast<int>(std::floor(pen.x())), static_cast<int>(std::floor(pen.y())));
    const StampKey key{ &shape, em, pen.x() - at.x(), pen.y() - at.y(), color };
    auto found = stamps.find(key);
    if (found == stamps.end()) {
        found = stamps.emplace(key, MakeStamp(key)).first;
        size += found->second.ink.sizeInBytes() + Overhead;
    }
    painter.drawImage(at + found->second.corner, found->second.ink);
}

// Where the painter is limited to a part of the picture, most signs lie outside of it.
bool IsSeen(const CCanvas& canvas, const GlyphShape& shape, QPointF pen, double em)
{
    constexpr int SoftEdge = 1;
    if (!canvas.clip)
        return true;
    const QRectF ink(pen + QPointF(shape.left, shape.top) * em,
                     pen + QPointF(shape.right, shape.bottom) * em);
    return ink.adjusted(-SoftEdge, -SoftEdge, SoftEdge, SoftEdge)
        .intersects(canvas.clip->boundingRect());
}

const CCanvas::FileFont& FindFileFont(CCanvas& canvas, const CTypeface& typeface, double em)
{
    for (const CCanvas::FileFont& known : canvas.fileFonts)
        if (known.typeface == &typeface && known.em == em)
            return known;
    // Only fonts that the database knows are written into the file.
    QFont named(QString::fromStdString(*typeface.FileFamily()));
    named.setPixelSize(ShapingSize);
    named.setHintingPreference(QFont::PreferNoHinting);
    CCanvas::FileFont font{ &typeface, em, QRawFont::fromFont(named), {} };
    font.font.setPixelSize(em);
    for (std::size_t code = 0; code < font.glyphs.size(); ++code)
        if (const auto glyphs =
                font.font.glyphIndexesForString(QString(QChar(static_cast<ushort>(code))));
            !glyphs.isEmpty())
            font.glyphs[code] = glyphs[0];
    canvas.fileFonts.push_back(std::move(font));
    return canvas.fileFonts.back();
}

// One character as text of a printer, where its font allows it.
bool PrintGlyph(CCanvas& canvas, const CTypeface& typeface, char32_t code, QPointF pen, double em,
                COLORREF color)
{
    if (!canvas.printing || !typeface.FileFamily() || code > 0xFF)
        return false;
    const CCanvas::FileFont& font = FindFileFont(canvas, typeface, em);
    if (!font.glyphs[code])
        return false;
    QGlyphRun run;
    run.setRawFont(font.font);
    run.setGlyphIndexes({ font.glyphs[code] });
    run.setPositions({ QPointF(0, 0) });
    canvas.painter->setPen(ToQt(color));
    canvas.painter->drawGlyphRun(pen, run);
    return true;
}

}

CSize CDC::GetTextExtent(std::string_view text) const
{
    const TEXTMETRIC metric = GetTextMetrics();
    return { Round(m_state.font.TextWidth(text)), metric.tmHeight };
}

TEXTMETRIC CDC::GetTextMetrics() const
{
    const CFont& font = m_state.font;
    TEXTMETRIC metric;
    metric.tmAscent = Round(font.Ascent());
    metric.tmDescent = Round(font.Descent());
    metric.tmHeight = metric.tmAscent + metric.tmDescent;
    metric.tmInternalLeading = std::max(0, metric.tmHeight - Round(font.EmSize()));
    metric.tmExternalLeading = 0;
    metric.tmAveCharWidth = std::max(1, Round(font.AverageCharWidth()));
    return metric;
}

void CDC::TextOut(int x, int y, std::string_view text)
{
    QPainter* painter = m_canvas->painter;
    if ((!painter && !m_ink) || text.empty())
        return;
    const CFont& font = m_state.font;
    const TEXTMETRIC metric = GetTextMetrics();
    const int width = GetTextExtent(text).cx;
    const int align = m_state.textAlign & TA_CENTER;
    const int left = align == TA_CENTER ? -width / 2 : align == TA_RIGHT ? -width : 0;
    const int top = (m_state.textAlign & TA_BASELINE) == TA_BASELINE ? -metric.tmAscent : 0;

    // The text lies on a baseline through the origin, which then moves and turns as a whole.
    const CPoint start = LPtoDP(CPoint{ x, y });
    const bool turned = font.Escapement() != 0;
    if (m_ink) {
        const double angle = font.Escapement() * std::numbers::pi / 1800;
        const auto corner = [&](int dx, int dy) {
            const double px = dx * ScaleX(), py = dy * ScaleY();
            return start + CPoint{ Round(px * std::cos(angle) + py * std::sin(angle)),
                                   Round(py * std::cos(angle) - px * std::sin(angle)) };
        };
        const int bottom = top + metric.tmHeight;
        const CPoint corners[] = { corner(left, top), corner(left + width, top),
                                   corner(left + width, bottom), corner(left, bottom) };
        AddOutline(corners);
        return;
    }
    if (turned) {
        painter->save();
        painter->translate(start.x, start.y);
        painter->rotate(-font.Escapement() / 10.0);
    }
    const QPointF pen =
        turned ? QPointF(left * ScaleX(), (top + metric.tmAscent) * ScaleY()) : [&] {
            CPoint p = LPtoDP(CPoint{ x + left, y + top + metric.tmAscent });
            return QPointF(p.x, p.y);
        }();
    const double em = font.EmSize() * ScaleY();
    if (m_state.bkMode == OPAQUE)
        painter->fillRect(QRectF(pen.x(), pen.y() - metric.tmAscent * ScaleY(), width * ScaleX(),
                                 metric.tmHeight * ScaleY()),
                          ToQt(m_state.bkColor));

    if (m_canvas->printing && font.Typeface().SystemFamily()) {
        // Files and printers get real text, which can be searched and copied.
        painter->save();
        painter->translate(pen);
        painter->scale(em / ShapingSize, em / ShapingSize);
        painter->setFont(ShapingFont(font.Typeface()));
        painter->setPen(ToQt(m_state.textColor));
        painter->drawText(QPointF(0, 0),
                          QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size())));
        painter->restore();
    } else {
        // Piece by piece: filling takes longer than in proportion to a path's width.
        font.Typeface().ForEachPiece(text, [&](const GlyphShape& shape, double at) {
            const QPointF start = pen + QPointF(at * em, 0);
            if (turned || IsSeen(*m_canvas, shape, start, em))
                DrawShape(*painter, shape, start, em, m_state.textColor);
        });
    }
    if (turned)
        painter->restore();
}

void CDC::DrawGlyph(int x, int y, char32_t code)
{
    if (!m_canvas->painter && !m_ink)
        return;
    const CPoint at = LPtoDP(CPoint{ x, y });
    if (m_ink) {
        const GlyphShape ink = m_state.font.Glyph(code);
        m_ink->Add({ at.x + static_cast<int>(std::floor(ink.left * ScaleX())),
                     at.y + static_cast<int>(std::floor(ink.top * ScaleY())),
                     at.x + static_cast<int>(std::ceil(ink.right * ScaleX())),
                     at.y + static_cast<int>(std::ceil(ink.bottom * ScaleY())) });
        return;
    }
    const QPointF pen(at.x, at.y);
    const CTypeface& typeface = m_state.font.Typeface();
    const double em = m_state.font.EmSize() * ScaleY();
    if (PrintGlyph(*m_canvas, typeface, code, pen, em, m_state.textColor))
        return;
    const GlyphShape& shape = typeface.Shape(std::u32string(1, code));
    if (IsSeen(*m_canvas, shape, pen, em))
        DrawShape(*m_canvas->painter, shape, pen, em, m_state.textColor);
}

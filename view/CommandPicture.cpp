#include "view/CommandPicture.h"

#include "engine/layout/drawing/GlyphMetrics.h"
#include "platform/graphics/Typeface.h"
#include "settings/Style.h"

#include <QApplication>
#include <QFontDatabase>
#include <QIconEngine>
#include <QPainter>
#include <QPalette>
#include <QStyle>

#include <map>
#include <sstream>
#include <vector>

static constexpr QSizeF Box(34, 29);
static constexpr double StaffSpace = 5.6;

namespace {

// "#213,12,22" as its kind, its text and its numbers.
struct CStroke
{
    explicit CStroke(const std::string& item) : kind(item[0])
    {
        std::size_t at = 1;
        if (kind == '\'') {
            at = std::min(item.find('\'', 1), item.size());
            text = item.substr(1, at - 1);
            at = std::min(at + 2, item.size());
        }
        std::istringstream rest(item.substr(at));
        for (std::string number; std::getline(rest, number, ',');)
            numbers.push_back(std::stod(number));
    }
    double At(std::size_t i, double otherwise) const
    {
        return i < numbers.size() ? numbers[i] : otherwise;
    }

    char kind;
    std::string text;
    std::vector<double> numbers;
};

QPainterPath PathOf(const GlyphShape& shape)
{
    QPainterPath path;
    path.setFillRule(Qt::WindingFill);
    std::size_t i = 0;
    const auto next = [&] {
        i += 2;
        return QPointF(shape.points[i - 2], shape.points[i - 1]);
    };
    for (char verb : shape.verbs) {
        if (verb == 'C') {
            const QPointF a = next(), b = next();
            path.cubicTo(a, b, next());
        } else if (verb == 'M')
            path.moveTo(next());
        else
            path.lineTo(next());
    }
    return path;
}

}

QPainterPath MusicSign(int code)
{
    NE::CGlyphMetrics::Find(100, 64, *CDC::Measuring(96, { 100, 100 })); // makes the face known
    const CFont font({ .height = -1, .face = "Tessivo" });
    const double spacesOfEm = 2;
    return QTransform::fromScale(spacesOfEm, spacesOfEm)
        .map(PathOf(font.Typeface().Shape(std::u32string(1, char32_t(code)))));
}

namespace {

QPainterPath Words(const std::string& text)
{
    QFont font("Liberation Serif");
    font.setPixelSize(15);
    font.setBold(true);
    font.setItalic(true);
    QPainterPath path;
    path.addText(0, 0, font, QString::fromStdString(text));
    return path;
}

// In the middle, or with its foot at the place that is named.
QPainterPath Placed(const QPainterPath& path, const CStroke& stroke, std::size_t first)
{
    const QRectF ink = path.boundingRect();
    const QPointF middle = QPointF(Box.width(), Box.height()) / 2 - ink.center();
    return path.translated(stroke.numbers.size() > first
                               ? QPointF(stroke.At(first, 0), stroke.At(first + 1, 0))
                               : middle);
}

QPainterPath Outlined(const QPainterPath& line, double thickness)
{
    QPainterPathStroker pen;
    pen.setWidth(thickness);
    pen.setCapStyle(Qt::FlatCap);
    return pen.createStroke(line);
}

QPainterPath InkOf(const CStroke& stroke)
{
    const QPointF from(stroke.At(0, 0), stroke.At(1, 0)), to(stroke.At(2, 0), stroke.At(3, 0));
    QPainterPath path(from);
    switch (stroke.kind) {
    case '#': {
        const QPainterPath sign = MusicSign(int(stroke.At(0, 0)));
        const QRectF ink = sign.boundingRect();
        // Small signs that stand alone are drawn larger than beside a note.
        constexpr double Small = 2.2, Enlarged = 1.5;
        const bool isSmall =
            stroke.numbers.size() == 1 && ink.width() < Small && ink.height() < Small;
        const double size = StaffSpace * (isSmall ? Enlarged : 1);
        return Placed(QTransform::fromScale(size, size).map(sign), stroke, 1);
    }
    case '\'': return Placed(Words(stroke.text), stroke, 0);
    case '-': path.lineTo(to); return Outlined(path, stroke.At(4, 1.2));
    case 'o':
        path.addEllipse(from, stroke.At(2, 0), stroke.At(2, 0));
        return Outlined(path, stroke.At(3, 1.2));
    case '~': {
        const QPointF up(0, stroke.At(4, -6) * 4 / 3), thick(0, 1.6);
        const QPointF third = (to - from) / 4;
        path.cubicTo(from + third + up, to - third + up, to);
        path.cubicTo(to - third + up + thick, from + third + up + thick, from);
        return path;
    }
    }
    return {};
}

// Moves what would be cut off into the box, and makes it smaller if it must.
QTransform Fitted(const QRectF& ink)
{
    const double scale = std::min({ 1.0, Box.width() / ink.width(), Box.height() / ink.height() });
    const QPointF half(ink.width() * scale / 2, ink.height() * scale / 2), middle = ink.center();
    return QTransform::fromTranslate(
               std::clamp(middle.x(), half.x(), std::max(half.x(), Box.width() - half.x())),
               std::clamp(middle.y(), half.y(), std::max(half.y(), Box.height() - half.y())))
        .scale(scale, scale)
        .translate(-middle.x(), -middle.y());
}

class CPictureEngine : public QIconEngine
{
public:
    explicit CPictureEngine(const std::string& drawing)
    {
        std::istringstream items(drawing);
        for (std::string item; items >> item;)
            m_strokes.emplace_back(item);
    }

    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override
    {
        const double scale = std::min(rect.width() / Box.width(), rect.height() / Box.height());
        painter->save();
        painter->setRenderHint(QPainter::Antialiasing);
        painter->translate(QRectF(rect).center());
        painter->scale(scale, scale);
        painter->translate(-Box.width() / 2, -Box.height() / 2);
        QColor colour = QApplication::palette().color(QPalette::Active, QPalette::WindowText);
        if (mode == QIcon::Disabled)
            colour.setAlphaF(CStyle::DisabledOpacity);
        std::vector<QPainterPath> paths;
        QRectF ink;
        for (const CStroke& stroke : m_strokes) {
            paths.push_back(InkOf(stroke));
            ink |= paths.back().boundingRect();
        }
        painter->setTransform(Fitted(ink), true);
        for (const QPainterPath& path : paths)
            painter->fillPath(path, colour);
        painter->restore();
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override
    {
        QPixmap picture(size);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        paint(&painter, picture.rect(), mode, state);
        return picture;
    }
    QIconEngine* clone() const override { return new CPictureEngine(*this); }

private:
    std::vector<CStroke> m_strokes;
};

}

// For machines without the theme: what the style has of its own.
static QIcon StandardIcon(const QString& name)
{
    static const struct
    {
        const char* name;
        QStyle::StandardPixmap picture;
    } icons[] = {
        { "go-up", QStyle::SP_ArrowUp },
        { "go-home", QStyle::SP_DirHomeIcon },
        { "go-previous", QStyle::SP_ArrowLeft },
        { "go-next", QStyle::SP_ArrowRight },
        { "edit-delete", QStyle::SP_TrashIcon },
        { "media-playback-start", QStyle::SP_MediaPlay },
        { "media-playback-stop", QStyle::SP_MediaStop },
        { "media-skip-backward", QStyle::SP_MediaSkipBackward },
        { "media-seek-forward", QStyle::SP_MediaSeekForward },
    };
    static std::map<QString, QIcon> loaded; // reading one takes longer than building a palette
    for (const auto& icon : icons) {
        if (name == icon.name && !loaded.contains(name))
            loaded[name] = QApplication::style()->standardIcon(icon.picture);
    }
    return loaded[name];
}

QIcon MakeCommandPicture(const std::string& drawing)
{
    if (drawing.empty())
        return {};
    if (drawing[0] != '@')
        return QIcon(new CPictureEngine(drawing));
    const QString name = QString::fromStdString(drawing.substr(1));
    const QIcon icon = QIcon::fromTheme(name);
    return icon.isNull() ? StandardIcon(name) : icon;
}

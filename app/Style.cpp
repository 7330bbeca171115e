#include "app/Style.h"

#include <QApplication>
#include <QIcon>
#include <QPainter>
#include <QStyleOption>

QColor CStyle::Mixed(const QColor& colour, double strength)
{
    QColor mixed = colour;
    mixed.setAlphaF(colour.alphaF() * strength);
    return mixed;
}

QColor CStyle::LineColour(const QPalette& palette)
{
    return Mixed(palette.color(QPalette::WindowText), 0.18);
}

int CStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const
{
    switch (metric) {
    case PM_ToolBarIconSize: return 22;
    case PM_ToolBarItemSpacing: return 2;
    case PM_ToolBarItemMargin: return 4;
    case PM_ToolBarFrameWidth: return 0;
    case PM_HeaderMargin: return 8;
    default: return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

void CStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                           const QWidget* widget) const
{
    if (element != PE_PanelButtonTool)
        return QProxyStyle::drawPrimitive(element, option, painter, widget);
    constexpr int Radius = 5;
    const QColor on = option->palette.color(QPalette::Highlight);
    const bool isOn = option->state & (State_On | State_Sunken);
    const bool undecided = option->state & State_NoChange;
    if (!isOn && !(option->state & State_MouseOver && option->state & State_Enabled))
        return;
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(isOn ? QPen(Mixed(on, 0.75), 1, undecided ? Qt::DashLine : Qt::SolidLine)
                         : Qt::NoPen);
    if (!undecided)
        painter->setBrush(isOn ? Mixed(on, 0.22)
                               : Mixed(option->palette.color(QPalette::WindowText), 0.08));
    painter->drawRoundedRect(QRectF(option->rect).adjusted(0.5, 0.5, -0.5, -0.5), Radius, Radius);
    painter->restore();
}

void CStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                         const QWidget* widget) const
{
    if (element != CE_ToolBar)
        return QProxyStyle::drawControl(element, option, painter, widget);
    const QRect all = option->rect;
    const QRect edge = option->state & State_Horizontal
                           ? QRect(all.left(), all.bottom(), all.width(), 1)
                           : QRect(all.left(), all.top(), 1, all.height());
    painter->fillRect(all, option->palette.color(QPalette::Window));
    painter->fillRect(edge, LineColour(option->palette));
}

QPixmap CStyle::generatedIconPixmap(QIcon::Mode mode, const QPixmap& picture,
                                    const QStyleOption* option) const
{
    if (mode != QIcon::Disabled)
        return QProxyStyle::generatedIconPixmap(mode, picture, option);
    QPixmap pale(picture.size());
    pale.setDevicePixelRatio(picture.devicePixelRatio());
    pale.fill(Qt::transparent);
    QPainter painter(&pale);
    painter.setOpacity(DisabledOpacity);
    painter.drawPixmap(0, 0, picture);
    return pale;
}

void FollowDesktopColours()
{
    QPalette palette = QApplication::palette();
    const QColor window = palette.color(QPalette::Window),
                 text = palette.color(QPalette::WindowText);
    QIcon::setThemeName(window.lightness() < 128 ? "breeze-dark" : "breeze");
    // The toolkit keeps quiet texts black in the dark.
    const QColor quiet = CStyle::Mixed(text, 0.65);
    if (palette.color(QPalette::PlaceholderText) == quiet)
        return;
    palette.setColor(QPalette::PlaceholderText, quiet);
    QApplication::setPalette(palette);
}
